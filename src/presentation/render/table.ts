import type { ThemeContext } from '../model/color/theme'
import type { CellHandle, ShapeHandle } from '../model/deck/handles'
import type { GradientSpec } from '../model/shape/fills'
import { getShapeFlips } from '../model/shape/shapes'
import {
  type BorderLine,
  getTableBackgroundEffective,
  getTableCellStyleEffective,
  type TableBackground,
  type TableCellStyle,
} from '../model/table/table-styles'
import {
  getCellSpan,
  getTableCells,
  getTableColumnWidths,
  getTableDimensions,
  getTableRowHeights,
} from '../model/table/tables'
import { mixHex, resolvePaintColor } from './paint/colors'
import { buildGradientPaint } from './paint/gradient'
import { dashAttribute } from './paint/shape-paint'
import { type RenderContext, roomOnSlide } from './render-state'
import { attr, emuPerPx, formatPx } from './svg-output'
import { type CellText, prepareCellText, rememberingMeasure } from './table-text'

/** Lengths in px. */
interface Area {
  left: number
  top: number
  right: number
  bottom: number
}

/** A cell that is drawn, with its sides in px and the rows from `row` up to, but without, `endRow`. */
interface PlacedCell {
  cell: CellHandle
  row: number
  endRow: number
  left: number
  right: number
  text: CellText
}

/**
 * Draws the table of a graphic frame, stretched over its box (EMU); it ends below the box where its rows need more
 * room. Null when it can't be read, has no cells or more than the slide has room for.
 * `transform` is the frame's: attribute text with a leading blank, or empty.
 */
export function renderTable(
  frame: ShapeHandle,
  x: number,
  y: number,
  w: number,
  h: number,
  transform: string,
  theme: ThemeContext | null,
  context: RenderContext,
): string | null {
  const table = readTable(frame)
  if (!table) return null
  const columns = gridEdges(x / emuPerPx, w / emuPerPx, table.columnWidths)
  const textContext = { ...context, measure: rememberingMeasure(context.measure) }
  const placed: PlacedCell[] = []
  for (const cell of table.cells.flatMap(cellsOfRow => cellsOfRow.slice(0, table.cols))) {
    const { row, col } = cell
    const span = getCellSpan(cell)
    const isBeyondGrid = col + 1 >= columns.length
    if (span.hMerge || span.vMerge || isBeyondGrid) continue
    if (roomOnSlide.characters <= 0) return null
    const left = columns[col]!
    const right = columns[Math.min(columns.length - 1, col + span.gridSpan)]!
    const endRow = Math.min(table.cells.length, row + span.rowSpan)
    const text = prepareCellText(cell, left, right - left, theme, textContext)
    placed.push({ cell, row, endRow, left, right, text })
  }
  const stated = table.rowHeights.map(height => (Math.max(0, height) * context.groupScale.sy) / emuPerPx)
  const heights = growRows(stated, placed)
  const rows = gridEdges(y / emuPerPx, Math.max(h / emuPerPx, sum(heights)), heights)
  const flips = getShapeFlips(frame)
  const reflected = context.groupReflected !== (!!flips && flips.horizontal !== flips.vertical)

  const borders = new Borders()
  let cells = ''
  for (const { cell, row, endRow, left, right, text } of placed) {
    const area: Area = { left, top: rows[row]!, right, bottom: rows[endRow]! }
    const style = getTableCellStyleEffective(cell)
    cells +=
      `<g${attr('data-pptx-cell', `${row},${cell.col}`)}>` +
      `${filledRect(style, area, theme)}${cellText(text, area, reflected)}</g>`
    borders.add(style.borders, area)
  }

  const whole: Area = {
    left: columns[0]!,
    top: rows[0]!,
    right: columns[table.cols] ?? columns.at(-1)!,
    bottom: rows.at(-1)!,
  }
  const background = getTableBackgroundEffective(frame)
  return `<g${transform}>${background ? filledRect(background, whole, theme) : ''}${cells}${borders.markup()}</g>`
}

function readTable(frame: ShapeHandle) {
  try {
    const { rows, cols } = getTableDimensions(frame)
    const cells = getTableCells(frame)
    const count = cells.reduce((total, cellsOfRow) => total + Math.max(1, cellsOfRow.length), 0)
    if (!rows || !cols || count > roomOnSlide.cells) return null
    roomOnSlide.cells -= count
    return {
      cols,
      columnWidths: getTableColumnWidths(frame),
      rowHeights: getTableRowHeights(frame),
      cells,
    }
  } catch {
    return null
  }
}

const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0)

/**
 * The height that a row states is only its least: it grows with its text. Cells over several rows come last, since
 * their rows may have grown enough by then; what they still lack goes to their last row.
 */
function growRows(stated: number[], cells: PlacedCell[]): number[] {
  const heights = [...stated]
  const bySpan = cells.toSorted((a, b) => a.endRow - a.row - (b.endRow - b.row))
  for (const { row, endRow, text } of bySpan) {
    const height = sum(heights.slice(row, endRow))
    const lack = text.neededHeight(height) - height
    if (lack > 0) heights[endRow - 1]! += lack
  }
  return heights
}

