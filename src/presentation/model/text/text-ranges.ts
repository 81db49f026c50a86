import { paragraphPlainText } from '../deck/shape-tree'
import type { XmlElement } from '../package/xml-tree'
import { getParagraph, getParagraphs, getTextBodyOf, type TextHolder } from './text-bodies'

/** UTF-16 offsets into a body's text, in which a line feed stands for each break and between paragraphs. */
export interface TextRange {
  start: number
  end: number
}

/** The paragraph of an index, or those that a range touches. */
export function selectParagraphs(holder: TextHolder, selector: number | TextRange): XmlElement[] {
  if (typeof selector === 'number') return [getParagraph(holder, selector)]
  const paragraphs = getParagraphs(getTextBodyOf(holder))
  const texts = paragraphs.map(paragraphPlainText)
  checkUtf16Range(texts.join('\n'), selector, 'paragraph level')
  const { start, end } = selector
  let next = 0
  return paragraphs.filter((_, index) => {
    const from = next
    next += texts[index]!.length + 1
    return start < next && (start === end ? start >= from : end > from)
  })
}

/** Throws unless the range lies in the text and cuts no character in two. */
export function checkUtf16Range(text: string, { start, end }: TextRange, label: string): void {
  const isBoundary = (at: number) =>
    Number.isInteger(at) && at >= 0 && at <= text.length && (text.codePointAt(at - 1) ?? 0) <= 0xffff
  if (!isBoundary(start) || !isBoundary(end) || end < start) {
    throw new RangeError(`${label}: range must contain valid UTF-16 boundaries within the text`)
  }
}
