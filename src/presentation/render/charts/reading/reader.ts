/*
 * Turns the XML of a chart part into the ChartModel that the renderer works from. getFrameChart
 * goes from a graphic frame to its part, parses it and adds the slide's theme colours;
 * readChartModel does the reading. It collects the chart groups of the plot area, and the first
 * one sets the kind of the chart and its main axes. Secondary axes have to be known before the
 * series are read, because each series is marked with the axis it is drawn against. Structural
 * errors throw in readChartModel, and getFrameChart turns them into null.
 */
import { getThemeContext, readMapAttributes, type ThemeContext } from '../../../model/color/theme'
import type { ShapeHandle } from '../../../model/deck/handles'
import { Namespaces } from '../../../model/package/namespaces'
import { parseXmlCached } from '../../../model/package/package'
import { childElements, type XmlElement } from '../../../model/package/xml-tree'
import { getFrameChartPart } from '../../../model/shape/pictures'
import { isTrue, withoutUndefined } from '../../../model/values'
import { daysTo1904, isDateFormat } from '../date-format'
import {
  type AxisScaling,
  blankModes,
  type ChartKind,
  type ChartModel,
  chartGroupings,
  displayUnitNames,
  type GroupSettings,
  type LayoutBox,
  type LegendSettings,
  labelAligns,
  layoutTargets,
  legendPositions,
  type PointList,
  radarStyles,
  scatterStyles,
  tickLabelPositions,
  tickMarks,
} from '../model'
import { formatByCode } from '../number-format'
import {
  attribute,
  cachedFormat,
  chartChild,
  chartChildren,
  decimal,
  fillColor,
  flagOf,
  indexBelow,
  integer,
  integerFrom,
  isFillHidden,
  isLineHidden,
  lineColor,
  numberFormat,
  oneOf,
  onlyTrue,
  type PointCacheReader,
  pointCacheReader,
  presentOrAbsent,
  richTextParagraphs,
  richTextStyle,
  settingOf,
  shapeLine,
  textRotation,
} from './reader-fields'
import { readDataLabels, readSeries } from './series-reader'

/** The series that share a kind; a plot area has one group or several. */
interface ChartGroup {
  element: XmlElement
  kind: ChartKind
}

/**
 * The 3D forms share the kind of their flat counterparts, so the model does not tell them apart.
 * Bars start as 'column' here, and readGroups changes that to 'bar' when the group's direction
 * says so. An element that is not listed is not a chart group for this reader.
 */
const kindByElement = new Map<string, ChartKind>([
  ['barChart', 'column'],
  ['bar3DChart', 'column'],
  ['lineChart', 'line'],
  ['line3DChart', 'line'],
  ['pieChart', 'pie'],
  ['pie3DChart', 'pie'],
  ['ofPieChart', 'pie'],
  ['doughnutChart', 'doughnut'],
  ['areaChart', 'area'],
  ['area3DChart', 'area'],
  ['scatterChart', 'scatter'],
  ['bubbleChart', 'bubble'],
  ['radarChart', 'radar'],
  ['stockChart', 'stock'],
  ['surfaceChart', 'surface'],
  ['surface3DChart', 'surface'],
])

/** Whether a graphic frame names a chart, be it readable or not. */
export function isChartFrame(shape: ShapeHandle): boolean {
  return getFrameChartPart(shape) !== null
}

/** The chart of a graphic frame, or null where it has none that we can read. */
export function getFrameChart(shape: ShapeHandle): ChartModel | null {
  // Broken XML, a wrong root and too many points all end as null here, just like a frame without a
  // chart. A caller that must tell these apart can ask isChartFrame.
  try {
    const named = getFrameChartPart(shape)
    const part = named && shape.slide.package.getPart(named.partName)
    return part && readChartModel(parseXmlCached(part.data), getThemeContext(shape.slide))
  } catch {
    return null
  }
}

