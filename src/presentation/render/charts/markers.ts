/*
 * Turns the points of a series into SVG markers, and gives the radius and the test for an own
 * symbol that callers need beforehand. `drawMarkers` settles symbol and colours once per series,
 * then `drawMarker` builds one shape per point around its centre. Nothing is kept between calls.
 */
import { type Attributes, drawLine, element, formatPoint, type Point } from './frame'
import type { ChartSeries, MarkerSymbol } from './model'

/** What series get in turn that leave the symbol to us. */
const markerCycle: MarkerSymbol[] = ['diamond', 'square', 'triangle', 'x', 'star', 'dot', 'plus', 'dash']

/** Draws the markers of a series at its points, or its key in the legend. */
export function drawMarkers(
  series: ChartSeries,
  index: number,
  color: string,
  points: Point[],
  radius: number,
) {
  // A stated "none" is not replaced and would come out as a circle below, so callers have to leave
  // such series out themselves.
  const symbol = series.markerSymbol
  // The cycle has eight symbols, so index 9 gets the second, a square.
  const shape = symbol && symbol !== 'auto' ? symbol : markerCycle[index % markerCycle.length]!
  const fill = series.markerColor ?? color
  const stroke = series.markerLineColor ?? fill
  return points.map(point => drawMarker(shape, point, radius, fill, stroke)).join('')
}

/**
 * The size is a diameter, hence the half: the default of 5 gives 2.5, which a `smallest` of 3
 * raises to 3.
 */
export function markerRadius(series: ChartSeries, smallest: number): number {
  return Math.max(smallest, (series.markerSizePt ?? 5) / 2)
}

/** Whether a series states a symbol of its own. */
export function hasOwnMarker(series: ChartSeries): boolean {
  return series.markerSymbol !== undefined && series.markerSymbol !== 'auto' && series.markerSymbol !== 'none'
}

function drawMarker(symbol: MarkerSymbol, [x, y]: Point, r: number, fill: string, stroke: string): string {
  // An outline is written only where it differs from the fill. Crosses and dashes have no area and
  // use the stroke colour alone.
  const paint: Attributes = stroke === fill ? { fill } : { fill, stroke, 'stroke-width': '1' }
  const polygon = (points: Point[]) =>
    element('polygon', { points: points.map(formatPoint).join(' '), ...paint })
  const cross = (a: Point, b: Point, c: Point, d: Point) =>
    drawLine(a, b, stroke, '1.2', { 'stroke-linecap': 'round' }) +
    drawLine(c, d, stroke, '1.2', { 'stroke-linecap': 'round' })
  switch (symbol) {
    case 'square':
      return element('rect', { x: x - r, y: y - r, width: 2 * r, height: 2 * r, ...paint })
    case 'diamond':
      return polygon([
        [x, y - r],
        [x + r, y],
        [x, y + r],
        [x - r, y],
      ])
    case 'triangle':
      return polygon([
        [x, y - r],
        [x + r, y + r],
        [x - r, y + r],
      ])
    case 'star':
      return polygon(
        Array.from({ length: 10 }, (_, corner) => {
          // Ten corners, 36° apart, start at the top, as y grows downwards. Odd ones are drawn in
          // to 0.45 of the radius.
          const angle = -Math.PI / 2 + (corner * Math.PI) / 5
          const reach = corner % 2 ? 0.45 * r : r
          return [x + reach * Math.cos(angle), y + reach * Math.sin(angle)]
        }),
      )
    case 'x':
      return cross([x - r, y - r], [x + r, y + r], [x - r, y + r], [x + r, y - r])
    case 'plus':
      return cross([x - r, y], [x + r, y], [x, y - r], [x, y + r])
    case 'dash':
      // A radius of 5 gives a thickness of 3.00, while 2 would give 1.2 and is raised to 1.50.
      return drawLine([x - r, y], [x + r, y], stroke, Math.max(1.5, 0.6 * r).toFixed(2), {
        'stroke-linecap': 'round',
      })
    case 'dot':
      return element('circle', { cx: x, cy: y, r: 0.6 * r, ...paint })
    default:
      return element('circle', { cx: x, cy: y, r, ...paint })
  }
}
