/*
 * Turns a chart model into SVG markup. renderChart reads the chart of a frame, charges its points
 * to the budget in roomOnSlide, which lasts across calls, and hands a px box to drawChart. There
 * the order counts: the title is laid out first, then the legend in what the title leaves, then
 * the plot, which needs the room of both. The resulting ChartFrame gives the drawing helpers their
 * positions and inks. The markup is joined back to front, because SVG paints later elements over
 * earlier ones.
 */
import type { ThemeColors } from '../../model/color/theme'
import type { ShapeHandle } from '../../model/deck/handles'
import { getShapeFlips } from '../../model/shape/shapes'
import { mostOnSlide, renderTextColor, roomOnSlide } from '../render-state'
import { emuPerPx, type Rect } from '../svg-output'
import { drawCategoryAxis, drawModelValueAxis } from './axes'
import {
  type ChartFrame,
  chartPalette,
  drawChartText,
  element,
  paletteColor,
  rotation,
  seriesColor,
  textLook,
} from './frame'
import { inkOn, isDark } from './ink'
import { layoutPlot } from './layout'
import { type LegendEntry, layoutLegend } from './legend'
import { hasOwnMarker } from './markers'
import { type AxisTitle, axisTitles, type ChartKind, type ChartModel, categoryCount, valueAt } from './model'
import { drawBarChart } from './plots/bars'
import { drawCombinedChart, isCombined } from './plots/combined'
import { drawLineChart } from './plots/lines'
import { drawPieChart } from './plots/pie'
import { drawRadarChart } from './plots/radar'
import { drawBubbleChart, drawScatterChart } from './plots/scatter'
import { getFrameChart } from './reading/reader'
import { layoutTitle } from './title'

/**
 * Draws the chart of a graphic frame. The box is in EMU on the slide; `transformAttr` is written into the
 * group as it is. Null where there is no chart that we can draw.
 */
export function renderChart(
  frame: ShapeHandle,
  x: number,
  y: number,
  w: number,
  h: number,
  transformAttr: string,
  themeColors: ThemeColors | null,
  groupReflected: boolean,
): string | null {
  // The budget is tested before the chart is read, so a used-up slide costs no more reading. It
  // need not cover the whole chart: with 10 points left, a chart of 500 still goes on, leaves
  // -490, and the next one is skipped.
  const model = roomOnSlide.chartPoints > 0 ? getFrameChart(frame) : null
  if (!model) return null
  // Charged before drawing, so a chart that drawChart then refuses has used up its share too.
  roomOnSlide.chartPoints -= pointCount(model)
  const flips = getShapeFlips(frame)
  // Two flips make a half turn, not a mirror image, so one flip alone reflects the frame. A
  // reflected group around it cancels that again.
  const reflected = groupReflected !== (flips?.horizontal !== flips?.vertical)
  const box = { x: x / emuPerPx, y: y / emuPerPx, w: w / emuPerPx, h: h / emuPerPx }
  const content = drawChart(model, box, themeColors, reflected)
  // The attribute text follows the tag name directly, so it must be empty or bring its own leading
  // space.
  return content === null ? null : `<g${transformAttr}>${content}</g>`
}

/**
 * A chart without categories still counts one point for each series; one without series counts
 * nothing.
 */
const pointCount = (model: ChartModel) => Math.max(1, categoryCount(model)) * model.series.length

