/** What a paragraph or a run states itself, without anything that it inherits. */

import { resolveColor } from '../color/colors'
import { getThemeContext, type ThemeContext } from '../color/theme'
import { findDmlChild, getAttr, type XmlElement } from '../package/xml-tree'
import { checkTextAlign } from '../vocabularies'
import { type Bullet, type BulletDetail, readBulletDetail, readParagraphProperties } from './paragraph-format'
import { type RunFormat, readRunFormat } from './run-format'
import {
  getParagraph,
  getRun,
  imagesOf,
  levelOf,
  partOf,
  propertiesOf,
  slideOf,
  type TextHolder,
} from './text-bodies'
import { selectParagraphs, type TextRange } from './text-ranges'

export type BulletFormat = Pick<BulletDetail, 'color' | 'sizePct' | 'sizePts' | 'font'>

/** Scheme colours keep their names. */
const noTheme: ThemeContext = { theme: null, colorMap: null }

function statedBy(holder: TextHolder, index: number) {
  const properties = propertiesOf(holder, index)
  return properties ? readParagraphProperties(properties) : {}
}

/** As the file writes it, such as "ctr". */
export const getParagraphAlignment = (holder: TextHolder, index: number) =>
  checkTextAlign(getAttr(propertiesOf(holder, index), 'algn'))

export function getParagraphLevel(holder: TextHolder, index: number): number
export function getParagraphLevel(holder: TextHolder, range: TextRange): number[]
export function getParagraphLevel(holder: TextHolder, selector: number | TextRange): number | number[] {
  if (typeof selector === 'number') return levelOf(getParagraph(holder, selector))
  return selectParagraphs(holder, selector).map(levelOf)
}

export function getParagraphIndents(holder: TextHolder, index: number) {
  const { marL = null, marR = null, indent = null } = statedBy(holder, index)
  return { leftEmu: marL, rightEmu: marR, firstLineEmu: indent }
}

export function getParagraphSpacing(holder: TextHolder, index: number) {
  const { spaceBefore = null, spaceAfter = null } = statedBy(holder, index)
  return { spaceBefore, spaceAfter }
}

export const getBulletStyle = (holder: TextHolder, index: number): Bullet | null =>
  statedBy(holder, index).bullet ?? null

export function getBulletFormat(holder: TextHolder, index: number): BulletFormat {
  const properties = propertiesOf(holder, index)
  const resolve = (color: XmlElement) => resolveColor(color, getThemeContext(slideOf(holder)).theme)
  const detail = properties ? readBulletDetail(properties, resolve) : {}
  const { color = null, sizePct = null, sizePts = null, font = null } = detail
  return { color, sizePct, sizePts, font }
}

export function getRunFormat(holder: TextHolder, index: number, run: number): RunFormat | null {
  const properties = findDmlChild(getRun(holder, index, run), 'rPr')
  return properties && readRunFormat(properties, noTheme, imagesOf(holder))
}

export function getEndParagraphFormat(paragraph: XmlElement): RunFormat | null {
  const properties = partOf(paragraph, 'endParaRPr')
  return properties && readRunFormat(properties, noTheme)
}
