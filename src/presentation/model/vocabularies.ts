/*
 * Holds the sets of words that DrawingML attributes and elements may use, and small readers that
 * turn raw text or parsed elements into checked values. Text is compared with the sets exactly,
 * and the readers answer null or undefined for what they don't recognise instead of throwing.
 * Colour text goes through one parser, which both the plain check and callers that need the parts
 * can use. The last reader walks an extension of a line element down to the name of its sketch
 * style.
 */
import { Namespaces } from './package/namespaces'
import type { XmlElement } from './package/xml-tree'
import {
  attrByLocalName,
  childElements,
  findChild,
  findDmlChild,
  findDmlChildren,
  qname,
} from './package/xml-tree'

/** The words of the DrawingML enumerations. A value outside its list counts as absent. */
const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

/**
 * The list may wrap freely: words trims it and splits at runs of white space, so line breaks add
 * no empty member. Case counts.
 */
export const cameraPresets = words(`
  legacyObliqueTopLeft legacyObliqueTop legacyObliqueTopRight legacyObliqueLeft legacyObliqueFront
  legacyObliqueRight legacyObliqueBottomLeft legacyObliqueBottom legacyObliqueBottomRight
  legacyPerspectiveTopLeft legacyPerspectiveTop legacyPerspectiveTopRight legacyPerspectiveLeft
  legacyPerspectiveFront legacyPerspectiveRight legacyPerspectiveBottomLeft legacyPerspectiveBottom
  legacyPerspectiveBottomRight orthographicFront isometricTopUp isometricTopDown isometricBottomUp
  isometricBottomDown isometricLeftUp isometricLeftDown isometricRightUp isometricRightDown
  isometricOffAxis1Left isometricOffAxis1Right isometricOffAxis1Top isometricOffAxis2Left
  isometricOffAxis2Right isometricOffAxis2Top isometricOffAxis3Left isometricOffAxis3Right
  isometricOffAxis3Bottom isometricOffAxis4Left isometricOffAxis4Right isometricOffAxis4Bottom
  obliqueTopLeft obliqueTop obliqueTopRight obliqueLeft obliqueRight obliqueBottomLeft obliqueBottom
  obliqueBottomRight perspectiveFront perspectiveLeft perspectiveRight perspectiveAbove perspectiveBelow
  perspectiveAboveLeftFacing perspectiveAboveRightFacing perspectiveContrastingLeftFacing
  perspectiveContrastingRightFacing perspectiveHeroicLeftFacing perspectiveHeroicRightFacing
  perspectiveHeroicExtremeLeftFacing perspectiveHeroicExtremeRightFacing perspectiveRelaxed
  perspectiveRelaxedModerately`)

export const lightRigTypes = words(`
  legacyFlat1 legacyFlat2 legacyFlat3 legacyFlat4 legacyNormal1 legacyNormal2 legacyNormal3 legacyNormal4
  legacyHarsh1 legacyHarsh2 legacyHarsh3 legacyHarsh4 threePt balanced soft harsh flood contrasting morning
  sunrise sunset chilly freezing flat twoPt glow brightRoom`)

export const lightRigDirections = words('tl t tr l r bl b br')

export const bevelPresets = words(
  'relaxedInset circle slope cross angle softRound convex coolSlant divot riblet hardEdge artDeco',
)

export const materialPresets = words(`
  legacyMatte legacyPlastic legacyMetal legacyWireframe matte plastic metal warmMatte translucentPowder powder
  dkEdge softEdge clear flat softmetal`)

const patternPresets = words(`
  pct5 pct10 pct20 pct25 pct30 pct40 pct50 pct60 pct70 pct75 pct80 pct90 horz vert ltHorz ltVert dkHorz dkVert
  narHorz narVert dashHorz dashVert cross dnDiag upDiag ltDnDiag ltUpDiag dkDnDiag dkUpDiag wdDnDiag wdUpDiag
  dashDnDiag dashUpDiag diagCross smCheck lgCheck smGrid lgGrid dotGrid smConfetti lgConfetti horzBrick diagBrick
  solidDmnd openDmnd dotDmnd plaid sphere weave divot shingle wave trellis zigZag`)

/**
 * In DrawingML these transforms are empty elements, while those of the next list carry a val
 * attribute. No word stands in both lists.
 */
export const valuelessColorTransforms = words('comp inv gray gamma invGamma')

