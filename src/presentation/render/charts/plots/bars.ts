/*
 * Draws the bars of a chart with their labels, the zero line and, for upright columns, the
 * trendlines. `drawBarChart` first derives band and thickness from the model, then has
 * `stackedBars` or `clusteredBars` list the bars in values and offsets. Only its loop turns these
 * into pixels, swapping the axes where bars lie flat. The markup is joined in drawing order, so
 * what comes later lies on top.
 */
import { mixHex } from '../../paint/colors'
import { dataLabelLook, dataLabelText, resolveDataLabels } from '../data-labels'
import {
  type ChartFrame,
  drawChartText,
  drawLine,
  element,
  type Point,
  paletteColor,
  seriesColor,
} from '../frame'
import { type ChartModel, categoryCount, type DataLabelPosition, valueAt } from '../model'
import { categoryTotals, clampToRange, computeValueRange, valueToX, valueToY } from '../scale'
import { drawTrendline } from './trendline'

/** One bar, told along the two axes of the chart, so that columns and bars share their rules. */
interface Bar {
  /**
   * The index in `model.series`, by which the drawing loop finds opacity and label settings again.
   */
  series: number
  point: number
  /** The values between which it runs. */
  from: number
  /**
   * Below `from` for a negative value; the label's side is chosen by this.
   */
  to: number
  /** Its distance from the start of its category's band, in px. */
  offset: number
  color: string
}

/** Draws the series as columns, or as bars that lie flat with the first category at the bottom. */
export function drawBarChart(
  frame: ChartFrame,
  model: ChartModel,
  palette: string[],
  flat = false,
  range = computeValueRange(model),
): string {
  const count = categoryCount(model)
  if (!count || !model.series.length) return ''
  const stacked = isStacked(model)
  const place = flat ? valueToX(frame, range) : valueToY(frame, range)
  // Clamping ends a bar at the edge of the plot when its value lies past the bounds of the axis.
  const within = (value: number) => place(clampToRange(value, range))
  const band = (flat ? frame.plotH : frame.plotW) / count
  const overlap = (model.overlapPct ?? (stacked ? 100 : 0)) / 100
  // The width of a cluster, counted in bars: three series take 3 without overlap, 2 at 50 percent
  // and 1 at 100. A stack is one bar wide.
  const units = stacked ? 1 : 1 + (model.series.length - 1) * (1 - overlap)
  // The gap counts in bars too. A band of 120 px with three series and the default gap gives 120 /
  // (3 + 1.5) ≈ 26.7 px. The lower limit of 0.5 keeps the divisor away from zero.
  const thickness = band / Math.max(0.5, units + (model.gapWidthPct ?? 150) / 100)
  // What the bars leave of the band is split evenly on both sides: 120 − 80 = 40 px gives a start
  // of 20. Flat clusters get the last place for their first series, as y grows downwards.
  const bars = stacked
    ? stackedBars(model, palette, count, (band - thickness) / 2)
    : clusteredBars(
        model,
        palette,
        count,
        (band - thickness * units) / 2,
        thickness * (1 - overlap),
        flat ? model.series.length - 1 : null,
      )

  let markup = ''
  for (const bar of bars) {
    // Greater values have smaller y, and negative bars run backwards, so the lesser end is taken
    // to keep the rectangle's size from going negative.
    const start = Math.min(within(bar.from), within(bar.to))
    const length = Math.abs(within(bar.to) - within(bar.from))
    // Flat categories are counted from the last, which puts the first one at the bottom.
    const across = flat
      ? frame.plotY + (count - 1 - bar.point) * band + bar.offset
      : frame.plotX + bar.point * band + bar.offset
    const series = model.series[bar.series]!
    const opacity = series.fillOpacity
    markup += element('rect', {
      ...(flat
        ? { x: start, y: across, width: length, height: thickness }
        : { x: across, y: start, width: thickness, height: length }),
      fill: bar.color,
      'fill-opacity': opacity === undefined || opacity === 1 ? undefined : opacity.toFixed(3),
    })
    const settings = resolveDataLabels(model, bar.series, bar.point)
    const text = dataLabelText(model, bar.series, bar.point, valueAt(series, bar.point) ?? 0, settings)
    // The rectangle has been added by now, so only the label is skipped.
    if (!text) continue
    // In a stack the space past a bar's end belongs to the next one, so labels default to the
    // centre.
    const position = settings.position ?? (stacked ? 'ctr' : undefined)
    const negative = bar.to < bar.from
    const centre = across + thickness / 2
    const label = flat
      ? flatLabelPlace(start, length, negative, position)
      : columnLabelPlace(start, length, negative, position)
    // The 3 px move the baseline down, so that the text looks centred on a flat bar.
    const [x, y] = flat ? [label.at, centre + 3] : [centre, label.at]
    const look = dataLabelLook(frame, settings, label.inside, 9, stacked)
    markup += drawChartText(frame, x, y, { 'text-anchor': label.anchor, ...look }, text)
  }

  if (!model.categoryAxisHidden && !model.categoryAxisLineHidden) {
    // Where the range doesn't include zero, clamping puts this line at the nearer edge of the
    // plot.
    const zero = within(0)
    const ends: [Point, Point] = flat
      ? [
          [zero, frame.plotY],
          [zero, frame.plotY + frame.plotH],
        ]
      : [
          [frame.plotX, zero],
          [frame.plotX + frame.plotW, zero],
        ]
    markup += drawLine(...ends, '#9CA3AF', '0.5')
  }
  // Trendline points are laid out from left to right, which fits upright columns only.
  return flat ? markup : markup + drawTrendlines(frame, model, palette, place, band)
}

