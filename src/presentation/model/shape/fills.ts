import {
  type ColorRef,
  type ColorTransform,
  readColorAlpha,
  readColorRef,
  readColorTransforms,
  resolveColor,
} from '../color/colors'
import { getThemeContext, type ThemeContext } from '../color/theme'
import type { ShapeHandle, ShapeSnapshot } from '../deck/handles'
import { memberElements } from '../deck/shape-tree'
import {
  childElements,
  dmlChildren,
  findDmlChild,
  findDmlChildren,
  findPmlChild,
  firstDmlChild,
  getAttr,
  type XmlElement,
} from '../package/xml-tree'
import { isTrue, parseIntOrNull, type RectFractions, readRectFractions } from '../values'
import { isPatternPreset, luminanceShorthand } from '../vocabularies'
import { inheritedPlaceholders, placeholderPartName } from './inherited-placeholders'
import { getStyleFillRef } from './style-matrix'

/** "background" shows the slide's background through the shape; "inherit" means that nobody has set a fill. */
export type ShapeFill =
  | { kind: 'solid'; color: ColorRef }
  | { kind: 'none' | 'gradient' | 'pattern' | 'image' | 'background' | 'inherit' }

export interface GradientStop {
  /** 0 at the start, 1 at the end. */
  offset: number
  color: ColorRef
  colorTransforms?: ColorTransform[]
  opacity?: number
  /** Positive lightens, negative darkens. */
  brightness?: number
  /** #RRGGBB with all transforms applied; absent where the theme has no such colour. */
  resolvedColor?: string
}

export interface GradientSpec {
  /** In the order of the file, which need not be that of their offsets. */
  stops: GradientStop[]
  angleDeg: number
  tileRect?: RectFractions
  rotateWithShape?: boolean
  scaled?: boolean
  /** Absent for a linear gradient. */
  path?: 'circle' | 'rect' | 'shape'
  focus?: RectFractions
}

export interface PatternSpec {
  preset: string
  /** #RRGGBB, as the background. */
  foreground: string
  background: string
}

export interface PatternOptions {
  /** A plain colour of the theme comes as the name of its slot. */
  preserveTheme?: boolean
}

const fillKinds = new Map<string, Exclude<ShapeFill['kind'], 'background' | 'inherit'>>([
  ['noFill', 'none'],
  ['solidFill', 'solid'],
  ['gradFill', 'gradient'],
  ['pattFill', 'pattern'],
  ['blipFill', 'image'],
])

export const getFillEffective = (shape: ShapeHandle) => describeFill(findFill(shape).fill)

/** What the shape states itself; "inherit" also where it leaves the fill to its group. */
export const getOwnFill = (shape: ShapeHandle) => describeFill(ownFill(shape))

/** The shape's own gradient, whose colours stay references. */
export function getShapeGradient(shape: ShapeHandle): GradientSpec | null {
  return readGradientFill(findDmlChild(findPmlChild(shape.element, 'spPr'), 'gradFill'), null)
}

function describeFill(fill: StatedFill): ShapeFill {
  if (fill === 'background') return { kind: 'background' }
  const kind = fill && fillKinds.get(fill.name.localName)
  if (!kind) return { kind: 'inherit' }
  return kind === 'solid' ? { kind, color: readColorRef(fill) ?? '' } : { kind }
}

/** #RRGGBB of a solid fill, or null. */
export function getFillColorEffective(shape: ShapeHandle): string | null {
  const { theme, colorMap } = getThemeContext(shape.slide)
  return resolveColor(solidColorElement(shape), theme, colorMap)
}

/** The opacity of a solid fill, or null where its colour says nothing of it. */
export function getFillOpacityEffective(shape: ShapeHandle): number | null {
  return readColorAlpha(solidColorElement(shape))
}

function solidColorElement(shape: ShapeHandle): XmlElement | null {
  return firstDmlChild(effectiveFill(shape, 'solidFill'))
}

