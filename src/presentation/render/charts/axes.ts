/*
 * Draws the axes of a chart as SVG markup: gridlines, ticks, labels and the axis line. A value
 * axis gets its range and step from the model, turns values into pixels with the scale functions
 * and formats its labels separately. A category axis divides the plot into equal bands instead and
 * thins or shortens labels that don't fit. Both first reduce their side of the plot to an edge
 * with an outward direction, so ticks and axis lines share the same helpers. The frame supplies
 * the plot's pixel box and colours; the functions return strings and keep no state.
 */
import { emuPerPx } from '../svg-output'
import {
  type Attributes,
  type ChartFrame,
  drawChartText,
  drawLine,
  element,
  estimateWidth,
  type Point,
  pointsToPx,
  rotation,
  textLook,
} from './frame'
import {
  type ChartModel,
  type ChartTextStyle,
  type DisplayUnit,
  type LabelAlign,
  type PointList,
  type TickMark,
  valueAxisFormat,
} from './model'
import { formatTicks } from './number-format'
import { computeAxisRange, isPercentAxis, majorTicks, tickValues, valueToX, valueToY } from './scale'

interface ValueAxisSpec {
  /** Vertical: the values run up the plot. */
  orientation: 'vertical' | 'horizontal'
  /**
   * Read for vertical axes only; left if absent.
   */
  side?: 'left' | 'right'
  /**
   * The range is in the units of the data. Display units change the labels and never the
   * positions.
   */
  min: number
  max: number
  majorUnit?: number
  /**
   * Absent or 0 gives minor gridlines at a fifth of the major step.
   */
  minorUnit?: number
  /** Labels a share of 1 as per cent. */
  percent?: boolean
  displayUnits?: DisplayUnit
  /**
   * Ignored where `percent` is set.
   */
  numberFormat?: string
  majorGridlines?: boolean
  majorGridlineColor?: string
  minorGridlines?: boolean
  minorGridlineColor?: string
  minorGridlineWidthEmu?: number
  lineColor?: string
  lineHidden?: boolean
  majorTickMark?: TickMark
  labelRotationDeg?: number
  labelStyle?: ChartTextStyle
}

interface CategoryAxisSpec {
  orientation: 'vertical' | 'horizontal'
  /**
   * May have gaps; a missing entry is labelled with its number, counted from 1.
   */
  labels: PointList<string>
  count: number
  /** Only every n-th category gets a label. */
  skip?: number
  labelStyle?: ChartTextStyle
  labelRotationDeg?: number
  /**
   * Has an effect only on a horizontal axis whose labels aren't turned.
   */
  labelAlign?: LabelAlign
  lineColor?: string
  lineHidden?: boolean
  majorTickMark?: TickMark
  minorTickMark?: TickMark
}

/**
 * Tick values are divided by `factor`, and `label` is written beside the axis so that the reader
 * knows the scale.
 */
const displayUnits: Record<DisplayUnit, { factor: number; label: string }> = {
  hundreds: { factor: 100, label: 'Hundreds' },
  thousands: { factor: 1000, label: 'Thousands' },
  tenThousands: { factor: 1e4, label: 'Ten Thousands' },
  hundredThousands: { factor: 1e5, label: 'Hundred Thousands' },
  millions: { factor: 1e6, label: 'Millions' },
  tenMillions: { factor: 1e7, label: 'Ten Millions' },
  hundredMillions: { factor: 1e8, label: 'Hundred Millions' },
  billions: { factor: 1e9, label: 'Billions' },
  trillions: { factor: 1e12, label: 'Trillions' },
}

const lineColor = '#000000'
const gridlineColor = '#D9D9D9'
/**
 * Tick lengths are in pixels, measured from the axis line to one side.
 */
const majorTickLength = 5
const minorTickLength = 3

/** One edge of the plot as an axis: where it stands, and which way leads out of the plot. */
interface Edge {
  vertical: boolean
  /**
   * An x for a vertical edge, a y for a horizontal one.
   */
  at: number
  /**
   * The sign of the step that leaves the plot: -1 on the left, 1 on the right and at the bottom,
   * as y grows downwards.
   */
  outward: 1 | -1
}