/** Reads a chart part. Null when it holds no kind of chart that we know; throws when it is no chart at all. */
export function readChartModel(
  chartSpace: XmlElement,
  slideColors: ThemeContext = { theme: null, colorMap: null },
): ChartModel | null {
  // The namespace decides, not the prefix, so a file may bind another prefix to the chart
  // namespace. The prefix as written only goes into the error message.
  const { name } = chartSpace
  if (name.localName !== 'chartSpace' || name.namespaceURI !== Namespaces.chart) {
    const written = name.prefix ? `${name.prefix}:${name.localName}` : name.localName
    throw new Error(`expected <c:chartSpace> root, got <${written}>`)
  }
  const chart = chartChild(chartSpace, 'chart')
  if (!chart) throw new Error('<c:chartSpace> has no <c:chart>')
  const plotArea = chartChild(chart, 'plotArea')
  if (!plotArea) throw new Error('<c:chart> has no <c:plotArea>')
  const groups = readGroups(plotArea)
  // The first known group in document order is the primary one. Its kind becomes that of the
  // chart, its settings go on the model itself, and the axes are chosen from its point of view.
  const primary = groups[0]
  if (!primary) return null

  const { kind, element: group } = primary
  // One reader is made per call and passed to series, categories and titles, so anything it keeps
  // between reads spans the whole chart.
  const caches = pointCacheReader()
  const secondaryIds = findSecondaryAxes(plotArea, groups)
  const { categoryAxis, valueAxis } = chooseAxes(plotArea, primary, secondaryIds)
  // Serves only to tell whether the secondary axis is deleted; its scaling and styles are not
  // read.
  const secondaryAxis = chartChildren(plotArea, 'valAx').find(axis =>
    secondaryIds.has(settingOf(axis, 'axId') ?? ''),
  )
  const colors = chartColors(chartSpace, slideColors)
  const isRound = kind === 'pie' || kind === 'doughnut'
  const isScatter = kind === 'scatter' || kind === 'bubble'
  const series = groups.flatMap(own => {
    // One secondary id is enough, as a later group often shares its category axis with the primary
    // group and differs only in the value axis.
    const secondary = axisIds(own.element).some(id => secondaryIds.has(id))
    // The settings of the primary group are spread into the model below, so its series carry none.
    // Series of later groups carry those of their own group.
    const settings = own === primary ? undefined : readGroupSettings(own, colors)
    const context = { kind: own.kind, chartKind: kind, group: settings, secondary, caches, colors }
    return chartChildren(own.element, 'ser').map(element => readSeries(element, context))
  })
  const title = chartChild(chart, 'title')
  // A chart of one series is called after it, unless its author has deleted or emptied the title
  const isNamed = richTitle(title) || flagOf(chart, 'autoTitleDeleted')
  // Any rich title blocks the series name, even one without text, but a bare title element does
  // not. This value can also be false or an empty name, which the `||` in the model turns into
  // undefined.
  const automaticTitle = series.length === 1 && !isNamed && series[0]?.name
  // The model gets an angle from 0 up to but not including 360. For -90 the first remainder is
  // -90, adding 360 gives 270, and 270 stays; 450 becomes 90. Without the added 360 a negative
  // angle would stay negative, because the remainder takes the sign of its left side.
  const angle = integer(settingOf(group, 'firstSliceAng'))
  // Kept for doughnuts only and held between 10 and 90, so 5 becomes 10 and 95 becomes 90.
  const hole = integer(settingOf(group, 'holeSize'))
  // Capped at 300 below, so 400 becomes 300. The check there is against undefined, so a scale of 0
  // is not mistaken for a missing one.
  const bubbleScale = integerFrom(0, settingOf(group, 'bubbleScale'))

  // Settings that do not fit the kind or are missing go in as undefined and are dropped. A missing
  // axis adds no fields at all. Scatter and bubble charts get a scaling and number format for the
  // horizontal axis, because there it holds numbers; for other kinds the format is already applied
  // to the category texts.
  return withoutUndefined<ChartModel>({
    kind,
    categories: readCategories(groups, categoryAxis, caches, flagOf(chartSpace, 'date1904')),
    series,
    title: titleText(title, caches) ?? (automaticTitle || undefined),
    titleStyle: richTextStyle(richTitle(title) ?? chartChild(title, 'txPr'), colors),
    textColor: richTextStyle(chartChild(chartSpace, 'txPr'), colors)?.color,
    titleOverlay: flagOf(title, 'overlay'),
    ...readGroupSettings(primary, colors),
    varyColors: flagOf(group, 'varyColors'),
    dispBlanksAs: oneOf(blankModes, settingOf(chart, 'dispBlanksAs')),
    roundedCorners: onlyTrue(isTrue(settingOf(chartSpace, 'roundedCorners'))),
    legend: readLegend(chartChild(chart, 'legend'), colors),
    plotAreaFill: fillColor(plotArea),
    plotAreaStrokeColor: lineColor(plotArea),
    chartAreaFill: isFillHidden(chartSpace) ? 'none' : fillColor(chartSpace),
    chartAreaStrokeColor: lineColor(chartSpace),
    plotAreaLayout: readPlotLayout(plotArea),
    firstSliceAngleDeg: isRound && angle !== undefined ? ((angle % 360) + 360) % 360 : undefined,
    holeSizePct: kind === 'doughnut' && hole !== undefined ? Math.min(90, Math.max(10, hole)) : undefined,
    scatterStyle: kind === 'scatter' ? oneOf(scatterStyles, settingOf(group, 'scatterStyle')) : undefined,
    radarStyle: kind === 'radar' ? oneOf(radarStyles, settingOf(group, 'radarStyle')) : undefined,
    bubbleScale: kind === 'bubble' && bubbleScale !== undefined ? Math.min(300, bubbleScale) : undefined,
    bubbleSizeRepresents: kind === 'bubble' ? readBubbleMeaning(group) : undefined,
    categoryAxisScaling: isScatter && categoryAxis ? presentOrAbsent(readBounds(categoryAxis)) : undefined,
    categoryAxisNumberFormat: isScatter
      ? labelFormat(categoryAxis, chartChild(chartChild(group, 'ser'), 'xVal'))
      : undefined,
    secondaryAxisHidden: flagOf(secondaryAxis, 'delete'),
    ...(categoryAxis && readCategoryAxis(categoryAxis, caches, colors)),
    ...(valueAxis && readValueAxis(valueAxis, caches, colors)),
  })
}

