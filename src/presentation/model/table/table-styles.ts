/*
 * Works out how a table cell finally looks: its text format, fill and border lines, and also the
 * background of the whole table. `getTableStyle` finds the style the table names, and
 * `getCellStyleParts` picks from it the parts that apply to the cell, in rising order of weight.
 * Text on one side and fill and lines on the other walk that same list, later parts writing over
 * earlier ones, and the cell's own properties have the last word. Colours, fonts and references
 * are resolved against the slide's theme.
 */
import { readColorAlpha, resolveColor, resolveFirstColor } from '../color/colors'
import { getThemeContext, type SlideThemeContext, type ThemeContext } from '../color/theme'
import { readClickAction } from '../deck/click-actions'
import type { CellHandle, ClickAction, ShapeHandle } from '../deck/handles'
import { RelationshipType } from '../package/namespaces'
import { type Package, parseXmlCached, relatedPartName } from '../package/package'
import {
  dmlChildren,
  findDmlChild,
  findDmlChildren,
  firstDmlChild,
  getAttr,
  type XmlElement,
} from '../package/xml-tree'
import { type GradientSpec, readGradientFill } from '../shape/fills'
import { resolveStyleMatrixRef } from '../shape/style-matrix'
import { getEndParagraphFormat } from '../text/own-values'
import { alignmentNames, type TextAlign } from '../text/paragraph-format'
import { type RunEntry, type RunFormat, readRunEntries } from '../text/run-format'
import { getParagraphs, getTextBodyOf, getTextItems, imagesOf, linkOf } from '../text/text-bodies'
import {
  mergeRunFormat,
  type RunSelector,
  resolveTextBodyRunFormat,
  withThemeFonts,
} from '../text/text-inheritance'
import { orNull, parseIntOrNull } from '../values'
import { getBuiltinTableStyle } from './builtin-table-styles'
import { getCellSpan, getTableElement, getTableFlags, getTableGrid, getTableStyleId } from './tables'

/** `color` is #RRGGBB and belongs to "solid". */
interface TableFill {
  /**
   * "inherit" means that neither the cell nor its style gives a usable fill, while "none" is an
   * explicit absence that hides the fill of a weaker part.
   */
  kind: 'inherit' | 'none' | 'solid' | 'gradient' | 'pattern' | 'image'
  color?: string
}

export interface BorderLine {
  color: string | null
  widthEmu: number | null
  /** The name of a preset dash. */
  dash: string | null
}

type BorderSide = 'left' | 'right' | 'top' | 'bottom' | 'tlToBr' | 'blToTr'

export interface TableCellStyle extends TableBackground {
  /**
   * Null stands both for a side that nothing sets and for a line that is switched off with
   * `noFill`.
   */
  borders: Record<BorderSide, BorderLine | null>
}

export interface TableBackground {
  fill: TableFill
  fillOpacity?: number
  gradient?: GradientSpec
}

type CellEntry = RunEntry & { clickAction?: ClickAction; tooltip?: string }

export interface CellParagraph {
  align: TextAlign | null
  elements: CellEntry[]
  endFormat: RunFormat | null
}

// Text

/** None for a cell without text body. */
export function getCellParagraphs(cell: CellHandle): CellParagraph[] {
  const body = findDmlChild(cell.element, 'txBody')
  return (body ? getParagraphs(body) : []).map(paragraph => {
    // Items and run entries are paired by index, so `getTextItems` and `readRunEntries` must list
    // the same things in the same order; otherwise links would land on the wrong runs.
    const items = getTextItems(paragraph)
    return {
      align: alignmentNames.get(getAttr(findDmlChild(paragraph, 'pPr'), 'algn')) ?? null,
      elements: readRunEntries(paragraph).map((entry, index) => withLink(entry, cell, items[index]!)),
      endFormat: getEndParagraphFormat(paragraph),
    }
  })
}

function withLink(entry: RunEntry, cell: CellHandle, item: XmlElement): CellEntry {
  const link = linkOf(item)
  if (!link) return entry
  const clickAction = orNull(() => readClickAction(cell.table.slide, link))
  const tooltip = getAttr(link, 'tooltip')
  // Action and tooltip are added independently, so a link without a usable action still keeps its
  // tooltip, even an empty one.
  return { ...entry, ...(clickAction && { clickAction }), ...(tooltip !== null && { tooltip }) }
}

