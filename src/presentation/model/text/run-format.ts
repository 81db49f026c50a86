import {
  type ColorTransform,
  colorTransformsField,
  readColorAlpha,
  readColorTransforms,
  resolveColor,
} from '../color/colors'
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
import { readEffectList } from '../shape/effects'
import type { GradientSpec, GradientStop } from '../shape/fills'
import { isTrue, parseIntOrNull, readPercentAttr, readRectFractions } from '../values'
import { isPatternPreset, luminanceShorthand } from '../vocabularies'

/**
 * Character properties. An absent field is one that nobody has set; null stands for a value of its own.
 * Colours are #RRGGBB, or the bare name of a theme slot where none could be resolved.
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
  /** Only beside a colour that could not be resolved. */
  colorTransforms?: ColorTransform[]
  textFill?: TextFill
  font?: string
  fontEastAsian?: string
  fontComplexScript?: string
  outline?: TextOutline
  shadow?: TextShadow
  innerShadow?: TextInnerShadow
  glow?: TextGlow
  reflection?: TextReflection
}

export type TextFill = TextGradient | TextPattern | { kind: 'none' } | { kind: 'image'; bytes?: Uint8Array }

export type TextGradient = { kind: 'gradient' } & GradientSpec

export interface TextPattern {
  kind: 'pattern'
  preset: string
  foreground: string
  background: string
  foregroundTransforms?: ColorTransform[]
  backgroundTransforms?: ColorTransform[]
}

export interface TextOutline {
  widthEmu?: number
  color?: string
  colorTransforms?: ColorTransform[]
  fill?: TextGradient
}

export interface TextInnerShadow {
  /** Empty when the file gives none. */
  color: string
  colorTransforms?: ColorTransform[]
  opacity?: number
  blurEmu: number
  offsetEmu: number
  angleDeg: number
}

export interface TextShadow extends TextInnerShadow {
  alignment?: string
  rotateWithShape?: boolean
  scaleX?: number
  scaleY?: number
  skewX?: number
  skewY?: number
}

export interface TextGlow {
  color: string
  colorTransforms?: ColorTransform[]
  opacity?: number
  radiusEmu: number
}

export interface TextReflection {
  blurEmu: number
  offsetEmu: number
  angleDeg: number
  /** Where the reflection ends; `startOpacity` at the text. */
  opacity?: number
  startOpacity?: number
  startPosition?: number
  endPosition?: number
  fadeDirection?: number
  alignment?: string
  rotateWithShape?: boolean
  scaleX?: number
  scaleY?: number
  skewX?: number
  skewY?: number
}

/** One item of a paragraph, with the format that it states itself. */
export type RunEntry =
  | { kind: 'r'; text: string; format: RunFormat | null }
  | { kind: 'fld'; text: string; format: RunFormat | null; type: string | null }
  | { kind: 'br'; format: RunFormat | null }

/** Finds the bytes of a picture by its relationship id. */
export type ImageLoader = (id: string) => Uint8Array | null

/** What one element of run properties says by itself. Without a context only its sRGB colours are #RRGGBB. */
export function readRunFormat(element: XmlElement, context?: ThemeContext, images?: ImageLoader): RunFormat {
  const format: RunFormat = {}
  readCharacterAttributes(element, format)
  if (element.children.length) readCharacterChildren(element, format, context, images)
  return format
}

