import { type ChartFrame, drawChartText, element, estimateWidth, pointsToPx, textLook } from './frame'
import { drawMarkers } from './markers'
import type { ChartSeries, LegendSettings } from './model'

export interface LegendEntry {
  text: string | null | undefined
  color: string
  /** Shows the series' marker instead of a square. */
  markerOf?: ChartSeries
}

const keySize = 9
const keyRoom = 14
const rowHeight = 14
const entryGap = 12

export function drawLegend(frame: ChartFrame, settings: LegendSettings, entries: LegendEntry[]): string {
  if (!entries.length) return ''
  const sizePt = settings.textStyle?.sizePt ?? 11
  const texts = entries.map((entry, index) => entry.text ?? `Series ${index + 1}`)
  const widths = texts.map(text => estimateWidth(text, pointsToPx(sizePt)))
  const { position, textStyle } = settings
  let markup = ''

  if (position === 'b' || position === 't') {
    const total = widths.reduce((sum, width) => sum + keyRoom + width, entryGap * (entries.length - 1))
    const scale = Math.min(1, frame.w / Math.max(1, total))
    const look = textLook({ ...textStyle, sizePt: sizePt * scale }, 11, '#374151')
    const row = position === 'b' ? frame.legendY : frame.y + 12
    let x = frame.x + Math.max(0, (frame.w - total * scale) / 2)
    entries.forEach((entry, index) => {
      markup += drawKey(entry, index, x, row - 4)
      const attributes = { 'dominant-baseline': 'middle', ...look }
      markup += drawChartText(frame, x + keyRoom * scale, row, attributes, texts[index]!)
      x += (keyRoom + widths[index]! + entryGap) * scale
    })
    return markup
  }

  const look = textLook(textStyle, 11, '#374151')
  const widest = widths.reduce((most, width) => Math.max(most, width), 0)
  const column = Math.min(0.45 * frame.w, keyRoom + widest + 4)
  const left = position === 'l' ? frame.x + 6 : frame.x + frame.w - column
  const centred = frame.y + (frame.h - rowHeight * entries.length) / 2
  const top = position === 'tr' ? frame.y + 12 : Math.max(frame.y + 12, centred)
  entries.forEach((entry, index) => {
    const row = top + index * rowHeight
    markup += drawKey(entry, index, left, row - 4)
    const attributes = { 'dominant-baseline': 'middle', ...look }
    markup += drawChartText(frame, left + keyRoom, row + 4, attributes, texts[index]!)
  })
  return markup
}

function drawKey({ color, markerOf }: LegendEntry, index: number, x: number, y: number): string {
  if (markerOf && markerOf.markerSymbol !== 'none') {
    const half = keySize / 2
    return drawMarkers(markerOf, index, color, [[x + half, y + half]], half)
  }
  return element('rect', { x, y, width: keySize, height: keySize, fill: color })
}
