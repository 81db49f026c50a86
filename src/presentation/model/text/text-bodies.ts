/*
 * Finds the text body of a shape or table cell, and in it the paragraphs, runs and other parts
 * that are asked for by index. The lookups build on each other, from holder to body to paragraph
 * to item, and those that take an index throw when nothing is there. Child lists are kept per
 * element and shared by all these lookups. On top of them stand readers for levels, picture
 * bullets, languages, links and tooltips, and for the properties of the body; these give null or a
 * default where the XML states nothing usable.
 */
import { readClickAction } from '../deck/click-actions'
import {
  type CellHandle,
  type ClickAction,
  isCellHandle,
  type ShapeHandle,
  type SlideHandle,
} from '../deck/handles'
import { findNonVisual } from '../deck/shape-tree'
import { loadRelatedBytes } from '../package/package'
import {
  dmlChildren,
  findDmlChild,
  findDmlChildren,
  findPmlChild,
  getAttr,
  getRelAttr,
  type XmlElement,
} from '../package/xml-tree'
import { parseIntOrNull } from '../values'

/** What holds paragraphs. */
export type TextHolder = ShapeHandle | CellHandle

export type TextAnchor = 'top' | 'center' | 'bottom'
export type AutoFit = 'none' | 'shape' | 'normal'

const verticalTexts = ['vert', 'vert270', 'wordArtVert', 'eaVert', 'mongolianVert', 'wordArtVertRtl'] as const
export type VerticalText = (typeof verticalTexts)[number]

/** EMU; null where the file says nothing. */
export interface TextInsets {
  left: number | null
  top: number | null
  right: number | null
  bottom: number | null
}

export interface TextColumns {
  count: number
  gapEmu?: number
}

/**
 * Both are fractions, where 1 stands for the whole.
 */
export interface AutoFitParams {
  fontScale: number
  lnSpcReduction: number
}

// Finding text

/** The slide that holds the text, or the layout or master under it. */
export const slideOf = (holder: TextHolder): SlideHandle =>
  isCellHandle(holder) ? holder.table.slide : holder.slide

/**
 * Throws for any kind but "shape", and for a shape without a body. Callers for whom missing text
 * is normal must look for the body themselves first, as getParagraphCount does.
 */
export function requireTextBody(shape: ShapeHandle): XmlElement {
  const { kind, name } = shape.snapshot
  if (kind !== 'shape') throw new Error(`text operations require a shape kind; ${kind} is not text-bearing`)
  const body = findPmlChild(shape.element, 'txBody')
  if (!body) throw new Error(`shape "${name}" has no <p:txBody>`)
  return body
}

/**
 * The body of a cell is an a:txBody, that of a shape a p:txBody, so the two need different
 * lookups.
 */
export function getTextBodyOf(holder: TextHolder): XmlElement {
  if (!isCellHandle(holder)) return requireTextBody(holder)
  const body = findDmlChild(holder.element, 'txBody')
  if (!body) throw new Error('table cell has no <a:txBody>')
  return body
}

/**
 * Keyed weakly, so the lists can go when their element goes. A list is read once per element
 * object and holds only while the children of that object stay the same. Callers receive the kept
 * array itself and must not change it.
 */
const lists = new WeakMap<XmlElement, Map<string, XmlElement[]>>()

/** The children of one name. They are asked for by index, one after the other, so the list is kept. */
function listOf(element: XmlElement, name: 'p' | TextItem | TextPart): XmlElement[] {
  let byName = lists.get(element)
  if (!byName) lists.set(element, (byName = new Map()))
  let list = byName.get(name)
  // An empty array is truthy, so the answer that there are no such children is kept too.
  if (!list) byName.set(name, (list = findDmlChildren(element, name)))
  return list
}

/** What a body or paragraph has once, beside a possibly endless list of paragraphs or runs. */
type TextPart = 'lstStyle' | 'pPr' | 'endParaRPr'