/** Draws a chart into a box in px. */
export function drawChart(
  source: ChartModel,
  box: Rect,
  themeColors: ThemeColors | null,
  reflected = false,
): string | null {
  // A shallow copy leaves the caller's model as it was, and the steps below then deal with
  // drawable kinds alone.
  const model = { ...source, kind: drawnKind(source.kind) }
  const { kind } = model
  // This limit is for one chart by itself, whatever the slide has left.
  if (pointCount(model) > mostOnSlide.chartPoints) return null
  const ground = model.chartAreaFill ?? '#FFFFFF'
  // The plot lies on the chart area, so without a fill of its own it takes that ground, "none"
  // included.
  const plotGround = model.plotAreaFill ?? ground
  // A palette can't be checked against "none", so a guess at the slide's background stands in for
  // it.
  const palette = chartPalette(themeColors, plotGround === 'none' ? slideGround(themeColors) : plotGround)
  const hasCategories = kind === 'column' || kind === 'bar' || kind === 'line' || kind === 'area'
  const hasAxes = hasCategories || kind === 'scatter' || kind === 'bubble'
  const title = layoutTitle(model, box)
  const belowTitle = { ...box, y: box.y + title.band, h: box.h - title.band }
  const legend = layoutLegend(model.legend, legendEntries(model, palette), belowTitle)
  // layoutPlot gets the whole box rather than belowTitle, because it takes off the title's band
  // itself; the smaller box would count the band twice.
  const frame: ChartFrame = {
    ...box,
    ...layoutPlot(model, box, hasAxes, title, legend.room),
    reflected,
    ink: inkOn(ground, model.textColor, renderTextColor),
    plotInk: inkOn(plotGround, model.textColor, renderTextColor),
  }
  const { plotX, plotY, plotW, plotH } = frame

  let axes = ''
  let series: string
  if (isCombined(model)) {
    ;({ axes, series } = drawCombinedChart(frame, model, palette))
  } else {
    // Scatter and bubble charts have room reserved through hasAxes but get no axis from this
    // function.
    if (hasCategories && !model.valueAxisHidden) axes = drawModelValueAxis(frame, model)
    series = drawSeries(frame, model, palette)
  }
  // Combined charts need this too, since drawCombinedChart returns value axes alone.
  if (hasCategories) axes += drawModelCategoryAxis(frame, model)

  const areaPaint = (fill: string, stroke = 'none') => ({ fill, stroke, 'stroke-width': '0.6' })
  const corner = model.roundedCorners ? '6' : undefined
  const chartArea = {
    ...areaPaint(ground, model.chartAreaStrokeColor),
    rx: corner,
    ry: corner,
  }
  let markup = element('rect', { x: box.x, y: box.y, width: box.w, height: box.h, ...chartArea })
  // Without a fill or stroke of its own the plot gets no rectangle, and the chart area shows.
  if (model.plotAreaFill || model.plotAreaStrokeColor) {
    const plotArea = areaPaint(model.plotAreaFill ?? 'none', model.plotAreaStrokeColor)
    markup += element('rect', { x: plotX, y: plotY, width: plotW, height: plotH, ...plotArea })
  }
  markup += title.draw(frame) + axes
  const { beside, below } = axisTitles(model)
  // Only an absent turn becomes -90, which reads upwards. A stated 0 is kept and leaves the title
  // level.
  markup += drawAxisTitle(
    frame,
    { ...beside, turn: beside.turn ?? -90 },
    frame.besideTitleX,
    plotY + plotH / 2,
  )
  markup += drawAxisTitle(frame, below, plotX + plotW / 2, frame.belowTitleY)
  // After the axes, so that bars and lines cover the axis lines rather than the reverse.
  markup += series
  // Also true of a chart without any series. The note names the drawn kind, so an empty stock
  // chart says "chart (line)".
  if (!model.series.some(own => own.values.some((_, point) => valueAt(own, point) !== null))) {
    const look = {
      'text-anchor': 'middle',
      'dominant-baseline': 'middle',
      'font-family': 'sans-serif',
      'font-size': '12',
      fill: '#9CA3AF',
    }
    markup += drawChartText(frame, plotX + plotW / 2, plotY + plotH / 2, look, `chart (${kind}) — no data`)
  }
  return markup + legend.draw(frame)
}

/** What most likely shows through a transparent chart: the theme's counterpart of the slide's text. */
function slideGround(theme: ThemeColors | null): string {
  // Dark text suggests a light slide, so it leads to light1, and light text to dark1. Without a
  // theme the guess is white.
  return (isDark(renderTextColor) ? theme?.light1 : theme?.dark1) ?? '#FFFFFF'
}

