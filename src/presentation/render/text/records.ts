/** What the steps of the text engine hand on: prepared paragraphs, styled pieces, laid-out lines. */

import type { ThemeContext } from '../../model/color/theme'
import type { Bullet, BulletDetail, TabStop, TextAlign, TextSpacing } from '../../model/text/paragraph-format'
import type { RunFormat } from '../../model/text/run-format'
import type { TextAnchor } from '../../model/text/text-bodies'
import type { TextBevel } from '../paint/text-bevel'
import type { Rect } from '../svg-output'

/** The font that a text is measured in. */
export interface MeasureFont {
  family: string
  sizePx: number
  bold: boolean
  italic: boolean
  letterSpacingPx: number
  kerning: boolean
}

/** A measurer that gives only the width leaves the line height to the engine's own proportions. */
export interface TextMetrics {
  widthPx: number
  ascentPx?: number
  descentPx?: number
  lineGapPx?: number
}

export type MeasureText = (text: string, font: MeasureFont) => TextMetrics

/** Turns a typeface of the deck into the family that is written and measured. */
export type ResolveFamily = (typeface: string | null | undefined) => string

/** Lines turned clockwise, in "eastAsian" with upright Chinese characters; or letters stacked upright. */
export type VerticalMode = 'none' | 'cw90' | 'cw270' | 'eastAsian' | 'upright'
export type TextEffectKind = 'all' | 'reflection' | 'fill' | 'bevel' | 'innerShadow'

export interface PxColumns {
  count: number
  gapPx: number
}

// Prepared paragraphs, in the deck's own units

/** One run, field or line break ("\n") of a paragraph. */
export interface RunData {
  text: string
  fmt: RunFormat | null
  sizePt: number
  /** Only where the run's language does not use a point. */
  decimalSeparator?: string
  href?: string
  hrefTip?: string
}

export interface ParagraphData {
  runs: RunData[]
  /** Only in a paragraph without any run, field or break. */
  emptySizePt?: number
  align: TextAlign
  level: number
  indent: { leftEmu: number | null; rightEmu: number | null; firstLineEmu: number | null }
  lineSpacing: TextSpacing | null
  /** Per cent means that part of the paragraph's largest font size. */
  spaceBefore: TextSpacing | null
  spaceAfter: TextSpacing | null
  bulletStyle: Bullet | null
  bulletDetail: BulletDetail
  bulletIsPicture: boolean
  bulletImageHref: string | null
  latinLineBreak?: boolean
  tabStops?: TabStop[]
  defaultTabSizeEmu?: number
}

/** A prepared text and the place where it goes. */
export interface TextRenderInput {
  theme: ThemeContext | null
  paraData: ParagraphData[]
  /** The auto-number label of each paragraph, or null. */
  numberLabels: (string | null)[]
  autoFitScale: number
  lineHeightScale: number
  defaultPt: number
  themeFace: string | null
  defaultColor: string
  anchor: TextAnchor
  anchorCentered?: boolean
  wrap: boolean
  /** The text rectangle in EMU. */
  innerX: number
  innerY: number
  innerW: number
  innerH: number
  measure: MeasureText
  resolveFamily?: ResolveFamily
  /** `resolveFamily` gives CSS font lists, which are written as they are. */
  familyIsCssList?: boolean
  vert: VerticalMode
  columns: PxColumns | null
  bevel?: TextBevel | null
  effectsOnly?: boolean
  effectKind?: TextEffectKind
}

// Styled pieces, in px

export const underlineKinds = [
  'words',
  'sng',
  'dbl',
  'heavy',
  'dotted',
  'dottedHeavy',
  'dash',
  'dashHeavy',
  'dashLong',
  'dashLongHeavy',
  'dotDash',
  'dotDashHeavy',
  'dotDotDash',
  'dotDotDashHeavy',
  'wavy',
  'wavyHeavy',
  'wavyDbl',
] as const

export type UnderlineKind = 'none' | (typeof underlineKinds)[number]

/** Makes a paint that spans the ink box of all lines. */
export type PaintFactory = (inkBox: Rect) => { defs: string; fill: string }