/**
 * Should a part occur twice, the first one counts.
 */
export const partOf = (element: XmlElement, name: TextPart) => listOf(element, name)[0] ?? null

/** Run, field or line break. */
type TextItem = 'r' | 'fld' | 'br'

export const getParagraphs = (body: XmlElement) => listOf(body, 'p')
export const getRuns = (paragraph: XmlElement) => listOf(paragraph, 'r')

export function getParagraph(holder: TextHolder, index: number): XmlElement {
  return paragraphAt(getTextBodyOf(holder), index)
}

/**
 * A negative or fractional index finds nothing in the array and ends in the same RangeError as one
 * that is too large.
 */
export function paragraphAt(body: XmlElement, index: number): XmlElement {
  const paragraphs = getParagraphs(body)
  const paragraph = paragraphs[index]
  if (!paragraph) throw new RangeError(`paragraph index ${index} out of range (have ${paragraphs.length})`)
  return paragraph
}

/**
 * Counts a:r elements only. For a run, a break and a field in a row, run 0 exists and run 1
 * throws.
 */
export function getRun(holder: TextHolder, index: number, run: number): XmlElement {
  return itemAt(getParagraph(holder, index), index, 'r', run)
}

/** The paragraph's index is for the message only. */
export function itemAt(paragraph: XmlElement, index: number, kind: TextItem, place: number): XmlElement {
  const items = listOf(paragraph, kind)
  const item = items[place]
  if (item) return item
  throw new RangeError(`run index ${place} out of range in paragraph ${index} (have ${items.length})`)
}

// Paragraphs, by what they state themselves

export const propertiesOf = (holder: TextHolder, index: number) => partOf(getParagraph(holder, index), 'pPr')

export function getParagraphCount(shape: ShapeHandle): number {
  // Only a shape without a body counts as 0. Other kinds go on to requireTextBody, which throws
  // for them.
  if (shape.snapshot.kind === 'shape' && !findPmlChild(shape.element, 'txBody')) return 0
  return getParagraphs(requireTextBody(shape)).length
}

/**
 * A missing or unreadable level is 0, the outermost. Large or negative numbers are passed on as
 * they are.
 */
export const levelOf = (paragraph: XmlElement) =>
  parseIntOrNull(getAttr(partOf(paragraph, 'pPr'), 'lvl')) ?? 0

const pictureBulletOf = (holder: TextHolder, index: number) =>
  findDmlChild(propertiesOf(holder, index), 'buBlip')

export const hasPictureBullet = (holder: TextHolder, index: number) => pictureBulletOf(holder, index) !== null

/**
 * Null when the paragraph has no picture bullet, when its blip embeds nothing, or when the loader
 * finds no bytes.
 */
export function getPictureBulletBytes(holder: TextHolder, index: number): Uint8Array | null {
  const id = getRelAttr(findDmlChild(pictureBulletOf(holder, index), 'blip'), 'embed')
  return id === null ? null : imagesOf(holder)(id)
}

/** Finds the bytes of pictures in the text by relationship id. */
export function imagesOf(holder: TextHolder): (id: string) => Uint8Array | null {
  // A relationship id has a meaning only within its own part, so the loader is bound to the part
  // that holds the text; for a cell that is the slide of its table.
  const slide = slideOf(holder)
  return loadRelatedBytes(slide.package, slide.partName)
}

// Runs

/** One for each run, field and break, in order. */
export function getRunLanguages(holder: TextHolder, index: number): (string | null)[] {
  return getTextItems(getParagraph(holder, index)).map(item => getAttr(findDmlChild(item, 'rPr'), 'lang'))
}

/**
 * The order and choice of kinds must match readRunEntries, because getParagraphRuns pairs the two
 * lists by place.
 */
export function getTextItems(paragraph: XmlElement): XmlElement[] {
  return dmlChildren(paragraph).filter(
    ({ name: { localName: kind } }) => kind === 'r' || kind === 'fld' || kind === 'br',
  )
}

