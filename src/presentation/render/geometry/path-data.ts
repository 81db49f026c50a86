import { attr, emuPerPx, emuToPx } from '../svg-output'
import { angleToRadians, fullTurn } from './guides'
import type { Geometry, GeometryPath, PathFillMode, Point } from './records'

/** One cubic piece of an arc. It begins where the one before it ends. */
interface BezierSegment {
  c1x: number
  c1y: number
  c2x: number
  c2y: number
  ex: number
  ey: number
}

/** Shaded faces, of a cube or a can, are the shape's fill under a veil of black or white. */
const fillModeOverlays: Partial<Record<PathFillMode, string>> = {
  darken: ' fill="#000" fill-opacity="0.4"',
  darkenLess: ' fill="#000" fill-opacity="0.2"',
  lighten: ' fill="#fff" fill-opacity="0.4"',
  lightenLess: ' fill="#fff" fill-opacity="0.2"',
}

/** How a geometry is painted. The attribute texts are empty or begin with a blank. */
export interface PathPaint {
  fill: string
  fillAttrs: string
  stroke: string
  /** EMU. */
  strokeWidth: number
  strokeAttrs: string
  markerAttrs: string
}

/**
 * The paths of a geometry in its box (EMU). Empty when none of them has an extent to draw in.
 * The even-odd rule keeps the holes of rings and frames open, whichever way their inner path runs.
 */
export function emitGeometryPaths(
  geometry: Geometry,
  x: number,
  y: number,
  w: number,
  h: number,
  paint: PathPaint,
): string {
  const outline =
    attr('stroke', paint.stroke) +
    attr('stroke-width', emuToPx(paint.strokeWidth)) +
    paint.strokeAttrs +
    paint.markerAttrs
  let markup = ''
  for (const path of geometry.paths) {
    const data = pathToSvgData(path, x, y, w, h)
    if (!data) continue
    const filled = path.fill !== 'none' && paint.fill !== 'none'
    const fill = filled ? attr('fill', paint.fill) + paint.fillAttrs : ' fill="none"'
    const stroke = path.stroke ? outline : ' stroke="none"'
    const overlay = filled && fillModeOverlays[path.fill]
    if (overlay) {
      markup += `<path d="${data}"${fill} stroke="none" fill-rule="evenodd"/>`
      markup += `<path d="${data}"${overlay} stroke="none" fill-rule="evenodd"/>`
      if (path.stroke) markup += `<path d="${data}" fill="none"${stroke}/>`
    } else {
      markup += `<path d="${data}"${fill}${stroke} fill-rule="evenodd"/>`
    }
  }
  return markup
}

/** The path data in px of one path in its box (EMU); empty when its coordinate space has no extent. */
export function pathToSvgData(path: GeometryPath, x: number, y: number, w: number, h: number): string {
  const spaceW = path.w ?? w
  const spaceH = path.h ?? h
  if (spaceW === 0 || spaceH === 0) return ''
  const scaleX = w / spaceW
  const scaleY = h / spaceH
  const at = (px: number, py: number) =>
    `${((x + px * scaleX) / emuPerPx).toFixed(2)},${((y + py * scaleY) / emuPerPx).toFixed(2)}`

  const tokens: string[] = []
  let current: Point = { x: 0, y: 0 }
  let start = current
  for (const command of path.commands) {
    switch (command.kind) {
      case 'moveTo':
        tokens.push(`M${at(command.pt.x, command.pt.y)}`)
        current = start = command.pt
        break
      case 'lnTo':
        tokens.push(`L${at(command.pt.x, command.pt.y)}`)
        current = command.pt
        break
      case 'quadBezTo':
      case 'cubicBezTo': {
        const letter = command.kind === 'quadBezTo' ? 'Q' : 'C'
        tokens.push(letter + command.pts.map(pt => at(pt.x, pt.y)).join(' '))
        current = command.pts.at(-1)!
        break
      }
      case 'arcTo':
        for (const piece of arcToBeziers(
          current.x,
          current.y,
          command.wR,
          command.hR,
          command.stAng,
          command.swAng,
        )) {
          tokens.push(`C${at(piece.c1x, piece.c1y)} ${at(piece.c2x, piece.c2y)} ${at(piece.ex, piece.ey)}`)
          current = { x: piece.ex, y: piece.ey }
        }
        break
      case 'close':
        tokens.push('Z')
        current = start
        break
    }
  }
  return tokens.join(' ')
}

/**
 * An elliptic arc from (x0, y0), in cubic pieces of at most a quarter turn. A sweep beyond a full turn
 * draws nothing new and is cut there: the file decides the number, and it could be billions.
 */
export function arcToBeziers(
  x0: number,
  y0: number,
  wR: number,
  hR: number,
  stAng: number,
  swAng: number,
): BezierSegment[] {
  const start = parametricAngle(stAng, wR, hR)
  const turn = Math.max(-fullTurn, Math.min(fullTurn, swAng))
  const sweep = parametricAngle(stAng + turn, wR, hR) - start
  const cx = x0 - wR * Math.cos(start)
  const cy = y0 - hR * Math.sin(start)
  const count = Math.max(1, Math.ceil(Math.abs(sweep) / (Math.PI / 2)) || 1)
  const step = sweep / count
  const k = (4 / 3) * Math.tan(step / 4)

  const segments: BezierSegment[] = []
  let a = start
  for (let index = 0; index < count; index++) {
    const b = a + step
    const ex = cx + wR * Math.cos(b)
    const ey = cy + hR * Math.sin(b)
    segments.push({
      c1x: cx + wR * Math.cos(a) - k * wR * Math.sin(a),
      c1y: cy + hR * Math.sin(a) + k * hR * Math.cos(a),
      c2x: ex + k * wR * Math.sin(b),
      c2y: ey - k * hR * Math.cos(b),
      ex,
      ey,
    })
    a = b
  }
  return segments
}

/**
 * The format gives an arc's angles as seen from the ellipse's centre; its equation wants the angle before
 * the circle was squeezed. Stays within the same turn.
 */
function parametricAngle(angle: number, wR: number, hR: number): number {
  const seen = angleToRadians(angle)
  const shift = Math.atan2(wR * Math.sin(seen), hR * Math.cos(seen)) - seen
  return seen + Math.atan2(Math.sin(shift), Math.cos(shift))
}
