import { drawModelValueAxis, drawValueAxis } from '../axes'
import { type ChartFrame, seriesColor } from '../frame'
import { type ChartModel, type ChartSeries, groupOf, valueAxisFormat } from '../model'
import { computeAxisRange, isPercentAxis } from '../scale'
import { drawBarChart } from './bars'
import { drawLineChart } from './lines'

/** Whether several groups of series share an upright plot, or some have an axis of their own at the right. */
export function isCombined(model: ChartModel): boolean {
  if (model.kind !== 'column' && model.kind !== 'line' && model.kind !== 'area') return false
  return model.series.some(
    series => series.group || series.secondaryAxis || (series.chartKind ?? model.kind) !== model.kind,
  )
}

/** The groups on each value axis, every one as a chart of its own. */
export function splitByAxis(model: ChartModel): Record<'primary' | 'secondary', ChartModel[]> {
  const primary = model.series.filter(series => !series.secondaryAxis)
  const secondary = model.series.filter(series => series.secondaryAxis)
  return {
    primary: groupsOf(model, primary),
    secondary: groupsOf({ ...model, valueAxis: undefined }, secondary),
  }
}

function groupsOf(model: ChartModel, series: ChartSeries[]): ChartModel[] {
  const groups = new Map<string, ChartModel>()
  for (const own of series) {
    const kind = own.chartKind ?? model.kind
    const { grouping, gapWidthPct, overlapPct } = groupOf(model, own)
    const key = `${kind} ${grouping}`
    const group = groups.get(key)
    if (group) group.series.push(own)
    else groups.set(key, { ...model, kind, grouping, gapWidthPct, overlapPct, series: [own] })
  }
  return [...groups.values()]
}

/** Draws the value axes and the series of a combined chart; the category axis is the same as elsewhere. */
export function drawCombinedChart(frame: ChartFrame, model: ChartModel, palette: string[]) {
  // A group is drawn with its own series only, but their colours go by their place in the whole chart.
  const colored = model.series.map((series, index) => ({
    ...series,
    color: seriesColor(model, palette, index),
  }))
  const { primary, secondary } = splitByAxis({ ...model, series: colored })

  let axes = model.valueAxisHidden ? '' : drawModelValueAxis(frame, model, primary)
  if (secondary[0] && !model.secondaryAxisHidden) {
    const { min, max, step } = computeAxisRange(secondary)
    axes += drawValueAxis(frame, {
      orientation: 'vertical',
      side: 'right',
      min,
      max,
      majorUnit: step,
      percent: isPercentAxis(secondary),
      numberFormat: valueAxisFormat(secondary[0]),
      labelStyle: model.valueAxisLabelStyle,
    })
  }
  return { axes, series: drawGroups(frame, palette, primary) + drawGroups(frame, palette, secondary) }
}

/** Draws the groups of one axis, bars before the lines and areas that would vanish behind them. */
function drawGroups(frame: ChartFrame, palette: string[], groups: ChartModel[]): string {
  const range = computeAxisRange(groups)
  const isBars = ({ kind }: ChartModel) => kind === 'column' || kind === 'bar'
  return groups
    .toSorted((a, b) => Number(isBars(b)) - Number(isBars(a)))
    .map(group =>
      isBars(group)
        ? drawBarChart(frame, group, palette, false, range)
        : drawLineChart(frame, group, palette, group.kind === 'area', range),
    )
    .join('')
}
