/*
 * Turns the series of a line or area chart into SVG markup. The data is first converted to pixel
 * points, split into segments at blanks, and everything after that works on those segments: area
 * fills in one pass, then lines, markers, labels and trendlines in a second pass above them.
 * Stacking happens during the conversion, so the later steps read finished positions, while labels
 * and category lines go back to the raw values. The line style and the curve helper are shared
 * with other plots.
 */
import { emuPerPx, presetDashArrays } from '../../svg-output'
import { dataLabelLook, dataLabelText, resolveDataLabels } from '../data-labels'
import {
  type ChartFrame,
  drawChartText,
  drawLine,
  element,
  formatPoint,
  linePath,
  type Point,
  seriesColor,
} from '../frame'
import { drawMarkers, hasOwnMarker, markerRadius } from '../markers'
import {
  type ChartModel,
  type ChartSeries,
  categoryCount,
  type DataLabelPosition,
  groupOf,
  valueAt,
} from '../model'
import { categoryTotals, clampToRange, computeValueRange, valueToY } from '../scale'
import { isStacked } from './bars'
import { drawTrendline } from './trendline'

/** A point that is drawn, and the one below it where its area ends. */
interface PlottedPoint {
  /**
   * Place of the category, kept because blanks are left out and the position in a segment no
   * longer tells it.
   */
  index: number
  top: Point
  base: Point
}

/** The points of a series, in the pieces between its gaps. */
type Segment = PlottedPoint[]

/** Draws the series as lines, or as the areas below them. */
export function drawLineChart(
  frame: ChartFrame,
  model: ChartModel,
  palette: string[],
  isArea: boolean,
  range = computeValueRange(model),
): string {
  const count = categoryCount(model)
  if (!count || !model.series.length) return ''
  const stacked = isStacked(model)
  const place = valueToY(frame, range)
  // The baseline stays inside the plot when the range excludes 0: for a range of 10 to 50 it lies
  // at 10.
  const zero = place(clampToRange(0, range))
  // Lines put points in the middle of equal slots, areas run from edge to edge. In 400 px, four
  // line points lie at 50, 150, 250 and 350, and five area points at 0, 100, 200, 300 and 400. A
  // single category would make an area divide by zero, hence the 0.
  const step = count > 1 ? frame.plotW / (isArea ? count - 1 : count) : 0
  const xOf = (index: number) => frame.plotX + (isArea ? index : index + 0.5) * step
  const series = plotSeries(model, count, xOf, place, zero)

  let markup = ''
  if (!model.categoryAxisHidden && !model.categoryAxisLineHidden) {
    markup += drawLine([frame.plotX, zero], [frame.plotX + frame.plotW, zero], '#E5E7EB', '0.5')
  }
  const order = model.series.map((own, index) => ({
    own,
    index,
    color: seriesColor(model, palette, index),
    segments: series[index]!,
  }))
  // Each entry carries its index, so colours and labels still match their series after the
  // reversal.
  if (isArea && !stacked) order.reverse() // areas share their base, and the first series lies on top
  // A pass of its own, so that no fill covers the line or labels of another series.
  if (isArea) {
    for (const { own, color, segments } of order) {
      const d = segments.map(segment => areaPath(own, segment)).join(' ')
      if (d) markup += element('path', { d, fill: color, stroke: 'none' })
    }
  }
  for (const { own, index, color, segments } of order) {
    // Markers, labels and trend need no gaps, so the segments are joined here; only the line path
    // keeps them apart.
    const tops = segments.flat().map(point => point.top)
    const d = segments.map(segment => segmentPath(own, segment)).join(' ')
    if (d && !own.lineHidden) markup += drawSeriesLine(own, color, d)
    const hasMarkers = own.markerSymbol !== 'none' && (groupOf(model, own).lineMarkers || hasOwnMarker(own))
    if (hasMarkers && !isArea) markup += drawMarkers(own, index, color, tops, markerRadius(own, 1))
    markup += drawPointLabels(frame, model, index, segments.flat())
    // The exponential trend measures heights from the value 0 itself, so it gets that position and
    // not the clamped baseline.
    if (own.trendline && !stacked) markup += drawTrendline(frame, tops, place(0), own.trendline, color)
  }
  // Category lines are placed by raw values, which don't match the summed heights of a stack.
  return stacked ? markup : markup + drawCategoryLines(model, count, xOf, place, zero)
}

/**
 * Computes the pixel points of each series in model order. The order matters for stacks, since
 * each series starts where the sum of the earlier ones ended: values 3 and 4 in one category give
 * tops at 3 and 7.
 */
function plotSeries(
  model: ChartModel,
  count: number,
  xOf: (index: number) => number,
  place: (value: number) => number,
  zero: number,
): Segment[][] {
  const stacked = isStacked(model)
  const totals = model.grouping === 'percentStacked' ? categoryTotals(model) : null
  const tops = new Array<number>(count).fill(0)
  return model.series.map(series => {
    const segments: Segment[] = []
    let segment: Segment = []
    for (let index = 0; index < count; index++) {
      let value = valueAt(series, index)
      if (value === null && model.dispBlanksAs === 'zero') value = 0
      if (value === null) {
        // A blank ends the segment, except with 'span', where the next point joins the same
        // segment and the line bridges the gap. Either way the running sum of the category stays
        // as it was.
        if (model.dispBlanksAs !== 'span') segment = []
        continue
      }
      // Shares are fractions of 1: a 3 in a category totalling 4 becomes 0.75. Negative values
      // count as 0, and so does everything in a category whose total is 0.
      if (totals) value = totals[index] ? Math.max(0, value) / totals[index]! : 0
      const from = stacked ? tops[index]! : 0
      if (stacked) tops[index] = from + value
      const x = xOf(index)
      // A segment is listed only once it gets a point, so several blanks in a row leave no empty
      // segments behind.
      if (!segment.length) segments.push(segment)
      segment.push({ index, top: [x, place(from + value)], base: [x, stacked ? place(from) : zero] })
    }
    return segments
  })
}

