/**
 * A chart as plain data, free of XML: what the reader found and the drawing needs.
 *
 * An absent field means that the file doesn't set it, or sets it to something we don't know; whoever draws
 * applies the default. Colours are "#RRGGBB", or "none" for a fill that the file takes away; only those of texts
 * may come from the theme. Lengths are EMU, text and marker sizes points, angles degrees, percentages whole
 * numbers. Lists are indexed by point, and a point without a value is missing (`undefined`) or `null`.
 */

export type ChartKind =
  | 'column'
  | 'bar'
  | 'line'
  | 'pie'
  | 'doughnut'
  | 'area'
  | 'scatter'
  | 'bubble'
  | 'radar'
  | 'stock'
  | 'surface'

export const chartGroupings = ['clustered', 'stacked', 'percentStacked', 'standard'] as const
export const blankModes = ['gap', 'zero', 'span'] as const
export const scatterStyles = ['none', 'line', 'lineMarker', 'marker', 'smooth', 'smoothMarker'] as const
export const radarStyles = ['standard', 'marker', 'filled'] as const
export const tickMarks = ['in', 'out', 'cross', 'none'] as const
export const tickLabelPositions = ['none', 'low', 'high', 'nextTo'] as const
export const labelAligns = ['ctr', 'l', 'r'] as const
export const layoutTargets = ['inner', 'outer'] as const
export const legendPositions = ['r', 't', 'b', 'l', 'tr'] as const
export const trendlineTypes = ['exp', 'log', 'poly', 'power', 'movingAvg', 'linear'] as const
export const dataLabelPositions = ['ctr', 'inEnd', 'outEnd', 'inBase', 't', 'b', 'l', 'r', 'bestFit'] as const
export const markerSymbols = [
  'none',
  'auto',
  'circle',
  'square',
  'diamond',
  'triangle',
  'star',
  'x',
  'plus',
  'dash',
  'dot',
  'picture',
] as const
export const displayUnitNames = [
  'hundreds',
  'thousands',
  'tenThousands',
  'hundredThousands',
  'millions',
  'tenMillions',
  'hundredMillions',
  'billions',
  'trillions',
] as const

export type TickMark = (typeof tickMarks)[number]
export type LabelAlign = (typeof labelAligns)[number]
type LegendPosition = (typeof legendPositions)[number]
export type DataLabelPosition = (typeof dataLabelPositions)[number]
export type MarkerSymbol = (typeof markerSymbols)[number]
export type DisplayUnit = (typeof displayUnitNames)[number]

/** Texts or numbers by point index. */
export type PointList<T> = (T | null | undefined)[]

/** What the series of one group share: how they stand to each other, and what is drawn with them. */
export interface GroupSettings {
  grouping?: (typeof chartGroupings)[number]
  /** The gap between clusters, in percent of one bar's width. */
  gapWidthPct?: number
  overlapPct?: number
  dataLabels?: DataLabelSettings
  lineMarkers?: boolean
  dropLines?: true
  hiLowLines?: true
}

/** The settings of a group are those of the first. */
export interface ChartModel extends GroupSettings {
  /** The kind of the first group of series. */
  kind: ChartKind
  categories: PointList<string>
  /** The series of all groups, in the order of the file. */
  series: ChartSeries[]
  title?: string
  titleStyle?: ChartTextStyle
  titleOverlay?: boolean
  valueAxis?: AxisScaling
  /** Of the texts that state none. */
  textColor?: string
  varyColors?: boolean
  dispBlanksAs?: (typeof blankModes)[number]
  roundedCorners?: true
  /** Absent: the chart has no legend. */
  legend?: LegendSettings
  plotAreaFill?: string
  plotAreaStrokeColor?: string
  chartAreaFill?: string
  chartAreaStrokeColor?: string
  plotAreaLayout?: LayoutBox
  /** Clockwise from the top, 0 to 359. */
  firstSliceAngleDeg?: number
  holeSizePct?: number
  scatterStyle?: (typeof scatterStyles)[number]
  radarStyle?: (typeof radarStyles)[number]
  bubbleScale?: number
  bubbleSizeRepresents?: 'area' | 'width'
  /** The horizontal bounds of a scatter or bubble chart. */
  categoryAxisScaling?: { min?: number; max?: number }
  /** The format of the horizontal values of a scatter or bubble chart. */
  categoryAxisNumberFormat?: string
  categoryAxisTitle?: string
  categoryAxisTitleStyle?: ChartTextStyle
  categoryAxisTitleRotationDeg?: number
  categoryAxisLabelStyle?: ChartTextStyle
  categoryAxisLabelRotationDeg?: number
  categoryAxisHidden?: boolean
  categoryAxisLineHidden?: true
  categoryAxisLineColor?: string
  categoryAxisMajorTickMark?: TickMark
  categoryAxisMinorTickMark?: TickMark
  categoryAxisTickLabelSkip?: number
  categoryAxisTickLabelPos?: (typeof tickLabelPositions)[number]
  categoryAxisLabelAlign?: LabelAlign
  valueAxisTitle?: string
  valueAxisTitleStyle?: ChartTextStyle
  valueAxisTitleRotationDeg?: number
  valueAxisLabelStyle?: ChartTextStyle
  valueAxisLabelRotationDeg?: number
  valueAxisHidden?: boolean
  /** Of the axis at the right, which later groups may have for themselves. */
  secondaryAxisHidden?: boolean
  valueAxisLineHidden?: true
  valueAxisLineColor?: string
  valueAxisMajorTickMark?: TickMark
  valueAxisMajorGridlines?: boolean
  valueAxisMajorGridlineColor?: string
  valueAxisMinorGridlines?: boolean
  valueAxisMinorGridlineColor?: string
  valueAxisMinorGridlineWidthEmu?: number
}

