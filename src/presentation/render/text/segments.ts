import { attr, escapeSvgText, formatCoord } from '../svg-output'
import type { LayoutLine, LayoutToken, PieceMetrics, TextPiece } from './records'
import { baselineShiftPx, effectiveSizePx } from './records'

/** The neighbouring tokens of a line that look the same: what becomes one `tspan`. */
export interface LineSegment {
  text: string
  piece: TextPiece
  width: number
  parts: { text: string; width: number }[]
  isTab: boolean
  highlightMetrics?: PieceMetrics
}

/** Where a line stands, as its `text` element says it. */
export interface LinePosition {
  anchor: LayoutLine['textAnchor']
  x: number
  baselineY: number
  /**
   * In turned lines with upright Chinese characters: how far the middle of the line, on which these stand, lies
   * above the baseline.
   */
  upright?: number
}

export type NextEffectId = (kind: string) => string

export function mergeLineSegments(tokens: LayoutToken[]): LineSegment[] {
  const segments: LineSegment[] = []
  for (const { text, piece, width, isTab = false, highlightMetrics } of tokens) {
    const last = segments.at(-1)
    if (last && !last.isTab && !isTab && sameRunStyle(last.piece, piece)) {
      last.text += text
      last.width += width
      last.parts.push({ text, width })
    } else {
      segments.push({ text, piece, width, parts: [{ text, width }], isTab, highlightMetrics })
    }
  }
  return segments
}

const styleFields = [
  'family',
  'sizePx',
  'bold',
  'italic',
  'letterSpacingPx',
  'kerning',
  'fillHex',
  'outlineHex',
  'outlineWidthPx',
  'underlineHex',
  'highlightHex',
  'underline',
  'strike',
  'baseline',
  'smallCaps',
  'href',
  'hrefTip',
] as const

const effectFields = ['shadow', 'glow', 'innerShadow', 'reflection'] as const

function sameRunStyle(a: TextPiece, b: TextPiece): boolean {
  if (a === b) return true
  return (
    styleFields.every(field => a[field] === b[field]) &&
    effectFields.every(field => sameRecord(a[field], b[field]))
  )
}

function sameRecord(a: object | undefined, b: object | undefined): boolean {
  if (a === b) return true
  if (!a || !b) return false
  const fields = Object.entries(b)
  return (
    Object.keys(a).length === fields.length && fields.every(([name, value]) => Reflect.get(a, name) === value)
  )
}

/** Each segment with the x at which it begins. */
export function placedSegments(segments: LineSegment[], { anchor, x }: LinePosition) {
  let at = x
  if (anchor !== 'start') {
    const width = segments.reduce((sum, segment) => sum + segment.width, 0)
    at -= anchor === 'end' ? width : width / 2
  }
  return segments.map(segment => {
    const place = { segment, x: at }
    at += segment.width
    return place
  })
}

/** Attributes that are numbers, such as lengths in px. */
export function numbers(values: Record<string, number>): string {
  let markup = ''
  for (const name in values) markup += attr(name, formatCoord(values[name]!))
  return markup
}

/** The start tag of a `text` element; `more` are further attributes, each with its leading blank. */
export function textStart({ anchor, x, baselineY, upright }: LinePosition, more = ''): string {
  let place = numbers({ x, y: baselineY - (upright ?? 0) })
  if (upright !== undefined) {
    // The browser's own vertical writing runs down the page, so the text is turned back against its line
    const centre = `${formatCoord(x)} ${formatCoord(baselineY - upright)}`
    place += ` writing-mode="vertical-rl"${attr('transform', `rotate(-90 ${centre})`)}`
  }
  return `<text${place}${attr('text-anchor', anchor)} xml:space="preserve"${more}>`
}

export function segmentTspan({ text, piece, width, isTab }: LineSegment, { upright }: LinePosition): string {
  // A character without width, moved by the advance of the tab.
  if (isTab) return `<tspan${numbers(upright === undefined ? { dx: width } : { dy: width })}>&#8203;</tspan>`
  const { outlineHex, outlineWidthPx = 0, kerning } = piece
  let style = attr('font-family', piece.cssFamily ?? piece.family)
  style += numbers({ 'font-size': effectiveSizePx(piece) })
  style += attr('fill', piece.fillHex)
  if (piece.bold) style += ' font-weight="700"'
  if (piece.italic) style += ' font-style="italic"'
  if (kerning !== undefined) style += attr('font-kerning', kerning ? 'normal' : 'none')
  if (outlineHex && outlineWidthPx > 0) {
    style += attr('stroke', outlineHex) + numbers({ 'stroke-width': outlineWidthPx })
    style += ' paint-order="stroke fill"'
  }
  const lines: string[] = []
  if (piece.underline === 'sng' && !piece.underlineHex) lines.push('underline')
  if (piece.strike === true) lines.push('line-through')
  if (lines.length) style += attr('text-decoration', lines.join(' '))
  if (piece.letterSpacingPx) style += numbers({ 'letter-spacing': piece.letterSpacingPx })
  if (piece.baseline) style += numbers({ 'baseline-shift': baselineShiftPx(piece) })
  return `<tspan${style}>${escapeSvgText(text)}</tspan>`
}

/** A copy that takes the same room but shows nothing. */
export function effectLayerStyle(piece: TextPiece): TextPiece {
  return {
    ...piece,
    outlineHex: undefined,
    shadow: undefined,
    glow: undefined,
    fillHex: 'none',
    underline: 'none',
    strike: false,
  }
}
