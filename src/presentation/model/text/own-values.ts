/** What a text body, a paragraph or a run states itself, without anything that it inherits. */

import { resolveColor } from '../color/colors'
import { getThemeContext, type ThemeContext } from '../color/theme'
import type { ShapeHandle } from '../deck/handles'
import { findDmlChild, getAttr, type XmlElement } from '../package/xml-tree'
import { parseIntOrNull } from '../values'
import { checkTextAlign } from '../vocabularies'
import {
  type Bullet,
  type BulletDetail,
  readBulletDetail,
  readFirstBullet,
  readParagraphProperties,
} from './paragraph-format'
import { type RunEntry, type RunFormat, readRunEntries, readRunFormat } from './run-format'
import {
  bodyPropertiesOf,
  getParagraph,
  getParagraphs,
  getRun,
  getRunClickAction,
  getTextBodyOf,
  getTextItems,
  imagesOf,
  levelOf,
  partOf,
  propertiesOf,
  readAnchor,
  readAutofitParams,
  readVerticalText,
  slideOf,
  type TextColumns,
  type TextHolder,
  type TextInsets,
} from './text-bodies'
import { getTextBodyListStyle, readBodyProperties } from './text-inheritance'
import { selectParagraphs, type TextRange } from './text-ranges'

export type BulletFormat = Pick<BulletDetail, 'color' | 'sizePct' | 'sizePts' | 'font'>

/** Scheme colours keep their names. */
const noTheme: ThemeContext = { theme: null, colorMap: null }

// The body

export const getAutofitParams = (shape: ShapeHandle) => readAutofitParams(bodyPropertiesOf(shape.element))
export const getTextAnchor = (shape: ShapeHandle) => readAnchor(bodyPropertiesOf(shape.element))
export const getTextVert = (shape: ShapeHandle) => readVerticalText(bodyPropertiesOf(shape.element))
export const getShapeListStyle = (shape: ShapeHandle) => getTextBodyListStyle(shape.snapshot)

/**
 * Null without an a:bodyPr. The list passed on holds this shape alone, so no layout or master adds
 * a value, and a side that is not stated stays null.
 */
export function getTextInsets(shape: ShapeHandle): TextInsets | null {
  return bodyPropertiesOf(shape.element) && readBodyProperties([shape]).margins
}

export function getTextColumns(shape: ShapeHandle): TextColumns | null {
  const properties = bodyPropertiesOf(shape.element)
  // A missing or unreadable count becomes 0 and so gives null, whatever the gap says. There is no
  // upper limit here: 17 is returned as 17.
  const count = parseIntOrNull(getAttr(properties, 'numCol')) ?? 0
  const gapEmu = parseIntOrNull(getAttr(properties, 'spcCol'))
  // Without a readable spcCol the gapEmu key is left out altogether, not set to undefined.
  return count < 1 ? null : { count, ...(gapEmu !== null && { gapEmu }) }
}

// Paragraphs

function statedBy(holder: TextHolder, index: number) {
  // A wrong index throws in propertiesOf. A paragraph that exists but has no a:pPr gives an empty
  // object, which the callers turn into nulls.
  const properties = propertiesOf(holder, index)
  return properties ? readParagraphProperties(properties) : {}
}

/** As the file writes it, such as "ctr". */
export const getParagraphAlignment = (holder: TextHolder, index: number) =>
  checkTextAlign(getAttr(propertiesOf(holder, index), 'algn'))

export function getParagraphLevel(holder: TextHolder, index: number): number
export function getParagraphLevel(holder: TextHolder, range: TextRange): number[]
/**
 * An index gives one level and throws if there is no such paragraph. A range gives a level for
 * each paragraph that selectParagraphs returns, in that order, and a bad range throws a
 * RangeError.
 */
export function getParagraphLevel(holder: TextHolder, selector: number | TextRange): number | number[] {
  if (typeof selector === 'number') return levelOf(getParagraph(holder, selector))
  return selectParagraphs(holder, selector).map(levelOf)
}

