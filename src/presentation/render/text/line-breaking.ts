import type { LayoutParagraph, LayoutToken, TabStopPx, TextPiece } from './records'

/** The drawn width of a text in the style of a piece. */
type PieceWidth = (text: string, piece: TextPiece) => number

const whitespace = '\\t\\n\\v\\f\\r \\u00a0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000\\ufeff'
const chunk = new RegExp(`\\t|[${whitespace.slice(2)}]+|[^${whitespace}]+`, 'g')
const blank = new RegExp(`^[${whitespace}]`)

export const cjk =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\u4dbf\u4e00-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6]/
const closing = /^[、。，．・）」』】〉》”’！？：；ー〜…,.!?:;)\]}]+$/
const opening = /^[（「『【〈《“‘([{]+$/

/** Behind a hyphen or dash inside a word. */
const hyphenBreak = /(?<=[\p{L}\p{N}][-\u2010\u2013\u2014])(?=[\p{L}\p{N}])/u

const fitTolerancePx = 0.5
const tabTolerancePx = 0.01

/**
 * Cuts a text where a line may end inside it: between CJK characters, but never before closing or after
 * opening punctuation. Text without CJK characters is one segment.
 */
function splitCjkText(text: string): string[] {
  if (!cjk.test(text)) return [text]
  const parts: string[] = []
  let inRun = false
  for (const character of text) {
    const isCjk = cjk.test(character)
    if (inRun && !isCjk) parts[parts.length - 1] += character
    else parts.push(character)
    inRun = !isCjk
  }
  const segments: string[] = []
  for (const part of parts) {
    const last = segments.at(-1)
    if (last !== undefined && (closing.test(part) || opening.test(last)))
      segments[segments.length - 1] += part
    else segments.push(part)
  }
  return segments
}

/** Breaks a paragraph into lines. The first begins `firstOffset` from the left edge of the box. */
export function breakParagraph(
  paragraph: LayoutParagraph,
  wrap: boolean,
  firstOffset: number,
  firstWidth: number,
  laterWidth: number,
  width: PieceWidth,
): LayoutToken[][] {
  const tokens = tokenise(paragraph, wrap, laterWidth, width)
  measureTabFields(tokens, width)
  return breakLines(tokens, wrap, firstWidth, laterWidth, paragraph, firstOffset)
}

// Tokens

interface Chunk {
  text: string
  piece: TextPiece
}

function tokenise(
  paragraph: LayoutParagraph,
  wrap: boolean,
  maxWidth: number,
  width: PieceWidth,
): LayoutToken[] {
  const tokens: LayoutToken[] = []
  let pending: Chunk[] = []
  const flush = () => {
    if (pending.length) addWord(tokens, pending, paragraph, wrap, maxWidth, width)
    pending = []
  }
  for (const piece of paragraph.pieces) {
    if (piece.isBreak) {
      flush()
      tokens.push({ text: '', piece, width: 0, isSpace: false, isBreak: true })
      continue
    }
    for (const text of piece.text.match(chunk) ?? []) {
      if (!blank.test(text)) {
        pending.push({ text, piece })
        continue
      }
      flush()
      if (text === '\t')
        tokens.push({ text: '', piece, width: 0, isSpace: true, isBreak: false, isTab: true })
      else tokens.push({ text, piece, width: width(text, piece), isSpace: true, isBreak: false })
    }
  }
  flush()
  return tokens
}

/** Adds a text without white space, which may run over several pieces. */
function addWord(
  tokens: LayoutToken[],
  chunks: Chunk[],
  paragraph: LayoutParagraph,
  wrap: boolean,
  maxWidth: number,
  width: PieceWidth,
): void {
  let at = 0
  let used = 0
  const word = chunks.map(part => part.text).join('')
  for (const segment of splitCjkText(word).flatMap(text => text.split(hyphenBreak))) {
    const parts: LayoutToken[] = []
    let segmentWidth = 0
    for (let left = segment.length; left > 0; ) {
      const { text: source, piece } = chunks[at]!
      const text = source.slice(used, used + left)
      left -= text.length
      used += text.length
      if (used === source.length) {
        at++
        used = 0
      }
      const token = { text, piece, width: width(text, piece), isSpace: false, isBreak: false }
      parts.push(parts.length ? { ...token, continuesSegment: true } : token)
      segmentWidth += token.width
    }
    // A word wider than a line may end a line anywhere.
    const tooWide = segmentWidth > maxWidth || (paragraph.latinLineBreak && !cjk.test(segment))
    if (!(wrap && tooWide && segment.length > 1)) {
      tokens.push(...parts)
      continue
    }
    for (const { text, piece } of parts) {
      for (const character of text) {
        const token = {
          text: character,
          piece,
          width: width(character, piece),
          isSpace: false,
          isBreak: false,
        }
        tokens.push(token)
      }
    }
  }
}

/** Tells every tab how wide the text is that it has to place. */
function measureTabFields(tokens: LayoutToken[], width: PieceWidth): void {
  if (!tokens.some(token => token.isTab)) return
  let field = 0
  let beforeDecimal = 0
  for (const token of tokens.toReversed()) {
    if (token.isTab || token.isBreak) {
      if (token.isTab) {
        token.tabFieldWidth = field
        token.tabDecimalWidth = beforeDecimal
      }
      field = 0
      beforeDecimal = 0
      continue
    }
    field += token.width
    const point = token.text.indexOf(token.piece.decimalSeparator ?? '.')
    if (point < 0) beforeDecimal += token.width
    else beforeDecimal = point ? width(token.text.slice(0, point), token.piece) : 0
  }
}

// Lines

function breakLines(
  tokens: LayoutToken[],
  wrap: boolean,
  firstWidth: number,
  laterWidth: number,
  paragraph: LayoutParagraph,
  firstOffset: number,
): LayoutToken[][] {
  const lines: LayoutToken[][] = []
  const segmentWidths = measureSegments(tokens)
  let line: LayoutToken[] = []
  let x = 0
  let hasText = false

  const closeLine = () => {
    const last = line.at(-1)
    const visible = withoutTrailingSpaces(line)
    lines.push(!visible.length && last?.isBreak ? [last] : visible)
    line = []
    x = 0
    hasText = false
  }

  tokens.forEach((token, index) => {
    if (token.isBreak) {
      line.push(token)
      closeLine()
      return
    }
    if (token.isTab)
      token.width = tabWidth(token, x + (lines.length ? paragraph.marLpx : firstOffset), paragraph)
    if (!token.isSpace) {
      const limit = (lines.length ? laterWidth : firstWidth) + fitTolerancePx
      if (wrap && hasText && !token.continuesSegment && x + segmentWidths[index]! > limit) closeLine()
      hasText = true
    }
    line.push(token)
    x += token.width
  })
  const rest = withoutTrailingSpaces(line)
  const last = tokens.at(-1)
  // Decks push a title up or down with breaks at its ends
  if (last?.isBreak) lines.push([last])
  else if (rest.length) lines.push(rest)
  return lines
}

/** For each token its width with that of the tokens that must follow it on the same line. */
function measureSegments(tokens: LayoutToken[]): number[] {
  const widths: number[] = new Array(tokens.length)
  for (let i = tokens.length - 1; i >= 0; i--) {
    widths[i] = tokens[i]!.width + (tokens[i + 1]?.continuesSegment ? widths[i + 1]! : 0)
  }
  return widths
}

/** What is left of a line without the spaces and breaks at its end. */
export function withoutTrailingSpaces(tokens: LayoutToken[]): LayoutToken[] {
  return tokens.slice(0, tokens.findLastIndex(token => !token.isSpace && !token.isBreak) + 1)
}

/**
 * How far a tab moves a pen that stands `pen` from the left edge of the box. The left margin is a stop too: behind a
 * number typed by hand the text begins where its later lines do.
 */
function tabWidth(tab: LayoutToken, pen: number, paragraph: LayoutParagraph): number {
  const { marLpx, tabStops } = paragraph
  const stop = nextTabStop(tabStops, pen + tabTolerancePx)
  if (marLpx > pen + tabTolerancePx && !(stop && stop.positionPx < marLpx)) return marLpx - pen
  if (!stop) {
    const size = paragraph.defaultTabSizePx
    return size > 0 ? (Math.floor(pen / size) + 1) * size - pen : 0
  }
  const field = tab.tabFieldWidth ?? 0
  const shifts = { left: 0, center: field / 2, right: field, decimal: tab.tabDecimalWidth ?? 0 }
  return Math.max(0, stop.positionPx - shifts[stop.alignment] - pen)
}

/** The first stop behind a position. Decks list their stops in ascending order. */
function nextTabStop(stops: TabStopPx[], position: number): TabStopPx | undefined {
  let low = 0
  let high = stops.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (stops[middle]!.positionPx > position) high = middle
    else low = middle + 1
  }
  return stops[low]
}
