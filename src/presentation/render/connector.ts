import type { ThemeContext } from '../model/color/theme'
import type { ShapeHandle } from '../model/deck/handles'
import { getPresetGeometry, getShapeFlips, getShapeRotation } from '../model/shape/shapes'
import { resolvePaintColor } from './paint/colors'
import type { ShapePaint } from './paint/shape-paint'
import { attr, emuToPx, formatPx } from './svg-output'

const emuPerPx = 9525
const defaultLineEmu = 19050

/** Draws a connector from one corner of its box (EMU) to the other. It always shows, even without a line. */
export function renderConnector(
  shape: ShapeHandle,
  box: { x: number; y: number; w: number; h: number },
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
  const rest =
    paint.strokeAttrs +
    paint.markerAttrs +
    (rotation ? attr('transform', `rotate(${rotation} ${centre})`) : '')

  const preset = getPresetGeometry(shape) ?? 'line'
  if (preset === 'line' || preset === 'straightConnector1') {
    const ends =
      attr('x1', emuToPx(start.x)) +
      attr('y1', emuToPx(start.y)) +
      attr('x2', emuToPx(end.x)) +
      attr('y2', emuToPx(end.y))
    return `${paint.defs}<line${ends}${stroke}${rest}/>`
  }
  const data = connectorPath(
    preset,
    start.x / emuPerPx,
    start.y / emuPerPx,
    end.x / emuPerPx,
    end.y / emuPerPx,
  )
  return `${paint.defs}<path d="${data}" fill="none"${stroke}${join}${rest}/>`
}

function connectorPath(preset: string, x1: number, y1: number, x2: number, y2: number): string {
  const mx = (x1 + x2) / 2
  const my = (y1 + y2) / 2
  const ax = x1 + (x2 - x1) / 3
  const bx = x1 + (2 * (x2 - x1)) / 3
  const lines = (...points: [number, number][]) =>
    points.map(point => `L${point.map(formatPx).join(' ')}`).join(' ')
  const curve = (letter: string, ...numbers: number[]) => letter + numbers.map(formatPx).join(' ')

  const bends = () => {
    switch (preset) {
      case 'bentConnector2':
        return lines([x2, y1], [x2, y2])
      case 'bentConnector3':
        return lines([mx, y1], [mx, y2], [x2, y2])
      case 'bentConnector4':
        return lines([mx, y1], [mx, my], [x2, my], [x2, y2])
      case 'bentConnector5':
        return lines([ax, y1], [ax, my], [bx, my], [bx, y2], [x2, y2])
      case 'curvedConnector2':
        return curve('Q', x2, y1, x2, y2)
      case 'curvedConnector3':
      case 'curvedConnector4':
      case 'curvedConnector5':
        return curve('C', ax, y1, bx, y2, x2, y2)
      default:
        return lines([x2, y2])
    }
  }
  return `${curve('M', x1, y1)} ${bends()}`
}