/** The link of a run, field or break. */
export const linkOf = (item: XmlElement) => findDmlChild(findDmlChild(item, 'rPr'), 'hlinkClick')

export const getRunTooltip = (holder: TextHolder, index: number, run: number) =>
  getAttr(linkOf(getRun(holder, index, run)), 'tooltip')

export function getRunClickAction(shape: ShapeHandle, index: number, run: number): ClickAction | null {
  const link = linkOf(getRun(shape, index, run))
  // Null without a link, and also when the link's relationship cannot be found.
  return link && readClickAction(shape.slide, link)
}

/** The tooltip of the first run that has one, else of the shape itself. */
export function getShapeTooltip(shape: ShapeHandle): string | null {
  // The kind is tested first because requireTextBody would throw, and a picture may still have a
  // tooltip of its own.
  const body = shape.snapshot.kind === 'shape' ? findPmlChild(shape.element, 'txBody') : null
  for (const paragraph of body ? getParagraphs(body) : []) {
    for (const run of getRuns(paragraph)) {
      const tooltip = getAttr(linkOf(run), 'tooltip')
      // An empty tooltip also ends the search, as only a missing one is null. Links on fields and
      // breaks are not looked at.
      if (tooltip !== null) return tooltip
    }
  }
  return getAttr(findDmlChild(findPmlChild(findNonVisual(shape.element), 'cNvPr'), 'hlinkClick'), 'tooltip')
}

// The text body's own properties

export const bodyPropertiesOf = (shapeElement: XmlElement) =>
  findDmlChild(findPmlChild(shapeElement, 'txBody'), 'bodyPr')

export const getAutofit = (shape: ShapeHandle) => readAutofit(bodyPropertiesOf(shape.element))

/** Degrees. */
export function getTextRotation(shape: ShapeHandle): number | null {
  const rotation = parseIntOrNull(getAttr(bodyPropertiesOf(shape.element), 'rot'))
  // The file counts in 60000ths of a degree, so 5400000 gives 90. A stated 0 stays 0 and differs
  // from null.
  return rotation === null ? null : rotation / 60000
}

const autofits = new Map<string, AutoFit>([
  ['noAutofit', 'none'],
  ['spAutoFit', 'shape'],
  ['normAutofit', 'normal'],
])

/**
 * The first child that is one of the three decides, and others are passed over. Null means that
 * the body states no autofit, which is not the same as "none".
 */
export function readAutofit(properties: XmlElement | null): AutoFit | null {
  for (const child of dmlChildren(properties)) {
    const autofit = autofits.get(child.name.localName)
    if (autofit) return autofit
  }
  return null
}

/**
 * Null unless there is a normAutofit. Its attributes are in 100000ths: a fontScale of 62500 gives
 * 0.625. When they are missing, the scale is 1 and the reduction 0, so the text stays as it is.
 */
export function readAutofitParams(properties: XmlElement | null): AutoFitParams | null {
  const element = findDmlChild(properties, 'normAutofit')
  const fraction = (name: string, otherwise: number) =>
    (parseIntOrNull(getAttr(element, name)) ?? otherwise) / 100000
  return (
    element && { fontScale: fraction('fontScale', 100000), lnSpcReduction: fraction('lnSpcReduction', 0) }
  )
}

const anchors = new Map<string | null, TextAnchor>([
  ['t', 'top'],
  ['ctr', 'center'],
  ['b', 'bottom'],
])

export const readAnchor = (element: XmlElement | null): TextAnchor | null =>
  anchors.get(getAttr(element, 'anchor')) ?? null

export function readVerticalText(element: XmlElement | null): VerticalText | null {
  const value = getAttr(element, 'vert')
  // Any value outside the list, "horz" among them, gives null just like a missing attribute.
  return verticalTexts.find(kind => kind === value) ?? null
}
