import type { ThemeContext } from '../../model/color/theme'
import { resolvePaintColor } from '../paint/colors'
import type { ParagraphData, RunData } from './records'
import { replaceSymbols } from './symbols'

/** The size, colour and font of a bullet follow the first run that shows text. */
export function firstTextRun(paragraph: ParagraphData): RunData | undefined {
  return paragraph.runs.find(run => run.text && run.text !== '\n')
}

/** The text of a paragraph's bullet; null where it has none. */
export function bulletText(paragraph: ParagraphData, numberLabel: string | null): string | null {
  const { bulletStyle, level } = paragraph
  if (paragraph.bulletIsPicture) return '■'
  if (numberLabel) return numberLabel
  if (bulletStyle && typeof bulletStyle === 'object' && 'char' in bulletStyle) {
    return replaceSymbols(bulletStyle.char, bulletFont(paragraph), '•')
  }
  return bulletStyle === 'bullet' || (bulletStyle !== 'none' && level > 0) ? defaultBulletChar(level) : null
}

export function bulletFont(paragraph: ParagraphData): string {
  const { font, fontFollowText } = paragraph.bulletDetail
  return (fontFollowText ? firstTextRun(paragraph)?.fmt?.font : font) || 'Arial'
}

export function bulletSizePt(paragraph: ParagraphData, defaultPt: number): number {
  const { sizePct, sizePts } = paragraph.bulletDetail
  const textSize = firstTextRun(paragraph)?.sizePt ?? defaultPt
  return sizePct === null ? (sizePts ?? textSize) : textSize * sizePct
}

export function bulletColorOf(
  paragraph: ParagraphData,
  theme: ThemeContext | null,
  defaultColor: string,
): string {
  const { color } = paragraph.bulletDetail
  if (color) return resolvePaintColor(color, theme, '#000000')
  return resolvePaintColor(firstTextRun(paragraph)?.fmt?.color, theme, defaultColor)
}

function defaultBulletChar(level: number): string {
  return level <= 0 ? '•' : level === 1 ? '◦' : '▪'
}
