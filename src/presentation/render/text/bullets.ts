/*
 * Builds the mark that stands before a paragraph, with its text, family, pixel size and fill, or
 * null when the paragraph shows none. `bulletText` picks the mark first, and its null ends the
 * work before anything is resolved. Whatever the bullet's own settings leave open comes from the
 * first run with text, then from the defaults of the input.
 */
import { resolvePaintColor } from '../paint/colors'
import { pxPerPt } from '../svg-output'
import { familyOf } from './fonts'
import type { BulletPiece, ParagraphData, TextRenderInput } from './records'
import { replaceSymbols } from './symbols'

/** The bullet or number of a paragraph. Its size, colour and font follow the first run that shows text. */
export function buildBulletPiece(
  input: TextRenderInput,
  paragraph: ParagraphData,
  numberLabel: string | null,
): BulletPiece | null {
  const { color, font, fontFollowText, sizePct, sizePts } = paragraph.bulletDetail
  const run = paragraph.runs.find(({ text }) => text && text !== '\n')
  const face = (fontFollowText ? run?.fmt?.font : font) || 'Arial'
  const text = bulletText(paragraph, numberLabel, face)
  if (text === null) return null
  const textSizePt = run?.sizePt ?? input.defaultPt
  // `sizePct` is a plain factor and wins over `sizePts`: 0.5 beside 20 pt text gives 10 pt.
  const sizePt = sizePct === null ? (sizePts ?? textSizePt) : textSizePt * sizePct
  const piece: BulletPiece = {
    text,
    ...familyOf(input, face),
    sizePx: sizePt * input.autoFitScale * pxPerPt,
    fillHex: color
      ? resolvePaintColor(color, input.theme, '#000000')
      : resolvePaintColor(run?.fmt?.color, input.theme, input.defaultColor),
  }
  if (paragraph.bulletImageHref) piece.imageHref = paragraph.bulletImageHref
  return piece
}

function bulletText(paragraph: ParagraphData, numberLabel: string | null, font: string): string | null {
  const { bulletStyle, bulletIsPicture, level } = paragraph
  if (bulletIsPicture) return '■'
  if (numberLabel) return numberLabel
  if (bulletStyle && typeof bulletStyle === 'object' && 'char' in bulletStyle) {
    return replaceSymbols(bulletStyle.char, font, '•')
  }
  if (bulletStyle === 'bullet') return '•'
  // Reached when no style is set: level 1 gets '◦', deeper ones '▪', and level 0 no bullet.
  if (bulletStyle === 'none' || level <= 0) return null
  return level === 1 ? '◦' : '▪'
}