/** Draws the value axis of a chart with categories, as its author set it up. */
export function drawModelValueAxis(frame: ChartFrame, model: ChartModel, groups = [model]): string {
  // The range spans all `groups`, so that charts sharing this axis share one scale, while the look
  // comes from `model` alone. The computed step serves only if the model states no major unit.
  const { min, max, step } = computeAxisRange(groups)
  return drawValueAxis(frame, {
    orientation: model.kind === 'bar' ? 'horizontal' : 'vertical',
    min,
    max,
    percent: isPercentAxis(groups),
    majorUnit: model.valueAxis?.majorUnit ?? step,
    minorUnit: model.valueAxis?.minorUnit,
    numberFormat: valueAxisFormat(model),
    displayUnits: model.valueAxis?.displayUnits,
    majorGridlines: model.valueAxisMajorGridlines,
    majorGridlineColor: model.valueAxisMajorGridlineColor,
    minorGridlines: model.valueAxisMinorGridlines,
    minorGridlineColor: model.valueAxisMinorGridlineColor,
    minorGridlineWidthEmu: model.valueAxisMinorGridlineWidthEmu,
    lineHidden: model.valueAxisLineHidden,
    lineColor: model.valueAxisLineColor,
    majorTickMark: model.valueAxisMajorTickMark,
    labelRotationDeg: model.valueAxisLabelRotationDeg,
    labelStyle: model.valueAxisLabelStyle,
  })
}

/** The texts of a value axis' ticks, in its units. */
export function valueLabels(
  ticks: number[],
  {
    displayUnits: unit,
    percent,
    numberFormat,
  }: Pick<ValueAxisSpec, 'displayUnits' | 'percent' | 'numberFormat'>,
): string[] {
  // With millions, a tick at 2500000 becomes 2.5 before it is formatted.
  const inUnits = ticks.map(tick => tick / (unit ? displayUnits[unit].factor : 1))
  return formatTicks(inUnits, percent ? '0%' : numberFormat)
}

/** Draws a value axis with its gridlines, ticks and labels. */
export function drawValueAxis(frame: ChartFrame, spec: ValueAxisSpec): string {
  const { min, max } = spec
  const vertical = spec.orientation === 'vertical'
  const edge = edgeOf(frame, spec.orientation, spec.side)
  // Maps a value to a y on a vertical axis and to an x on a horizontal one, from the range in
  // `spec`.
  const place = vertical ? valueToY(frame, spec) : valueToX(frame, spec)
  const ticks = majorTicks(min, max, spec.majorUnit)
  const labels = valueLabels(ticks, spec)
  const color = spec.lineColor ?? frame.ink(undefined, lineColor)
  const look = axisTextLook(frame, spec.labelStyle)

  // SVG paints in document order, so the minor gridlines come first and lie beneath all the rest.
  let markup = spec.minorGridlines ? drawMinorGridlines(frame, spec, ticks) : ''
  for (const [index, tick] of ticks.entries()) {
    const position = place(tick)
    if (spec.majorGridlines) {
      markup += drawGridline(frame, vertical, position, spec.majorGridlineColor, '0.5')
    }
    markup += drawTick(edge, position, spec.majorTickMark ?? 'out', majorTickLength, color)
    // Labels stand 4 px outside a vertical edge, or are centred 12 px below a horizontal one.
    const [x, y] = vertical ? [edge.at + 4 * edge.outward, position] : [position, edge.at + 12]
    const attributes = {
      'text-anchor': vertical ? (edge.outward < 0 ? 'end' : 'start') : 'middle',
      'dominant-baseline': 'middle',
      ...look,
      transform: rotation(spec.labelRotationDeg, x, y),
    }
    markup += drawChartText(frame, x, y, attributes, labels[index]!)
  }
  if (spec.displayUnits) markup += drawUnitLabel(frame, vertical, displayUnits[spec.displayUnits].label)
  // Drawn after the gridlines, so the axis line covers a gridline that falls on the same edge.
  if (!spec.lineHidden) markup += drawAxisLine(frame, edge, color)
  return markup
}

/**
 * Draws the lines between the major ticks and leaves out those that would fall on a major tick,
 * whether or not major gridlines are shown.
 */