/**
 * Keeps document order, which decides the primary group and the order of the series. Axes, layout
 * and elements of other namespaces yield an empty list and so vanish from the result.
 */
function readGroups(plotArea: XmlElement): ChartGroup[] {
  return childElements(plotArea).flatMap(element => {
    const kind = kindByElement.get(element.name.localName)
    if (!kind || element.name.namespaceURI !== Namespaces.chart) return []
    return { element, kind: kind === 'column' && settingOf(element, 'barDir') === 'bar' ? 'bar' : kind }
  })
}

/**
 * Used for the primary group as part of the model and for later groups as part of each series.
 * Grouping is read only for kinds that can stack, gap and overlap only for bars. A flat line chart
 * without a marker flag gets false, while a 3D one leaves lineMarkers out, so the renderer can
 * tell "no markers" from "not stated".
 */
function readGroupSettings({ element, kind }: ChartGroup, colors: ThemeContext): GroupSettings {
  const isBars = kind === 'column' || kind === 'bar'
  const canStack = isBars || kind === 'line' || kind === 'area'
  const labels = chartChild(element, 'dLbls')
  return withoutUndefined<GroupSettings>({
    grouping: canStack ? oneOf(chartGroupings, settingOf(element, 'grouping')) : undefined,
    gapWidthPct: isBars ? integer(settingOf(element, 'gapWidth')) : undefined,
    overlapPct: isBars ? integer(settingOf(element, 'overlap')) : undefined,
    dataLabels: labels ? readDataLabels(labels, colors) : undefined,
    lineMarkers: element.name.localName === 'lineChart' ? (flagOf(element, 'marker') ?? false) : undefined,
    dropLines: onlyTrue(chartChild(element, 'dropLines') !== null),
    hiLowLines: onlyTrue(chartChild(element, 'hiLowLines') !== null),
  })
}

