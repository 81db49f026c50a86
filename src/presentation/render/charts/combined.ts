import { drawModelValueAxis, drawValueAxis } from './axes'
import { drawBarChart } from './bars'
import { type ChartFrame, seriesColor } from './frame'
import { drawLineChart } from './lines'
import type { ChartKind, ChartModel, ChartSeries } from './model'
import { computeValueRange, type ValueRange } from './scale'

/** Whether series of several kinds share the plot, or some have an axis of their own at the right. */
export function isCombined(model: ChartModel): boolean {
  return model.series.some(series => series.secondaryAxis || (series.chartKind ?? model.kind) !== model.kind)
}

/** Draws the value axes and the series of a combined chart; the category axis is the same as elsewhere. */
export function drawCombinedChart(frame: ChartFrame, model: ChartModel, palette: string[]) {
  // A group is drawn with its own series only, but their colours go by their place in the whole chart.
  const all = model.series.map((series, index) => ({
    ...series,
    color: seriesColor(model, palette, index),
  }))
  const primary = all.filter(series => !series.secondaryAxis)
  const secondary = all.filter(series => series.secondaryAxis)
  const primaryRange = computeValueRange({ ...model, series: primary })
  const secondaryRange = computeValueRange({ ...model, series: secondary, valueAxis: undefined })

  let axes = ''
  if (!model.valueAxisHidden) axes += drawModelValueAxis(frame, model, primaryRange)
  if (secondary.length) {
    axes += drawValueAxis(frame, {
      orientation: 'vertical',
      side: 'right',
      min: secondaryRange.min,
      max: secondaryRange.max,
      majorUnit: secondaryRange.step,
      labelStyle: model.valueAxisLabelStyle,
    })
  }
  const series =
    drawGroups(frame, model, palette, primary, primaryRange) +
    drawGroups(frame, model, palette, secondary, secondaryRange)
  return { axes, series }
}

/** Draws the series of one axis, bars before the lines and areas that would vanish behind them. */
function drawGroups(
  frame: ChartFrame,
  model: ChartModel,
  palette: string[],
  series: ChartSeries[],
  { min, max }: ValueRange,
): string {
  const groups = new Map<ChartKind, ChartSeries[]>()
  for (const own of series) {
    const kind = own.chartKind ?? model.kind
    const members = groups.get(kind)
    if (members) members.push(own)
    else groups.set(kind, [own])
  }
  const isBars = (kind: ChartKind) => kind === 'column' || kind === 'bar'
  const ordered = [...groups].sort(([a], [b]) => Number(isBars(b)) - Number(isBars(a)))
  return ordered
    .map(([kind, members]) => {
      const group = { ...model, kind, series: members, valueAxis: { min, max } }
      return isBars(kind)
        ? drawBarChart(frame, group, palette)
        : drawLineChart(frame, group, palette, kind === 'area')
    })
    .join('')
}
