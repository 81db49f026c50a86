import type { Rect } from '../svg-output'
import { categoryLabels, valueLabels } from './axes'
import { clamp, estimateWidth, margin, pointsToPx } from './frame'
import type { LegendLayout } from './legend'
import { axisTitles, type ChartModel, categoryCount, valueAxisFormat } from './model'
import { isCombined, splitByAxis } from './plots/combined'
import { scatterValueRange } from './plots/scatter'
import { computeAxisRange, isPercentAxis, majorTicks } from './scale'
import type { TitleLayout } from './title'

const valueLabelRoom = 32
const unitRoom = 12
const categoryLabelRoom = 18

/** Places the plot and the titles of its axes in a frame given in px. */
export function layoutPlot(
  model: ChartModel,
  box: Rect,
  hasAxes: boolean,
  title: TitleLayout,
  legend: LegendLayout['room'],
) {
  const { x, y, w, h } = box
  const room = hasAxes ? axisRoom(model, box) : { left: 0, right: 0, bottom: 0, beside: 0, unit: 0, below: 0 }
  let left = x + margin + legend.left + room.left
  let top = y + margin + title.band + legend.top
  let right = x + w - margin - legend.right - room.right
  let bottom = y + h - margin - legend.bottom - room.bottom
  const stated = statedPlot(model, box)
  if (stated) {
    // The author left room for the legend and the title as they stood there; ours may need more
    left = legend.left ? Math.max(left, stated.left) : stated.left
    top = legend.top || (title.band && title.lines.length > 1) ? Math.max(top, stated.top) : stated.top
    right = legend.right ? Math.min(right, stated.right) : stated.right
    bottom = legend.bottom ? Math.min(bottom, stated.bottom) : stated.bottom
  }
  const plotH = Math.max(0, bottom - top)
  const besideUnitX = left - Math.max(26, room.beside + 9)
  return {
    plotX: left,
    plotY: top,
    plotW: Math.max(0, right - left),
    plotH,
    besideUnitX,
    besideTitleX: besideUnitX - room.unit,
    belowTitleY: top + plotH + Math.max(28, room.below + 24),
  }
}

/** The place that the author gave the plot, held inside the frame. */
function statedPlot(model: ChartModel, { x, y, w, h }: Rect) {
  const layout = model.plotAreaLayout
  if (layout?.target !== 'inner') return null
  return {
    left: x + clamp(layout.x, 0, 1) * w,
    top: y + clamp(layout.y, 0, 1) * h,
    right: x + Math.min(1, layout.x + layout.w) * w,
    bottom: y + Math.min(1, layout.y + layout.h) * h,
  }
}

/**
 * The room that axis texts take around the plot, and how far the labels reach beside and below it. It is the
 * same for most charts; long or turned labels and axis titles get more, or they would leave the frame.
 */
function axisRoom(model: ChartModel, { w, h }: Rect) {
  const categories = categoryLabelSize(model)
  const isBar = model.kind === 'bar'
  const { primary, secondary } = isCombined(model) ? splitByAxis(model) : { primary: [model], secondary: [] }
  const values = model.valueAxisHidden ? 0 : valueLabelWidth(primary)
  const beside = Math.min(isBar ? categories.width : values, 0.35 * w)
  const below = isBar ? 0 : Math.min(categories.height, 0.35 * h)
  const hasSecondary = secondary.length > 0 && !model.secondaryAxisHidden
  const titles = axisTitles(model)
  const unit = !isBar && !model.valueAxisHidden && shownUnits(model) ? unitRoom : 0
  return {
    left: titles.beside.text
      ? unit + Math.max(valueLabelRoom, beside + 12)
      : Math.max(valueLabelRoom, unit + beside - 4),
    right: hasSecondary ? clamp(valueLabelWidth(secondary), valueLabelRoom - margin, 0.35 * w) : 0,
    bottom: Math.max(categoryLabelRoom, below + 8) + (titles.below.text ? margin : 0),
    beside,
    unit,
    below,
  }
}

/** How wide the labels are of the axis that these groups share. */
function valueLabelWidth(groups: ChartModel[]): number {
  const [first] = groups
  if (!first) return 0
  const size = pointsToPx(first.valueAxisLabelStyle?.sizePt ?? 10)
  if (isPercentAxis(groups)) return estimateWidth('100%', size)
  const units = { displayUnits: shownUnits(first), numberFormat: valueAxisFormat(first) }
  const labels = valueLabels(valueTicks(first, groups), units)
  return Math.max(0, ...labels.map(label => estimateWidth(label, size)))
}

const isScatter = ({ kind }: ChartModel) => kind === 'scatter' || kind === 'bubble'

/** Scatter charts write their values in full. */
const shownUnits = (model: ChartModel) => (isScatter(model) ? undefined : model.valueAxis?.displayUnits)

function valueTicks(first: ChartModel, groups: ChartModel[]): number[] {
  if (isScatter(first)) {
    const { min, max } = scatterValueRange(first)
    return majorTicks(min, max)
  }
  const { min, max, step } = computeAxisRange(groups)
  return majorTicks(min, max, first.valueAxis?.majorUnit ?? step)
}

/** How wide the category labels are, and how far down they reach when they are turned. */
function categoryLabelSize(model: ChartModel) {
  if (model.categoryAxisHidden || model.categoryAxisTickLabelPos === 'none') return { width: 0, height: 0 }
  const turn = model.categoryAxisLabelRotationDeg ?? 0
  const size = pointsToPx(model.categoryAxisLabelStyle?.sizePt ?? 10)
  const labels = categoryLabels(model.categories, categoryCount(model), turn)
  const width = labels.reduce((widest, label) => Math.max(widest, estimateWidth(label, size)), 0)
  return { width, height: width * Math.abs(Math.sin((turn * Math.PI) / 180)) }
}
