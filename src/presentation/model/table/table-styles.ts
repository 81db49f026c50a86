import type { ClickAction } from '../deck/click-actions'
import type { CellHandle, PresentationHandle, ShapeHandle } from '../deck/handles'
import type { GradientSpec } from '../shape/fills'
import type { TextAlign } from '../text/paragraph-format'
import type { RunEntry, RunFormat } from '../text/run-format'
import type { RunSelector } from '../text/text-inheritance'

/** `color` is #RRGGBB and belongs to "solid". */
export interface TableFill {
  kind: 'inherit' | 'none' | 'solid' | 'gradient' | 'pattern' | 'image'
  color?: string
}

export interface BorderLine {
  color: string | null
  widthEmu: number | null
  /** The name of a preset dash. */
  dash: string | null
}

export type BorderSide = 'left' | 'right' | 'top' | 'bottom' | 'tlToBr' | 'blToTr'

export interface TableCellStyle {
  fill: TableFill
  fillOpacity?: number
  borders: Record<BorderSide, BorderLine | null>
}

export interface TableBackground {
  fill: TableFill
  fillOpacity?: number
  gradient?: GradientSpec
}

export type CellEntry = RunEntry & { clickAction?: ClickAction; tooltip?: string }

export interface CellParagraph {
  align: TextAlign | null
  elements: CellEntry[]
  endFormat: RunFormat | null
}

export function getCellParagraphs(cell: CellHandle): CellParagraph[] {
  throw new Error('not written yet')
}

export function getCellRunFormatEffective(
  presentation: PresentationHandle,
  cell: CellHandle,
  paragraphIndex: number,
  selector: RunSelector,
): RunFormat {
  throw new Error('not written yet')
}

export function getTableCellStyleEffective(
  presentation: PresentationHandle,
  cell: CellHandle,
): TableCellStyle {
  throw new Error('not written yet')
}

export function getTableBackgroundEffective(
  presentation: PresentationHandle,
  frame: ShapeHandle,
): TableBackground | null {
  throw new Error('not written yet')
}
