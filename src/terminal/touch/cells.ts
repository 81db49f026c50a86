import type { Terminal } from '@xterm/xterm'
import type { Place } from '../../shell/frame/touch/selection-handles'

// Between pixels and cells. A cell is counted through the whole buffer: row × columns + column.

export const screenOf = (term: Terminal) => term.element!.querySelector<HTMLElement>('.xterm-screen')!

export const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value))

export function rowHeight(term: Terminal): number {
  return Math.max(8, screenOf(term).getBoundingClientRect().height / term.rows)
}

/** The cell under a point of the window, or the nearest one. */
export function terminalCell(term: Terminal, { x, y }: Place): number {
  const { left, top, width, height } = screenOf(term).getBoundingClientRect()
  const column = clamp(Math.floor(((x - left) / width) * term.cols), 0, term.cols - 1)
  const row = clamp(Math.floor(((y - top) / height) * term.rows), 0, term.rows - 1)
  return (term.buffer.active.viewportY + row) * term.cols + column
}

/** The lower left corner of the cell in a column and a row of the buffer. */
export function cornerOf(term: Terminal, { x: column, y: row }: { x: number; y: number }): Place {
  const { left, top, width, height } = screenOf(term).getBoundingClientRect()
  return {
    x: left + (column / term.cols) * width,
    y: top + ((row - term.buffer.active.viewportY + 1) / term.rows) * height,
  }
}

/** The first cell of the selection, and the one after its last. */
export function selectedCells(term: Terminal): { start: number; end: number } | undefined {
  const { start, end } = term.getSelectionPosition() ?? {}
  return start && end && { start: start.y * term.cols + start.x, end: end.y * term.cols + end.x }
}

/** From `start` up to `end`, which is left out. Half of a wide character takes its other half along. */
export function selectCells(term: Terminal, start: number, end: number): void {
  const isSecondHalf = (cell: number) => cellAt(term, cell)?.getWidth() === 0
  const from = isSecondHalf(start) ? start - 1 : start
  const to = isSecondHalf(end) ? end + 1 : end
  term.select(from % term.cols, Math.floor(from / term.cols), to - from)
}

/** Whether a cell is selected, or next to that in its row: a mouse that has selected often rests there. */
export function isSelected(term: Terminal, cell: number): boolean {
  const { start, end } = term.getSelectionPosition() ?? {}
  if (!start || !end) return false
  const [column, row] = [cell % term.cols, Math.floor(cell / term.cols)]
  const isBefore = row < start.y || (row === start.y && column < start.x - 1)
  const isAfter = row > end.y || (row === end.y && column > end.x)
  return !isBefore && !isAfter
}

/** The cell, even a blank one, with all that is written directly left and right of it in its line. */
export function selectTerminalWord(term: Terminal, cell: number): void {
  const { cols, buffer } = term
  /** The line of the cell before goes on here, maybe in the next row. */
  const goesOn = (index: number) =>
    index % cols > 0 || buffer.active.getLine(index / cols)?.isWrapped === true
  const isFilled = (index: number) => {
    const found = cellAt(term, index)
    return found?.getWidth() === 0 || Boolean(found?.getChars().trim()) || isLeftFree(index)
  }
  /** At a row's end, where a wide character had no room. */
  const isLeftFree = (index: number) =>
    (index + 1) % cols === 0 &&
    !cellAt(term, index)?.getChars() &&
    goesOn(index + 1) &&
    cellAt(term, index + 1)?.getWidth() === 2
  let [start, end] = [cell, cell + 1]
  while (goesOn(start) && isFilled(start - 1)) start--
  while (goesOn(end) && isFilled(end)) end++
  selectCells(term, start, end)
}

function cellAt({ buffer, cols }: Terminal, cell: number) {
  return buffer.active.getLine(Math.floor(cell / cols))?.getCell(cell % cols)
}

/** Turns pixels into whole lines, and carries what is left over: a slow finger scrolls too. */
export function lineCounter(term: Terminal): (pixels: number) => number {
  const height = rowHeight(term)
  let remainder = 0
  return pixels => {
    remainder += pixels / height
    const lines = Math.trunc(remainder)
    remainder -= lines
    return lines
  }
}