/** The format in which an item of the cell's text is drawn: its own, over the table style's. */
export function getCellRunFormatEffective(
  cell: CellHandle,
  paragraphIndex: number,
  selector: RunSelector,
): RunFormat {
  const context = getThemeContext(cell.table.slide)
  const own = resolveTextBodyRunFormat(getTextBodyOf(cell), paragraphIndex, selector, context, imagesOf(cell))
  const format = mergeRunFormat(own, getCellTextStyle(cell))
  // Theme fonts come last because the table style may bring in tokens such as `+mn-lt`, which are
  // not there before the merge. Without `context.fonts` the tokens stay as they are.
  return context.fonts ? withThemeFonts(format, context.fonts, 'cell') : format
}

function getCellTextStyle(cell: CellHandle): RunFormat {
  const context = getThemeContext(cell.table.slide)
  const format: RunFormat = {}
  for (const part of getCellStyleParts(cell)) {
    const textStyle = findDmlChild(part, 'tcTxStyle')
    // Unset properties are missing from what is read, so a later part overrides just what it
    // names: if `wholeTbl` sets the colour and `firstRow` sets bold, a header cell gets both.
    if (textStyle) Object.assign(format, readCellTextStyle(textStyle, context))
  }
  return format
}

const switches = new Map<string | null, boolean>([
  ['on', true],
  ['off', false],
])

const themeFontRoles = new Map<string | null, string>([
  ['major', 'mj'],
  ['minor', 'mn'],
])

function readCellTextStyle(textStyle: XmlElement, { theme, colorMap }: ThemeContext): RunFormat {
  const format: RunFormat = {}
  const bold = switches.get(getAttr(textStyle, 'b'))
  const italic = switches.get(getAttr(textStyle, 'i'))
  if (bold !== undefined) format.bold = bold
  if (italic !== undefined) format.italic = italic

  const font = findDmlChild(textStyle, 'font')
  // A `font` element shuts out `fontRef` altogether, its colour included. With `idx="minor"` the
  // reference yields `+mn-lt`, `+mn-ea` and `+mn-cs`.
  const reference = font ? null : findDmlChild(textStyle, 'fontRef')
  const role = themeFontRoles.get(getAttr(reference, 'idx'))
  const typeface = (script: string, token: string) =>
    font ? getAttr(findDmlChild(font, script), 'typeface') : role && `+${role}-${token}`
  const latin = typeface('latin', 'lt')
  const eastAsian = typeface('ea', 'ea')
  const complexScript = typeface('cs', 'cs')
  if (latin) format.font = latin
  if (eastAsian) format.fontEastAsian = eastAsian
  if (complexScript) format.fontComplexScript = complexScript

  const color =
    resolveFirstColor(textStyle, theme, colorMap) ??
    (reference && resolveFirstColor(reference, theme, colorMap))
  if (color) format.color = color
  return format
}

// The style of a table

const deckStyles = new WeakMap<XmlElement, Map<string, XmlElement>>()

/** The styles that the deck itself carries, by upper-case id, and the one that it gives to new tables. */
export function getDeckTableStyles(deck: Package) {
  const partName = relatedPartName(deck, '/ppt/presentation.xml', RelationshipType.tableStyles)
  const part = partName === null ? null : deck.getPart(partName)
  const root = part && parseXmlCached(part.data)
  if (root?.name.localName !== 'tblStyleLst') return null
  let styles = deckStyles.get(root)
  if (!styles) {
    styles = new Map()
    for (const style of findDmlChildren(root, 'tblStyle')) {
      const id = styleKey(getAttr(style, 'styleId'))
      if (id) styles.set(id, style)
    }
    deckStyles.set(root, styles)
  }
  return { styles, defaultId: styleKey(getAttr(root, 'def')) }
}

/**
 * Both sides of the lookup pass through here, so ids match despite case and outer spaces. A blank
 * id becomes null and counts as none.
 */
const styleKey = (id: string | null) => id?.trim().toUpperCase() || null

/**
 * The `a:tblStyle` that a table names; the deck's own styles before the built-in ones. The deck's default is for new
 * tables: one that names no style has none.
 */
function getTableStyle(frame: ShapeHandle): XmlElement | null {
  const id = styleKey(getTableStyleId(frame))
  return id ? (getDeckTableStyles(frame.slide.package)?.styles.get(id) ?? getBuiltinTableStyle(id)) : null
}