function readCharacterAttributes(element: XmlElement, format: RunFormat): void {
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

function readCharacterChildren(
  element: XmlElement,
  format: RunFormat,
  context?: ThemeContext,
  images?: ImageLoader,
): void {
  const highlight = findDmlChild(element, 'highlight')
  const marked = highlight && readFillColorValue(highlight, context)
  if (!context || marked?.startsWith('#')) set(format, 'highlight', marked)

  const solid = findDmlChild(element, 'solidFill')
  if (solid) Object.assign(format, readPaint(solid, context))
  set(format, 'textFill', readTextFill(element, context, images))

  const underline = findDmlChild(findDmlChild(element, 'uFill'), 'solidFill')
  if (findDmlChild(element, 'uFillTx')) format.underlineColor = null
  else if (underline) set(format, 'underlineColor', readFillColorValue(underline, context))

  // an empty typeface means that there is none for that script
  set(format, 'font', getAttr(findDmlChild(element, 'latin'), 'typeface') || null)
  set(format, 'fontEastAsian', getAttr(findDmlChild(element, 'ea'), 'typeface') || null)
  set(format, 'fontComplexScript', getAttr(findDmlChild(element, 'cs'), 'typeface') || null)

  const outline = findDmlChild(element, 'ln')
  if (outline) format.outline = readOutline(outline, context)
  const effects = findDmlChild(element, 'effectLst')
  if (effects) Object.assign(format, readTextEffects(effects, context))
}

/** Sets a field unless the file gives no value for it. */
function set<K extends keyof RunFormat>(format: RunFormat, field: K, value: RunFormat[K] | null): void {
  if (value !== null && value !== undefined) format[field] = value
}

function lineKind(text: string | null, none: string, single: string): boolean | string | null {
  return text === none ? false : text === single ? true : text
}

/**
 * The colour of a fill: #RRGGBB, or the bare name of a theme slot that does not resolve. Without a context
 * nothing but sRGB colours and slot names can be told.
 */
export function readFillColorValue(fill: XmlElement, context?: ThemeContext): string | null {
  const color = firstDmlChild(fill)
  if (!color) return null
  const resolved = context && resolveColor(color, context.theme, context.colorMap)
  if (resolved) return resolved
  const value = getAttr(color, 'val')
  if (color.name.localName === 'schemeClr') return value
  return !context && color.name.localName === 'srgbClr' && value ? `#${value.toUpperCase()}` : null
}

/** A fill's colour and, where it could not be resolved, the changes that it still needs. */
function readPaint(fill: XmlElement, context?: ThemeContext): Pick<RunFormat, 'color' | 'colorTransforms'> {
  const color = readFillColorValue(fill, context)
  if (color === null) return {}
  const transforms = context && color.startsWith('#') ? [] : colorTransformsOf(fill)
  return transforms.length ? { color, colorTransforms: transforms } : { color }
}

function colorTransformsOf(fill: XmlElement): ColorTransform[] {
  const color = firstDmlChild(fill)
  return color ? readColorTransforms(color) : []
}

function readTextFill(element: XmlElement, context?: ThemeContext, images?: ImageLoader): TextFill | null {
  const picture = findDmlChild(element, 'blipFill')
  if (picture) {
    const id = getRelAttr(findDmlChild(picture, 'blip'), 'embed')
    const bytes = id && images?.(id)
    return bytes ? { kind: 'image', bytes } : { kind: 'image' }
  }
  if (findDmlChild(element, 'noFill')) return { kind: 'none' }
  const pattern = findDmlChild(element, 'pattFill')
  const gradient = findDmlChild(element, 'gradFill')
  return (pattern && readTextPattern(pattern, context)) ?? (gradient && readTextGradient(gradient, context))
}

export function readTextGradient(fill: XmlElement, context?: ThemeContext): TextGradient | null {
  const stops = findDmlChildren(findDmlChild(fill, 'gsLst'), 'gs').flatMap(stop => readStop(stop, context))
  if (!stops.length) return null
  const linear = findDmlChild(fill, 'lin')
  const around = findDmlChild(fill, 'path')
  const path = getAttr(around ?? fill, 'path')
  const turns = getAttr(fill, 'rotWithShape')
  const focus = readRectFractions(findDmlChild(around, 'fillToRect'))
  const tileRect = readRectFractions(findDmlChild(fill, 'tileRect'))
  return {
    kind: 'gradient',
    stops,
    angleDeg: (parseIntOrNull(getAttr(linear, 'ang')) ?? 0) / 60000,
    ...(linear && { scaled: isTrue(getAttr(linear, 'scaled')) }),
    ...(turns !== null && { rotateWithShape: turns !== '0' && turns !== 'false' }),
    ...((path === 'circle' || path === 'rect' || path === 'shape') && { path }),
    ...(focus && { focus }),
    ...(tileRect && { tileRect }),
  }
}

function readStop(stop: XmlElement, context?: ThemeContext): GradientStop[] {
  const offset = readPercentAttr(stop, 'pos', null)
  const element = firstDmlChild(stop)
  const color = readFillColorValue(stop, context)
  if (offset === null || !element || color === null) return []
  const colorTransforms = readColorTransforms(element)
  const opacity = readColorAlpha(element)
  const brightness = luminanceShorthand(colorTransforms)
  return [
    {
      offset,
      color,
      ...(colorTransforms.length && { colorTransforms }),
      ...(opacity !== null && { opacity }),
      ...(brightness !== undefined && { brightness }),
      ...(context && color.startsWith('#') && { resolvedColor: color }),
    },
  ]
}

export function readTextPattern(fill: XmlElement, context?: ThemeContext): TextPattern | null {
  const preset = getAttr(fill, 'prst')
  const front = findDmlChild(fill, 'fgClr')
  const back = findDmlChild(fill, 'bgClr')
  const foreground = front && readFillColorValue(front, context)
  const background = back && readFillColorValue(back, context)
  if (!isPatternPreset(preset) || !foreground || !background) return null
  const foregroundTransforms = colorTransformsOf(front)
  const backgroundTransforms = colorTransformsOf(back)
  return {
    kind: 'pattern',
    preset,
    foreground,
    background,
    ...(foregroundTransforms.length && { foregroundTransforms }),
    ...(backgroundTransforms.length && { backgroundTransforms }),
  }
}

function readOutline(line: XmlElement, context?: ThemeContext): TextOutline {
  const widthEmu = parseIntOrNull(getAttr(line, 'w'))
  const solid = findDmlChild(line, 'solidFill')
  const gradient = findDmlChild(line, 'gradFill')
  const fill = gradient && readTextGradient(gradient, context)
  return {
    ...(widthEmu !== null && { widthEmu }),
    ...(solid && readPaint(solid, context)),
    ...(fill && { fill }),
  }
}

type TextEffects = Pick<RunFormat, 'shadow' | 'innerShadow' | 'glow' | 'reflection'>

function readTextEffects(list: XmlElement, context?: ThemeContext): TextEffects {
  const effects: TextEffects = {}
  for (const effect of readEffectList(list, context?.theme ?? null, context?.colorMap ?? null)) {
    switch (effect.kind) {
      case 'outerShdw': {
        const { kind, distEmu: offsetEmu, ...shadow } = effect
        effects.shadow = { ...shadow, offsetEmu, ...readEffectPaint(list, kind, context) }
        break
      }
      case 'innerShdw': {
        const { kind, distEmu: offsetEmu, ...shadow } = effect
        effects.innerShadow = { ...shadow, offsetEmu, ...readEffectPaint(list, kind, context) }
        break
      }
      case 'glow': {
        const { kind, ...glow } = effect
        effects.glow = { ...glow, ...readEffectPaint(list, kind, context) }
        break
      }
      case 'reflection': {
        const { kind: _, distEmu: offsetEmu, ...reflection } = effect
        effects.reflection = { ...reflection, offsetEmu }
        break
      }
    }
  }
  return effects
}

/** The effect's colour as that of a text: where it does not resolve, the slot and what it still needs. */
function readEffectPaint(list: XmlElement, kind: string, context?: ThemeContext): Partial<TextGlow> {
  const element = findDmlChild(list, kind)
  const color = element && readFillColorValue(element, context)
  return color ? { color, ...colorTransformsField(element, context) } : {}
}

/** A paragraph's runs, fields and breaks in order. */
export function readRunEntries(paragraph: XmlElement): RunEntry[] {
  return dmlChildren(paragraph).flatMap((item): RunEntry[] => {
    const properties = findDmlChild(item, 'rPr')
    const format = properties && readRunFormat(properties)
    const text = elementText(findDmlChild(item, 't'))
    switch (item.name.localName) {
      case 'r':
        return [{ kind: 'r', text, format }]
      case 'fld':
        return [{ kind: 'fld', text, format, type: getAttr(item, 'type') }]
      case 'br':
        return [{ kind: 'br', format }]
      default:
        return []
    }
  })
}
