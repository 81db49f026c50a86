/*
 * Turns the pieces of a text body into lines with a baseline and a sideways offset, all in px.
 * Paragraphs are first broken and stacked from a height of zero; only then can the block be
 * anchored, because its total height decides where it begins. Columns reuse the same stack and cut
 * it up afterwards. One ruler goes through all the steps of a layout and remembers what it has
 * measured. A height alone is found by running the whole layout on a trimmed copy of the input.
 */
import type { TextAnchor } from '../../model/text/text-bodies'
import type { Rect } from '../svg-output'
import { breakParagraph, withoutTrailingSpaces } from './line-breaking'
import type {
  BulletPiece,
  LayoutLine,
  LayoutParagraph,
  LayoutToken,
  LinePlacement,
  MeasureFont,
  MeasureText,
  PieceMetrics,
  PxColumns,
  TextLayoutInput,
  TextLayoutResult,
  TextMetrics,
  TextPiece,
} from './records'
import { effectiveSizePx, lineTurn } from './records'

/** The line is drawn a little lower than its metrics say, as a presentation program does. */
const firstLineNudge = 0.036

/** Breaks the text into lines and places them in the box. */
export function layoutTextBody(input: TextLayoutInput, measure: MeasureText): TextLayoutResult {
  const { box, vert, columns, anchor } = input
  const cx = box.x + box.w / 2
  const cy = box.y + box.h / 2
  // Turned text is laid out in a box with width and height exchanged around the same centre. A box
  // at 100, 50 of 200 × 40 has its centre at 200, 70 and gives an area at 180, -30 of 40 × 200.
  const area = lineTurn(vert) ? { x: cx - box.h / 2, y: cy - box.w / 2, w: box.h, h: box.w } : box
  const ruler = createRuler(measure)
  const { placements, requiredH } =
    vert === 'none' && columns && columns.count >= 2
      ? placeColumns(input, ruler, area, columns, anchor)
      : placeLines(input, ruler, area, anchor)
  const anchorShift = input.anchorCentered ? centringShift(placements, ruler, area) : 0
  // All lines move by the same amount, so their alignment to each other stays. In columns `dx`
  // already holds the column's offset, hence the addition.
  for (const placement of placements) placement.dx += anchorShift
  return { placements, requiredH, vert, cx, cy, anchorShift }
}

/** The height that the text needs. What is empty at its end may hang out of the box. */
export function measureLayoutHeight(input: TextLayoutInput, measure: MeasureText): number {
  // A paragraph of nothing but spaces and breaks counts as empty here. If all are, `end` is -1, no
  // paragraph is left and the height is 0.
  const end = input.paragraphs.findLastIndex(({ pieces }) => pieces.some(piece => piece.text.trim()))
  const paragraphs = input.paragraphs.slice(0, end + 1)
  const last = paragraphs.pop()
  // The last paragraph is copied before its space after is dropped, so the caller's input stays as
  // it was.
  if (last) paragraphs.push({ ...last, spcAftPx: 0 })
  return layoutTextBody({ ...input, paragraphs }, measure).requiredH
}

const wide = /[\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7af]/

/** A rough width for when nobody can measure text. */
export function estimateTextWidth(text: string, font: MeasureFont): TextMetrics {
  let count = 0
  let ems = 0
  // Goes by code points, so a surrogate pair counts once. "ab" at 10 px with 1 px of letter
  // spacing gives 1.1 × 10 + 1 = 12 px.
  for (const character of text) {
    count++
    ems += wide.test(character) ? 1 : 0.55
  }
  return { widthPx: ems * font.sizePx + Math.max(0, count - 1) * font.letterSpacingPx }
}

// Measuring

interface Ruler {
  /** The drawn width of a text in the style of a piece. */
  width(text: string, piece: TextPiece): number
  bulletWidth(text: string, bullet: BulletPiece): number
  metrics(piece: TextPiece): PieceMetrics
}

/** Measures every text once for each font, as long as one layout lasts. */
function createRuler(measure: MeasureText): Ruler {
  const widths = new Map<string, Map<string, number>>()
  const metrics = new Map<string, PieceMetrics>()
  const widthIn = (text: string, font: MeasureFont) => {
    const { family, sizePx, bold, italic, letterSpacingPx, kerning } = font
    // The family stands last because it alone may contain spaces; in front it could blur the
    // borders between the fields.
    const key = `${sizePx} ${bold} ${italic} ${letterSpacingPx} ${kerning} ${family}`
    let known = widths.get(key)
    if (!known) widths.set(key, (known = new Map()))
    let width = known.get(text)
    // Compared with undefined because 0 is a valid width and must not be measured again.
    if (width === undefined) known.set(text, (width = measure(text, font).widthPx))
    return width
  }
  return {
    width: (text, piece) => widthIn(text, { ...measureFontOf(piece), sizePx: effectiveSizePx(piece) }),
    bulletWidth: (text, bullet) => widthIn(text, plainMeasureFont(bullet)),
    metrics(piece) {
      // Letter spacing and kerning are left out of the key: they move letters sideways and don't
      // change heights.
      const key = `${piece.sizePx} ${piece.bold} ${piece.italic} ${piece.family}`
      let known = metrics.get(key)
      if (!known) metrics.set(key, (known = readMetrics(measure('Mg', measureFontOf(piece)), piece.sizePx)))
      return known
    },
  }
}

