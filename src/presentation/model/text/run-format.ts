import type { ColorTransform } from '../color/colors'
import type { ThemeContext } from '../color/theme'
import type { XmlElement } from '../package/xml-tree'
import type { GradientSpec } from '../shape/fills'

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

/** How colours resolve, and where a picture in the text finds its bytes. */
export interface RunFormatContext extends ThemeContext {
  images?: (relationshipId: string) => Uint8Array | null
}

export function readRunFormat(element: XmlElement, context?: RunFormatContext): RunFormat {
  throw new Error('not written yet')
}

export function readRunEntries(paragraph: XmlElement): RunEntry[] {
  throw new Error('not written yet')
}
