import type { ParagraphData } from './records'

/** The auto-number label of each paragraph, or null. */
export function computeNumberLabels(_paragraphs: Pick<ParagraphData, 'bulletStyle' | 'level'>[]): (string | null)[] {
  throw new Error('not written yet')
}