function measureFontOf({
  family,
  sizePx,
  bold,
  italic,
  letterSpacingPx,
  kerning = true,
}: TextPiece): MeasureFont {
  return { family, sizePx, bold, italic, letterSpacingPx, kerning }
}

function plainMeasureFont({ family, sizePx }: BulletPiece): MeasureFont {
  return { family, sizePx, bold: false, italic: false, letterSpacingPx: 0, kerning: true }
}

function readMetrics({ ascentPx, descentPx, lineGapPx = 0 }: TextMetrics, sizePx: number): PieceMetrics {
  // If either value is missing both are replaced, so that measured and estimated heights don't
  // mix. At 20 px the estimate is 18 + 4.4 + 1.6 = 24 px.
  if (ascentPx === undefined || descentPx === undefined) return usualMetrics(sizePx)
  return { a: ascentPx, d: descentPx, g: lineGapPx }
}

const usualMetrics = (sizePx: number): PieceMetrics => ({
  a: 0.9 * sizePx,
  d: 0.22 * sizePx,
  g: 0.08 * sizePx,
})

// Lines, one below the other

function layoutParagraphs(input: TextLayoutInput, ruler: Ruler, left: number, right: number) {
  const lines: LayoutLine[] = []
  let y = 0
  input.paragraphs.forEach((paragraph, paraIndex) => {
    y += paragraph.spcBefPx
    const margin = left + paragraph.marLpx
    const end = right - paragraph.marRpx
    const indent = margin + paragraph.firstIndentPx
    // A paragraph of breaks or empty pieces shows no bullet, and its first line then starts at the
    // plain indent. Spaces do count as text.
    const hasText = paragraph.pieces.some(piece => !piece.isBreak && piece.text)
    const bullet = hasText ? paragraph.bullet : null
    // Behind its bullet the text begins at the margin, or later if the bullet needs more room
    const firstStart = bullet ? Math.max(margin, indent + bulletWithSpace(bullet, ruler)) : indent
    // With a margin of 36 and a first indent of -36, a bullet 12 px wide with its space leaves the
    // text at 36, while one of 50 px pushes it to 50. Later lines return to 36 in both cases.
    const broken = breakParagraph(
      paragraph,
      input.wrap,
      firstStart - left,
      end - firstStart,
      Math.max(1, end - margin),
      ruler.width,
    )
    ;(broken.length ? broken : [[]]).forEach((tokens, index) => {
      // A paragraph that breaks into nothing still gets one line without tokens, and so keeps its
      // height. The advance and the bullet are filled in below because they are computed from the
      // line's metrics and anchor.
      const line: LayoutLine = {
        tokens,
        paraIndex,
        ...lineMetrics(tokens, paragraph, ruler),
        topY: y,
        advance: 0,
        ...lineAnchor(paragraph, index ? margin : firstStart, end),
        bullet: null,
      }
      if (bullet && !index) line.bullet = { x: bulletX(line, firstStart - indent), b: bullet }
      line.advance = lineAdvance(line, paragraph)
      lines.push(line)
      y += line.advance
    })
    y += paragraph.spcAftPx
  })
  return { lines, height: y }
}

function bulletWithSpace(bullet: BulletPiece, ruler: Ruler): number {
  if (bullet.imageHref) return bullet.sizePx + ruler.bulletWidth(' ', bullet)
  return ruler.bulletWidth(`${bullet.text} `, bullet)
}

function lineMetrics(tokens: LayoutToken[], paragraph: LayoutParagraph, ruler: Ruler) {
  let ascent = 0
  let descent = 0
  let lineGap = 0
  for (const token of tokens) {
    const { piece, isSpace, isBreak } = token
    // Spaces get highlight metrics too, though they are skipped below and can't make a line
    // taller.
    if (piece.highlightHex) token.highlightMetrics = ruler.metrics(piece)
    if (isSpace || isBreak) continue
    const { a, d, g } = ruler.metrics(piece)
    ascent = Math.max(ascent, a)
    descent = Math.max(descent, d)
    lineGap = Math.max(lineGap, g)
  }
  // No ascent means that nothing visible stands on the line. Then a break that has a size decides
  // the height, else the paragraph's fallback size.
  if (ascent) return { ascent, descent, lineGap }
  const lineBreak = tokens.find(token => token.isBreak && token.piece.sizePx > 0)
  const { a, d, g } = lineBreak ? ruler.metrics(lineBreak.piece) : usualMetrics(paragraph.fallbackSizePx)
  return { ascent: a, descent: d, lineGap: g }
}

function lineAnchor({ align }: LayoutParagraph, start: number, end: number) {
  if (align === 'center') return { textAnchor: 'middle' as const, anchorX: (start + end) / 2 }
  if (align === 'right') return { textAnchor: 'end' as const, anchorX: end }
  return { textAnchor: 'start' as const, anchorX: start }
}