export function getGradientFillEffective(shape: ShapeHandle): GradientSpec | null {
  return readGradientFill(effectiveFill(shape, 'gradFill'), getThemeContext(shape.slide))
}

export function getPatternFillEffective(shape: ShapeHandle, options?: PatternOptions): PatternSpec | null {
  const fill = effectiveFill(shape, 'pattFill')
  if (!fill) return null
  const pattern = readPatternFill(fill, getThemeContext(shape.slide), options)
  return isPatternPreset(pattern.preset) ? pattern : { ...pattern, preset: 'pct50' }
}

/** The `a:blipFill` that a shape shows, and the part among whose relationships its image is. */
export function getImageFillEffective(shape: ShapeHandle): { fill: XmlElement; partName: string } | null {
  const fill = effectiveFill(shape, 'blipFill')
  return fill && { fill, partName: findFill(shape).partName ?? shape.slide.partName }
}

function effectiveFill(shape: ShapeHandle, name: string): XmlElement | null {
  const { fill } = findFill(shape)
  return fill !== 'background' && fill?.name.localName === name ? fill : null
}

type StatedFill = XmlElement | 'background' | null

interface FoundFill {
  fill: StatedFill
  /** The theme, layout or master, where the fill is not from the shape's own part. */
  partName?: string | null
}

const foundFills = new WeakMap<XmlElement, FoundFill>()

/** The fill element that a shape shows, wherever it comes from. Kept by shape: each detail of a fill asks for it. */
function findFill(shape: ShapeHandle): FoundFill {
  let found = foundFills.get(shape.element)
  if (!found) {
    found = searchFill(shape)
    foundFills.set(shape.element, found)
  }
  return found
}

function searchFill(shape: ShapeHandle): FoundFill {
  const own = ownFill(shape)
  if (own === 'background') return { fill: own }
  if (own?.name.localName === 'grpFill') return { fill: getGroupFill(shape) }
  if (own && (own.name.localName !== 'gradFill' || stopsOf(own).length)) return { fill: own }
  const theme = getThemeContext(shape.slide).partName
  if (own) return { fill: withStyleColors(own, shape), partName: theme }
  const styled = getStyleFillRef(shape)
  if (styled && fillKinds.has(styled.name.localName)) return { fill: styled, partName: theme }
  for (const placeholder of inheritedPlaceholders(shape)) {
    const fill = ownFill(placeholder)
    if (fill === 'background' || (fill && fill.name.localName !== 'grpFill')) {
      return { fill, partName: placeholderPartName(shape, placeholder) }
    }
  }
  return { fill: null }
}

const stopsOf = (fill: XmlElement | null) => findDmlChildren(findDmlChild(fill, 'gsLst'), 'gs')

/** A gradient may state its direction alone, and leave its colours to the shape's style. */
function withStyleColors(gradient: XmlElement, shape: ShapeHandle): XmlElement {
  const styled = getStyleFillRef(shape)
  if (styled?.name.localName !== 'gradFill') return styled ?? gradient
  const hasDirection = findDmlChild(gradient, 'lin') ?? findDmlChild(gradient, 'path')
  const taken = hasDirection ? findDmlChildren(styled, 'gsLst') : styled.children
  return { ...gradient, children: [...taken, ...gradient.children] }
}

function ownFill({ element }: Pick<ShapeSnapshot, 'element'>): StatedFill {
  return isTrue(getAttr(element, 'useBgFill')) ? 'background' : fillAmong(findPmlChild(element, 'spPr'))
}

function fillAmong(properties: XmlElement | null): XmlElement | null {
  const isFill = ({ name }: XmlElement) => fillKinds.has(name.localName) || name.localName === 'grpFill'
  return dmlChildren(properties).find(isFill) ?? null
}

