/*
 * Reads one series element with its points, labels and trendline into a ChartSeries. readSeries
 * gets its surroundings from the caller as a context: the kinds of group and chart, the group's
 * settings, the axis and the cache reader. It reads the values first, because their count limits
 * which point styles and point labels are accepted. Lists per point use the point's index as
 * position, so a gap means that the point has nothing of its own. readDataLabels also serves the
 * caller for the labels of a whole group.
 */
import type { ThemeContext } from '../../../model/color/theme'
import { findDmlChild, type XmlElement } from '../../../model/package/xml-tree'
import { withoutUndefined } from '../../../model/values'
import {
  type ChartKind,
  type ChartSeries,
  type DataLabelSettings,
  dataLabelPositions,
  type GroupSettings,
  markerSymbols,
  type TrendlineSettings,
  trendlineTypes,
} from '../model'
import {
  attribute,
  cachedFormat,
  chartChild,
  chartChildren,
  decimal,
  fillColor,
  flagOf,
  indexBelow,
  integerFrom,
  isFillHidden,
  isLineHidden,
  lineColor,
  numberFormat,
  oneOf,
  onlyTrue,
  ownText,
  type PointCacheReader,
  richTextParagraphs,
  richTextStyle,
  settingOf,
  shapeLine,
} from './reader-fields'

interface SeriesContext {
  /** The kind of the series' own group, and that of the chart. */
  kind: ChartKind
  chartKind: ChartKind
  /**
   * Undefined for series of the primary group, whose settings stand on the chart model itself.
   */
  group: GroupSettings | undefined
  /**
   * True when the series' group uses a value axis that the primary group does not.
   */
  secondary: boolean
  colors: ThemeContext
  caches: PointCacheReader
}

/**
 * Stands for a label that was deleted, as opposed to null for a point without a label of its own.
 * The same object is used for each deleted label, so it must not be changed in place.
 */
const hiddenPointLabel: DataLabelSettings = {
  showValue: false,
  showCategory: false,
  showSeriesName: false,
  showPercent: false,
}

export function readSeries(element: XmlElement, context: SeriesContext): ChartSeries {
  const { kind, caches, colors } = context
  // Scatter and bubble series keep their values in yVal, the others in val. The number format
  // below comes from the same source, so both always belong together.
  const source = chartChild(element, 'val') ?? chartChild(element, 'yVal')
  const values = caches.readNumbers(source) ?? []
  const name = chartChild(element, 'tx')
  const line = shapeLine(element)
  const marker = chartChild(element, 'marker')
  const labels = chartChild(element, 'dLbls')
  // If the list holds only single point labels, the series gets no dataLabels, and its points
  // start from switches that are all off.
  const ownLabels = labels && hasLabelSettings(labels) ? readDataLabels(labels, colors) : undefined
  // The name is the first cached text or else a literal one. chartKind is given only when the
  // series differs from the chart, and just for the four kinds listed, so a line in a column chart
  // says 'line' and a column there says nothing.
  return withoutUndefined<ChartSeries>({
    name: caches.readTexts(name)?.[0] ?? ownText(chartChild(name, 'v')),
    values,
    chartKind: kind === context.chartKind ? undefined : oneOf(['column', 'bar', 'line', 'area'], kind),
    numberFormat: cachedFormat(source),
    group: context.group,
    secondaryAxis: onlyTrue(context.secondary),
    xValues: caches.readNumbers(chartChild(element, 'xVal')),
    bubbleSizes: caches.readNumbers(chartChild(element, 'bubbleSize')),
    color: paintOf(element, kind),
    fillOpacity: fillOpacity(element),
    lineColor: lineColor(element),
    lineHidden: isLineHidden(element),
    lineWidthEmu: integerFrom(0, attribute(line, 'w')),
    lineDash: attribute(findDmlChild(line, 'prstDash'), 'val'),
    markerSymbol: oneOf(markerSymbols, settingOf(marker, 'symbol')),
    markerSizePt: integerFrom(1, settingOf(marker, 'size')),
    markerColor: fillColor(marker),
    markerLineColor: lineColor(marker),
    invertIfNegative: onlyTrue(flagOf(element, 'invertIfNegative')),
    smooth: flagOf(element, 'smooth'),
    ...readPointStyles(element, kind, values.length),
    dataLabels: ownLabels,
    pointDataLabels: readPointLabels(labels, values.length, colors, ownLabels),
    trendline: readTrendline(chartChild(element, 'trendline')),
  })
}

/** Authors hide a bar or slice that only holds the others in place by taking away its fill. */
function paintOf(element: XmlElement, kind: ChartKind): string | undefined {
  // For line-like kinds the fill does not draw the series, so its absence must not hide it. For
  // the rest, 'none' also requires that no outline colour is found, because an outlined bar
  // without fill is still visible. This serves whole series and single points alike.
  const isSurface = kind !== 'line' && kind !== 'stock' && kind !== 'scatter' && kind !== 'radar'
  return isSurface && isFillHidden(element) && !lineColor(element) ? 'none' : fillColor(element)
}

