/*
 * Writes the boxes behind highlighted text and the lines under and through it, as SVG markup for
 * the merged segments of one line. Both emitters take the left edge of a segment from
 * `placedSegments` and lift the baseline by the piece's shift, so the marks follow raised and
 * lowered text. An underline is first split into stretches, and each stretch becomes straight
 * lines or a wavy path. Offsets grow with the effective size, and thicknesses too, down to a
 * minimum that keeps small text legible.
 */
import { attr, formatCoord } from '../svg-output'
import type { TextPiece } from './records'
import { baselineShiftPx, drawnScale, effectiveSizePx } from './records'
import type { LinePosition, LineSegment } from './segments'
import { numbers, placedSegments } from './segments'

const maxWaveArcs = 1000

/** The coloured boxes behind highlighted text. */
export function emitHighlightRects(segments: LineSegment[], position: LinePosition): string {
  let markup = ''
  for (const { segment, x } of placedSegments(segments, position)) {
    const { piece, width, highlightMetrics } = segment
    if (!piece.highlightHex || !highlightMetrics || width <= 0) continue
    const { a, d } = highlightMetrics
    const scale = drawnScale(piece)
    // SVG's y axis points down, so the shift and the ascent are subtracted to reach the top of the
    // box.
    const y = position.baselineY - baselineShiftPx(piece) - a * scale
    markup += `<rect${numbers({ x, y, width, height: (a + d) * scale })}${attr('fill', piece.highlightHex)}/>`
  }
  return markup
}

/** The underlines and strikes that `text-decoration` cannot draw. */
export function emitDecorationLines(segments: LineSegment[], position: LinePosition): string {
  let markup = ''
  for (const { segment, x } of placedSegments(segments, position)) {
    const { piece, width, isTab } = segment
    if (width <= 0) continue
    const size = effectiveSizePx(piece)
    const baselineY = position.baselineY - baselineShiftPx(piece)
    if (piece.strike === 'double' && !isTab) {
      // At a size of 20 the thickness is 1, and the two lines lie 7 and 5 above the baseline with
      // a gap of 1 between them.
      const thickness = Math.max(0.6, 0.05 * size)
      for (const offset of [-thickness, thickness]) {
        markup += straightLine(x, x + width, baselineY - 0.3 * size + offset, piece.fillHex, thickness)
      }
    }
    const { underline } = piece
    // A plain single underline is drawn here just when it has a colour of its own.
    if (underline === 'none' || (underline === 'sng' && !piece.underlineHex)) continue
    for (const span of underlineSegments(segment, x)) {
      markup += underlineMarkup(piece, span.x, span.x + span.width, baselineY)
    }
  }
  return markup
}

/** The stretches that are underlined: for "words", all but the spaces. */
function underlineSegments({ piece, parts, width }: LineSegment, x: number): { x: number; width: number }[] {
  if (piece.underline !== 'words') return [{ x, width }]
  const spans: { x: number; width: number }[] = []
  let at = x
  let joined = false
  // Neighbouring parts with text grow one stretch, and a blank part ends it, while `at` moves on
  // over both. From x = 100, the widths 10 ("ab"), 4 (space) and 12 ("cd") give stretches at 100
  // and 114.
  for (const part of parts) {
    const last = spans.at(-1)
    if (!part.text.trim()) joined = false
    else if (joined && last) last.width += part.width
    else {
      spans.push({ x: at, width: part.width })
      joined = true
    }
    at += part.width
  }
  return spans
}

function underlineMarkup(piece: TextPiece, x0: number, x1: number, baselineY: number): string {
  const size = effectiveSizePx(piece)
  const kind = piece.underline
  const offsets = kind === 'dbl' || kind === 'wavyDbl' ? [-0.08 * size, 0.08 * size] : [0]
  if (kind.startsWith('wavy')) {
    return offsets.map(offset => wavyUnderlinePath(x0, x1, baselineY, piece, offset)).join('')
  }
  const dashes = underlineDashArray(piece)
  const more = dashes ? attr('stroke-dasharray', dashes) : ''
  const color = piece.underlineHex ?? piece.fillHex
  const y = baselineY + 0.12 * size
  return offsets
    .map(offset => straightLine(x0, x1, y + offset, color, underlineThickness(piece), more))
    .join('')
}

function straightLine(x0: number, x1: number, y: number, color: string, width: number, more = ''): string {
  const place = numbers({ x1: x0, y1: y, x2: x1, y2: y, 'stroke-width': width })
  return `<line${place}${attr('stroke', color)}${more}/>`
}

function underlineThickness(piece: TextPiece): number {
  const size = effectiveSizePx(piece)
  return /heavy$/i.test(piece.underline) ? Math.max(1, 0.09 * size) : Math.max(0.6, 0.06 * size)
}

const dashPatterns = new Map([
  ['dotted', [1.5, 3]],
  ['dash', [5, 3]],
  ['dashLong', [9, 3]],
  ['dotDash', [1.5, 3, 6, 3]],
  ['dotDotDash', [1.5, 3, 1.5, 3, 6, 3]],
])

/** The dashes of an underline; null for a solid one. */
function underlineDashArray(piece: TextPiece): string | null {
  // Heavy kinds share the dashes of their light ones. The pattern is in tenths of the size: 'dash'
  // at size 20 gives 10 on, 6 off.
  const pattern = dashPatterns.get(piece.underline.replace(/Heavy$/, ''))
  const unit = effectiveSizePx(piece) / 10
  return pattern?.map(length => formatCoord(length * unit)).join(' ') ?? null
}

function wavyUnderlinePath(x0: number, x1: number, baselineY: number, piece: TextPiece, offset = 0): string {
  const size = effectiveSizePx(piece)
  const amplitude = Math.max(0.6, 0.045 * size)
  // The arcs widen on long lines so that the path stays within about `maxWaveArcs`. At size 20 an
  // arc is 1.8 wide, but over a stretch of 3600 it becomes 3.6.
  const halfWave = Math.max(Math.max(2, 0.18 * size) / 2, (x1 - x0) / maxWaveArcs)
  const y = baselineY + 0.12 * size + offset
  let d = `M${formatCoord(x0)} ${formatCoord(y)}`
  // The last arc is cut at `x1`, and the tolerance of 0.01 keeps rounding from adding a tiny extra
  // one. A quadratic curve rises just half way to its control point, so the visible wave is half
  // of `amplitude` high.
  for (let x = x0, up = true; x < x1 - 0.01; up = !up) {
    const next = Math.min(x1, x + halfWave)
    d += ` Q${formatCoord((x + next) / 2)} ${formatCoord(up ? y - amplitude : y + amplitude)}`
    d += ` ${formatCoord(next)} ${formatCoord(y)}`
    x = next
  }
  const stroke = attr('stroke', piece.underlineHex ?? piece.fillHex)
  return `<path${attr('d', d)}${stroke}${numbers({ 'stroke-width': underlineThickness(piece) })} fill="none"/>`
}
