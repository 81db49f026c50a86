import { resolveColor } from '../color/colors'
import { getThemeContext, type ThemeContext, type ThemeFonts } from '../color/theme'
import { isCellHandle, type ShapeHandle, type ShapeSnapshot } from '../deck/handles'
import { findPlaceholderMatch, getLayoutMaster, getSlideLayout } from '../deck/layouts'
import { getPresentationRoot } from '../deck/presentation'
import { findDmlChild, findPmlChild, getAttr, type XmlElement } from '../package/xml-tree'
import { inheritedPlaceholders } from '../shape/inherited-placeholders'
import { getStyleFontRef } from '../shape/style-matrix'
import { parseIntOrNull } from '../values'
import {
  type BulletDetail,
  type ParagraphProperties,
  readBulletDetail,
  readParagraphProperties,
  readStatedBoolean,
  type StatedParagraphProperties,
} from './paragraph-format'
import { type ImageLoader, type RunFormat, readRunFormat } from './run-format'
import {
  type AutoFit,
  type AutoFitParams,
  bodyPropertiesOf,
  getTextBodyOf,
  imagesOf,
  itemAt,
  levelOf,
  paragraphAt,
  partOf,
  readAnchor,
  readAutofit,
  readAutofitParams,
  readVerticalText,
  requireTextBody,
  slideOf,
  type TextAnchor,
  type TextColumns,
  type TextHolder,
  type TextInsets,
  type VerticalText,
} from './text-bodies'

/** A run, field or break by its place among its own kind; null is the paragraph's end. */
export type RunSelector = number | { fieldIndex: number } | { breakIndex: number } | null

export interface BodyProperties {
  anchor: TextAnchor | null
  anchorCentered: boolean | null
  autoFit: AutoFit | null
  autoFitParams: AutoFitParams | null
  columns: TextColumns | null
  wrap: 'square' | 'none' | null
  vert: VerticalText | null
  margins: TextInsets
}

/**
 * The format in which a run is drawn. The nearest level that sets a field wins: the run, its paragraph, the
 * shape's list style and its style's font; then, for a placeholder, its twins on the layout and the master and
 * the master's text styles; for any other shape, the presentation's default style.
 */
export function getRunFormatEffective(
  shape: ShapeHandle,
  paragraphIndex: number,
  selector: RunSelector,
): RunFormat {
  const context = getThemeContext(shape.slide)
  const body = requireTextBody(shape)
  const level = levelOf(paragraphAt(body, paragraphIndex))
  let format = resolveTextBodyRunFormat(body, paragraphIndex, selector, context, imagesOf(shape))
  format = mergeRunFormat(format, getStyleFontRef(shape))
  for (const style of getInheritedStyles(shape)) {
    const defaults = getListLevelRunDefaults(style, level)
    if (defaults) format = mergeRunFormat(format, readRunFormat(defaults, context))
  }
  return context.fonts ? withThemeFonts(format, context.fonts, isTitle(shape) ? 'title' : 'text') : format
}

/** What a text body itself says of one of its items; all there is for a table cell. */
export function resolveTextBodyRunFormat(
  body: XmlElement,
  paragraphIndex: number,
  selector: RunSelector,
  context: ThemeContext,
  images: ImageLoader,
): RunFormat {
  const paragraph = paragraphAt(body, paragraphIndex)
  const levels = [
    selector === null
      ? partOf(paragraph, 'endParaRPr')
      : findDmlChild(selectItem(paragraph, paragraphIndex, selector), 'rPr'),
    findDmlChild(partOf(paragraph, 'pPr'), 'defRPr'),
    getListLevelRunDefaults(partOf(body, 'lstStyle'), levelOf(paragraph)),
  ]
  return levels.reduce<RunFormat>(
    (format, level) => (level ? mergeRunFormat(format, readRunFormat(level, context, images)) : format),
    {},
  )
}