/** A chart may map the names of the theme's colours in its own way. */
function chartColors(chartSpace: XmlElement, slideColors: ThemeContext): ThemeContext {
  // Only the mapping is replaced; the theme stays that of the slide. Without a mapping in the
  // chart, the slide's context is used as it is.
  const colorMap = readMapAttributes(chartChild(chartSpace, 'clrMapOvr'))
  return colorMap ? { theme: slideColors.theme, colorMap } : slideColors
}

/**
 * The order of the ids is kept, and chooseAxes depends on it for scatter and bubble charts. An
 * axId without a value is left out.
 */
function axisIds(element: XmlElement): string[] {
  return chartChildren(element, 'axId').flatMap(id => attribute(id, 'val') ?? [])
}

/** The value axes that later groups have for themselves. */
function findSecondaryAxes(plotArea: XmlElement, [primary, ...others]: ChartGroup[]): Set<string> {
  // An id counts when it belongs to a value axis, a later group names it and the primary group
  // does not. With value axes 2 and 3, a primary group on 1 and 2 and a later one on 1 and 3, the
  // result is just 3. The check against value axes keeps out a later group's own category axis.
  const valueAxes = new Set(chartChildren(plotArea, 'valAx').map(axis => settingOf(axis, 'axId')))
  const own = new Set(primary && axisIds(primary.element))
  const later = others.flatMap(group => axisIds(group.element))
  return new Set(later.filter(id => valueAxes.has(id) && !own.has(id)))
}

function chooseAxes(plotArea: XmlElement, primary: ChartGroup, secondaryIds: Set<string>) {
  const valueAxes = chartChildren(plotArea, 'valAx')
  if (primary.kind === 'scatter' || primary.kind === 'bubble') {
    // Scatter and bubble charts have two value axes, so the element name cannot tell them apart.
    // The first id of the group gives the horizontal axis and the second the vertical one. If
    // either id leads to no axis, the general choice below applies.
    const byId = new Map(valueAxes.map(axis => [settingOf(axis, 'axId'), axis]))
    const [horizontal, vertical] = axisIds(primary.element).map(id => byId.get(id))
    if (horizontal && vertical) return { categoryAxis: horizontal, valueAxis: vertical }
  }
  const isPrimary = (axis: XmlElement) => !secondaryIds.has(settingOf(axis, 'axId') ?? '')
  const isCategoryAxis = ({ name }: XmlElement) =>
    name.namespaceURI === Namespaces.chart && (name.localName === 'catAx' || name.localName === 'dateAx')
  // The first category or date axis is taken without looking at the group's ids. For values, the
  // first axis that is not secondary wins; if all are secondary the first one serves, and with no
  // value axis the result is undefined.
  return {
    categoryAxis: childElements(plotArea).find(isCategoryAxis),
    valueAxis: valueAxes.find(isPrimary) ?? valueAxes[0],
  }
}

/** The categories of the first series that names some. */
function readCategories(
  groups: ChartGroup[],
  axis: XmlElement | undefined,
  caches: PointCacheReader,
  countsFrom1904 = false,
): PointList<string> {
  for (const group of groups) {
    for (const series of chartChildren(group.element, 'ser')) {
      const source = chartChild(series, 'cat')
      // The format depends on the series as well as the axis, so it is worked out anew for each
      // candidate.
      const code = labelFormat(axis, source)
      // Day numbers counted from 1904 are moved to the usual count before they are formatted. This
      // is tied to a date format because a plain category number such as 7 must stay 7 even in
      // such a workbook.
      const shift = countsFrom1904 && code && isDateFormat(code) ? daysTo1904 : 0
      // When no formatted text results, the number is written without the shift, so 2.5 becomes
      // '2.5'.
      const write = (value: number) => formatByCode(value + shift, code) ?? String(value)
      // Texts win over numbers. An entry that is not a number becomes an empty text rather than
      // being removed, so later categories stay lined up with their points.
      const found =
        caches.readTexts(source) ??
        caches.readNumbers(source)?.map(value => (typeof value === 'number' ? write(value) : ''))
      // An empty list ends the search too, since an array is truthy. Only a series for which both
      // reads give nothing passes the search on to the next one.
      if (found) return found
    }
  }
  return []
}