/** The fill of the nearest group around the shape that has one of its own. */
function getGroupFill(shape: ShapeHandle): XmlElement | null {
  const parents = groupParentMap(shape)
  for (let group = parents.get(shape.element); group; group = parents.get(group)) {
    const fill = fillAmong(findPmlChild(group, 'grpSpPr'))
    if (fill && fill.name.localName !== 'grpFill') return fill
  }
  return null
}

const groupParents = new WeakMap<ShapeSnapshot[], Map<XmlElement, XmlElement>>()

/** From every member of a group on the shape's slide to that group. */
function groupParentMap(shape: ShapeHandle): Map<XmlElement, XmlElement> {
  const { shapes } = shape.slide.part
  let parents = groupParents.get(shapes)
  if (!parents) {
    parents = new Map()
    for (const { kind, element } of shapes) {
      if (kind === 'group') for (const member of memberElements(element)) parents.set(member, element)
    }
    groupParents.set(shapes, parents)
  }
  return parents
}

const gradientPaths = ['circle', 'rect', 'shape'] as const
const isNotFalse = (text: string) => text !== '0' && text !== 'false'

/** Null for a gradient without a single usable stop. */
export function readGradientFill(fill: XmlElement | null, context: ThemeContext | null): GradientSpec | null {
  const stops = stopsOf(fill).flatMap(stop => readStop(stop, context))
  if (!stops.length) return null
  const linear = findDmlChild(fill, 'lin')
  const around = findDmlChild(fill, 'path')
  const path = gradientPaths.find(name => name === getAttr(around, 'path'))
  const focus = path && readRectFractions(findDmlChild(around, 'fillToRect'))
  const tileRect = readRectFractions(findDmlChild(fill, 'tileRect'))
  const turns = getAttr(fill, 'rotWithShape')
  const scaled = getAttr(linear, 'scaled')
  return {
    stops,
    angleDeg: (parseIntOrNull(getAttr(linear, 'ang')) ?? 0) / 60000,
    ...(tileRect && { tileRect }),
    ...(turns !== null && { rotateWithShape: isNotFalse(turns) }),
    ...(scaled !== null && { scaled: isNotFalse(scaled) }),
    ...(path && { path }),
    ...(focus && { focus }),
  }
}

function readStop(stop: XmlElement, context: ThemeContext | null): GradientStop[] {
  const position = parseIntOrNull(getAttr(stop, 'pos'))
  const color = readColorRef(stop)
  const element = firstDmlChild(stop)
  if (position === null || color === null || !element) return []
  const transforms = readColorTransforms(element)
  const brightness = luminanceShorthand(transforms)
  const toldApart = [
    'alpha',
    'alphaMod',
    'alphaOff',
    ...(brightness === undefined ? [] : ['lumMod', 'lumOff']),
  ]
  const opacity = readColorAlpha(element)
  const resolvedColor = context && resolveColor(element, context.theme, context.colorMap)
  return [
    {
      offset: position / 100000,
      color,
      ...(transforms.some(({ kind }) => !toldApart.includes(kind)) && { colorTransforms: transforms }),
      ...(opacity !== null && { opacity }),
      ...(brightness !== undefined && { brightness }),
      ...(resolvedColor && { resolvedColor }),
    },
  ]
}

/** The preset is as the file has it; "pct50" stands for a missing one. */
export function readPatternFill(
  fill: XmlElement,
  { theme, colorMap }: ThemeContext,
  { preserveTheme }: PatternOptions = {},
): PatternSpec {
  const colorOf = (name: string) => {
    for (const color of dmlChildren(findDmlChild(fill, name))) {
      const keepsName = preserveTheme && color.name.localName === 'schemeClr' && !childElements(color).length
      const found = (keepsName && getAttr(color, 'val')) || resolveColor(color, theme, colorMap)
      if (found) return found
    }
    return null
  }
  return {
    preset: getAttr(fill, 'prst') ?? 'pct50',
    foreground: colorOf('fgClr') ?? '#000000',
    background: colorOf('bgClr') ?? '#FFFFFF',
  }
}