function fillOpacity(element: XmlElement): number | undefined {
  // Only a fill given directly as an RGB colour is looked at; with a theme colour the opacity
  // stays undefined.
  const color = findDmlChild(findDmlChild(chartChild(element, 'spPr'), 'solidFill'), 'srgbClr')
  // Alpha counts in 1000ths of a percent, so 50000 becomes 0.5. The limit is exclusive, hence
  // 100001 to let the full 100000 through.
  const alpha = indexBelow(100001, attribute(findDmlChild(color, 'alpha'), 'val'))
  return alpha === undefined ? undefined : alpha / 100000
}

function readPointStyles(element: XmlElement, kind: ChartKind, count: number) {
  // Both arrays are sparse: a colour for point 3 alone gives length 4 with three holes. A length
  // of 0 therefore means that no point has a style, and the field is left out.
  const pointColors: string[] = []
  const pointExplosions: number[] = []
  for (const point of chartChildren(element, 'dPt')) {
    // The index is checked against the number of values before it is used as a position, so a
    // stray large index cannot stretch the arrays.
    const index = indexBelow(count, settingOf(point, 'idx'))
    if (index === undefined) continue
    const color = paintOf(point, kind)
    const explosion = integerFrom(1, settingOf(point, 'explosion'))
    if (color !== undefined) pointColors[index] = color
    if (explosion !== undefined) pointExplosions[index] = explosion
  }
  return {
    pointColors: pointColors.length ? pointColors : undefined,
    pointExplosions: pointExplosions.length ? pointExplosions : undefined,
  }
}

export function readDataLabels(
  element: XmlElement,
  colors: ThemeContext,
  inherited?: DataLabelSettings,
): DataLabelSettings {
  // A switch takes the label's own flag, then the inherited one, then false. Because `??` passes
  // over only missing values, an explicit false beats an inherited true. With showVal on the
  // series and showPercent on the point, the point shows both. Format, position, separator and
  // text style are not inherited here.
  return withoutUndefined<DataLabelSettings>({
    showValue: flagOf(element, 'showVal') ?? inherited?.showValue ?? false,
    showCategory: flagOf(element, 'showCatName') ?? inherited?.showCategory ?? false,
    showSeriesName: flagOf(element, 'showSerName') ?? inherited?.showSeriesName ?? false,
    showPercent: flagOf(element, 'showPercent') ?? inherited?.showPercent ?? false,
    numberFormat: numberFormat(element),
    position: oneOf(dataLabelPositions, settingOf(element, 'dLblPos')),
    separator: ownText(chartChild(element, 'separator')) || undefined,
    textStyle: richTextStyle(chartChild(element, 'txPr'), colors),
  })
}

/** A list that holds nothing but single points says nothing about its series. */
function hasLabelSettings(labels: XmlElement): boolean {
  // Extensions and elements from another namespace do not count as settings either. The comparison
  // uses the namespace of the list itself.
  return labels.children.some(
    node =>
      node.kind === 'element' &&
      node.name.namespaceURI === labels.name.namespaceURI &&
      node.name.localName !== 'dLbl' &&
      node.name.localName !== 'extLst',
  )
}

function readPointLabels(
  labels: XmlElement | null,
  count: number,
  colors: ThemeContext,
  inherited?: DataLabelSettings,
) {
  // Filled by point index, so the order of the labels in the file does not matter; if two name the
  // same point, the later one wins.
  const found: DataLabelSettings[] = []
  for (const label of chartChildren(labels, 'dLbl')) {
    const index = indexBelow(count, settingOf(label, 'idx'))
    if (index === undefined) continue
    // Deletion is looked at first, so other settings on a deleted label have no effect.
    if (flagOf(label, 'delete')) {
      found[index] = hiddenPointLabel
      continue
    }
    const settings = readDataLabels(label, colors, inherited)
    const rich = chartChild(chartChild(label, 'tx'), 'rich')
    found[index] = rich ? { ...settings, text: richTextParagraphs(rich).join('\n') } : settings
  }
  // Array.from visits holes, which map would skip, and so turns them into null. Labels on points
  // 0, 2 and 3 give four entries with null at 1. The list ends at the last labelled point, which
  // may be before the last value.
  return found.length ? Array.from(found, settings => settings ?? null) : undefined
}

function readTrendline(element: XmlElement | null): TrendlineSettings | undefined {
  if (!element) return undefined
  // A missing or unknown type is treated as linear. The period is read for moving averages only.
  const type = oneOf(trendlineTypes, settingOf(element, 'trendlineType')) ?? 'linear'
  // Extending the line by zero or a negative amount counts as not extending it, so the field is
  // left out.
  const positive = (value: number | undefined) => (value !== undefined && value > 0 ? value : undefined)
  return withoutUndefined<TrendlineSettings>({
    name: ownText(chartChild(element, 'name')) || undefined,
    type,
    period: type === 'movingAvg' ? integerFrom(1, settingOf(element, 'period')) : undefined,
    color: lineColor(element),
    forward: positive(decimal(settingOf(element, 'forward'))),
    backward: positive(decimal(settingOf(element, 'backward'))),
  })
}