/** The format of an axis' labels: its own, unless it has none or follows the workbook. */
function labelFormat(axis: XmlElement | undefined, source: XmlElement | null): string | undefined {
  // Each format stands in for the other when one is missing; the link only decides which goes
  // first. With '0.00' on the axis and '0%' in the cache, a linked axis shows '0%' and an unlinked
  // one '0.00'.
  const isLinked = isTrue(attribute(chartChild(axis, 'numFmt'), 'sourceLinked'))
  const [own, cached] = [numberFormat(axis), cachedFormat(source)]
  return isLinked ? (cached ?? own) : (own ?? cached)
}

/**
 * Besides holding the text, the rich element is the source of a title's style and rotation, and
 * its mere presence stops the automatic title in readChartModel.
 */
function richTitle(title: XmlElement | null): XmlElement | null {
  return chartChild(chartChild(title, 'tx'), 'rich')
}

function titleText(title: XmlElement | null, caches: PointCacheReader): string | undefined {
  const rich = richTitle(title)
  // Paragraphs are joined with nothing between them. If that leaves no text, the cached texts are
  // used, joined by spaces with empty ones left out: 'Q1', '' and 'Sales' give 'Q1 Sales'. A title
  // without any text gives undefined, which lets the caller try the series name.
  const written = rich ? richTextParagraphs(rich).join('') : ''
  return written || caches.readTexts(chartChild(title, 'tx'))?.filter(Boolean).join(' ') || undefined
}

function readCategoryAxis(
  axis: XmlElement,
  caches: PointCacheReader,
  colors: ThemeContext,
): Partial<ChartModel> {
  const title = chartChild(axis, 'title')
  const labels = chartChild(axis, 'txPr')
  // For scatter and bubble charts this axis is the horizontal value axis, and its settings still
  // go under the category names. A title's style falls back to txPr when it has no rich text, but
  // its rotation comes from the rich text alone. A label skip is asked for from 2 upwards, as a
  // step of 1 leaves no label out. Fields may be undefined here, since readChartModel drops them.
  return {
    categoryAxisTitle: titleText(title, caches),
    categoryAxisTitleStyle: richTextStyle(richTitle(title) ?? chartChild(title, 'txPr'), colors),
    categoryAxisTitleRotationDeg: textRotation(richTitle(title)),
    categoryAxisLabelStyle: richTextStyle(labels, colors),
    categoryAxisLabelRotationDeg: textRotation(labels),
    categoryAxisHidden: flagOf(axis, 'delete'),
    categoryAxisLineHidden: isLineHidden(axis),
    categoryAxisLineColor: lineColor(axis),
    categoryAxisMajorTickMark: oneOf(tickMarks, settingOf(axis, 'majorTickMark')),
    categoryAxisMinorTickMark: oneOf(tickMarks, settingOf(axis, 'minorTickMark')),
    categoryAxisTickLabelSkip: integerFrom(2, settingOf(axis, 'tickLblSkip')),
    categoryAxisTickLabelPos: oneOf(tickLabelPositions, settingOf(axis, 'tickLblPos')),
    categoryAxisLabelAlign: oneOf(labelAligns, settingOf(axis, 'lblAlgn')),
  }
}