function drawMinorGridlines(frame: ChartFrame, spec: ValueAxisSpec, major: number[]): string {
  const { min, max } = spec
  const vertical = spec.orientation === 'vertical'
  const place = vertical ? valueToY(frame, spec) : valueToX(frame, spec)
  // A range of no length would divide by zero below, so it counts as 1.
  const span = max - min || 1
  // Values are compared as shares of the range, rounded to ten decimals. On a range of 0 to 1, 0.1
  // * 3 and 0.3 differ as numbers but both give 0.3000000000, so the minor line is recognised as
  // taken.
  const fraction = (value: number) => ((value - min) / span).toFixed(10)
  const taken = new Set(major.map(fraction))
  // Major ticks at 0 and 2 give a step of 0.4, hence four lines between them: 0.4, 0.8, 1.2 and
  // 1.6. With fewer than two major ticks the whole range is divided by five.
  const step = major.length > 1 ? (major[1]! - major[0]!) / 5 : span / 5
  const stated = spec.minorUnit ? tickValues(min, max, spec.minorUnit) : []
  const width =
    spec.minorGridlineWidthEmu === undefined ? '0.5' : String(spec.minorGridlineWidthEmu / emuPerPx)
  return (stated.length ? stated : tickValues(min, max, step))
    .filter(value => !taken.has(fraction(value)))
    .map(value =>
      drawGridline(frame, vertical, place(value), spec.minorGridlineColor, width, {
        'data-chart-gridline': 'minor',
      }),
    )
    .join('')
}

/**
 * Names the display unit: turned to read upwards beside a vertical axis, or below the right end of
 * a horizontal one.
 */
function drawUnitLabel(frame: ChartFrame, vertical: boolean, label: string): string {
  const look = textLook(frame.ink, { italic: true }, 0, '#6B7280')
  const x = vertical ? frame.besideUnitX : frame.plotX + frame.plotW
  const y = vertical ? frame.plotY + frame.plotH / 2 : frame.plotY + frame.plotH + 22
  const attributes = {
    ...look,
    'font-size': '9',
    'text-anchor': vertical ? 'middle' : 'end',
    transform: vertical ? rotation(-90, x, y) : undefined,
  }
  return drawChartText(frame, x, y, attributes, label)
}

/** The labels of the categories, numbers where there are none; turned ones may be longer. */
export function categoryLabels(categories: PointList<string>, count: number, turn: number): string[] {
  // Fourteen characters fit as they are. A level text of 15 keeps its first 12 and gains an
  // ellipsis, so it ends up at 13.
  const most = Math.abs(turn) >= 30 ? 28 : 14
  return Array.from({ length: count }, (_, index) => {
    const text = categories[index] ?? String(index + 1)
    return text.length > most ? `${text.slice(0, most - 2)}…` : text
  })
}

/** Labels that would hide each other are cut to their place. If little would be left, every n-th is shown. */
function skipOf(labels: string[], band: number, size: number, isLying: boolean): number {
  // Upright or turned labels need about one line height each. At a size of 13.3 px and bands of 5
  // px, every third is shown.
  if (!isLying) return Math.max(1, Math.ceil(size / band))
  const widest = labels.reduce((most, label) => Math.max(most, estimateWidth(label, size)), 0)
  // Up to twice the band, all labels stay and are cut later. With bands of 20 px, a widest label
  // of 40 px gives 1 and one of 50 px gives 3.
  return widest > 2 * band ? Math.ceil(widest / band) : 1
}

function cutToWidth(text: string, room: number, size: number): string {
  const width = estimateWidth(text, size)
  if (width <= 1.15 * room) return text // the estimate is on the wide side
  // For 14 characters estimated at 100 px and a room of 60 px, 14 * 69 / 100 is 9.66, rounded down
  // to 9. One more goes to make place for the ellipsis, which leaves 8. At least one character is
  // kept.
  return `${text.slice(0, Math.max(1, Math.floor((text.length * 1.15 * room) / width) - 1))}…`
}

