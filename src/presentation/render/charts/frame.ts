import type { ThemeColors } from '../../model/color/theme'
import { attr, escapeSvgText, formatPx, normalizeHexColor } from '../svg-output'
import { cjk } from '../text/line-breaking'
import type { Ink } from './ink'
import type { ChartModel, ChartTextStyle } from './model'

/** Where a chart and its parts stand on the slide, in px. */
export interface ChartFrame {
  x: number
  y: number
  w: number
  h: number
  plotX: number
  plotY: number
  plotW: number
  plotH: number
  /** Where the value axis' unit and the titles of the axes stand, beside and below the labels. */
  besideUnitX: number
  besideTitleX: number
  belowTitleY: number
  /** The slide shows the frame mirrored, so every text is mirrored back. */
  reflected: boolean
  /** For the texts around the plot, and for those in it. */
  ink: Ink
  plotInk: Ink
}

/** Numbers are written as px with two decimals, texts as they are; absent ones are left out. */
export type Attributes = Record<string, string | number | undefined>

export type Point = [x: number, y: number]

/** What a chart keeps free at its edges. */
export const margin = 8

const defaultPalette = ['#5B9BD5', '#ED7D31', '#A5A5A5', '#FFC000', '#4472C4', '#70AD47']

/** The theme's accents, in their order, without one that would vanish on the ground. */
export function chartPalette(theme: ThemeColors | null, ground: string): string[] {
  const accents = theme
    ? [theme.accent1, theme.accent2, theme.accent3, theme.accent4, theme.accent5, theme.accent6]
    : []
  const shows = (color: string) => /^#[0-9a-f]{6}$/i.test(color) && color.toUpperCase() !== ground
  const colors = accents.map(normalizeHexColor).filter(shows)
  return colors.length ? colors : defaultPalette.filter(shows)
}

export function paletteColor(palette: string[], index: number): string {
  return palette[index % palette.length]!
}

/** A series' colour; of one that is drawn as a line, files often colour the line alone. */
export function seriesColor(model: ChartModel, palette: string[], index: number): string {
  const series = model.series[index]!
  const kind = series.chartKind ?? model.kind
  const isLine = kind === 'line' || kind === 'scatter' || kind === 'radar'
  return series.color ?? (isLine ? series.lineColor : undefined) ?? paletteColor(palette, index)
}

export function element(name: string, attributes: Attributes, content = ''): string {
  let markup = `<${name}`
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) markup += attr(key, typeof value === 'number' ? formatPx(value) : value)
  }
  return content ? `${markup}>${content}</${name}>` : `${markup}/>`
}

export function drawLine([x1, y1]: Point, [x2, y2]: Point, stroke: string, width: string, more?: Attributes) {
  return element('line', { x1, y1, x2, y2, stroke, 'stroke-width': width, ...more })
}

/** Writes a text that stays readable in a mirrored frame. */
export function drawChartText(
  frame: ChartFrame,
  x: number,
  y: number,
  attributes: Attributes,
  text: string,
): string {
  const content = escapeSvgText(text)
  if (!frame.reflected) return element('text', { x, y, ...attributes }, content)
  const unmirror = `translate(${formatPx(2 * x)} 0) scale(-1 1)`
  const { transform, 'text-anchor': anchor = 'start' } = attributes
  return element(
    'text',
    {
      x,
      y,
      ...attributes,
      'text-anchor': anchor === 'start' ? 'end' : anchor === 'end' ? 'start' : anchor,
      transform: transform ? `${transform} ${unmirror}` : unmirror,
    },
    content,
  )
}

/** The look of a chart text; a style wins over the defaults given here. */
export function textLook(
  ink: Ink,
  style: ChartTextStyle | undefined,
  sizePt: number,
  color: string,
  bold = false,
): Attributes {
  return {
    'font-family': 'sans-serif',
    'font-size': chartFontSize(style?.sizePt ?? sizePt),
    fill: ink(style?.color, color),
    'font-weight': (style?.bold ?? bold) ? '600' : undefined,
    'font-style': style?.italic ? 'italic' : undefined,
  }
}

/** Turns a text about its own point; nothing for no angle. */
export function rotation(degrees: number | undefined, x: number, y: number): string | undefined {
  return degrees ? `rotate(${degrees} ${formatPx(x)} ${formatPx(y)})` : undefined
}

function chartFontSize(points: number): string {
  return pointsToPx(points).toFixed(1)
}

export function pointsToPx(points: number): number {
  return (points * 96) / 72
}

/** Path data through points, with straight lines. */
export function linePath(points: Point[]): string {
  return points.map((point, index) => `${index ? 'L' : 'M'}${formatPoint(point)}`).join(' ')
}

export function formatPoint([x, y]: Point): string {
  return `${formatPx(x)},${formatPx(y)}`
}

export function clamp(value: number, low: number, high: number): number {
  return Math.min(high, Math.max(low, value))
}

/** About how wide a chart text is; nothing measures it. */
export function estimateWidth(text: string, size: number): number {
  let width = 0
  for (const character of text) width += cjk.test(character) ? 1 : 0.55
  return width * size
}
