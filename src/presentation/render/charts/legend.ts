/*
 * Places a chart's legend and draws it in two steps. layoutLegend fits the entries as a row or a
 * column and reports the room they take, which the plot's layout needs before a ChartFrame can
 * exist. The draw function it returns keeps those places and is called later with the finished
 * frame, whose ink colours the texts.
 */
import type { Rect } from '../svg-output'
import { type ChartFrame, element, estimateWidth, margin, pointsToPx, textLook } from './frame'
import { drawMarkers } from './markers'
import type { ChartSeries, LegendSettings } from './model'
import { drawTextLines, generousWidth, lineHeight, wrapText } from './text-block'

export interface LegendEntry {
  text: string | null | undefined
  color: string
  /** Shows the series' marker instead of a square. */
  markerOf?: ChartSeries
}

export interface LegendLayout {
  /** What it takes from the plot on each side, in px. */
  room: Record<Side, number>
  draw(frame: ChartFrame): string
}

type Side = 'left' | 'top' | 'right' | 'bottom'

/** The entries at their places: `x` is where the key begins, `y` the centre of the first line. */
interface Arrangement {
  side: Side
  /**
   * How far the legend reaches in from its side, in px: a height for a row, a width for a column.
   */
  depth: number
  /**
   * The size after shrinking, in points, which may be below the stated one.
   */
  sizePt: number
  /** From a key to its text. */
  indent: number
  places: { x: number; y: number; lines: string[] }[]
}

const noRoom = { left: 0, top: 0, right: 0, bottom: 0 }
const defaultSizePt = 11
const smallestSizePt = 6
const keySize = 9
const keyRoom = 14
const entryGap = 12
const leastBand = 18

/** Lays out the legend in what the title leaves of the chart. */
export function layoutLegend(
  settings: LegendSettings | undefined,
  entries: LegendEntry[],
  box: Rect,
): LegendLayout {
  if (!settings || !entries.length) return { room: noRoom, draw: () => '' }
  // Only a missing name gets a number; an empty one stays empty.
  const texts = entries.map((entry, index) => entry.text ?? `Series ${index + 1}`)
  // Any position other than top or bottom becomes a column, and all but "l" of those stand at the
  // right.
  const arrange = settings.position === 'b' || settings.position === 't' ? arrangeRow : arrangeColumn
  const { side, depth, sizePt, indent, places } = arrange(settings, texts, box)
  // An overlaid legend keeps its place but takes nothing from the plot.
  return {
    room: settings.overlay ? noRoom : { ...noRoom, [side]: depth },
    draw(frame) {
      // The fitted size replaces the stated one, or the texts would outgrow their places.
      const look = textLook(frame.ink, { ...settings.textStyle, sizePt }, defaultSizePt, '#374151')
      const attributes = { 'dominant-baseline': 'middle', ...look }
      // Places follow the order of the entries and can only be cut off at the end, so an index
      // finds its entry.
      return places
        .map(
          ({ x, y, lines }, index) =>
            drawKey(entries[index]!, index, x, y - keySize / 2) +
            drawTextLines(frame, x + indent, y, pointsToPx(sizePt), attributes, lines),
        )
        .join('')
    },
  }
}

/** One row above or below the plot. Its texts shrink until all fit. */
function arrangeRow(
  { position, overlay, textStyle }: LegendSettings,
  texts: string[],
  box: Rect,
): Arrangement {
  const statedPt = textStyle?.sizePt ?? defaultSizePt
  const widths = texts.map(text => estimateWidth(text, pointsToPx(statedPt)))
  // Texts of 40 and 60 px need 12 + 14 + 40 + 14 + 60 = 140 px. In a box of 105 the scale is 0.75,
  // and 11 pt become 8.25. A row has no smallest size.
  const total = widths.reduce((sum, width) => sum + keyRoom + width, entryGap * (texts.length - 1))
  const scale = Math.min(1, box.w / Math.max(1, total))
  const sizePt = statedPt * scale
  const depth = Math.max(leastBand, lineHeight * pointsToPx(sizePt))
  // At the bottom the row is centred in its band, but an overlaid one stands half a band higher:
  // 18 px above the edge instead of 9 for a band of 18.
  const y = position === 't' ? box.y + 3 + depth / 2 : box.y + box.h - (overlay ? depth : depth / 2)
  let next = box.x + Math.max(0, (box.w - total * scale) / 2)
  const places = texts.map((text, index) => {
    const x = next
    next += (keyRoom + widths[index]! + entryGap) * scale
    return { x, y, lines: [text] }
  })
  return { side: position === 't' ? 'top' : 'bottom', depth, sizePt, indent: keyRoom * scale, places }
}

/** One column beside the plot. Long texts wrap, and all shrink until they fit; those that still don't are left out. */
function arrangeColumn({ position, textStyle }: LegendSettings, texts: string[], box: Rect): Arrangement {
  const bold = textStyle?.bold ?? false
  const height = box.h - 2 * margin
  // Key, text and margin together keep to 40% of the width: a box of 400 px leaves 138 for the
  // text.
  const textRoom = 0.4 * box.w - keyRoom - margin
  const rowsAt = (sizePt: number) => {
    const size = pointsToPx(sizePt)
    const rows: { top: number; lines: string[] }[] = []
    let used = 0
    for (const text of texts) {
      const lines = wrapText(text, textRoom, size, bold, 3)
      // A row is at least a little taller than its key, so that the keys of small texts don't
      // touch.
      const rowHeight = Math.max(keySize + 2, (lines.length * lineHeight + 0.15) * size)
      // The first row is kept even if it is too tall, so there is always one to measure below.
      if (rows.length && used + rowHeight > height) break
      rows.push({ top: used, lines })
      used += rowHeight
    }
    return { sizePt, size, rows, used }
  }
  let fitted = rowsAt(textStyle?.sizePt ?? defaultSizePt)
  // Each pass takes off a tenth. The size is tested before the pass, so the last may end just
  // under the limit: from 11 pt it goes down to 6.5 and then 5.85.
  while (fitted.rows.length < texts.length && fitted.sizePt > smallestSizePt)
    fitted = rowsAt(0.9 * fitted.sizePt)

  const { sizePt, size, rows, used } = fitted
  const widest = Math.max(...rows.flatMap(row => row.lines).map(line => generousWidth(line, size, bold)))
  const depth = keyRoom + widest + margin
  // At the right the margin lies between the text and the box's edge, at the left between the edge
  // and the key.
  const x = position === 'l' ? box.x + margin : box.x + box.w - depth
  // "tr" starts at the top, the others are centred: rows of 60 px in a height of 200 begin 70
  // lower. Half a line is added because y means the centre of the first line.
  const first = box.y + margin + (position === 'tr' ? 0 : (height - used) / 2) + (lineHeight * size) / 2
  const places = rows.map(({ top, lines }) => ({ x, y: first + top, lines }))
  return { side: position === 'l' ? 'left' : 'right', depth, sizePt, indent: keyRoom, places }
}

function drawKey({ color, markerOf }: LegendEntry, index: number, x: number, y: number): string {
  // Markers are placed by their centre and squares by their corner, hence the shift by half a key.
  if (markerOf && markerOf.markerSymbol !== 'none') {
    const half = keySize / 2
    return drawMarkers(markerOf, index, color, [[x + half, y + half]], half)
  }
  return element('rect', { x, y, width: keySize, height: keySize, fill: color })
}