function clusteredBars(
  model: ChartModel,
  palette: string[],
  count: number,
  start: number,
  step: number,
  /** The place of the first series where they are laid out backwards, from below. */
  firstPlace: number | null,
): Bar[] {
  const bars: Bar[] = []
  for (let point = 0; point < count; point++) {
    // A missing value becomes a bar of no length and keeps its place, so its neighbours don't
    // shift.
    model.series.forEach((series, index) => {
      const value = valueAt(series, point) ?? 0
      const color = pointColor(model, palette, index, point)
      // A fill of "none" is no hex colour to darken, and a hidden bar must stay hidden.
      const isInverted = value < 0 && series.invertIfNegative && color !== 'none'
      bars.push({
        series: index,
        point,
        from: 0,
        to: value,
        offset: start + (firstPlace === null ? index : firstPlace - index) * step,
        color: isInverted ? mixHex(color, '#000000', 0.55) : color,
      })
    })
  }
  return bars
}

/** Positive values pile up from zero, negative ones down from it, in the order of the series. */
function stackedBars(model: ChartModel, palette: string[], count: number, offset: number): Bar[] {
  const totals = model.grouping === 'percentStacked' ? categoryTotals(model) : null
  const bars: Bar[] = []
  for (let point = 0; point < count; point++) {
    // Two running ends per category keep the signs apart: 3, −2 and 4 run from 0 to 3, 0 to −2 and
    // 3 to 7.
    let above = 0
    let below = 0
    // Nothing can be shared out of a total of zero, and the division below would fail to give a
    // number.
    if (totals?.[point] === 0) continue
    model.series.forEach((series, index) => {
      const own = valueAt(series, point) ?? 0
      // Shares are fractions of 1: of a total of 40, a 30 runs from 0 to 0.75 and a 10 from there
      // to 1. Negative values count as 0.
      const value = totals ? Math.max(0, own) / totals[point]! : own
      const from = value < 0 ? below : above
      const to = from + value
      bars.push({ series: index, point, from, to, offset, color: pointColor(model, palette, index, point) })
      if (value < 0) below = to
      else above = to
    })
  }
  return bars
}

function pointColor(model: ChartModel, palette: string[], series: number, point: number): string {
  const own = model.series[series]!
  const pointColor = own.pointColors?.[point]
  if (pointColor) return pointColor
  // Comes before the series' own colour, but a colour set for the single point has won already.
  if (model.varyColors && model.series.length === 1) return paletteColor(palette, point)
  return own.color ?? paletteColor(palette, series)
}

/**
 * `at` is the baseline of the text, hence 9 px below an upper edge but 3 px above a lower one.
 * `inside` is passed on to the choice of the label's look.
 */
function columnLabelPlace(top: number, height: number, negative: boolean, position?: DataLabelPosition) {
  const atTop = { at: top + 9, inside: true, anchor: 'middle' }
  const atBottom = { at: top + height - 3, inside: true, anchor: 'middle' }
  switch (position) {
    case 'ctr':
      return { at: top + height / 2 + 3, inside: true, anchor: 'middle' }
    case 'inEnd':
      // A negative column ends at its bottom and starts from its top, so the two inner places
      // trade.
      return negative ? atBottom : atTop
    case 'inBase':
      return negative ? atTop : atBottom
    default:
      // Positions without a case of their own, and none at all, put the label past the end of the
      // bar.
      return { at: negative ? top + height + 9 : top - 2, inside: false, anchor: 'middle' }
  }
}

/**
 * Here `at` is an x, and the anchor makes the text grow away from the edge it is placed at.
 */
function flatLabelPlace(left: number, width: number, negative: boolean, position?: DataLabelPosition) {
  const atLeft = { at: left + 4, inside: true, anchor: 'start' }
  const atRight = { at: left + width - 4, inside: true, anchor: 'end' }
  switch (position) {
    case 'ctr':
      return { at: left + width / 2, inside: true, anchor: 'middle' }
    case 'inEnd':
      return negative ? atLeft : atRight
    case 'inBase':
      return negative ? atRight : atLeft
    default:
      return negative
        ? { at: left - 2, inside: false, anchor: 'end' }
        : { at: left + width + 2, inside: false, anchor: 'start' }
  }
}

function drawTrendlines(
  frame: ChartFrame,
  model: ChartModel,
  palette: string[],
  place: (value: number) => number,
  band: number,
): string {
  return model.series
    .map((series, index) => {
      if (!series.trendline) return ''
      const points: Point[] = []
      for (let point = 0; point < categoryCount(model); point++) {
        const value = valueAt(series, point)
        // A missing value adds no point, unlike the bars, which take it as 0. Points sit in the
        // middle of their band: with a `plotX` of 40 and a band of 120, the second is at 40 + 1.5
        // × 120 = 220.
        if (value !== null) points.push([frame.plotX + (point + 0.5) * band, place(value)])
      }
      return drawTrendline(frame, points, place(0), series.trendline, seriesColor(model, palette, index))
    })
    .join('')
}

export function isStacked(model: ChartModel): boolean {
  return model.grouping === 'stacked' || model.grouping === 'percentStacked'
}
