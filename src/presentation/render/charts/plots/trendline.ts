/*
 * Fits a trend to points already placed in px and draws it as a dashed line, with its name at the
 * end if it has one. The kind of trend decides how the points are replaced by new ones; a straight
 * line is the fallback for the rest. Logarithmic, exponential and straight trends share one
 * least-squares fit, the first two by feeding it transformed coordinates.
 */
import { type ChartFrame, drawChartText, element, linePath, type Point } from '../frame'
import type { TrendlineSettings } from '../model'

/**
 * Draws the trend of points given in px, of which `zero` is the height of the value 0; `color` is for a trendline
 * without a colour of its own.
 */
export function drawTrendline(
  frame: ChartFrame,
  points: Point[],
  zero: number,
  trendline: TrendlineSettings,
  color: string,
): string {
  const trend = trendPoints(points, zero, trendline)
  if (trend.length < 2) return ''
  const stroke = trendline.color ?? color
  const path = element('path', {
    d: linePath(trend),
    fill: 'none',
    stroke,
    'stroke-width': '1.5',
    'stroke-dasharray': '6 3',
    'stroke-linecap': 'round',
  })
  if (!trendline.name) return path
  const [x, y] = trend.at(-1)!
  const attributes = {
    'dominant-baseline': 'middle',
    'font-family': 'sans-serif',
    'font-size': '9',
    fill: stroke,
  }
  return path + drawChartText(frame, x + 4, y, attributes, trendline.name)
}

function trendPoints(points: Point[], zero: number, trendline: TrendlineSettings): Point[] {
  const count = points.length
  if (count < 2) return []
  const first = points[0]![0]
  const last = points[count - 1]![0]
  const ys = points.map(point => point[1])
  switch (trendline.type) {
    case 'movingAvg':
      // The period is held between 2 and the number of points. If it equals that number, a single
      // average is left, which is too short to draw.
      return movingAverage(points, Math.max(2, Math.min(trendline.period ?? 3, count)))
    case 'log': {
      // Fits against the logarithm of the position counted from 1, as the logarithm of 0 is not
      // finite.
      const line = fitLine(ys.map((y, index) => [Math.log(index + 1), y]))
      return points.map(([x], index) => [x, line(Math.log(index + 1))])
    }
    case 'exp': {
      const heights = ys.map(y => zero - y) // they grow as the values do
      // Logarithms need positive heights. If a point lies on or below zero, control leaves the
      // switch and the straight line is used.
      if (heights.every(height => height > 0)) {
        const line = fitLine(heights.map((height, index) => [index, Math.log(height)]))
        return points.map(([x], index) => [x, zero - Math.exp(line(index))])
      }
    }
  }
  const step = (last - first) / (count - 1)
  const line = fitLine(points)
  // Extensions count in average point distances: for four points from 50 to 350 the step is 100,
  // and 0.5 forward ends the line at 400. Two ends are enough for a straight line.
  const ends = [first - (trendline.backward ?? 0) * step, last + (trendline.forward ?? 0) * step]
  return ends.map(x => [x, line(x)])
}

function movingAverage(points: Point[], period: number): Point[] {
  const averages: Point[] = []
  let sum = 0
  points.forEach(([x, y], index) => {
    // A running sum drops the value that leaves the window. With period 3, heights 3, 6, 9, 12
    // give 6 at the third point and (18 + 12 - 3) / 3 = 9 at the fourth.
    sum += y - (index >= period ? points[index - period]![1] : 0)
    if (index >= period - 1) averages.push([x, sum / period])
  })
  return averages
}

/** The least-squares line through points. */
function fitLine(points: Point[]): (x: number) => number {
  const meanX = points.reduce((sum, [x]) => sum + x, 0) / points.length
  const meanY = points.reduce((sum, [, y]) => sum + y, 0) / points.length
  const spread = points.reduce((sum, [x]) => sum + (x - meanX) ** 2, 0)
  // Points that all share one x have no slope to fit, so the line is level at their mean height.
  const slope = spread ? points.reduce((sum, [x, y]) => sum + (x - meanX) * (y - meanY), 0) / spread : 0
  return x => meanY + slope * (x - meanX)
}
