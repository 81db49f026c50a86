import { resolveColor } from '../../../model/color/colors'
import type { ThemeContext } from '../../../model/color/theme'
import { Namespaces } from '../../../model/package/namespaces'
import {
  findChild,
  findChildren,
  findDmlChild,
  findDmlChildren,
  firstDmlChild,
  getAttr,
  qname,
  type XmlElement,
} from '../../../model/package/xml-tree'
import { isTrue, parseIntOrNull, withoutUndefined } from '../../../model/values'
import type { ChartTextStyle, PointList } from '../model'

type MaybeElement = XmlElement | null | undefined

/** Names and labels are repeated at every point, so one endless text could fill the memory. */
const longestText = 1000

/** Formats are taken apart for each label. */
const longestFormat = 100

/** A chart with more entries in its lists isn't drawn. */
const mostEntries = 20_000

export function chartChild(element: MaybeElement, localName: string): XmlElement | null {
  return findChild(element, qname('c', localName, Namespaces.chart))
}

export function chartChildren(element: MaybeElement, localName: string): XmlElement[] {
  return findChildren(element, qname('c', localName, Namespaces.chart))
}

export function attribute(element: MaybeElement, name: string): string | undefined {
  return getAttr(element, name)?.slice(0, longestText)
}

/** The `val` of a child, which is how charts write most of their settings. */
export function settingOf(element: MaybeElement, childName: string): string | undefined {
  return attribute(chartChild(element, childName), 'val')
}

export function integer(text: string | undefined): number | undefined {
  const value = parseIntOrNull(text)
  return value !== null && Number.isFinite(value) ? value : undefined
}

export function integerFrom(least: number, text: string | undefined): number | undefined {
  const value = integer(text)
  return value !== undefined && value >= least ? value : undefined
}

/** The number at the start of a text. */
export function decimal(text: string | undefined): number | undefined {
  const value = Number.parseFloat(text ?? '')
  return Number.isFinite(value) ? value : undefined
}

/** A point's index; one outside the list counts as absent. */
export function indexBelow(limit: number, text: string | undefined): number | undefined {
  return text !== undefined && /^\d+$/.test(text) && Number(text) < limit ? Number(text) : undefined
}

/** A switch is on when it is there, unless it says otherwise; undefined when it is absent. */
export function flagOf(element: MaybeElement, childName: string): boolean | undefined {
  const child = chartChild(element, childName)
  if (!child) return undefined
  const value = getAttr(child, 'val')
  return value === null || isTrue(value)
}

export function onlyTrue(value: boolean | undefined): true | undefined {
  return value || undefined
}

export function oneOf<T extends string>(allowed: readonly T[], text: string | undefined): T | undefined {
  return allowed.find(name => name === text)
}

/** The element's own text, without that of its children. */
export function ownText(element: MaybeElement): string {
  let text = ''
  for (const node of element?.children ?? []) {
    if (node.kind === 'text' || node.kind === 'cdata') text += node.data
  }
  return text.slice(0, longestText)
}

export function presentOrAbsent<T extends object>(record: T): T | undefined {
  const filled = withoutUndefined(record)
  return Object.keys(filled).length ? filled : undefined
}

function solidColor(element: MaybeElement): string | undefined {
  const value = attribute(findDmlChild(findDmlChild(element, 'solidFill'), 'srgbClr'), 'val')
  return value === undefined ? undefined : `#${value.toUpperCase()}`
}

export function shapeLine(element: MaybeElement): XmlElement | null {
  return findDmlChild(chartChild(element, 'spPr'), 'ln')
}

export function fillColor(element: MaybeElement): string | undefined {
  return solidColor(chartChild(element, 'spPr'))
}

/** Whether the file takes a fill away, which is more than not stating one. */
export function isFillHidden(element: MaybeElement): boolean {
  return findDmlChild(chartChild(element, 'spPr'), 'noFill') !== null
}

export function lineColor(element: MaybeElement): string | undefined {
  return solidColor(shapeLine(element))
}

export function isLineHidden(element: MaybeElement): true | undefined {
  return onlyTrue(findDmlChild(shapeLine(element), 'noFill') !== null)
}

/** Empty for "General" where that is the author's choice, over the format of the workbook. */
export function numberFormat(element: MaybeElement): string | undefined {
  const format = chartChild(element, 'numFmt')
  const code = attribute(format, 'formatCode')
  const isLinked = isTrue(attribute(format, 'sourceLinked') ?? '1')
  return code === 'General' && !isLinked ? '' : usableFormat(code)
}

