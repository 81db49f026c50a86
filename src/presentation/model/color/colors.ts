/*
 * Reads DrawingML colour elements in three ways: as a finished "#RRGGBB", as an opacity, and as a
 * reference with its transforms for records. To resolve a colour, its base value is found first,
 * through the colour map and theme where it names a slot, and then its child transforms are
 * applied in document order. Opacity goes through the same list of transforms but is worked out
 * separately. What cannot be resolved gives null, not a substitute colour.
 */
import { Namespaces } from '../package/namespaces'
import { dmlChildren, getAttr, type XmlElement } from '../package/xml-tree'
import { parseAngle, parseFraction } from '../values'
import { valuedColorTransforms, valuelessColorTransforms } from '../vocabularies'
import {
  hexToRgb,
  hslToRgb,
  linearToSrgb,
  mapChannels,
  mapHsl,
  mapLinear,
  mapLinearChannel,
  rgbToHex,
  srgbToLinear,
  type Triple,
  wrapTurn,
} from './color-math'
import { lookupPresetColor } from './preset-colors'

/** "#RRGGBB", or "scheme:" and a slot name for a theme colour that the renderer resolves; in some records the bare slot. */
export type ColorRef = string

/** From the names a slide uses (`bg1`, `tx1`…) to the theme's slots (`lt1`, `dk1`…). */
export type ColorMap = ReadonlyMap<string, string>

/** "#RRGGBB" each, or empty where the theme gives no colour. */
export interface ThemeColors {
  name: string
  dark1: string
  light1: string
  dark2: string
  light2: string
  accent1: string
  accent2: string
  accent3: string
  accent4: string
  accent5: string
  accent6: string
  hyperlink: string
  followedHyperlink: string
}

/**
 * The kind is the element's local name. Transforms that take no value leave it out; an angle is in
 * degrees and other values are fractions, so 75% is 0.75.
 */
export interface ColorTransform {
  kind: string
  value?: number
}

/**
 * Holds the slide's names as well as the theme's, so a slot can be looked up with or without a
 * colour map.
 */
export const schemeSlotFields: ReadonlyMap<string, keyof ThemeColors> = new Map<string, keyof ThemeColors>([
  ['tx1', 'dark1'],
  ['dk1', 'dark1'],
  ['bg1', 'light1'],
  ['lt1', 'light1'],
  ['tx2', 'dark2'],
  ['dk2', 'dark2'],
  ['bg2', 'light2'],
  ['lt2', 'light2'],
  ['accent1', 'accent1'],
  ['accent2', 'accent2'],
  ['accent3', 'accent3'],
  ['accent4', 'accent4'],
  ['accent5', 'accent5'],
  ['accent6', 'accent6'],
  ['hlink', 'hyperlink'],
  ['folHlink', 'followedHyperlink'],
])

export const defaultColorMap: ColorMap = new Map([
  ['bg1', 'lt1'],
  ['tx1', 'dk1'],
  ['bg2', 'lt2'],
  ['tx2', 'dk2'],
  ...['accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6', 'hlink', 'folHlink'].map(
    (slot): [string, string] => [slot, slot],
  ),
])

