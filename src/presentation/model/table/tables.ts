import type { CellHandle, ShapeHandle } from '../deck/handles'
import type { Shape3d } from '../shape/shape-3d'
import type { TextAnchor, TextInsets, VerticalText } from '../text/text-bodies'

export interface CellSpan {
  gridSpan: number
  rowSpan: number
  /** The cell only continues the one to its left, or above it. */
  hMerge: boolean
  vMerge: boolean
}

const later = (): never => {
  throw new Error('not written yet')
}

/** One list a row; merged cells keep their places. */
export const getTableCells = (frame: ShapeHandle): CellHandle[][] => later()
export const getTableDimensions = (frame: ShapeHandle): { rows: number; cols: number } => later()
/** EMU. */
export const getTableColumnWidths = (frame: ShapeHandle): number[] => later()
export const getTableRowHeights = (frame: ShapeHandle): number[] => later()
export const getCellSpan = (cell: CellHandle): CellSpan => later()
export const getCellAnchor = (cell: CellHandle): TextAnchor | null => later()
export const getCellMargins = (cell: CellHandle): TextInsets => later()
export const getCellTextVert = (cell: CellHandle): VerticalText | null => later()
export const getCellText3d = (cell: CellHandle): Shape3d | null => later()
