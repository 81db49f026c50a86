/*
 * Redraws a worked-out geometry with small random deviations and gives back a geometry of the same
 * form. Each path is walked command by command, tracking the current point and the start of the
 * subpath: lines become short bowed strokes, curves get shifted control points, and arcs are first
 * split into cubic pieces. The end points of the original commands stay where they were, so
 * outlines still meet.
 */
import { arcToBeziers } from './path-data'
import type { Geometry, GeometryPath, PathCommand, Point, SketchStyle } from './records'

/** How far the hand trembles, as a part of the shape's size. */
const sketchAmplitudes: Record<SketchStyle, number> = { curved: 0.008, freehand: 0.014, scribble: 0.022 }

/** The length of one stroke of a line, as a part of the larger side. */
const sketchSegmentFactor = 0.12

/**
 * Limit for a single line, not for a path: coordinates far outside the path's space would
 * otherwise yield an endless list.
 */
const mostPieces = 1_000

/** The geometry as if drawn by hand. The same seed gives the same strokes, whenever the slide is drawn. */
export function sketchGeometry(
  geometry: Geometry,
  style: SketchStyle,
  w: number,
  h: number,
  seed: number,
): Geometry {
  // One generator serves all paths in turn, so an extra draw in one path changes every stroke
  // after it.
  const random = createSketchRandom(seed)
  return { ...geometry, paths: geometry.paths.map(path => sketchPath(path, style, w, h, random)) }
}

function sketchPath(
  path: GeometryPath,
  style: SketchStyle,
  boxW: number,
  boxH: number,
  random: () => number,
): GeometryPath {
  const w = path.w ?? boxW
  const h = path.h ?? boxH
  const longer = Math.max(w, h)
  // The quarter keeps thin shapes trembling: at 1000 × 10, freehand gives 0.014 × 250 = 3.5 rather
  // than 0.14.
  const amplitude = sketchAmplitudes[style] * Math.max(Math.min(w, h), longer / 4)
  const pieceLength = sketchSegmentFactor * longer
  const jitter = (reach: number) => (random() * 2 - 1) * reach
  const tremble = (x: number, y: number): Point => ({ x: x + jitter(amplitude), y: y + jitter(amplitude) })

  const commands: PathCommand[] = []
  let current: Point = { x: 0, y: 0 }
  let start = current

  const sketchLine = (to: Point) => {
    const from = current
    const dx = to.x - from.x
    const dy = to.y - from.y
    const length = Math.hypot(dx, dy)
    // In a space of 200 × 100 a stroke is 24 long, so a line of 100 gets 4.
    const wanted = pieceLength === 0 ? 1 : Math.round(length / pieceLength)
    const count = Math.max(1, Math.min(mostPieces, wanted || 1))
    const normal = length === 0 ? { x: 0, y: 0 } : { x: -dy / length, y: dx / length }
    for (let index = 1; index <= count; index++) {
      let end = to
      // The last stroke ends exactly on the target, and inner ends are measured from the line's
      // start, so deviations don't add up.
      if (index < count) {
        const x = from.x + (dx * index) / count + jitter(amplitude / 2)
        end = { x, y: from.y + (dy * index) / count + jitter(amplitude / 2) }
      }
      const bow = jitter(amplitude)
      const control = {
        x: (current.x + end.x) / 2 + bow * normal.x,
        y: (current.y + end.y) / 2 + bow * normal.y,
      }
      commands.push({ kind: 'quadBezTo', pts: [control, end] })
      current = end
    }
  }

  for (const command of path.commands) {
    switch (command.kind) {
      case 'moveTo':
        commands.push(command)
        current = start = command.pt
        break
      case 'lnTo':
        sketchLine(command.pt)
        break
      case 'quadBezTo': {
        const [control, end] = command.pts
        commands.push({ kind: 'quadBezTo', pts: [tremble(control.x, control.y), end] })
        current = end
        break
      }
      case 'cubicBezTo': {
        const [first, second, end] = command.pts
        const pts: [Point, Point, Point] = [tremble(first.x, first.y), tremble(second.x, second.y), end]
        commands.push({ kind: 'cubicBezTo', pts })
        current = end
        break
      }
      case 'arcTo': {
        const { wR, hR, stAng, swAng } = command
        for (const piece of arcToBeziers(current.x, current.y, wR, hR, stAng, swAng)) {
          const end = { x: piece.ex, y: piece.ey }
          const pts: [Point, Point, Point] = [
            tremble(piece.c1x, piece.c1y),
            tremble(piece.c2x, piece.c2y),
            end,
          ]
          commands.push({ kind: 'cubicBezTo', pts })
          current = end
        }
        break
      }
      case 'close':
        // Draws the missing edge by hand, as the close command alone would add a ruler-straight
        // one.
        if (current.x !== start.x || current.y !== start.y) sketchLine(start)
        commands.push(command)
        current = start
        break
    }
  }
  return { ...path, commands }
}

/** Mulberry32: numbers in [0, 1) that only depend on the seed. */
function createSketchRandom(seed: number): () => number {
  // Cuts the seed to an unsigned 32-bit integer: -1 becomes 4294967295 and 7.9 becomes 7.
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let n = state
    n = Math.imul(n ^ (n >>> 15), n | 1)
    n ^= n + Math.imul(n ^ (n >>> 7), n | 61)
    return ((n ^ (n >>> 14)) >>> 0) / 4_294_967_296
  }
}
