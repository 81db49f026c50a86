/*
 * Draws one series as pie or doughnut slices. Values become angles in proportion to their total,
 * and a running start angle carries each slice on from the one before. Every slice gets its own
 * centre, moved outwards if it is exploded, and both its shape and its label are placed from that
 * centre. All positions on the circle come from one polar helper, which the radar chart can use
 * too.
 */
import { dataLabelLook, dataLabelText, resolveDataLabels } from '../data-labels'
import {
  type Attributes,
  type ChartFrame,
  drawChartText,
  element,
  formatPoint,
  type Point,
  paletteColor,
} from '../frame'
import { type ChartModel, valueAt } from '../model'

/** Draws the first series as slices, clockwise from the top, each with its label. */
export function drawPieChart(
  frame: ChartFrame,
  model: ChartModel,
  palette: string[],
  isDoughnut: boolean,
): string {
  const series = model.series[0]
  if (!series) return ''
  // Blanks and negative values become 0 and take no angle, but keep their index, so colours and
  // labels of later slices don't shift. Array.from also visits holes in a sparse list, which map
  // would skip.
  const values = Array.from(series.values, (_, index) => Math.max(0, valueAt(series, index) ?? 0))
  const total = values.reduce((sum, value) => sum + value, 0)
  if (!total) return ''
  const radius = Math.max(0, Math.min(frame.plotW, frame.plotH) / 2 - 2)
  const hole = isDoughnut ? (radius * (model.holeSizePct ?? 55)) / 100 : 0
  const middle: Point = [frame.plotX + frame.plotW / 2, frame.plotY + frame.plotH / 2]

  let markup = ''
  // Angles count from three o'clock, so -90 is the top.
  let start = -90 + (model.firstSliceAngleDeg ?? 0)
  values.forEach((value, index) => {
    // Values 1 and 3 give sweeps of 90 and 270 degrees, so from the top the second slice starts at
    // 0, three o'clock.
    const sweep = (value / total) * 360
    const bisector = start + sweep / 2
    // The explosion is a percentage of the radius along the middle of the slice: 25 at a radius of
    // 48 moves it by 12 px.
    const centre = polar(middle, ((series.pointExplosions?.[index] ?? 0) / 100) * radius, bisector)
    const paint = {
      fill: series.pointColors?.[index] ?? series.color ?? paletteColor(palette, index),
      stroke: '#FFFFFF',
      'stroke-width': '0.6',
    }
    // Only one value above zero means a full turn, which a single arc can't draw. Zero values get
    // no shape, though the label step still runs for them.
    if (value === total) markup += drawDisc(centre, radius, hole, paint)
    else if (value) markup += drawSlice(centre, radius, hole, start, sweep, paint)
    markup += drawSliceLabel(frame, model, index, value, total, centre, radius, hole, bisector)
    start += sweep
  })
  return markup
}

function drawSlice(
  centre: Point,
  radius: number,
  hole: number,
  start: number,
  sweep: number,
  paint: Attributes,
): string {
  // Two arcs of the same radius join the end points; this flag picks the longer one for slices
  // over half a turn.
  const large = sweep > 180 ? 1 : 0
  const from = formatPoint(polar(centre, radius, start))
  const to = formatPoint(polar(centre, radius, start + sweep))
  const arc = `A${formatPoint([radius, radius])} 0 ${large} 1 ${to}`
  if (!hole) return element('path', { d: `M${formatPoint(centre)} L${from} ${arc} Z`, ...paint })
  const innerFrom = formatPoint(polar(centre, hole, start))
  const innerTo = formatPoint(polar(centre, hole, start + sweep))
  // The inner edge runs back against the outer one, hence the sweep flag of 0, so that the outline
  // closes as a ring segment.
  const back = `A${formatPoint([hole, hole])} 0 ${large} 0 ${innerFrom}`
  return element('path', { d: `M${from} ${arc} L${innerTo} ${back} Z`, ...paint })
}

// An arc that ends where it starts draws nothing, so a whole turn is made of two halves.
function drawDisc(centre: Point, radius: number, hole: number, paint: Attributes): string {
  const ring = (r: number) => {
    const halves = [180, 0].map(
      angle => `A${formatPoint([r, r])} 0 0 1 ${formatPoint(polar(centre, r, angle))}`,
    )
    return `M${formatPoint(polar(centre, r, 0))} ${halves.join(' ')} Z`
  }
  // Both circles turn the same way, so the hole stays open only through the even-odd rule set
  // below; the default rule would fill it.
  const d = hole ? `${ring(radius)} ${ring(hole)}` : ring(radius)
  return element('path', { d, 'fill-rule': 'evenodd', ...paint })
}

function drawSliceLabel(
  frame: ChartFrame,
  model: ChartModel,
  index: number,
  value: number,
  total: number,
  centre: Point,
  radius: number,
  hole: number,
  angle: number,
): string {
  const settings = resolveDataLabels(model, 0, index)
  // Each share is rounded by itself, so three equal slices read 33% each and don't add up to 100.
  const percent = `${((value / total) * 100).toFixed(0)}%`
  const text = dataLabelText(model, 0, index, value, settings, percent)
  if (!text) return ''
  const outside = settings.position === 'outEnd'
  // Middle of the ring for a doughnut, 38.75 for radii 50 and 27.5; for a pie 0.6 of the radius,
  // 30 for 50.
  const inner = hole ? (radius + hole) / 2 : 0.6 * radius
  const distance = outside ? radius + 12 : settings.position === 'inEnd' ? radius - 12 : inner
  const [x, y] = polar(centre, distance, angle)
  const attributes = {
    'text-anchor': 'middle',
    'dominant-baseline': 'middle',
    ...dataLabelLook(frame, settings, !outside, 10, true),
  }
  return drawChartText(frame, x, y, attributes, text)
}

/** The point at an angle in degrees, clockwise from three o'clock. */
export function polar([x, y]: Point, radius: number, degrees: number): Point {
  // Since y grows downwards in SVG, rising angles turn clockwise with the plain sine and cosine.
  const angle = (degrees * Math.PI) / 180
  return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)]
}