export const valuedColorTransforms = words(`
  tint shade alpha alphaOff alphaMod hue hueOff hueMod sat satOff satMod lum lumOff lumMod red redOff redMod
  green greenOff greenMod blue blueOff blueMod`)

/**
 * Slots such as bg1 and tx1 pass through the colour map before they reach the theme, whereas lt1
 * and dk1 name theme colours directly. phClr stands for the colour handed in by whoever refers to
 * a theme style.
 */
const schemeColors = words(`
  bg1 tx1 bg2 tx2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink phClr lt1 dk1 lt2 dk2`)

const textAlignments = words('l ctr r just dist justLow thaiDist')

export type ColorToken = { kind: 'scheme'; token: string } | { kind: 'srgb'; hex: string }

export type LineSketchStyle = 'curved' | 'freehand' | 'scribble'

export const isPatternPreset = (text: string | null): text is string =>
  text !== null && patternPresets.has(text)

/**
 * The text isn't trimmed or lower-cased first, so " ctr" and "CTR" both give null.
 */
export const checkTextAlign = (text: string | null): string | null =>
  text !== null && textAlignments.has(text) ? text : null

/** Reads a scheme colour, bare or behind "scheme:", or three or six hex digits with or without "#". */
export function parseColorToken(text: string): ColorToken | null {
  const token = text.replace(/^scheme:/, '')
  if (schemeColors.has(token)) return { kind: 'scheme', token }
  // This matches the full text, not the token, so "scheme:ff0000" is no colour. Either case is
  // accepted and upper case returned.
  const digits = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(text)?.[1]?.toUpperCase()
  if (!digits) return null
  // Three digits are doubled one by one: "#1af" becomes 11AAFF.
  return { kind: 'srgb', hex: digits.length === 3 ? digits.replace(/./g, '$&$&') : digits }
}

/**
 * Returns the text as it was written, not normalised: "#abc" keeps its hash and its three digits.
 */
export const checkColorToken = (text: string): string | null => (parseColorToken(text) ? text : null)

/**
 * The usual pairs of luminance transforms as one number: lumMod 60 % with lumOff 40 % lightens by 0.4, lumMod 75 %
 * alone darkens by 0.25 (−0.25).
 */
export function luminanceShorthand(transforms: { kind: string; value?: number }[]): number | undefined {
  // Values are fractions, 1 being 100 %. The first transform of each kind counts; their order and
  // transforms of other kinds are ignored.
  const lumMod = transforms.find(item => item.kind === 'lumMod')?.value
  const lumOff = transforms.find(item => item.kind === 'lumOff')?.value ?? 0
  if (lumMod === undefined) return undefined
  // Rounding to 100000ths absorbs floating-point error in the sum. With 0.6 and 0.4 the sum is 1
  // and the result 0.4; with 0.5 and 0.2 neither this case nor the next applies, so the result is
  // undefined.
  if (lumOff > 0 && Math.round((lumMod + lumOff) * 100000) === 100000) return lumOff
  // A lumMod of 1 alone gives 0, no change, which callers must tell apart from undefined. A lumMod
  // above 1 has no shorthand.
  if (lumOff === 0 && lumMod >= 0 && lumMod <= 1) return lumMod - 1
  return undefined
}

const sketchStyles = new Map<string, LineSketchStyle>([
  ['lineSketchCurved', 'curved'],
  ['lineSketchFreehand', 'freehand'],
  ['lineSketchScribble', 'scribble'],
])

/** The hand-drawn style that an extension of an `a:ln` asks for. */
export function readLineSketchStyle(line: XmlElement | null): LineSketchStyle | null {
  // An extLst can hold extensions of several kinds, told apart by their uri, so the first ext
  // isn't necessarily the right one.
  const extension = findDmlChildren(findDmlChild(line, 'extLst'), 'ext').find(
    element => attrByLocalName(element, 'uri') === '{C807C97D-BFC1-408E-A445-0C87EB9F89A2}',
  )
  const properties = findChild(extension, qname('ask', 'lineSketchStyleProps', Namespaces.ask))
  // The style is given by the name of the first element inside ask:type, not by an attribute or
  // text: a lineSketchFreehand child means 'freehand'.
  const style = childElements(findChild(properties, qname('ask', 'type', Namespaces.ask)))[0]
  // Also catches a missing style: the optional chain then yields undefined, which differs from the
  // namespace. A child of the same local name from another namespace is refused too.
  if (style?.name.namespaceURI !== Namespaces.ask) return null
  return sketchStyles.get(style.name.localName) ?? null
}
