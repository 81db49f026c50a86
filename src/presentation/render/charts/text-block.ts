import { type Attributes, type ChartFrame, drawChartText, estimateWidth } from './frame'

/** From one line of a title or legend to the next, in font sizes. */
export const lineHeight = 1.2

/** A word with the blanks after it, or one character of a script that breaks anywhere. */
const unbreakable = /[^\s\u2e80-\ud7a3]+\s*|.\s*/gsu

/** On the wide side, since a line that is longer than we think would leave the frame. */
export function generousWidth(text: string, size: number, bold = false): number {
  const capitals = text.match(/\p{Lu}/gu)?.length ?? 0
  return (estimateWidth(text, size) + 0.15 * size * capitals) * (bold ? 1.1 : 1)
}

/** Breaks a text into at most `most` lines of `room` px; where more would follow, the last ends in "…". */
export function wrapText(text: string, room: number, size: number, bold: boolean, most: number): string[] {
  const fits = (line: string) => generousWidth(line.trimEnd(), size, bold) <= room
  const words = (text.match(unbreakable) ?? []).flatMap(word => (fits(word) ? word : [...word]))
  const lines: string[] = []
  let line = ''
  for (const word of words) {
    if (line && !fits(line + word)) {
      if (lines.length + 1 >= most) {
        const kept = [...line.trimEnd()]
        while (kept.length > 1 && !fits(`${kept.join('')}…`)) kept.pop()
        return [...lines, `${kept.join('')}…`]
      }
      lines.push(line.trimEnd())
      line = ''
    }
    line += word
  }
  return [...lines, line.trimEnd()]
}

/** Draws lines one below the other; `y` is the centre line of the first. */
export function drawTextLines(
  frame: ChartFrame,
  x: number,
  y: number,
  size: number,
  attributes: Attributes,
  lines: string[],
): string {
  return lines
    .map((line, index) => drawChartText(frame, x, y + index * lineHeight * size, attributes, line))
    .join('')
}
