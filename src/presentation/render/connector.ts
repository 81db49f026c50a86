import type { ThemeContext } from '../model/color/theme'
import type { ShapeHandle } from '../model/deck/handles'
import { getPresetGeometry, getShapeFlips, getShapeRotation } from '../model/shape/shapes'
import { resolvePaintColor } from './paint/colors'
import type { ShapePaint } from './paint/shape-paint'
import { attr, emuPerPx, emuToPx, formatPx, type Rect } from './svg-output'

const defaultLineEmu = 19050

/** Draws a connector from one corner of its box (EMU) to the other. It always shows, even without a line. */
export function renderConnector(
  shape: ShapeHandle,
  box: Rect,
  theme: ThemeContext | null,
  paint: ShapePaint,
): string {
  const flips = getShapeFlips(shape)
  const rotation = getShapeRotation(shape)
  const start = { x: box.x, y: box.y }
  const end = { x: box.x + box.w, y: box.y + box.h }
  if (flips?.horizontal) [start.x, end.x] = [end.x, start.x]
  if (flips?.vertical) [start.y, end.y] = [end.y, start.y]

  const color = paint.stroke === 'none' ? resolvePaintColor('scheme:tx1', theme) : paint.stroke
  const cap = paint.strokeAttrs.includes('stroke-linecap') ? '' : ' stroke-linecap="round"'
  const join = paint.strokeAttrs.includes('stroke-linejoin') ? '' : ' stroke-linejoin="round"'
  const stroke =
    attr('stroke', color) + attr('stroke-width', emuToPx(paint.strokeWidth || defaultLineEmu)) + cap
  const centre = `${emuToPx(box.x + box.w / 2)} ${emuToPx(box.y + box.h / 2)}`
  const transform = rotation ? attr('transform', `rotate(${rotation} ${centre})`) : ''

  const preset = getPresetGeometry(shape) ?? 'line'
  const isStraight = isStraightLine(preset)
  const { letter, points } = connectorPath(
    preset,
    start.x / emuPerPx,
    start.y / emuPerPx,
    end.x / emuPerPx,
    end.y / emuPerPx,
  )
  const look = `${stroke}${isStraight ? '' : join}${paint.strokeAttrs}`
  return paint.defs + drawLine(isStraight ? null : letter, points, look, paint, transform)
}

export const isStraightLine = (preset: string | null) => preset === 'line' || preset === 'straightConnector1'

/** A straight line that a deck keeps as an ordinary shape, across its box (EMU); flips and turns are its group's. */
export function renderStraightLine({ x, y, w, h }: Rect, paint: ShapePaint): string {
  const ends: Point[] = [
    [x / emuPerPx, y / emuPerPx],
    [(x + w) / emuPerPx, (y + h) / emuPerPx],
  ]
  const look =
    attr('stroke', paint.stroke) + attr('stroke-width', emuToPx(paint.strokeWidth)) + paint.strokeAttrs
  return drawLine(null, ends, look, paint)
}

/** A line through points, straight or by a path command, that ends beneath its arrowheads. */
function drawLine(
  command: PathCommand | null,
  points: Point[],
  look: string,
  paint: ShapePaint,
  transform = '',
): string {
  const name = command ? 'path' : 'line'
  const place = (at: Point[]) => (command ? `${attr('d', pathData(command, at))} fill="none"` : lineEnds(at))
  const line = `<${name}${place(shortened(points, paint))}${look}${transform}/>`
  if (!paint.markerAttrs) return line
  // The arrowheads stand on the true ends, on a line of their own that shows nothing else
  const width = attr('stroke-width', emuToPx(paint.strokeWidth))
  return `${line}<${name}${place(points)} stroke="none"${width}${paint.markerAttrs}${transform}/>`
}

/** px. */
type Point = [x: number, y: number]

type PathCommand = 'L' | 'Q' | 'C'

function lineEnds(points: Point[]): string {
  const [x1, y1, x2, y2] = points.flat().map(formatPx)
  return attr('x1', x1!) + attr('y1', y1!) + attr('x2', x2!) + attr('y2', y2!)
}

function pathData(letter: PathCommand, [start, ...others]: Point[]): string {
  const texts = others.map(point => point.map(formatPx).join(' '))
  const rest = letter === 'L' ? texts.map(text => `L${text}`).join(' ') : letter + texts.join(' ')
  return `M${start!.map(formatPx).join(' ')} ${rest}`
}

/** Both ends moved towards the point next to them, at most half of the way. */
function shortened(points: Point[], { hiddenStart, hiddenEnd }: ShapePaint): Point[] {
  const moved = ([x, y]: Point, [toX, toY]: Point, emu: number): Point => {
    const distance = Math.hypot(toX - x, toY - y)
    const part = distance && Math.min(0.5, emu / emuPerPx / distance)
    return [x + (toX - x) * part, y + (toY - y) * part]
  }
  const start = moved(points[0]!, points[1]!, hiddenStart)
  const end = moved(points.at(-1)!, points.at(-2)!, hiddenEnd)
  return [start, ...points.slice(1, -1), end]
}

/** The points of a connector and the path command that joins them. */
function connectorPath(
  preset: string,
  x1: number,
  y1: number,
  x2: number,
  y2: number,
): { letter: PathCommand; points: Point[] } {
  const mx = (x1 + x2) / 2
  const my = (y1 + y2) / 2
  const ax = x1 + (x2 - x1) / 3
  const bx = x1 + (2 * (x2 - x1)) / 3
  const path = (letter: PathCommand, ...between: Point[]) => ({
    letter,
    points: [[x1, y1], ...between, [x2, y2]] as Point[],
  })
  switch (preset) {
    case 'bentConnector2':
      return path('L', [x2, y1])
    case 'bentConnector3':
      return path('L', [mx, y1], [mx, y2])
    case 'bentConnector4':
      return path('L', [mx, y1], [mx, my], [x2, my])
    case 'bentConnector5':
      return path('L', [ax, y1], [ax, my], [bx, my], [bx, y2])
    case 'curvedConnector2':
      return path('Q', [x2, y1])
    case 'curvedConnector3':
    case 'curvedConnector4':
    case 'curvedConnector5':
      return path('C', [ax, y1], [bx, y2])
    default:
      return path('L')
  }
}
