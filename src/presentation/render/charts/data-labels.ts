import { type Attributes, type ChartFrame, textLook } from './frame'
import type { Ink } from './ink'
import { type ChartModel, type DataLabelSettings, groupOf } from './model'
import { formatByCode } from './number-format'

/** The settings of one point's label: what a point sets wins over its series, and that over its group. */
export function resolveDataLabels(model: ChartModel, series: number, point: number) {
  const settings: Partial<DataLabelSettings> = {}
  const own = model.series[series]
  return Object.assign(
    settings,
    groupOf(model, own).dataLabels,
    own?.dataLabels,
    own?.pointDataLabels?.[point],
  )
}

/** What a point's label says; empty where it shows nothing. */
export function dataLabelText(
  model: ChartModel,
  series: number,
  point: number,
  value: number,
  settings: Partial<DataLabelSettings>,
  percent = '',
): string {
  if (settings.text !== undefined) return settings.text
  const parts = [
    settings.showSeriesName && model.series[series]?.name,
    settings.showCategory && model.categories[point],
    settings.showValue &&
      formatLabelValue(value, settings.numberFormat ?? model.series[series]?.numberFormat),
    settings.showPercent && percent,
  ]
  return parts.filter(Boolean).join(settings.separator ?? ' ')
}

function formatLabelValue(value: number, code: string | undefined): string {
  const coded = formatByCode(value, code)
  if (coded !== null) return coded
  const size = Math.abs(value)
  if (!Number.isFinite(value)) return ''
  if (Number.isInteger(value)) return String(value === 0 ? 0 : value)
  if (size >= 1000) return String(Math.round(value))
  const text = value.toFixed(size >= 10 ? 1 : 2)
  return text.replace(/\.?0+$/, '').replace(/^-0$/, '0')
}

/** Labels on a bar or slice are white, unless they say otherwise. */
const onSeries: Ink = stated => stated ?? '#FFFFFF'

/** How a point's label looks: the lowest level with a style gives all of it. */
export function dataLabelLook(
  frame: ChartFrame,
  settings: Partial<DataLabelSettings>,
  inside: boolean,
  sizePt = 9,
  bold = false,
): Attributes {
  return textLook(inside ? onSeries : frame.plotInk, settings.textStyle, sizePt, '#374151', bold)
}
