import { type ColorTransform, readColorAlpha, readColorTransforms, resolveColor } from '../color/colors'
import type { ThemeContext } from '../color/theme'
import {
  dmlChildren,
  elementText,
  findDmlChild,
  findDmlChildren,
  firstDmlChild,
  getAttr,
  getRelAttr,
  type XmlElement,
} from '../package/xml-tree'
import {
  type Glow,
  type InnerShadow,
  type OuterShadow,
  type Reflection,
  readEffectList,
} from '../shape/effects'
import type { GradientSpec, GradientStop, PatternSpec } from '../shape/fills'
import { isTrue, parseIntOrNull, readPercentAttr, readRectFractions, withoutUndefined } from '../values'
import { isPatternPreset } from '../vocabularies'

/**
 * Character properties. An absent field is one that nobody has set; null stands for a value of its own.
 * Colours are #RRGGBB, or the bare name of a slot that the theme does not fill.
 */
export interface RunFormat {
  /** Points. */
  size?: number
  bold?: boolean
  italic?: boolean
  /** False for none, true for a single line, else the kind as the file names it, such as "wavyHeavy". */
  underline?: boolean | string
  /** Null: as the text. */
  underlineColor?: string | null
  /** As `underline`. */
  strike?: boolean | string
  /** Letter spacing in hundredths of a point. */
  spc?: number
  /** From this size on pairs are kerned, in hundredths of a point. */
  kern?: number
  normalizeHeight?: boolean
  /** Part of the size by which the text is raised; negative below the line. */
  baseline?: number
  cap?: 'none' | 'small' | 'all'
  highlight?: string
  color?: string
  /** What is still to be done to a colour that has stayed a name. */
  colorTransforms?: ColorTransform[]
  textFill?: TextFill
  font?: string
  fontEastAsian?: string
  fontComplexScript?: string
  outline?: TextOutline
  shadow?: TextEffect<OuterShadow>
  innerShadow?: TextEffect<InnerShadow>
  glow?: TextEffect<Glow>
  reflection?: TextEffect<Reflection>
}

export type TextFill = TextGradient | TextPattern | { kind: 'none' } | { kind: 'image'; bytes?: Uint8Array }
type TextGradient = { kind: 'gradient' } & GradientSpec
type TextPattern = { kind: 'pattern' } & PatternSpec & {
    foregroundTransforms?: ColorTransform[]
    backgroundTransforms?: ColorTransform[]
  }

export interface TextOutline {
  widthEmu?: number
  color?: string
  colorTransforms?: ColorTransform[]
  fill?: TextGradient
}

/** A text's effects are those of a shape, but never turn with one. */
type TextEffect<Effect> = Omit<Effect, 'kind' | 'rotateWithShape'> & { colorTransforms?: ColorTransform[] }

/** One item of a paragraph. */
export type RunEntry =
  { kind: 'r'; text: string } | { kind: 'fld'; text: string; type: string | null } | { kind: 'br' }

/** Finds the bytes of a picture by its relationship id. */
export type ImageLoader = (id: string) => Uint8Array | null

/** What one element of run properties says by itself. */
export function readRunFormat(element: XmlElement, context: ThemeContext, images?: ImageLoader): RunFormat {
  const format: RunFormat = {}
  readAttributes(element, format)
  if (element.children.length) readChildren(element, format, context, images)
  return format
}

function readAttributes(element: XmlElement, format: RunFormat): void {
  const integer = (name: string) => parseIntOrNull(getAttr(element, name))
  const flag = (name: string) => {
    const text = getAttr(element, name)
    return text === null ? null : isTrue(text)
  }
  const size = integer('sz')
  set(format, 'size', size === null ? null : size / 100)
  set(format, 'bold', flag('b'))
  set(format, 'italic', flag('i'))
  set(format, 'underline', lineKind(getAttr(element, 'u'), 'none', 'sng'))
  set(format, 'strike', lineKind(getAttr(element, 'strike'), 'noStrike', 'sngStrike'))
  set(format, 'spc', integer('spc'))
  set(format, 'kern', integer('kern'))
  set(format, 'normalizeHeight', flag('normalizeH'))
  set(format, 'baseline', readPercentAttr(element, 'baseline', null))
  const cap = getAttr(element, 'cap')
  if (cap === 'none' || cap === 'small' || cap === 'all') format.cap = cap
}

function readChildren(
  element: XmlElement,
  format: RunFormat,
  context: ThemeContext,
  images?: ImageLoader,
): void {
  const child = (name: string) => findDmlChild(element, name)
  const highlight = readFillColor(child('highlight'), context)
  if (highlight?.startsWith('#')) format.highlight = highlight
  set(format, 'color', readFillColor(child('solidFill'), context))
  set(format, 'colorTransforms', unresolvedColorTransforms(child('solidFill'), context) ?? null)
  set(format, 'textFill', readTextFill(element, context, images))
  if (child('uFillTx')) format.underlineColor = null
  else set(format, 'underlineColor', readFillColor(findDmlChild(child('uFill'), 'solidFill'), context))

  // an empty typeface means that there is none for that script
  set(format, 'font', getAttr(child('latin'), 'typeface') || null)
  set(format, 'fontEastAsian', getAttr(child('ea'), 'typeface') || null)
  set(format, 'fontComplexScript', getAttr(child('cs'), 'typeface') || null)

  const outline = child('ln')
  if (outline) format.outline = readOutline(outline, context)
  const effects = child('effectLst')
  if (effects) readTextEffects(effects, format, context)
}