/** The edges of columns or rows that share `length` px by their sizes, or equally where they have none. */
function gridEdges(start: number, length: number, sizes: number[]): number[] {
  const total = sum(sizes)
  const edges = [start]
  for (const size of sizes) edges.push(edges.at(-1)! + length * (total > 0 ? size / total : 1 / sizes.length))
  return edges
}

function areaAttributes({ left, top, right, bottom }: Area): string {
  return (
    attr('x', formatPx(left)) +
    attr('y', formatPx(top)) +
    attr('width', formatPx(right - left)) +
    attr('height', formatPx(bottom - top))
  )
}

/** The ground of a cell or of the whole table. Patterns and images are not drawn. */
function filledRect(
  { fill, fillOpacity = 1, gradient }: TableBackground,
  area: Area,
  theme: ThemeContext | null,
): string {
  const rect = (paint: string) => `<rect${areaAttributes(area)}${paint}/>`
  if (gradient) {
    const paint = buildGradientPaint(resampleTwoStopGradient(gradient, theme), theme)
    return paint.defs + rect(attr('fill', paint.fill))
  }
  if (fill.kind !== 'solid') return rect(' fill="none"')
  const opacity = fillOpacity < 1 ? attr('fill-opacity', fillOpacity.toFixed(3)) : ''
  return rect(attr('fill', resolvePaintColor(fill.color, theme, '#FFFFFF')) + opacity)
}

function cellText(prepared: CellText, { left, top, right, bottom }: Area, reflected: boolean): string {
  const text = prepared.draw(top, bottom - top)
  if (!text || !reflected) return text
  // A mirrored frame mirrors its cells; their text is turned back about the middle of each
  return `<g${attr('transform', `translate(${formatPx(left + right)} 0) scale(-1 1)`)}>${text}</g>`
}

/** The lines between cells. An edge that two cells share is drawn once, as the wider of their borders. */
class Borders {
  private lines: string[] = []
  private sides = new Map<string, { at: number; width: number }>()

  add(borders: TableCellStyle['borders'], { left, top, right, bottom }: Area): void {
    this.side(borders.left, left, top, left, bottom)
    this.side(borders.right, right, top, right, bottom)
    this.side(borders.top, left, top, right, top)
    this.side(borders.bottom, left, bottom, right, bottom)
    if (borders.tlToBr) this.lines.push(borderLine(borders.tlToBr, left, top, right, bottom))
    if (borders.blToTr) this.lines.push(borderLine(borders.blToTr, left, bottom, right, top))
  }

  markup(): string {
    return this.lines.join('')
  }

  private side(border: BorderLine | null, x1: number, y1: number, x2: number, y2: number): void {
    if (!border) return
    const key = [x1, y1, x2, y2].map(value => Math.round(value * 100)).join()
    const width = borderWidth(border)
    const earlier = this.sides.get(key)
    if (earlier && earlier.width >= width) return
    const at = earlier?.at ?? this.lines.length
    this.lines[at] = borderLine(border, x1, y1, x2, y2)
    this.sides.set(key, { at, width })
  }
}

const borderWidth = ({ widthEmu }: BorderLine) => (widthEmu ? Math.max(0.4, widthEmu / emuPerPx) : 0.5)

function borderLine(border: BorderLine, x1: number, y1: number, x2: number, y2: number): string {
  const width = borderWidth(border)
  return (
    `<line${attr('x1', formatPx(x1))}${attr('y1', formatPx(y1))}${attr('x2', formatPx(x2))}` +
    `${attr('y2', formatPx(y2))}${attr('stroke', border.color ?? '#9CA3AF')}` +
    `${attr('stroke-width', formatPx(width))}${dashAttribute(border.dash, width)}/>`
  )
}

/** A straight gradient of two colours leaves the first one quickly: it becomes a ramp of 17 steps. */
export function resampleTwoStopGradient(gradient: GradientSpec, theme: ThemeContext | null): GradientSpec {
  const [first, last, ...more] = [...gradient.stops].sort((a, b) => a.offset - b.offset)
  if (gradient.path || !first || !last || more.length || last.offset <= first.offset) return gradient
  const [from, to] = [first, last].map(
    stop => stop.resolvedColor ?? resolvePaintColor(stop.color, theme, '#E5E7EB'),
  )
  const hasOpacity = first.opacity !== undefined || last.opacity !== undefined
  const stops = Array.from({ length: 17 }, (_, i) => {
    const part = i / 16
    const weight = (1 - part) ** 1.85
    const color = mixHex(from!, to!, weight)
    const opacity = (first.opacity ?? 1) * weight + (last.opacity ?? 1) * (1 - weight)
    return {
      offset: first.offset + part * (last.offset - first.offset),
      color,
      resolvedColor: color,
      ...(hasOpacity && { opacity }),
    }
  })
  return { ...gradient, stops }
}