function readValueAxis(
  axis: XmlElement,
  caches: PointCacheReader,
  colors: ThemeContext,
): Partial<ChartModel> {
  const title = chartChild(axis, 'title')
  const labels = chartChild(axis, 'txPr')
  const major = chartChild(axis, 'majorGridlines')
  const minor = chartChild(axis, 'minorGridlines')
  // The width sits on the line inside the gridlines' shape properties. It is read below with no
  // upper bound, which an infinite limit expresses.
  const minorWidth = attribute(shapeLine(minor), 'w')
  // Gridlines are on when their element exists, even if it is empty. Without it the model gets an
  // explicit false, unlike most settings here, which are left out when missing.
  return {
    valueAxis: presentOrAbsent<AxisScaling>({
      ...readBounds(axis),
      majorUnit: decimal(settingOf(axis, 'majorUnit')),
      minorUnit: decimal(settingOf(axis, 'minorUnit')),
      numberFormat: numberFormat(axis),
      displayUnits: oneOf(displayUnitNames, settingOf(chartChild(axis, 'dispUnits'), 'builtInUnit')),
    }),
    valueAxisTitle: titleText(title, caches),
    valueAxisTitleStyle: richTextStyle(richTitle(title) ?? chartChild(title, 'txPr'), colors),
    valueAxisTitleRotationDeg: textRotation(richTitle(title)),
    valueAxisLabelStyle: richTextStyle(labels, colors),
    valueAxisLabelRotationDeg: textRotation(labels),
    valueAxisHidden: flagOf(axis, 'delete'),
    valueAxisLineHidden: isLineHidden(axis),
    valueAxisLineColor: lineColor(axis),
    valueAxisMajorTickMark: oneOf(tickMarks, settingOf(axis, 'majorTickMark')),
    valueAxisMajorGridlines: major !== null,
    valueAxisMajorGridlineColor: lineColor(major),
    valueAxisMinorGridlines: minor !== null,
    valueAxisMinorGridlineColor: lineColor(minor),
    valueAxisMinorGridlineWidthEmu: indexBelow(Number.POSITIVE_INFINITY, minorWidth),
  }
}

function readBounds(axis: XmlElement): { min?: number; max?: number } {
  // Either end may be missing on its own and then stays undefined. This also reads the horizontal
  // axis of scatter and bubble charts.
  const scaling = chartChild(axis, 'scaling')
  return { min: decimal(settingOf(scaling, 'min')), max: decimal(settingOf(scaling, 'max')) }
}

function readBubbleMeaning(group: XmlElement): 'area' | 'width' | undefined {
  // The file's 'w' becomes 'width'; a missing or unknown value gives undefined instead of a
  // default.
  const value = settingOf(group, 'sizeRepresents')
  return value === 'w' ? 'width' : value === 'area' ? value : undefined
}

function readLegend(legend: XmlElement | null, colors: ThemeContext): LegendSettings | undefined {
  if (!legend) return undefined
  // A legend entry may exist just to style its text, so only those with the delete flag count.
  // With entry 0 deleted and entry 2 merely styled, the result is [0]. An index that cannot be
  // read is skipped, and an empty list is left out of the settings.
  const hidden = chartChildren(legend, 'legendEntry')
    .filter(entry => flagOf(entry, 'delete'))
    .flatMap(entry => integerFrom(0, settingOf(entry, 'idx')) ?? [])
  return withoutUndefined<LegendSettings>({
    position: oneOf(legendPositions, settingOf(legend, 'legendPos')) ?? 'r',
    overlay: onlyTrue(flagOf(legend, 'overlay')),
    textStyle: richTextStyle(chartChild(legend, 'txPr'), colors),
    hiddenIndices: hidden.length ? hidden : undefined,
  })
}

/** A place that the author gave the plot area; only one measured from the frame's edges counts. */
function readPlotLayout(plotArea: XmlElement): LayoutBox | undefined {
  const layout = chartChild(chartChild(plotArea, 'layout'), 'manualLayout')
  // Both positions must state the edge mode outright. A missing mode, or no manual layout at all,
  // fails this check too and leaves the placement to the renderer.
  if (settingOf(layout, 'xMode') !== 'edge' || settingOf(layout, 'yMode') !== 'edge') return undefined
  // Unlike the position, a missing size mode passes, as it means the same as 'factor': w and h are
  // sizes. In 'edge' mode they would be the right and bottom edges, which LayoutBox does not hold.
  if ((settingOf(layout, 'wMode') ?? 'factor') !== 'factor') return undefined
  if ((settingOf(layout, 'hMode') ?? 'factor') !== 'factor') return undefined
  const [x, y, w, h] = ['x', 'y', 'w', 'h'].map(name => decimal(settingOf(layout, name)))
  // A box needs all four numbers. Comparing with undefined keeps a legitimate 0, such as an x at
  // the very left edge.
  if (x === undefined || y === undefined || w === undefined || h === undefined) return undefined
  return withoutUndefined<LayoutBox>({
    x,
    y,
    w,
    h,
    target: oneOf(layoutTargets, settingOf(layout, 'layoutTarget')),
  })
}