/**
 * Leaving out the two replaced kinds lets the switch in drawSeries cover every case without a
 * default.
 */
type DrawnKind = Exclude<ChartKind, 'stock' | 'surface'>

/** Stock charts are drawn as lines, surfaces as columns. */
function drawnKind(kind: ChartKind): DrawnKind {
  return kind === 'stock' ? 'line' : kind === 'surface' ? 'column' : kind
}

function drawSeries(frame: ChartFrame, model: ChartModel & { kind: DrawnKind }, palette: string[]): string {
  // Kinds that share a drawing function are told apart by its last argument.
  switch (model.kind) {
    case 'column':
    case 'bar':
      return drawBarChart(frame, model, palette, model.kind === 'bar')
    case 'line':
    case 'area':
      return drawLineChart(frame, model, palette, model.kind === 'area')
    case 'pie':
    case 'doughnut':
      return drawPieChart(frame, model, palette, model.kind === 'doughnut')
    case 'scatter':
      return drawScatterChart(frame, model, palette)
    case 'bubble':
      return drawBubbleChart(frame, model, palette)
    case 'radar':
      return drawRadarChart(frame, model, palette)
  }
}

function drawModelCategoryAxis(frame: ChartFrame, model: ChartModel): string {
  const count = categoryCount(model)
  // A label position of "none" drops the whole axis here, its line and tick marks included, not
  // just the labels.
  if (!count || model.categoryAxisHidden || model.categoryAxisTickLabelPos === 'none') return ''
  return drawCategoryAxis(frame, {
    orientation: model.kind === 'bar' ? 'vertical' : 'horizontal',
    labels: model.categories,
    count,
    skip: model.categoryAxisTickLabelSkip,
    labelStyle: model.categoryAxisLabelStyle,
    labelRotationDeg: model.categoryAxisLabelRotationDeg,
    labelAlign: model.categoryAxisLabelAlign,
    lineColor: model.categoryAxisLineColor,
    lineHidden: model.categoryAxisLineHidden,
    majorTickMark: model.categoryAxisMajorTickMark,
    minorTickMark: model.categoryAxisMinorTickMark,
  })
}

function drawAxisTitle(frame: ChartFrame, { text, style, turn }: AxisTitle, x: number, y: number): string {
  if (!text) return ''
  // A title is bold at 11 pt, about 14.7 px, unless its style says otherwise; a stated bold of
  // false wins.
  const look = textLook(frame.ink, style, 11, '#374151', true)
  const attributes = { 'text-anchor': 'middle', ...look, transform: rotation(turn, x, y) }
  return drawChartText(frame, x, y, attributes, text)
}

/** A round chart names its slices, any other chart its series. */
function legendEntries(model: ChartModel, palette: string[]): LegendEntry[] {
  // The indices count slices in a round chart and series elsewhere. Without a list the set is
  // empty and hides nothing.
  const hidden = new Set(model.legend?.hiddenIndices)
  const first = model.series[0]
  // One series with markers is enough for every entry to carry its series; drawKey falls back to a
  // square for a symbol of "none".
  const withMarkers = model.kind === 'line' && (model.lineMarkers || model.series.some(hasOwnMarker))
  // A slice takes its point's colour, then that of the first series, then the palette's.
  // Array.from also visits holes in the categories, which map would leave as holes.
  const entries: LegendEntry[] =
    model.kind === 'pie' || model.kind === 'doughnut'
      ? Array.from(model.categories, (text, index) => ({
          text,
          color: first?.pointColors?.[index] ?? first?.color ?? paletteColor(palette, index),
        }))
      : model.series.map((series, index) => ({
          text: series.name,
          color: seriesColor(model, palette, index),
          markerOf: withMarkers ? series : undefined,
        }))
  // Filtering comes last so that colours keep their places: with the first of three series hidden,
  // the others still take palette colours 1 and 2, counted from 0.
  return entries.filter((_, index) => !hidden.has(index))
}