export function resolveSchemeColor(
  slot: string,
  theme: ThemeColors | null | undefined,
  colorMap?: ColorMap | null,
): string | null {
  // With a map from bg1 to dk1, bg1 gives dark1. If the map leads to a name that is no slot, the
  // name as written is tried. phClr has no field under either and ends as null.
  const field = schemeSlotFields.get(colorMap?.get(slot) ?? slot) ?? schemeSlotFields.get(slot)
  if (!theme || !field) return null
  // The theme's value may come with or without "#". An empty or malformed one fails the check
  // below and gives null.
  const value = theme[field].replace(/^#?/, '#')
  return /^#[\da-f]{6}$/i.test(value) ? value.toUpperCase() : null
}

/** The colour that an element such as `a:schemeClr` stands for, with its transforms applied. */
export function resolveColor(
  element: XmlElement | null | undefined,
  theme?: ThemeColors | null,
  colorMap?: ColorMap | null,
): string | null {
  const base = element && baseColor(element, theme, colorMap)
  return base ? applyColorTransforms(base, readTransformChain(element)) : null
}

function baseColor(
  element: XmlElement,
  theme: ThemeColors | null | undefined,
  colorMap: ColorMap | null | undefined,
): string | null {
  // An element of the same name from another namespace is not a colour.
  if (element.name.namespaceURI !== Namespaces.dml) return null
  // An empty attribute counts as a missing one.
  const text = (name: string) => getAttr(element, name) || null
  const fractions = (...names: string[]) => names.map(name => parseFraction(text(name) ?? '')) as Triple
  switch (element.name.localName) {
    case 'srgbClr':
      return hexText(text('val'))
    case 'sysClr':
      // Only the recorded last colour is used; the system colour's name alone gives null.
      return hexText(text('lastClr'))
    case 'prstClr':
      return lookupPresetColor(text('val') ?? '')
    case 'schemeClr':
      return resolveSchemeColor(text('val') ?? '', theme, colorMap)
    case 'scrgbClr': {
      const rgb = fractions('r', 'g', 'b')
      // These channels are in linear light and must be converted: 0.5 becomes 0.735, written BC.
      // One unreadable channel makes the whole colour null.
      return rgb.every(Number.isFinite) ? rgbToHex(...(rgb.map(linearToSrgb) as Triple)) : null
    }
    case 'hslClr': {
      // The first name only holds the place of the hue, which is an angle and is read on the next
      // line.
      const [, saturation, lightness] = fractions('', 'sat', 'lum')
      // Degrees become turns, so -120 gives -1/3 and wraps to 2/3, which is blue.
      const hsl: Triple = [wrapTurn(parseAngle(text('hue') ?? '') / 360), saturation, lightness]
      return hsl.every(Number.isFinite) ? rgbToHex(...hslToRgb(...hsl)) : null
    }
    default:
      return null
  }
}

const colorNames = ['srgbClr', 'scrgbClr', 'hslClr', 'schemeClr', 'sysClr', 'prstClr']

/** The children that are colours. */
export function findColors(element: XmlElement): XmlElement[] {
  return dmlChildren(element).filter(child => colorNames.includes(child.name.localName))
}

const hexText = (value: string | null) => (value ? `#${value.toUpperCase()}` : null)

/** `resolveColor` of the first child that is a colour; tables do not know `a:scrgbClr` and `a:hslClr`. */
export function resolveFirstColor(
  element: XmlElement | null,
  theme?: ThemeColors | null,
  colorMap?: ColorMap | null,
): string | null {
  const names = ['srgbClr', 'schemeClr', 'sysClr', 'prstClr']
  // Colours of other kinds are passed over, so a later child of these four can still be used.
  const color = dmlChildren(element).find(child => names.includes(child.name.localName))
  return resolveColor(color, theme, colorMap)
}

/** The transforms of a colour element as they are applied; read strictly. */
function readTransformChain(element: XmlElement): ColorTransform[] {
  return readTransforms(element, (kind, text) => (isAngle(kind) ? parseAngle(text) : parseFraction(text)))
}

/** The transforms of a colour element as records keep them; read leniently. */
export function readColorTransforms(element: XmlElement): ColorTransform[] {
  return readTransforms(element, (kind, text) => {
    // Angles are in 60,000ths of a degree, and plain numbers in 100,000ths: "75000" is 0.75, as is
    // "75%".
    const divisor = isAngle(kind) ? 60000 : text.trim().endsWith('%') ? 100 : 100000
    return Number.parseFloat(text) / divisor
  })
}

const isAngle = (kind: string) => kind === 'hue' || kind === 'hueOff'

/**
 * Keeps document order, on which the result depends. Children that are no known transform are
 * skipped, and so is one whose value is missing or unreadable, so it changes nothing instead of
 * counting as 0.
 */
function readTransforms(element: XmlElement, read: (kind: string, text: string) => number): ColorTransform[] {
  const transforms: ColorTransform[] = []
  for (const child of dmlChildren(element)) {
    const kind = child.name.localName
    if (valuelessColorTransforms.has(kind)) {
      transforms.push({ kind })
    } else if (valuedColorTransforms.has(kind)) {
      const value = read(kind, getAttr(child, 'val') ?? '')
      if (Number.isFinite(value)) transforms.push({ kind, value })
    }
  }
  return transforms
}

function applyColorTransforms(color: string, steps: ColorTransform[]): string {
  // Without transforms the colour returns exactly as it was. The check also matters because
  // hexToRgb would turn other text into black.
  if (!steps.length || !/^#?[\da-f]{6}$/i.test(color)) return color
  // Channels stay fractions between the steps and are rounded once at the end, so a long chain
  // gathers no rounding errors.
  return rgbToHex(...steps.reduce(applyStep, hexToRgb(color)))
}

/**
 * #4472C4 has a lightness of about 0.518; lumMod 0.6 makes it 0.311 and lumOff 0.4 then 0.711,
 * which gives #8FAADC. The other way round the result would be lighter in the middle and end at
 * 0.551.
 */
function applyStep(rgb: Triple, { kind, value: val = 0 }: ColorTransform): Triple {
  switch (kind) {
    case 'tint':
      // A value of 1 leaves the colour as it is, and 0 makes it white.
      return mapLinear(rgb, channel => channel * val + 1 - val)
    case 'shade':
      return mapLinear(rgb, channel => channel * val)
    case 'hue':
      // Hue values are in degrees here, while mapHsl works in turns.
      return mapHsl(rgb, ([, s, l]) => [val / 360, s, l])
    case 'hueMod':
      return mapHsl(rgb, ([h, s, l]) => [h * val, s, l])
    case 'hueOff':
      return mapHsl(rgb, ([h, s, l]) => [h + val / 360, s, l])
    case 'comp':
      return mapHsl(rgb, ([h, s, l]) => [h + 0.5, s, l])
    case 'sat':
      return mapHsl(rgb, ([h, , l]) => [h, val, l])
    case 'satMod':
      return mapHsl(rgb, ([h, s, l]) => [h, s * val, l])
    case 'satOff':
      return mapHsl(rgb, ([h, s, l]) => [h, s + val, l])
    case 'lum':
      return mapHsl(rgb, ([h, s]) => [h, s, val])
    case 'lumMod':
      return mapHsl(rgb, ([h, s, l]) => [h, s, l * val])
    case 'lumOff':
      return mapHsl(rgb, ([h, s, l]) => [h, s, l + val])
    case 'inv':
      return mapChannels(rgb, channel => 1 - channel)
    case 'gray': {
      // The weights add up to 1, so white stays white.
      const gray = 0.3 * rgb[0] + 0.59 * rgb[1] + 0.11 * rgb[2]
      return [gray, gray, gray]
    }
    case 'gamma':
      return mapChannels(rgb, linearToSrgb)
    case 'invGamma':
      return mapChannels(rgb, srgbToLinear)
    case 'alpha':
    case 'alphaMod':
    case 'alphaOff':
      return rgb // opacity is read apart, by readColorAlpha
    default: {
      // Splits names such as "greenOff" into channel and operation; a bare "green" sets the
      // channel. A kind that is in the vocabulary but has no case here throws, so new ones need a
      // case above.
      const [, name = '', change] = /^(red|green|blue)(Mod|Off)?$/.exec(kind) ?? []
      if (!name) throw new TypeError(`unhandled color transform: ${JSON.stringify({ kind, val })}`)
      const index = ['red', 'green', 'blue'].indexOf(name) as 0 | 1 | 2
      return mapLinearChannel(rgb, index, channel =>
        change === 'Mod' ? channel * val : change === 'Off' ? channel + val : val,
      )
    }
  }
}

/** The opacity that a colour element's alpha transforms give, or null when it has none. */
export function readColorAlpha(element: XmlElement | null | undefined): number | null {
  // A missing element has no namespace and ends here too.
  if (element?.name.namespaceURI !== Namespaces.dml) return null
  let alpha: number | null = null
  // Order counts: alpha 0.5 and then alphaMod 0.5 give 0.25, while the reverse gives 0.5.
  // Modifying and shifting start from full opacity if none is set yet.
  for (const { kind, value = 0 } of readTransformChain(element)) {
    if (kind === 'alpha') alpha = value
    else if (kind === 'alphaMod') alpha = (alpha ?? 1) * value
    else if (kind === 'alphaOff') alpha = (alpha ?? 1) + value
  }
  // Clamped only at the end, so alphaMod 2 followed by alphaMod 0.25 gives 0.5. Null stays apart
  // from 1, so callers can tell that no opacity was written.
  return alpha === null ? null : Math.min(1, Math.max(0, alpha))
}

/** The colour of a fill element as written, without its transforms; theme colours stay references. */
export function readColorRef(fill: XmlElement | null | undefined): ColorRef | null {
  // The breaks leave only the switch: a colour that lacks its attribute is passed over, and the
  // next child is tried. An unknown preset name, however, ends the search with the lookup's
  // result.
  for (const color of dmlChildren(fill)) {
    const val = getAttr(color, 'val')
    switch (color.name.localName) {
      case 'srgbClr':
        if (val !== null) return `#${val.toUpperCase()}`
        break
      case 'schemeClr':
        if (val !== null) return `scheme:${val}`
        break
      case 'prstClr':
        if (val !== null) return lookupPresetColor(val)
        break
      case 'sysClr': {
        const last = getAttr(color, 'lastClr')
        if (last !== null) return `#${last.toUpperCase()}`
        break
      }
      case 'scrgbClr':
      case 'hslClr':
        // These two kinds need neither theme nor map, and baseColor leaves the transforms out.
        return baseColor(color, null, null)
    }
  }
  return null
}