/** Draws the axis that names the categories; in bar charts it stands upright, the first category below. */
export function drawCategoryAxis(frame: ChartFrame, spec: CategoryAxisSpec): string {
  const { count, labelRotationDeg: turn = 0 } = spec
  const vertical = spec.orientation === 'vertical'
  const edge = edgeOf(frame, spec.orientation)
  const color = spec.lineColor ?? frame.ink(undefined, lineColor)
  const look = axisTextLook(frame, spec.labelStyle)
  const length = vertical ? frame.plotH : frame.plotW
  const start = vertical ? frame.plotY : frame.plotX
  const band = length / count
  // The default of 10 points must match the one in `axisTextLook`, or the fitting would reckon
  // with another size than the one drawn.
  const size = pointsToPx(spec.labelStyle?.sizePt ?? 10)
  const labels = categoryLabels(spec.labels, count, turn)
  const isLying = !vertical && !turn
  // A stated skip is used as it is and must be at least 1, since the loop below advances by it.
  const skip = spec.skip ?? skipOf(labels, band, size, isLying)

  let markup = ''
  for (let index = 0; index < count; index += skip) {
    // A shown label may also use the room of the skipped ones after it, hence `skip * band`.
    const label = isLying ? cutToWidth(labels[index]!, skip * band, size) : labels[index]!
    const single = count === 1 // stands at the start of the plot, as its point does in a line chart
    // On a vertical axis the index is reversed because y grows downwards. With 4 bands of 50 px,
    // the first category is centred 175 px below the top of the plot, in the lowest band.
    const [x, y] = vertical
      ? [edge.at - 4, start + (count - 1 - index + 0.5) * band]
      : [single ? start : start + (index + 0.5) * band, edge.at + 12]
    const attributes = {
      'text-anchor': vertical ? 'end' : categoryAnchor(spec.labelAlign, turn),
      'dominant-baseline': 'middle',
      ...look,
      transform: rotation(turn, x, y),
    }
    markup += drawChartText(frame, x, y, attributes, label)
  }
  if (!spec.lineHidden) markup += drawAxisLine(frame, edge, color)
  // Major ticks mark the borders of the bands, one more than there are categories. They ignore
  // `skip`, so categories without a label keep their ticks.
  for (let index = 0; index <= count; index++) {
    markup += drawTick(edge, start + index * band, spec.majorTickMark ?? 'out', majorTickLength, color)
  }
  // Minor ticks stand at the middle of each band and appear only if the file asks for them.
  for (let index = 0; index < count; index++) {
    const position = start + (index + 0.5) * band
    markup += drawTick(edge, position, spec.minorTickMark ?? 'none', minorTickLength, color)
  }
  return markup
}

function categoryAnchor(align: LabelAlign | undefined, turn: number): string {
  if (align && !turn) return { l: 'start', r: 'end', ctr: 'middle' }[align]
  return turn > 0 ? 'start' : turn < 0 ? 'end' : 'middle' // turned labels hang down from the axis
}

/**
 * Ten points and grey are the defaults; whatever the style states is handed to `textLook` with
 * them.
 */
export function axisTextLook(frame: ChartFrame, style: ChartTextStyle | undefined): Attributes {
  return textLook(frame.ink, style, 10, '#6B7280')
}

/**
 * A horizontal axis stands at the bottom of the plot whatever `side` says.
 */
function edgeOf(frame: ChartFrame, orientation: 'vertical' | 'horizontal', side?: 'left' | 'right'): Edge {
  if (orientation === 'horizontal') return { vertical: false, at: frame.plotY + frame.plotH, outward: 1 }
  if (side === 'right') return { vertical: true, at: frame.plotX + frame.plotW, outward: 1 }
  return { vertical: true, at: frame.plotX, outward: -1 }
}

/**
 * For a left edge at 40 and a length of 5, "out" runs from 35 to 40, "in" from 40 to 45, and a
 * mark that is neither of these nor "none" crosses the edge from 35 to 45.
 */
function drawTick(edge: Edge, position: number, mark: TickMark, length: number, color: string): string {
  if (mark === 'none') return ''
  const outside = mark === 'in' ? edge.at : edge.at + length * edge.outward
  const inside = mark === 'out' ? edge.at : edge.at - length * edge.outward
  const point = (at: number): Point => (edge.vertical ? [at, position] : [position, at])
  return drawLine(point(outside), point(inside), color, '1')
}

function drawAxisLine(frame: ChartFrame, edge: Edge, color: string): string {
  return edge.vertical
    ? drawLine([edge.at, frame.plotY], [edge.at, frame.plotY + frame.plotH], color, '1')
    : drawLine([frame.plotX, edge.at], [frame.plotX + frame.plotW, edge.at], color, '1')
}

/** A line across the whole plot; it stands upright where the axis lies flat. */
function drawGridline(
  frame: ChartFrame,
  verticalAxis: boolean,
  position: number,
  color = gridlineColor,
  width: string,
  marker: Attributes = {},
): string {
  // The default colour applies when the caller passes undefined, which is how an axis without a
  // gridline colour gets the light grey.
  const { plotX, plotY, plotW, plotH } = frame
  return element('line', {
    ...marker,
    ...(verticalAxis
      ? { x1: plotX, y1: position, x2: plotX + plotW, y2: position }
      : { x1: position, y1: plotY, x2: position, y2: plotY + plotH }),
    stroke: color,
    'stroke-width': width,
  })
}