export function getParagraphIndents(holder: TextHolder, index: number) {
  // Fields that are not stated are missing from the result of statedBy, hence the defaults. A
  // stated 0 or a negative first line, such as -5, is kept.
  const { marL = null, marR = null, indent = null } = statedBy(holder, index)
  return { leftEmu: marL, rightEmu: marR, firstLineEmu: indent }
}

export function getParagraphSpacing(holder: TextHolder, index: number) {
  const { spaceBefore = null, spaceAfter = null } = statedBy(holder, index)
  return { spaceBefore, spaceAfter }
}

/**
 * Does not go through statedBy, where a later bullet replaces an earlier one: for a buChar
 * followed by a buNone this gives the character, statedBy gives "none".
 */
export const getBulletStyle = (holder: TextHolder, index: number): Bullet | null =>
  readFirstBullet(propertiesOf(holder, index))

export function getBulletFormat(holder: TextHolder, index: number): BulletFormat {
  const properties = propertiesOf(holder, index)
  // Unlike the run formats below, bullet colours are resolved against the theme of the slide, so
  // accent1 comes back as a hex value. No colour map is passed. The theme is looked up only when a
  // buClr is there to be resolved.
  const resolve = (color: XmlElement) => resolveColor(color, getThemeContext(slideOf(holder)).theme)
  const detail = properties ? readBulletDetail(properties, resolve) : {}
  // Null covers both a detail that is not stated and one that follows the text, as the flags that
  // tell them apart are dropped here.
  const { color = null, sizePct = null, sizePts = null, font = null } = detail
  return { color, sizePct, sizePts, font }
}

// Runs

export type FormattedEntry = RunEntry & { format: RunFormat | null }

/** The runs, fields and breaks of one paragraph, or of each paragraph of a shape. */
export function getParagraphRuns(holder: TextHolder, index: number): FormattedEntry[]
export function getParagraphRuns(shape: ShapeHandle): FormattedEntry[][]
export function getParagraphRuns(holder: TextHolder, index?: number): FormattedEntry[] | FormattedEntry[][] {
  // Compared with undefined because 0 is a valid index.
  if (index === undefined) return getParagraphs(getTextBodyOf(holder)).map(formattedEntries)
  return formattedEntries(getParagraph(holder, index))
}

function formattedEntries(paragraph: XmlElement): FormattedEntry[] {
  // Both lists take the r, fld and br children in document order, so an entry and its element
  // share the same place. Should one of them skip a kind that the other keeps, the formats would
  // move to the wrong entries.
  const items = getTextItems(paragraph)
  return readRunEntries(paragraph).map((entry, place) => {
    const properties = findDmlChild(items[place], 'rPr')
    // No image loader is passed, so a picture fill is reported here without its bytes;
    // getRunFormat passes one.
    return { ...entry, format: properties && readRunFormat(properties, noTheme) }
  })
}

/** The address of a link that leaves the deck, as the file has it. */
export function getRunHyperlink(shape: ShapeHandle, index: number, run: number): string | null {
  const action = getRunClickAction(shape, index, run)
  // A run without a link and a jump to a slide both give null.
  return action?.kind === 'url' ? action.url : null
}

/**
 * Here `run` counts the a:r elements only, so it is not a place in the list from getParagraphRuns
 * once a field or break comes before. Null means that the run has no a:rPr; an empty a:rPr gives
 * an empty object.
 */
export function getRunFormat(holder: TextHolder, index: number, run: number): RunFormat | null {
  const properties = findDmlChild(getRun(holder, index, run), 'rPr')
  return properties && readRunFormat(properties, noTheme, imagesOf(holder))
}

/**
 * Takes the paragraph itself, not its holder, so there is no slide from which to load a picture
 * fill.
 */
export function getEndParagraphFormat(paragraph: XmlElement): RunFormat | null {
  const properties = partOf(paragraph, 'endParaRPr')
  return properties && readRunFormat(properties, noTheme)
}