function selectItem(paragraph: XmlElement, index: number, selector: NonNullable<RunSelector>): XmlElement {
  if (typeof selector === 'number') return itemAt(paragraph, index, 'r', selector)
  return 'fieldIndex' in selector
    ? itemAt(paragraph, index, 'fld', selector.fieldIndex)
    : itemAt(paragraph, index, 'br', selector.breakIndex)
}

/** The nearer format with what it leaves open taken from the farther one. A colour or a fill closes both. */
export function mergeRunFormat(nearer: RunFormat, farther: RunFormat): RunFormat {
  const { color, colorTransforms: _, textFill, ...rest } = farther
  const merged: RunFormat = { ...rest, ...nearer }
  if (nearer.color === undefined && nearer.textFill === undefined) {
    if (color !== undefined) merged.color = color
    else if (textFill !== undefined) merged.textFill = textFill
  }
  return merged
}

const fontFields = [
  ['font', 'Latin'],
  ['fontEastAsian', 'EastAsian'],
  ['fontComplexScript', 'ComplexScript'],
] as const

const fontTokens = new Map<string | undefined, keyof ThemeFonts>([
  ['+mj-lt', 'majorLatin'],
  ['+mn-lt', 'minorLatin'],
  ['+mj-ea', 'majorEastAsian'],
  ['+mn-ea', 'minorEastAsian'],
  ['+mj-cs', 'majorComplexScript'],
  ['+mn-cs', 'minorComplexScript'],
])

/**
 * Puts the theme's typefaces for their names ("+mn-lt") and where no font is set. A name that the theme does
 * not fill stays in a shape; in a cell the body font of the same script stands in.
 */
export function withThemeFonts(
  format: RunFormat,
  fonts: ThemeFonts,
  place: 'title' | 'text' | 'cell',
): RunFormat {
  const filled = { ...format }
  for (const [field, script] of fontFields) {
    const own = format[field]
    const token = fontTokens.get(own)
    const usual = fonts[`${place === 'title' ? 'major' : 'minor'}${script}`] ?? undefined
    if (token) filled[field] = fonts[token] ?? (place === 'cell' ? usual : own)
    else if (own === undefined) filled[field] = usual
  }
  return filled
}

const isTitle = ({ snapshot: { placeholderType } }: ShapeHandle) =>
  placeholderType === 'title' || placeholderType === 'ctrTitle'

/** The paragraph's properties by the same levels as its runs; cells stop at their own list style. */
export function getParagraphPropertiesEffective(
  holder: TextHolder,
  paragraphIndex: number,
): ParagraphProperties {
  const { theme, colorMap } = getThemeContext(slideOf(holder))
  const body = getTextBodyOf(holder)
  const paragraph = paragraphAt(body, paragraphIndex)
  const level = levelOf(paragraph)
  const styles = [partOf(body, 'lstStyle'), ...(isCellHandle(holder) ? [] : getInheritedStyles(holder))]
  let properties: StatedParagraphProperties = {}
  let bulletDetail: Partial<BulletDetail> = {}
  for (const element of [partOf(paragraph, 'pPr'), ...styles.map(style => getListLevelProps(style, level))]) {
    if (!element) continue
    properties = { ...readParagraphProperties(element), ...properties }
    bulletDetail = {
      ...readBulletDetail(element, color => resolveColor(color, theme, colorMap)),
      ...bulletDetail,
    }
  }
  return {
    align: null,
    marL: null,
    marR: null,
    indent: null,
    lineSpacing: null,
    spaceBefore: null,
    spaceAfter: null,
    rtl: null,
    bullet: null,
    ...properties,
    level,
    bulletDetail: {
      color: null,
      colorFollowText: false,
      sizePct: null,
      sizePts: null,
      sizeFollowText: false,
      font: null,
      fontFollowText: false,
      ...bulletDetail,
    },
  }
}

/** How the text stands in its shape: by the shape, then its twins on the layout and the master. */
export function getBodyPropertiesEffective(shape: ShapeHandle): BodyProperties {
  return readBodyProperties([shape, ...inheritedPlaceholders(shape, findPlaceholderMatch)])
}