export interface ChartSeries {
  name: string
  values: PointList<number>
  /** Set where the series is drawn in another way than the chart's own kind. */
  chartKind?: 'column' | 'bar' | 'line' | 'area'
  /** Set where the series belongs to a later group than the first. */
  group?: GroupSettings
  secondaryAxis?: true
  /** The format that the values have in their workbook. */
  numberFormat?: string
  xValues?: PointList<number>
  bubbleSizes?: PointList<number>
  color?: string
  fillOpacity?: number
  lineColor?: string
  lineHidden?: true
  lineWidthEmu?: number
  lineDash?: string
  markerSymbol?: MarkerSymbol
  markerSizePt?: number
  markerColor?: string
  markerLineColor?: string
  invertIfNegative?: true
  smooth?: boolean
  pointColors?: PointList<string>
  /** How far a slice is pulled out, in percent of the radius. */
  pointExplosions?: PointList<number>
  dataLabels?: DataLabelSettings
  pointDataLabels?: (DataLabelSettings | null)[]
  trendline?: TrendlineSettings
}

/** The labels of a chart, a series or one point; a lower level replaces what it sets itself. */
export interface DataLabelSettings {
  showValue: boolean
  showCategory: boolean
  showSeriesName: boolean
  showPercent: boolean
  numberFormat?: string
  position?: DataLabelPosition
  separator?: string
  textStyle?: ChartTextStyle
  /** A point's own text, shown instead of the parts; empty shows nothing. */
  text?: string
}

export interface ChartTextStyle {
  font?: string
  fontComplexScript?: string
  sizePt?: number
  bold?: boolean
  italic?: boolean
  color?: string
}

export interface AxisScaling {
  min?: number
  max?: number
  majorUnit?: number
  minorUnit?: number
  numberFormat?: string
  displayUnits?: DisplayUnit
}

export interface AxisTitle {
  text?: string
  style?: ChartTextStyle
  /** Degrees. */
  turn?: number
}

export interface LegendSettings {
  position: LegendPosition
  overlay?: true
  textStyle?: ChartTextStyle
  hiddenIndices?: number[]
}

export interface TrendlineSettings {
  name?: string
  type: (typeof trendlineTypes)[number]
  /** Of a moving average. */
  period?: number
  color?: string
  /** Extensions past the last and the first point, in category steps. */
  forward?: number
  backward?: number
}

/** A place inside the chart's frame, in fractions of its size. */
export interface LayoutBox {
  x: number
  y: number
  w: number
  h: number
  target?: (typeof layoutTargets)[number]
}

/** The settings of a series' own group. */
export const groupOf = (model: ChartModel, series: ChartSeries | undefined): GroupSettings =>
  series?.group ?? model

/** How many categories the chart spreads over its category axis. */
export function categoryCount(model: ChartModel): number {
  if (model.categories.length) return model.categories.length
  return model.series.reduce((most, series) => Math.max(most, series.values.length), 0)
}

/**
 * The titles of the axes by their places, beside the plot and below it. Where the bars lie flat, so do their values.
 */
export function axisTitles(model: ChartModel): Record<'beside' | 'below', AxisTitle> {
  const value = {
    text: model.valueAxisTitle,
    style: model.valueAxisTitleStyle,
    turn: model.valueAxisTitleRotationDeg,
  }
  const category = {
    text: model.categoryAxisTitle,
    style: model.categoryAxisTitleStyle,
    turn: model.categoryAxisTitleRotationDeg,
  }
  return model.kind === 'bar' ? { beside: category, below: value } : { beside: value, below: category }
}

/** A point's value, or null where it has none. */
export function valueAt(series: ChartSeries, point: number): number | null {
  const value = series.values[point]
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}

/** The format of the value axis' labels: its own, else that of its first series in the workbook. */
export function valueAxisFormat(model: ChartModel): string | undefined {
  return model.valueAxis?.numberFormat ?? model.series[0]?.numberFormat
}
