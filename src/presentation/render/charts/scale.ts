import { type ChartFrame, clamp } from './frame'
import { type ChartModel, categoryCount, valueAt } from './model'

export interface ValueRange {
  min: number
  max: number
  step: number
}

const mostTicks = 1000

/** The range of the value axis of a chart with categories: it holds zero and all values, or their sums. */
export function computeValueRange(model: ChartModel): ValueRange {
  return computeAxisRange([model])
}

export const isPercentAxis = (groups: ChartModel[]) =>
  groups.every(group => group.grouping === 'percentStacked')

/** The range of an axis that groups share, each stacked in its own way. The first has the axis' stated bounds. */
export function computeAxisRange(groups: ChartModel[]): ValueRange {
  if (isPercentAxis(groups)) return { min: 0, max: 1, step: 0.2 }
  const extents = groups.map(extentOf)
  let min = Math.min(...extents.map(extent => extent.min))
  let max = Math.max(...extents.map(extent => extent.max))
  if (min > max) [min, max] = [0, 1]
  if (min === max) max = min + 1
  min = Math.min(0, min)
  max = Math.max(0, max) // bars of negative values only still begin at zero
  let step = niceStep(max - min)
  max = (Math.floor(max / step + 1e-9) + 1) * step

  min = groups[0]?.valueAxis?.min ?? min
  max = groups[0]?.valueAxis?.max ?? max
  if (min === max) max = min + 1
  const steps = (max - min) / step
  if (steps < 2 || steps > 10) step = niceStep(max - min) // stated bounds can lie far from the data
  return { min, max, step }
}

function extentOf(group: ChartModel) {
  if (group.grouping === 'percentStacked') return { min: 0, max: 1 }
  return group.grouping === 'stacked' ? extentOfSums(group) : extentOfValues(group)
}

function extentOfValues(model: ChartModel) {
  let min = Infinity
  let max = -Infinity
  for (const series of model.series) {
    for (const value of series.values) {
      if (typeof value !== 'number' || !Number.isFinite(value)) continue
      min = Math.min(min, value)
      max = Math.max(max, value)
    }
  }
  return { min, max }
}

function extentOfSums(model: ChartModel) {
  let min = Infinity
  let max = -Infinity
  const count = model.series.reduce((most, series) => Math.max(most, series.values.length), 0)
  for (let point = 0; point < count; point++) {
    let above = 0
    let below = 0
    for (const series of model.series) {
      const value = valueAt(series, point) ?? 0
      if (value > 0) above += value
      else below += value
    }
    min = Math.min(min, below)
    max = Math.max(max, above)
  }
  return { min, max }
}

/** 1, 2 or 5 times a power of ten, so that `range` takes about `target` steps. */
function niceStep(range: number, target = 5): number {
  if (range <= 0) return 1
  const raw = range / target
  const magnitude = 10 ** Math.floor(Math.log10(raw))
  const factor = raw / magnitude
  return magnitude * (factor < 1.5 ? 1 : factor < 3 ? 2 : factor < 7 ? 5 : 10)
}

/** The multiples of a step inside a range; none when there would be too many to draw. */
export function tickValues(min: number, max: number, step: number): number[] {
  if (!(step > 0 && Number.isFinite(step))) return []
  const first = Math.ceil(min / step)
  const count = Math.floor((max - first * step) / step + 1e-9) + 1
  if (!(count >= 1 && count <= mostTicks)) return []
  const ticks = Array.from({ length: count }, (_, index) => withoutNoise((first + index) * step))
  return ticks.filter((tick, index) => Number.isFinite(tick) && tick !== ticks[index - 1])
}

/** Ticks at round values; the last one can lie up to half a step above `max`. */
export function niceTicks(min: number, max: number, target = 5): number[] {
  if (max - min <= 0) return [min]
  const step = niceStep(max - min, target)
  const ticks = tickValues(min, max + step / 2, step)
  return ticks.length ? ticks : [min, max]
}

/** The ticks that an axis shows: those of its stated unit, else round ones. */
export function majorTicks(min: number, max: number, majorUnit?: number): number[] {
  const stated = majorUnit ? tickValues(min, max, majorUnit) : []
  const beyond = max + Math.abs(max - min) * 1e-9
  return stated.length ? stated : niceTicks(min, max).filter(tick => tick <= beyond)
}

// 3 × 0.2 gives 0.6000000000000001, which would show on the label of a longer axis.
function withoutNoise(value: number): number {
  return Number(value.toPrecision(15))
}

/** Gives each value its height in the plot. */
export function valueToY(frame: ChartFrame, range: { min: number; max: number }): (value: number) => number {
  const span = range.max - range.min || 1
  return value => frame.plotY + frame.plotH - ((value - range.min) / span) * frame.plotH
}

export function valueToX(frame: ChartFrame, range: { min: number; max: number }): (value: number) => number {
  const span = range.max - range.min || 1
  return value => frame.plotX + ((value - range.min) / span) * frame.plotW
}

/** An axis may begin above zero or end below a value: what lies outside ends at the plot's edge. */
export function clampToRange(value: number, range: ValueRange): number {
  return clamp(value, range.min, range.max)
}

/** How much the positive values of all series add up to at each category: the whole of a 100 % chart. */
export function categoryTotals(model: ChartModel): number[] {
  return Array.from({ length: categoryCount(model) }, (_, point) =>
    model.series.reduce((total, series) => total + Math.max(0, valueAt(series, point) ?? 0), 0),
  )
}