/** A text in one style. */
export interface TextPiece {
  text: string
  family: string
  /** The family as a CSS value; absent where `family` already is one. */
  cssFamily?: string
  sizePx: number
  bold: boolean
  italic: boolean
  letterSpacingPx: number
  kerning?: boolean
  /** A colour, or a reference to a paint server. */
  fillHex: string
  fillPaint?: PaintFactory
  underline: UnderlineKind
  underlineHex?: string
  strike: boolean | 'double'
  highlightHex?: string
  outlineHex?: string
  outlineWidthPx?: number
  outlinePaint?: PaintFactory
  shadow?: RunFormat['shadow']
  glow?: RunFormat['glow']
  innerShadow?: RunFormat['innerShadow']
  reflection?: RunFormat['reflection']
  bevel?: TextBevel
  /** Part of the size by which the text is raised; negative lowers it. */
  baseline: number
  /** Lower-case letters of a small-caps run, drawn as smaller capitals. */
  smallCaps?: boolean
  href: string | null
  hrefTip?: string
  decimalSeparator?: string
  isBreak?: boolean
}

export interface BulletPiece {
  text: string
  family: string
  cssFamily?: string
  sizePx: number
  fillHex: string
  imageHref?: string
}

export interface TabStopPx {
  positionPx: number
  alignment: TabStop['alignment']
}

export interface LayoutParagraph {
  pieces: TextPiece[]
  align: 'left' | 'center' | 'right' | 'justify'
  marLpx: number
  marRpx: number
  firstIndentPx: number
  spcBefPx: number
  spcAftPx: number
  /** "pts" is in px here. */
  lineSpacing: TextSpacing | null
  lineAdvanceScale: number
  bullet: BulletPiece | null
  tabStops: TabStopPx[]
  defaultTabSizePx: number
  latinLineBreak?: boolean
  /** Gives a line without visible text its height. */
  fallbackSizePx: number
}

export interface TextLayoutInput {
  /** The text rectangle in px. */
  box: Rect
  anchor: TextAnchor
  anchorCentered: boolean
  wrap: boolean
  vert: VerticalMode
  columns: PxColumns | null
  paragraphs: LayoutParagraph[]
}

// Laid-out lines, in px

/** Ascent, descent and line gap of a font. */
export interface PieceMetrics {
  a: number
  d: number
  g: number
}

/** A part of a line that is never broken. */
export interface LayoutToken {
  text: string
  piece: TextPiece
  width: number
  /** White space and tabs. */
  isSpace: boolean
  isBreak: boolean
  isTab?: boolean
  /** Stays on one line with the token before it. */
  continuesSegment?: boolean
  /** On a tab: the width of the text up to the next tab, and of its part before the decimal separator. */
  tabFieldWidth?: number
  tabDecimalWidth?: number
  highlightMetrics?: PieceMetrics
}

export interface LayoutLine {
  tokens: LayoutToken[]
  paraIndex: number
  ascent: number
  descent: number
  lineGap: number
  /** From the start of the text block. */
  topY: number
  /** To the top of the next line. */
  advance: number
  anchorX: number
  textAnchor: 'start' | 'middle' | 'end'
  bullet: { x: number; b: BulletPiece } | null
}

export interface LinePlacement {
  line: LayoutLine
  baselineY: number
  /** Added to every x of the line: its column and the centring of the block. */
  dx: number
}

export interface TextLayoutResult {
  placements: LinePlacement[]
  requiredH: number
  vert: VerticalMode
  /** The centre of the text rectangle, about which vertical text is turned. */
  cx: number
  cy: number
  anchorShift: number
}

/** By how many degrees the lines are turned. */
export function lineTurn(vert: VerticalMode): 0 | 90 | 270 {
  return vert === 'cw270' ? 270 : vert === 'cw90' || vert === 'eastAsian' ? 90 : 0
}

/** The baseline shift of a piece, up. */
export function baselineShiftPx(piece: TextPiece): number {
  return piece.sizePx * piece.baseline
}

/** The factor by which raised, lowered and small-caps text is drawn smaller than its size. */
export function drawnScale(piece: TextPiece): number {
  return (piece.baseline ? 0.65 : 1) * (piece.smallCaps ? 0.8 : 1)
}

export function effectiveSizePx(piece: TextPiece): number {
  return piece.sizePx * drawnScale(piece)
}