/** The format that a list of numbers has in its workbook. */
export function cachedFormat(source: MaybeElement): string | undefined {
  return usableFormat(ownText(chartChild(numberCache(source), 'formatCode')))
}

function usableFormat(code: string | undefined): string | undefined {
  return code && code !== 'General' && code.length <= longestFormat ? code : undefined
}

function numberCache(source: MaybeElement): XmlElement | null {
  return chartChild(chartChild(source, 'numRef'), 'numCache') ?? chartChild(source, 'numLit')
}

/** The style of the first paragraph that has one, its first styled run over the paragraph's own. */
export function richTextStyle(container: MaybeElement, colors: ThemeContext): ChartTextStyle | undefined {
  for (const paragraph of findDmlChildren(container, 'p')) {
    const own = runStyle(findDmlChild(findDmlChild(paragraph, 'pPr'), 'defRPr'), colors)
    let run: ChartTextStyle | undefined
    for (const element of findDmlChildren(paragraph, 'r'))
      run ??= runStyle(findDmlChild(element, 'rPr'), colors)
    if (own || run) return { ...own, ...run }
  }
  return undefined
}

function runStyle(element: XmlElement | null, { theme, colorMap }: ThemeContext): ChartTextStyle | undefined {
  const size = integerFrom(1, attribute(element, 'sz'))
  const isOn = (name: string) => {
    const value = getAttr(element, name)
    return value === null ? undefined : isTrue(value)
  }
  return presentOrAbsent<ChartTextStyle>({
    font: attribute(findDmlChild(element, 'latin'), 'typeface') || undefined,
    fontComplexScript: attribute(findDmlChild(element, 'cs'), 'typeface') || undefined,
    sizePt: size && size / 100,
    bold: isOn('b'),
    italic: isOn('i'),
    color: resolveColor(firstDmlChild(findDmlChild(element, 'solidFill')), theme, colorMap) ?? undefined,
  })
}

/** The texts of the paragraphs, without any formatting. */
export function richTextParagraphs(rich: XmlElement): string[] {
  return findDmlChildren(rich, 'p').map(paragraph =>
    findDmlChildren(paragraph, 'r')
      .flatMap(run => findDmlChildren(run, 't'))
      .map(ownText)
      .join(''),
  )
}

/** Degrees. Chart texts turn by a quarter at most; PowerPoint writes -1000 degrees to leave it to the program. */
export function textRotation(container: MaybeElement): number | undefined {
  const degrees = (integer(attribute(findDmlChild(container, 'bodyPr'), 'rot')) ?? Number.NaN) / 60000
  return Math.abs(degrees) <= 90 ? degrees : undefined
}

/** The lists that a chart part carries along from its workbook. One reader counts for the whole chart. */
export function pointCacheReader() {
  let entries = 0

  function readCache(cache: XmlElement, counted = cache): PointList<string> {
    const count = integer(settingOf(counted, 'ptCount'))
    const points: PointList<string> = []
    for (const point of chartChildren(cache, 'pt')) {
      const index = indexBelow(Math.min(count ?? mostEntries + 1, mostEntries + 1), attribute(point, 'idx'))
      const value = chartChild(point, 'v')
      if (index !== undefined && value) points[index] = ownText(value)
    }
    const length = Math.max(0, count ?? points.length)
    entries += length
    if (entries > mostEntries) throw new Error('chart has too many points')
    return count === undefined ? points : Array.from({ length }, (_, index) => points[index] ?? '')
  }

  function readTexts(source: MaybeElement): PointList<string> | undefined {
    const cache = chartChild(chartChild(source, 'strRef'), 'strCache') ?? chartChild(source, 'strLit')
    if (cache) return readCache(cache)
    const levels = chartChild(chartChild(source, 'multiLvlStrRef'), 'multiLvlStrCache')
    const level = chartChild(levels, 'lvl')
    return levels && level ? readCache(level, levels) : undefined
  }

  function readNumbers(source: MaybeElement): PointList<number> | undefined {
    const cache = numberCache(source)
    return cache ? readCache(cache).map(text => decimal(text ?? undefined) ?? null) : undefined
  }

  return { readTexts, readNumbers }
}

export type PointCacheReader = ReturnType<typeof pointCacheReader>