/** Sets a field unless the file gives no value for it. */
function set<K extends keyof RunFormat>(format: RunFormat, field: K, value: RunFormat[K] | null): void {
  if (value !== null) format[field] = value
}

function lineKind(text: string | null, none: string, single: string): boolean | string | null {
  return text === none ? false : text === single ? true : text
}

function readFillColor(fill: XmlElement | null, { theme, colorMap }: ThemeContext): string | null {
  const color = firstDmlChild(fill)
  const resolved = resolveColor(color, theme, colorMap)
  return resolved ?? (color?.name.localName === 'schemeClr' ? getAttr(color, 'val') : null)
}

/** A colour that was resolved has had its transforms. */
function unresolvedColorTransforms(fill: XmlElement | null, { theme, colorMap }: ThemeContext) {
  const color = firstDmlChild(fill)
  if (!color?.children.length || resolveColor(color, theme, colorMap)) return undefined
  const transforms = readColorTransforms(color)
  return transforms.length ? transforms : undefined
}

function readTextFill(element: XmlElement, context: ThemeContext, images?: ImageLoader): TextFill | null {
  const picture = findDmlChild(element, 'blipFill')
  if (picture) {
    const id = getRelAttr(findDmlChild(picture, 'blip'), 'embed')
    const bytes = id && images?.(id)
    return bytes ? { kind: 'image', bytes } : { kind: 'image' }
  }
  if (findDmlChild(element, 'noFill')) return { kind: 'none' }
  return (
    readTextPattern(findDmlChild(element, 'pattFill'), context) ??
    readTextGradient(findDmlChild(element, 'gradFill'), context)
  )
}

function readTextPattern(fill: XmlElement | null, context: ThemeContext): TextPattern | null {
  const preset = getAttr(fill, 'prst')
  const foreground = readFillColor(findDmlChild(fill, 'fgClr'), context)
  const background = readFillColor(findDmlChild(fill, 'bgClr'), context)
  if (!isPatternPreset(preset) || !foreground || !background) return null
  const foregroundTransforms = unresolvedColorTransforms(findDmlChild(fill, 'fgClr'), context)
  const backgroundTransforms = unresolvedColorTransforms(findDmlChild(fill, 'bgClr'), context)
  const transforms = withoutUndefined({ foregroundTransforms, backgroundTransforms })
  return { kind: 'pattern', preset, foreground, background, ...transforms }
}

/** Text keeps the places of its stops as fractions or per cent, which shapes do not. */
function readTextGradient(fill: XmlElement | null, context: ThemeContext): TextGradient | null {
  const stops = findDmlChildren(findDmlChild(fill, 'gsLst'), 'gs').flatMap((stop): GradientStop[] => {
    const offset = readPercentAttr(stop, 'pos', null)
    const color = readFillColor(stop, context)
    const opacity = readColorAlpha(firstDmlChild(stop)) ?? undefined
    const colorTransforms = unresolvedColorTransforms(stop, context)
    if (offset === null || color === null) return []
    return [withoutUndefined({ offset, color, colorTransforms, opacity })]
  })
  if (!stops.length) return null
  const around = findDmlChild(fill, 'path')
  const path = getAttr(around ?? fill, 'path')
  return {
    kind: 'gradient',
    stops,
    angleDeg: (parseIntOrNull(getAttr(findDmlChild(fill, 'lin'), 'ang')) ?? 0) / 60000,
    path: path === 'circle' || path === 'rect' || path === 'shape' ? path : undefined,
    focus: readRectFractions(findDmlChild(around, 'fillToRect')),
    tileRect: readRectFractions(findDmlChild(fill, 'tileRect')),
  }
}

function readOutline(line: XmlElement, context: ThemeContext): TextOutline {
  const solid = findDmlChild(line, 'solidFill')
  return withoutUndefined({
    widthEmu: parseIntOrNull(getAttr(line, 'w')) ?? undefined,
    color: readFillColor(solid, context) ?? undefined,
    colorTransforms: unresolvedColorTransforms(solid, context),
    fill: readTextGradient(findDmlChild(line, 'gradFill'), context) ?? undefined,
  })
}

function readTextEffects(list: XmlElement, format: RunFormat, context: ThemeContext): void {
  for (const effect of readEffectList(list, context.theme, context.colorMap)) {
    if (effect.kind === 'outerShdw') format.shadow = withTextColor(effect, list, context)
    else if (effect.kind === 'innerShdw') format.innerShadow = withTextColor(effect, list, context)
    else if (effect.kind === 'glow') format.glow = withTextColor(effect, list, context)
    else if (effect.kind === 'reflection') format.reflection = effect
  }
}

function withTextColor<Effect extends OuterShadow | InnerShadow | Glow>(
  effect: Effect,
  list: XmlElement,
  context: ThemeContext,
) {
  const element = findDmlChild(list, effect.kind)
  const color = readFillColor(element, context) ?? effect.color
  const colorTransforms = unresolvedColorTransforms(element, context)
  const changesColor = colorTransforms?.some(({ kind }) => !kind.startsWith('alpha')) // that is its opacity
  return { ...effect, color, ...(changesColor && { colorTransforms }) }
}

/** A paragraph's runs, fields and breaks in order. */
export function readRunEntries(paragraph: XmlElement): RunEntry[] {
  return dmlChildren(paragraph).flatMap((item): RunEntry[] => {
    const text = elementText(findDmlChild(item, 't'))
    switch (item.name.localName) {
      case 'r':
        return [{ kind: 'r', text }]
      case 'fld':
        return [{ kind: 'fld', text, type: getAttr(item, 'type') }]
      case 'br':
        return [{ kind: 'br' }]
      default:
        return []
    }
  })
}