/** By the first of these shapes that states each. */
export function readBodyProperties(shapes: Pick<ShapeSnapshot, 'element'>[]): BodyProperties {
  const elements = shapes.map(({ element }) => bodyPropertiesOf(element))
  const first = <T>(read: (element: XmlElement) => T | null): T | null => {
    for (const element of elements) {
      const value = element && read(element)
      if (value !== null) return value
    }
    return null
  }
  const fitting = elements.find(element => readAutofit(element)) ?? null
  const vertical = first(
    element => readVerticalText(element) ?? (getAttr(element, 'vert') === 'horz' ? 'horz' : null),
  )
  const inset = (name: string) => first(element => parseIntOrNull(getAttr(element, name)))
  return {
    anchor: first(readAnchor),
    anchorCentered: first(element => readStatedBoolean(element, 'anchorCtr')),
    autoFit: readAutofit(fitting),
    autoFitParams: readAutofit(fitting) === 'normal' ? readAutofitParams(fitting) : null,
    columns: columnsOf(
      first(element => integerIn(element, 'numCol', 1, 16)),
      first(element => integerIn(element, 'spcCol', 0, Number.MAX_SAFE_INTEGER)),
    ),
    wrap: first(element => {
      const wrap = getAttr(element, 'wrap')
      return wrap === 'square' || wrap === 'none' ? wrap : null
    }),
    vert: vertical === 'horz' ? null : vertical,
    margins: { left: inset('lIns'), top: inset('tIns'), right: inset('rIns'), bottom: inset('bIns') },
  }
}

function columnsOf(count: number | null, gapEmu: number | null): TextColumns | null {
  if (gapEmu === null) return count === null ? null : { count }
  return { count: count ?? 1, gapEmu }
}

function integerIn(element: XmlElement, name: string, least: number, most: number): number | null {
  const value = parseIntOrNull(getAttr(element, name))
  return value !== null && value >= least && value <= most ? value : null
}

// Placeholders and list styles

const hasPlaceholderProps = (shape: ShapeHandle) =>
  findPmlChild(findPmlChild(findPmlChild(shape.element, 'nvSpPr'), 'nvPr'), 'ph') !== null

/** The list styles under a shape's own, nearest first. Other shapes than placeholders have the presentation's. */
function getInheritedStyles(shape: ShapeHandle): (XmlElement | null)[] {
  if (!hasPlaceholderProps(shape)) {
    return [findPmlChild(getPresentationRoot(shape.slide.package), 'defaultTextStyle')]
  }
  const layout = getSlideLayout(shape.slide)
  if (!layout) return []
  const master = getLayoutMaster(layout)
  return [
    ...inheritedPlaceholders(shape, findPlaceholderMatch).map(getTextBodyListStyle),
    getMasterTextStyle(master?.root ?? null, shape.snapshot.placeholderType),
  ]
}

export const getTextBodyListStyle = ({ element }: ShapeSnapshot) =>
  findDmlChild(findPmlChild(element, 'txBody'), 'lstStyle')

function getMasterTextStyle(master: XmlElement | null, type: string | null): XmlElement | null {
  const styles = findPmlChild(master, 'txStyles')
  if (type === 'title' || type === 'ctrTitle') return findPmlChild(styles, 'titleStyle')
  const isBody = type === null || type === 'body' || type === 'subTitle'
  return findPmlChild(styles, isBody ? 'bodyStyle' : 'otherStyle')
}

function getListLevelProps(style: XmlElement | null, level: number): XmlElement | null {
  const properties = findDmlChild(style, `lvl${Math.min(8, Math.max(0, level)) + 1}pPr`)
  return properties ?? (level === 0 ? findDmlChild(style, 'defPPr') : null)
}

const getListLevelRunDefaults = (style: XmlElement | null, level: number) =>
  findDmlChild(getListLevelProps(style, level), 'defRPr')