/** The parts of the table's style that apply to a cell. A later one wins for all that it sets. */
export function getCellStyleParts(cell: CellHandle): XmlElement[] {
  const table = getTableElement(cell.table)
  const style = getTableStyle(cell.table)
  if (!table || !style) return []
  const flags = getTableFlags(cell.table)
  const edges = cellEdges(cell)
  const grid = getTableGrid(table)
  const rowBand = flags.bandRow && bandOf(cell.row, grid.rows, flags.firstRow, flags.lastRow)
  const colBand = flags.bandCol && bandOf(cell.col, grid.cols, flags.firstCol, flags.lastCol)
  const firstRow = flags.firstRow && edges.top
  const lastRow = flags.lastRow && edges.bottom
  const firstCol = flags.firstCol && edges.left
  const lastCol = flags.lastCol && edges.right
  // The order is the precedence, so it must not be rearranged. A top right cell with `firstRow`
  // and `lastCol` set gets `wholeTbl`, `lastCol`, `firstRow`, `neCell`, which lets the header win
  // over the column. In a table of one row with both row flags, `firstRow` wins over `lastRow`.
  const candidates: [part: string, applies: boolean][] = [
    ['wholeTbl', true],
    ['band1H', rowBand === 1],
    ['band2H', rowBand === 2],
    ['band1V', colBand === 1],
    ['band2V', colBand === 2],
    ['lastCol', lastCol],
    ['firstCol', firstCol],
    ['lastRow', lastRow],
    ['seCell', lastRow && lastCol],
    ['swCell', lastRow && firstCol],
    ['firstRow', firstRow],
    ['neCell', firstRow && lastCol],
    ['nwCell', firstRow && firstCol],
  ]
  return candidates.flatMap(([part, applies]) => (applies && findDmlChild(style, part)) || [])
}

/** Bands are counted between the first and the last row or column where these have a look of their own. */
function bandOf(index: number, count: number, first: boolean, last: boolean): 1 | 2 | null {
  // With 4 rows and both ends set apart, the body has 2: row 0 gives -1 and so null, row 1 gives
  // band 1, row 2 gives band 2, and row 3 gives 2, which is past the body, so null again.
  const band = first ? index - 1 : index
  const body = count - Number(first) - Number(last)
  if (band < 0 || band >= body) return null
  return band % 2 ? 2 : 1
}

/** Which sides of the cell lie on the table's edge. */
function cellEdges(cell: CellHandle): Record<OuterSide, boolean> {
  const table = getTableElement(cell.table)
  const { rows, cols } = table ? getTableGrid(table) : { rows: 0, cols: 0 }
  // Spans count, so a merged cell touches the edge that its far end reaches: row 1 with `rowSpan`
  // 2 is at the bottom of 3 rows.
  const { rowSpan, gridSpan } = getCellSpan(cell)
  return {
    left: cell.col === 0,
    right: cell.col + gridSpan === cols,
    top: cell.row === 0,
    bottom: cell.row + rowSpan === rows,
  }
}

// Fills and borders

type OuterSide = 'left' | 'right' | 'top' | 'bottom'

const cellLines: [BorderSide, line: string][] = [
  ['left', 'lnL'],
  ['right', 'lnR'],
  ['top', 'lnT'],
  ['bottom', 'lnB'],
  ['tlToBr', 'lnTlToBr'],
  ['blToTr', 'lnBlToTr'],
]

/** Fill and lines of a cell: its own, over those of the table's style. */
export function getTableCellStyleEffective(cell: CellHandle): TableCellStyle {
  const context = getThemeContext(cell.table.slide)
  const edges = cellEdges(cell)
  const borders: TableCellStyle['borders'] = {
    left: null,
    right: null,
    top: null,
    bottom: null,
    tlToBr: null,
    blToTr: null,
  }
  let background: TableBackground = { fill: { kind: 'inherit' } }
  for (const part of getCellStyleParts(cell)) {
    const style = findDmlChild(part, 'tcStyle')
    const lines = findDmlChild(style, 'tcBdr')
    // Null leaves the weaker fill in place. A fill that is found replaces the whole object, so
    // that no opacity or gradient of an earlier part stays behind.
    background = (style && readStyleFill(style, context)) ?? background
    for (const [side] of cellLines) {
      const line = lines && findStyleBorder(lines, part.name.localName, side, edges)
      // A line that is found is written even when it reads as null: `noFill` thus erases the line
      // of an earlier part, whereas a missing element leaves it alone. Lines are not merged, so a
      // width without a colour gives a null colour.
      if (line) borders[side] = readBorderLine(line, context)
    }
  }
  const own = findDmlChild(cell.element, 'tcPr')
  background = (own && readStyleFill(own, context)) ?? background
  for (const [side, name] of cellLines) {
    const line = findDmlChild(own, name)
    if (line) borders[side] = readBorderLine(line, context)
  }
  return { ...background, borders }
}