/**
 * With two points there is no bend to soften, so a smooth series gets a straight line as well.
 */
function segmentPath(series: ChartSeries, segment: Segment): string {
  const points = segment.map(point => point.top)
  return series.smooth && points.length > 2 ? smoothPath(points) : linePath(points)
}

function areaPath(series: ChartSeries, segment: Segment): string {
  // The outline follows the tops forwards and returns along the bases in reverse; without the
  // reversal the shape would cross itself.
  const back = segment.map(point => `L${formatPoint(point.base)}`).reverse()
  return `${segmentPath(series, segment)} ${back.join(' ')} Z`
}

/** The line of a series in line, area and scatter charts. */
export function drawSeriesLine(series: ChartSeries, color: string, d: string): string {
  const width = seriesLineWidth(series, 1.5)
  const dashes = presetDashArrays.get(series.lineDash ?? '')
  // Dash lengths are multiples of the line width: a pattern of 4 and 3 on a 2 px line becomes
  // "8.00 6.00".
  return element('path', {
    d,
    fill: 'none',
    stroke: series.lineColor ?? color,
    'stroke-width': width,
    'stroke-linejoin': 'round',
    'stroke-linecap': 'round',
    'stroke-dasharray': dashes?.map(dash => (dash * width).toFixed(2)).join(' '),
  })
}

/**
 * Converts the width to px, never thinner than 0.3. A missing or zero width gives the usual one of
 * the calling chart.
 */
export function seriesLineWidth(series: ChartSeries, usual: number): number {
  return series.lineWidthEmu ? Math.max(0.3, series.lineWidthEmu / emuPerPx) : usual
}

function drawPointLabels(frame: ChartFrame, model: ChartModel, series: number, points: PlottedPoint[]) {
  let markup = ''
  for (const { index, top } of points) {
    // Read again from the series, so the label gets the raw value and not its share or the stacked
    // sum. A blank plotted as zero is still null here and gets no label.
    const value = valueAt(model.series[series]!, index)
    if (value === null) continue
    const settings = resolveDataLabels(model, series, index)
    const text = dataLabelText(model, series, index, value, settings)
    if (!text) continue
    const { dx, dy, anchor } = labelShift(settings.position)
    const look = dataLabelLook(frame, settings, false)
    markup += drawChartText(frame, top[0] + dx, top[1] + dy, { 'text-anchor': anchor, ...look }, text)
  }
  return markup
}

/**
 * Offsets in px from the point to the text's baseline, with y growing downwards: 13 clears the
 * point below, -5 sits above it, and 3 roughly centres the text on it. Positions not listed go
 * above.
 */
function labelShift(position: DataLabelPosition | undefined) {
  switch (position) {
    case 'l':
      return { dx: -6, dy: 3, anchor: 'end' }
    case 'r':
      return { dx: 6, dy: 3, anchor: 'start' }
    case 'b':
      return { dx: 0, dy: 13, anchor: 'middle' }
    case 'ctr':
      return { dx: 0, dy: 3, anchor: 'middle' }
    default:
      return { dx: 0, dy: -5, anchor: 'middle' }
  }
}

/** Lines that stand at each category: down from the first series, or from the highest to the lowest value. */
function drawCategoryLines(
  model: ChartModel,
  count: number,
  xOf: (index: number) => number,
  place: (value: number) => number,
  zero: number,
): string {
  const { dropLines, hiLowLines } = groupOf(model, model.series[0])
  let markup = ''
  if (!dropLines && !hiLowLines) return markup
  for (let index = 0; index < count; index++) {
    const x = xOf(index)
    const first = valueAt(model.series[0]!, index)
    if (dropLines && first !== null) {
      markup += drawLine([x, place(first)], [x, zero], '#9CA3AF', '0.5', { 'stroke-dasharray': '2 2' })
    }
    if (!hiLowLines) continue
    let high = -Infinity
    let low = Infinity
    for (const series of model.series) {
      const value = valueAt(series, index)
      if (value === null) continue
      high = Math.max(high, value)
      low = Math.min(low, value)
    }
    // False when all values are blank, as -Infinity is not above Infinity, and when they coincide,
    // which would give a line without length.
    if (high > low) markup += drawLine([x, place(high)], [x, place(low)], '#4B5563', '1')
  }
  return markup
}

/** Path data of a soft curve through points. */
export function smoothPath(points: Point[]): string {
  // A sixth of the distance between a point's two neighbours sets its handles, so the curve passes
  // through each point without a kink. For (0,0), (6,6), (12,0) the handles around the middle are
  // (4,6) and (8,6). At the ends the missing neighbour is replaced by the end point itself.
  const pull = 0.5 / 3
  const commands = points.slice(1).map((end, index) => {
    const start = points[index]!
    const before = points[index - 1] ?? start
    const after = points[index + 2] ?? end
    const first: Point = [start[0] + (end[0] - before[0]) * pull, start[1] + (end[1] - before[1]) * pull]
    const second: Point = [end[0] - (after[0] - start[0]) * pull, end[1] - (after[1] - start[1]) * pull]
    return `C${[first, second, end].map(formatPoint).join(' ')}`
  })
  return commands.length ? [`M${formatPoint(points[0]!)}`, ...commands].join(' ') : ''
}
