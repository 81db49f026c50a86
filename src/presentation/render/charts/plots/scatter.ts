/*
 * Draws scatter and bubble charts, whose points have a number on both axes. A common layout step
 * collects the drawable points, settles both ranges, draws the axes and returns a function that
 * maps a point to px, so marks and ticks rest on the same scales. The two charts differ only in
 * what they put at those places: lines and markers, or circles sized by a third number. Without
 * any drawable point the result is empty, axes included.
 */
import { drawValueAxis } from '../axes'
import { type ChartFrame, element, linePath, type Point, seriesColor } from '../frame'
import { drawMarkers, hasOwnMarker, markerRadius } from '../markers'
import { type ChartModel, type ChartSeries, valueAt, valueAxisFormat } from '../model'
import { niceTicks, valueToX, valueToY } from '../scale'
import { drawSeriesLine, smoothPath } from './lines'

/**
 * Position in axis units and the raw bubble size; px come in only when the layout's place function
 * is applied.
 */
interface ScatterPoint {
  x: number
  y: number
  size: number
}

/** Draws a scatter chart with its two value axes. */
export function drawScatterChart(frame: ChartFrame, model: ChartModel, palette: string[]): string {
  const plot = layoutScatter(frame, model)
  if (!plot) return ''
  const style = model.scatterStyle
  const smooth = style === 'smooth' || style === 'smoothMarker'
  const lines = smooth || style === 'line' || style === 'lineMarker'
  // Without a style there are markers and no lines. A style that matches none of these names gives
  // neither, unless a series has a marker of its own.
  const markers = !style || style === 'marker' || style === 'lineMarker' || style === 'smoothMarker'
  let markup = plot.axes
  model.series.forEach((series, index) => {
    const color = seriesColor(model, palette, index)
    // The layout keeps a list for every series, even an empty one, so the indices of both arrays
    // agree.
    const points = plot.series[index]!.map(plot.place)
    if (lines && !series.lineHidden && points.length > 1) {
      const d = smooth && points.length > 2 ? smoothPath(points) : linePath(points)
      markup += drawSeriesLine(series, color, d)
    }
    if (series.markerSymbol !== 'none' && (markers || hasOwnMarker(series))) {
      markup += drawMarkers(series, index, color, points, markerRadius(series, 1.5))
    }
  })
  return markup
}

/** Draws a bubble chart with its two value axes; the largest bubble sets the scale. */
export function drawBubbleChart(frame: ChartFrame, model: ChartModel, palette: string[]): string {
  const plot = layoutScatter(frame, model)
  if (!plot) return ''
  const largest = plot.series.flat().reduce((most, point) => Math.max(most, point.size), 0)
  // At 100 % the largest bubble spans a quarter of the plot
  const scale = (model.bubbleScale ?? 100) / 400
  // In a plot of 400 by 200 px at 100 % this gives 25, half of a 50 px span.
  const largestRadius = Math.max(2, scale * Math.min(frame.plotW, frame.plotH) * 0.5)
  const radiusOf = (size: number) => {
    // Sizes of zero or less, which include missing ones, get a small circle instead of none.
    // Returning early also keeps the division below away from a largest size of 0.
    if (size <= 0) return Math.max(1.5, 0.15 * largestRadius)
    const share = size / largest
    // By default the area stands for the size: against a largest of 4 with radius 25, a size of 1
    // gets 12.5, while with 'width' it gets 6.25.
    return Math.max(1.5, largestRadius * (model.bubbleSizeRepresents === 'width' ? share : Math.sqrt(share)))
  }
  let markup = plot.axes
  plot.series.forEach((points, index) => {
    const color = seriesColor(model, palette, index)
    for (const point of points) {
      const [cx, cy] = plot.place(point)
      markup += element('circle', {
        cx,
        cy,
        r: radiusOf(point.size),
        fill: color,
        'fill-opacity': '0.55',
        stroke: color,
        'stroke-width': '0.75',
      })
    }
  })
  return markup
}

/** The range of the upright axis, which need not hold zero. */
export function scatterValueRange(model: ChartModel): { min: number; max: number } {
  const values = model.series.flatMap(scatterPoints).map(point => point.y)
  const { min, max } = values.length ? roundedRange(values) : { min: 0, max: 1 }
  // Each bound set in the model replaces its computed one separately, and is taken without
  // rounding.
  return { min: model.valueAxis?.min ?? min, max: model.valueAxis?.max ?? max }
}

function layoutScatter(frame: ChartFrame, model: ChartModel) {
  const series = model.series.map(scatterPoints)
  const points = series.flat()
  if (!points.length) return null
  // The model's scaling is spread last, so the bounds it holds win over the computed ones.
  const xRange = { ...roundedRange(points.map(point => point.x)), ...model.categoryAxisScaling }
  const yRange = scatterValueRange(model)
  const xOf = valueToX(frame, xRange)
  const yOf = valueToY(frame, yRange)
  let axes = ''
  if (!model.valueAxisHidden) {
    axes += drawValueAxis(frame, {
      orientation: 'vertical',
      ...yRange,
      lineHidden: model.valueAxisLineHidden,
      numberFormat: valueAxisFormat(model),
      labelStyle: model.valueAxisLabelStyle,
    })
  }
  if (!model.categoryAxisHidden) {
    axes += drawValueAxis(frame, {
      orientation: 'horizontal',
      ...xRange,
      lineHidden: model.categoryAxisLineHidden,
      numberFormat: model.categoryAxisNumberFormat,
      labelStyle: model.categoryAxisLabelStyle,
    })
  }
  return { series, axes, place: (point: ScatterPoint): Point => [xOf(point.x), yOf(point.y)] }
}

/** The points that have a place; without x values they are numbered from 1. */
function scatterPoints(series: ChartSeries): ScatterPoint[] {
  const points: ScatterPoint[] = []
  for (let index = 0; index < series.values.length; index++) {
    const y = valueAt(series, index)
    // The numbering counts blanks too: values 5, blank, 7 lie at 1 and 3. Once a series has x
    // values, a point lacking a usable one is dropped rather than numbered.
    const x = series.xValues?.length ? series.xValues[index] : index + 1
    if (y === null || typeof x !== 'number' || !Number.isFinite(x)) continue
    points.push({ x, y, size: series.bubbleSizes?.[index] ?? 0 })
  }
  return points
}

/** Widens the range of some values to whole steps. */
function roundedRange(values: number[]): { min: number; max: number } {
  // Reducing works for lists of any length, whereas spreading a very long one into Math.min can
  // exceed the limit on arguments.
  const min = values.reduce((least, value) => Math.min(least, value), Infinity)
  const max = values.reduce((most, value) => Math.max(most, value), -Infinity)
  // Equal values would give a range without width; a lone 5 gets 4 to 6.
  if (min === max) return { min: min - 1, max: max + 1 }
  const ticks = niceTicks(min, max)
  // The distance between the first two ticks serves as the step, or a quarter of the span if there
  // are fewer. With a step of 10, values from 12 to 47 give 10 to 50.
  const step = (ticks.length > 1 ? ticks[1]! - ticks[0]! : (max - min) / 4) || 1
  return { min: Math.floor(min / step) * step, max: Math.ceil(max / step) * step }
}