/** The line that a part of the style has for one side of a cell; between cells that may be an inner one. */
function findStyleBorder(
  lines: XmlElement,
  part: string,
  side: BorderSide,
  edges: Record<OuterSide, boolean>,
): XmlElement | null {
  if (side === 'tlToBr') return findDmlChild(lines, 'tl2br')
  if (side === 'blToTr') return findDmlChild(lines, 'tr2bl')
  const upright = side === 'left' || side === 'right'
  const inner = edges[side] ? null : upright ? 'insideV' : 'insideH'
  switch (part) {
    case 'wholeTbl':
      // Between cells the outer line is not a fallback, or a frame meant for the table would be
      // drawn round its inner cells too.
      return findDmlChild(lines, inner ?? side)
    case 'firstRow':
    case 'lastRow':
      // Between cells of the row the upright lines are `insideV`, but above and below the row
      // ends, so its `bottom` applies even when more rows follow.
      return findDmlChild(lines, (upright && inner) || side)
    case 'firstCol':
    case 'lastCol':
      // The mirror image: within the column, lines above and below a cell are `insideH`, while
      // left and right bound the column.
      return findDmlChild(lines, (!upright && inner) || side)
    case 'band1H':
    case 'band2H':
    case 'band1V':
    case 'band2V':
      // Here the side itself is tried first and the inner line is the fallback: with just
      // `insideV` set, it serves a right side that is not at the edge.
      return findDmlChild(lines, side) ?? (inner && findDmlChild(lines, inner))
    default:
      return findDmlChild(lines, side)
  }
}

/** The table's own background, else its style's; null when neither has one. */
export function getTableBackgroundEffective(frame: ShapeHandle): TableBackground | null {
  const table = getTableElement(frame)
  if (!table) throw new Error('getTableBackgroundEffective: shape is not a table graphic frame')
  const context = getThemeContext(frame.slide)
  const own = findDmlChild(table, 'tblPr')
  const ofStyle = findDmlChild(getTableStyle(frame), 'tblBg')
  return (own && readStyleFill(own, context)) ?? (ofStyle && readStyleFill(ofStyle, context))
}

/** The first fill among the element's children; null when there is none or its colour does not resolve. */
function readStyleFill(element: XmlElement, context: SlideThemeContext): TableBackground | null {
  for (const child of dmlChildren(element)) {
    // `tcStyle` wraps its fill in `fill`, while `tcPr` holds it directly, so one function serves
    // both. Children such as `tcBdr` or `lnL` match no case and are passed over.
    switch (child.name.localName) {
      case 'fill':
        return readStyleFill(child, context)
      case 'fillRef': {
        // Index 0 must give "none", not null: null would let a weaker part's fill show through.
        if (parseIntOrNull(getAttr(child, 'idx')) === 0) return { fill: { kind: 'none' } }
        const entry = resolveStyleMatrixRef(child, context.root)
        return entry && readFill(entry, context)
      }
      case 'noFill':
      case 'solidFill':
      case 'gradFill':
      case 'pattFill':
      case 'blipFill':
        return readFill(child, context)
    }
  }
  return null
}

function readFill(element: XmlElement, context: ThemeContext): TableBackground | null {
  switch (element.name.localName) {
    case 'noFill':
      return { fill: { kind: 'none' } }
    case 'solidFill': {
      const own = firstDmlChild(element)
      const color = resolveColor(own, context.theme, context.colorMap)
      const fillOpacity = readColorAlpha(own)
      if (!color) return null
      return { fill: { kind: 'solid', color }, ...(fillOpacity !== null && { fillOpacity }) }
    }
    case 'gradFill': {
      const gradient = readGradientFill(element, context)
      // The kind is kept even if the gradient cannot be read, so the cell still counts as filled.
      return { fill: { kind: 'gradient' }, ...(gradient && { gradient }) }
    }
    case 'pattFill':
      return { fill: { kind: 'pattern' } }
    case 'blipFill':
      return { fill: { kind: 'image' } }
    default:
      return null
  }
}

/** The element is a line, or holds one or a reference to one of the theme's. Null: no line. */
function readBorderLine(element: XmlElement, context: SlideThemeContext): BorderLine | null {
  // A theme reference is preferred to a line written out. In a style the side holds an `ln`; in a
  // cell `lnL` and its like are the line themselves.
  const reference = findDmlChild(element, 'lnRef')
  const line = reference
    ? resolveStyleMatrixRef(reference, context.root)
    : (findDmlChild(element, 'ln') ?? element)
  if (!line || findDmlChild(line, 'noFill')) return null
  return {
    color: resolveColor(firstDmlChild(findDmlChild(line, 'solidFill')), context.theme, context.colorMap),
    widthEmu: parseIntOrNull(getAttr(line, 'w')),
    dash: getAttr(findDmlChild(line, 'prstDash'), 'val'),
  }
}
