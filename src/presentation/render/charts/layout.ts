import type { Rect } from '../svg-output'
import { categoryLabels } from './axes'
import { type ChartFrame, clamp, estimateWidth, pointsToPx } from './frame'
import { axisTitles, type ChartModel, categoryCount } from './model'
import { formatChartNumber } from './number-format'
import { computeValueRange } from './scale'

const margin = 8
const legendBandHeight = 18
const valueLabelRoom = 32
const categoryLabelRoom = 18

/** Lays out a chart whose frame is given in px. */
export function layoutChartFrame(
  model: ChartModel,
  box: Rect,
  hasAxes: boolean,
  reflected: boolean,
): ChartFrame {
  const { x, y, w, h } = box
  const titleSize = pointsToPx(model.titleStyle?.sizePt ?? 13)
  const titleBand = model.title && !model.titleOverlay ? Math.round(titleSize * 2.4) : 0
  const legendBand = model.legend && !model.legend.overlay ? legendBandHeight : 0
  const room = hasAxes ? axisRoom(model, box) : { left: 0, right: 0, bottom: 0, beside: 0, below: 0 }
  const plot = statedPlot(model, box) ?? {
    plotX: x + margin + room.left,
    plotY: y + titleBand + margin,
    plotW: Math.max(0, w - 2 * margin - room.left - room.right),
    plotH: Math.max(0, h - titleBand - legendBand - room.bottom - 2 * margin),
  }
  return {
    ...box,
    ...plot,
    titleY: model.titleOverlay ? y + 14 : y + margin + titleSize * 0.7,
    legendY: model.legend?.overlay ? y + h - legendBandHeight : y + h - legendBand / 2,
    besideTitleX: plot.plotX - Math.max(26, room.beside + 9),
    belowTitleY: plot.plotY + plot.plotH + Math.max(28, room.below + 24),
    reflected,
  }
}

/** The place that the author gave the plot, held inside the frame. */
function statedPlot(model: ChartModel, { x, y, w, h }: Rect) {
  const layout = model.plotAreaLayout
  if (layout?.target !== 'inner') return null
  const plotX = x + clamp(layout.x, 0, 1) * w
  const plotY = y + clamp(layout.y, 0, 1) * h
  const right = Math.min(x + w, x + (layout.x + layout.w) * w)
  const bottom = Math.min(y + h, y + (layout.y + layout.h) * h)
  return { plotX, plotY, plotW: Math.max(0, right - plotX), plotH: Math.max(0, bottom - plotY) }
}

/**
 * The room that axis texts take around the plot, and how far the labels reach beside and below it. It is the
 * same for most charts; long or turned labels and axis titles get more, or they would leave the frame.
 */
function axisRoom(model: ChartModel, { w, h }: Rect) {
  const categories = categoryLabelSize(model)
  const isBar = model.kind === 'bar'
  const beside = Math.min(isBar ? categories.width : valueLabelWidth(model), 0.35 * w)
  const below = isBar ? 0 : Math.min(categories.height, 0.35 * h)
  const titles = axisTitles(model)
  const hasSecondAxis = !isBar && model.series.some(series => series.secondaryAxis)
  return {
    left: Math.max(valueLabelRoom, beside + (titles.beside.text ? 12 : -4)),
    right: hasSecondAxis ? valueLabelRoom - margin : 0,
    bottom: Math.max(categoryLabelRoom, below + 8) + (titles.below.text ? margin : 0),
    beside,
    below,
  }
}

function valueLabelWidth(model: ChartModel): number {
  const { numberFormat, displayUnits } = model.valueAxis ?? {}
  if (model.valueAxisHidden || model.grouping === 'percentStacked' || displayUnits) return 0
  const { min, max } = computeValueRange(model)
  const size = pointsToPx(model.valueAxisLabelStyle?.sizePt ?? 10)
  return Math.max(...[min, max].map(value => estimateWidth(formatChartNumber(value, numberFormat), size)))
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
