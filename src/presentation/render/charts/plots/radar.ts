/*
 * Draws a radar chart around the centre of the plot. One range, settled first, turns values into
 * distances, and the category index turns into an angle, so rings, spokes and series share the
 * same two conversions. The grid and its labels are written before the series and so lie beneath
 * them. Line widths, markers and polar positions come from the helpers that the other plots use.
 */
import { axisTextLook } from '../axes'
import {
  type ChartFrame,
  drawChartText,
  drawLine,
  element,
  formatPoint,
  type Point,
  seriesColor,
} from '../frame'
import { drawMarkers, markerRadius } from '../markers'
import { type ChartModel, categoryCount, valueAt } from '../model'
import { formatTicks } from '../number-format'
import { majorTicks } from '../scale'
import { seriesLineWidth } from './lines'
import { polar } from './pie'

/** Draws each series as a polygon over spokes, one for each category, the first straight up. */
export function drawRadarChart(frame: ChartFrame, model: ChartModel, palette: string[]): string {
  const count = categoryCount(model)
  if (!count || !model.series.length) return ''
  const { min, max } = radarRange(model)
  // The 14 px leave room for the category labels, which stand 8 px beyond the spokes; tiny plots
  // still get a radius of 4.
  const radius = Math.max(4, Math.min(frame.plotW, frame.plotH) / 2 - 14)
  const centre: Point = [frame.plotX + frame.plotW / 2, frame.plotY + frame.plotH / 2]
  // With four categories the spokes point to -90, 0, 90 and 180 degrees: up, right, down, left.
  const onSpoke = (spoke: number, distance: number) => polar(centre, distance, -90 + (spoke * 360) / count)
  // The lower bound lies at the centre and the upper one at the full radius: 5 in a range of 0 to
  // 10 reaches 25 of 50 px. The range is never empty, so this can't divide by zero.
  const reach = (value: number) => ((value - min) / (max - min)) * radius

  let markup = ''
  const ticks = majorTicks(min, max)
  const labels = formatTicks(ticks)
  for (const [index, tick] of ticks.entries()) {
    const ring = reach(tick)
    // The tick at the lower bound would be a ring of no size in the centre. Labels are looked up
    // by tick index, so skipping it doesn't shift the others.
    if (ring <= 0) continue
    const corners = Array.from({ length: count }, (_, spoke) => formatPoint(onSpoke(spoke, ring)))
    const line = { fill: 'none', stroke: '#E5E7EB', 'stroke-width': '0.5' }
    markup += element('polygon', { points: corners.join(' '), ...line })
    const look = {
      'dominant-baseline': 'middle',
      'font-family': 'sans-serif',
      'font-size': '8',
      fill: '#9CA3AF',
    }
    markup += drawChartText(frame, centre[0] + 3, centre[1] - ring, look, labels[index]!)
  }
  for (let spoke = 0; spoke < count; spoke++) {
    markup += drawLine(centre, onSpoke(spoke, radius), '#D1D5DB', '0.5')
    markup += drawSpokeLabel(frame, model, spoke, centre, onSpoke(spoke, radius + 8))
  }
  model.series.forEach((series, index) => {
    const color = seriesColor(model, palette, index)
    const points: Point[] = []
    for (let spoke = 0; spoke < count; spoke++) {
      const value = valueAt(series, spoke)
      // Blanks are left out, so the polygon runs straight between the neighbouring spokes that
      // have values.
      if (value !== null) points.push(onSpoke(spoke, reach(value)))
    }
    // One point makes no outline; such a series gets no markers either.
    if (points.length < 2) return
    const filled = model.radarStyle === 'filled'
    markup += element('polygon', {
      points: points.map(formatPoint).join(' '),
      fill: filled ? color : 'none',
      'fill-opacity': filled ? '0.3' : undefined,
      stroke: series.lineColor ?? color,
      'stroke-width': seriesLineWidth(series, 1.8),
      'stroke-linejoin': 'round',
    })
    if (model.radarStyle === 'marker' && series.markerSymbol !== 'none') {
      markup += drawMarkers(series, index, color, points, markerRadius(series, 1.5))
    }
  })
  return markup
}

/**
 * Automatic bounds run from 0 to the highest value as it is, without rounding. An upper bound that
 * isn't above the lower one is replaced by the lower one plus 1, so a chart of zeros gets 0 to 1.
 */
function radarRange(model: ChartModel): { min: number; max: number } {
  let highest = -Infinity
  for (const series of model.series) {
    series.values.forEach((_, index) => {
      highest = Math.max(highest, valueAt(series, index) ?? -Infinity)
    })
  }
  const min = model.valueAxis?.min ?? 0
  const max = model.valueAxis?.max ?? (Number.isFinite(highest) ? highest : 1)
  return { min, max: max > min ? max : min + 1 }
}

function drawSpokeLabel(frame: ChartFrame, model: ChartModel, spoke: number, centre: Point, [x, y]: Point) {
  const text = model.categories[spoke] ?? String(spoke + 1)
  // Cosine of the spoke's angle, from -1 at the left to 1 at the right. Labels near the top and
  // bottom are centred; the others extend away from the chart, so a spoke at 45 degrees with 0.71
  // starts its text at the point.
  const sideways = (x - centre[0]) / Math.hypot(x - centre[0], y - centre[1])
  const attributes = {
    'text-anchor': Math.abs(sideways) < 0.3 ? 'middle' : sideways > 0 ? 'start' : 'end',
    'dominant-baseline': 'middle',
    ...axisTextLook(frame, model.categoryAxisLabelStyle),
  }
  // Up to 12 characters stay whole; 13 or more become 11 and an ellipsis.
  return drawChartText(frame, x, y, attributes, text.length > 12 ? `${text.slice(0, 11)}…` : text)
}
