/*
 * Reads the raw facts of a table from a graphic frame's XML: cells, counts, sizes, the style id,
 * flags, spans and the cell's own text settings. Handles made by `getTableCells` carry the row and
 * column that the style code later checks against `getTableGrid`. Cells, dimensions and sizes
 * throw when the frame holds no table, while the style id and the flags do not insist on one.
 * Nothing here resolves styles or the theme.
 */
import type { CellHandle, ShapeHandle } from '../deck/handles'
import { elementText, findDmlChild, findDmlChildren, getAttr, type XmlElement } from '../package/xml-tree'
import { readShape3d, type Shape3d } from '../shape/shape-3d'
import { findGraphicData } from '../shape/shapes'
import {
  readAnchor,
  readVerticalText,
  type TextAnchor,
  type TextInsets,
  type VerticalText,
} from '../text/text-bodies'
import { isTrue, parseIntOrNull } from '../values'

interface CellSpan {
  gridSpan: number
  rowSpan: number
  /** The cell only continues the one to its left, or above it. */
  hMerge: boolean
  vMerge: boolean
}

interface TableGrid {
  rows: number
  cols: number
}

/** The `a:tbl` of a graphic frame, or null. */
export function getTableElement({ element, snapshot }: ShapeHandle): XmlElement | null {
  if (snapshot.kind !== 'graphicFrame') return null
  return findDmlChild(findGraphicData(element), 'tbl')
}

function requireTable(frame: ShapeHandle, operation: string): XmlElement {
  const table = getTableElement(frame)
  if (!table) throw new Error(`${operation}: shape is not a table graphic frame`)
  return table
}

const getTableRows = (table: XmlElement) => findDmlChildren(table, 'tr')
const getRowCells = (row: XmlElement | undefined) => findDmlChildren(row, 'tc')
const getGridColumns = (table: XmlElement) => findDmlChildren(findDmlChild(table, 'tblGrid'), 'gridCol')

/** One list a row; merged cells keep their places. */
export function getTableCells(table: ShapeHandle): CellHandle[][] {
  // `col` is the position among the row's cells. It matches the grid column as long as cells
  // swallowed by a merge are still listed.
  return getTableRows(requireTable(table, 'getTableCells')).map((tr, row) =>
    getRowCells(tr).map((element, col) => ({ table, element, row, col })),
  )
}

/** By the cells of the first row, whatever the grid says. */
export function getTableDimensions(frame: ShapeHandle): TableGrid {
  const rows = getTableRows(requireTable(frame, 'getTableDimensions'))
  return { rows: rows.length, cols: getRowCells(rows[0]).length }
}

/**
 * Counts are kept for as long as the element lives and are not taken again, so a change of rows or
 * columns has to come as a new `a:tbl` element to be seen.
 */
const grids = new WeakMap<XmlElement, TableGrid>()

/** By the grid's columns, by which the table's style counts. */
export function getTableGrid(table: XmlElement): TableGrid {
  let grid = grids.get(table)
  if (!grid) {
    const rows = getTableRows(table)
    // A grid with no columns gives 0, and the first row's cells are counted instead.
    grid = { rows: rows.length, cols: getGridColumns(table).length || getRowCells(rows[0]).length }
    grids.set(table, grid)
  }
  return grid
}

/** EMU. */
export function getTableColumnWidths(frame: ShapeHandle): number[] {
  const columns = getGridColumns(requireTable(frame, 'getTableColumnWidths'))
  // A width that is missing or not a number becomes 0, which keeps the list aligned with the
  // columns.
  return columns.map(column => parseIntOrNull(getAttr(column, 'w')) ?? 0)
}

/** EMU. */
export function getTableRowHeights(frame: ShapeHandle): number[] {
  const rows = getTableRows(requireTable(frame, 'getTableRowHeights'))
  return rows.map(row => parseIntOrNull(getAttr(row, 'h')) ?? 0)
}

export function getTableStyleId(frame: ShapeHandle): string | null {
  const properties = findDmlChild(getTableElement(frame), 'tblPr')
  return elementText(findDmlChild(properties, 'tableStyleId')).trim() || null
}

/** Which rows and columns the table wants its style to set apart. */
export function getTableFlags(frame: ShapeHandle) {
  const properties = findDmlChild(getTableElement(frame), 'tblPr')
  const has = (flag: string) => isTrue(getAttr(properties, flag))
  return {
    firstRow: has('firstRow'),
    lastRow: has('lastRow'),
    firstCol: has('firstCol'),
    lastCol: has('lastCol'),
    bandRow: has('bandRow'),
    bandCol: has('bandCol'),
  }
}

export function getCellSpan({ element }: CellHandle): CellSpan {
  // Never below 1: `rowSpan="0"` or an unreadable value counts as one cell, which the edge test
  // relies on when it adds the span to the position.
  const span = (name: string) => Math.max(1, parseIntOrNull(getAttr(element, name)) ?? 1)
  return {
    gridSpan: span('gridSpan'),
    rowSpan: span('rowSpan'),
    hMerge: isTrue(getAttr(element, 'hMerge')),
    vMerge: isTrue(getAttr(element, 'vMerge')),
  }
}

const cellProperties = (cell: CellHandle) => findDmlChild(cell.element, 'tcPr')

export const getCellAnchor = (cell: CellHandle): TextAnchor | null => readAnchor(cellProperties(cell))
export const getCellTextVert = (cell: CellHandle): VerticalText | null =>
  readVerticalText(cellProperties(cell))

export function getCellMargins(cell: CellHandle): TextInsets {
  // Null, not 0, for a margin that is not set, so a caller can tell it from a margin of zero.
  const margin = (name: string) => parseIntOrNull(getAttr(cellProperties(cell), name))
  return { left: margin('marL'), top: margin('marT'), right: margin('marR'), bottom: margin('marB') }
}

export function getCellText3d(cell: CellHandle): Shape3d | null {
  // The 3-D settings sit in the `bodyPr` of the text body, not in `tcPr` as the anchor and margins
  // do.
  return readShape3d(findDmlChild(findDmlChild(cell.element, 'txBody'), 'bodyPr'))
}