/** The bullet keeps its distance to the text, wherever the alignment has put that. */
function bulletX(line: LayoutLine, distance: number): number {
  return lineLeft(line, visibleWidth(line)) - distance
}

function lineAdvance(line: LayoutLine, { lineSpacing, lineAdvanceScale }: LayoutParagraph): number {
  const natural = line.ascent + line.descent + line.lineGap
  const { kind, value } = lineSpacing ?? { kind: 'pct', value: 1 }
  // A "pts" value has already been converted to px. With 1.5 lines, a natural height of 24 and a
  // scale of 0.9 the advance is 32.4 px.
  return (kind === 'pts' ? value : value * natural) * lineAdvanceScale
}

export function visibleWidth(line: LayoutLine): number {
  let width = 0
  for (const token of withoutTrailingSpaces(line.tokens)) width += token.width
  return width
}

/** Where a line of this width begins, before its `dx`. */
export function lineLeft({ anchorX, textAnchor }: LayoutLine, width: number): number {
  return anchorX - (textAnchor === 'end' ? width : textAnchor === 'middle' ? width / 2 : 0)
}

// Places

function placeLines(input: TextLayoutInput, ruler: Ruler, box: Rect, anchor: TextAnchor) {
  const { lines, height } = layoutParagraphs(input, ruler, box.x, box.x + box.w)
  const top = anchorTopY(box, height, anchor, lines[0])
  const placements = lines.map(line => ({ line, baselineY: baseline(top + line.topY, line), dx: 0 }))
  return { placements, requiredH: height }
}

function placeColumns(
  input: TextLayoutInput,
  ruler: Ruler,
  box: Rect,
  { count, gapPx }: PxColumns,
  anchor: TextAnchor,
) {
  // A box 320 px wide with two columns and a gap of 20 gives columns of 150 px, the second one 170
  // px to the right.
  const columnWidth = Math.max(1, (box.w - (count - 1) * gapPx) / count)
  const { lines } = layoutParagraphs(input, ruler, box.x, box.x + columnWidth)
  let column = 0
  let page = 0
  let columnStart: number | null = null
  let requiredH = 0
  const tops = lines.map(line => {
    // Only ascent and descent must fit, so the spacing under a column's last line may hang out.
    // The first line of a column isn't tested, which keeps a line taller than the box from being
    // pushed on without end.
    if (columnStart !== null && line.topY - columnStart + line.ascent + line.descent > box.h) {
      columnStart = null
      column++
      // Text that overflows the last column goes on below the first one.
      if (column === count) {
        column = 0
        page += box.h
      }
    }
    // The column starts at its first line's own top, so paragraph space in front of that line
    // falls away.
    columnStart ??= line.topY
    const top = page + line.topY - columnStart
    requiredH = Math.max(requiredH, top + line.advance)
    return { line, top, dx: column * (columnWidth + gapPx) }
  })
  const blockTop = anchorTopY(box, requiredH, anchor, lines[0])
  const placements = tops.map(({ line, top, dx }) => ({
    line,
    baselineY: baseline(blockTop + top, line),
    dx,
  }))
  return { placements, requiredH }
}

function anchorTopY(box: Rect, height: number, anchor: TextAnchor, first: LayoutLine | undefined): number {
  // Text taller than its box makes this negative: anchored at the bottom it sticks out above,
  // centred it sticks out on both sides.
  const room = box.h - height
  const top = box.y + (anchor === 'bottom' ? room : anchor === 'center' ? room / 2 : 0)
  return top + (first ? firstLineNudge * (first.ascent + first.descent) : 0)
}

/** Wide spacing adds room above and below the letters, tight spacing takes it away above them. */
function baseline(top: number, { advance, ascent, descent, lineGap }: LayoutLine): number {
  // With ascent 18, descent 4 and gap 2, an advance of 36 puts the baseline 25 below the top, and
  // one of 20 puts it 15 below. Both formulas give half the gap where leading equals the gap, so
  // nothing jumps there.
  const leading = advance - ascent - descent
  return top + ascent + (leading < lineGap ? leading - lineGap / 2 : leading / 2)
}

/** How far the block as a whole must move to stand in the middle of the box. */
function centringShift(placements: LinePlacement[], ruler: Ruler, box: Rect): number {
  let left = Number.POSITIVE_INFINITY
  let right = Number.NEGATIVE_INFINITY
  const include = (x: number, width: number) => {
    left = Math.min(left, x)
    right = Math.max(right, x + width)
  }
  for (const { line, dx } of placements) {
    const width = visibleWidth(line)
    // Blank lines are passed over, or their anchor would widen the block. A bullet counts even so.
    if (withoutTrailingSpaces(line.tokens).length) include(lineLeft(line, width) + dx, width)
    if (line.bullet) {
      const { x, b } = line.bullet
      include(x + dx, b.imageHref ? b.sizePx : ruler.bulletWidth(b.text, b))
    }
  }
  // With nothing included the limits are still infinite and the shift is 0. Text from 0 to 80 in a
  // box from 0 to 200 moves by 60.
  return left <= right ? box.x + box.w / 2 - (left + right) / 2 : 0
}
