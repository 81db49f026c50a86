/*
 * Turns a gradient specification into SVG definitions and the `url(#…)` fill that refers to them.
 * Geometry is worked out in a unit square, which SVG stretches over the painted element or a
 * matrix lays over a given box. Linear and circular gradients become one SVG gradient each. A
 * rectangular one has no SVG counterpart, so it is built as a pattern of shaded sides around a
 * focus, and falls back to the radial form if the focus doesn't fit. `gradientCounterRotation`
 * makes a transform of the kind that `buildGradientPaint` accepts.
 */
import type { ThemeContext } from '../../model/color/theme'
import type { ShapeHandle } from '../../model/deck/handles'
import type { GradientSpec } from '../../model/shape/fills'
import { getShapeFlips, getShapeRotation } from '../../model/shape/shapes'
import { nextDefId } from '../render-state'
import { attr } from '../svg-output'
import { type PaintServer, resolvePaintColor } from './colors'

type Stop = GradientSpec['stops'][number]

/**
 * Used with two meanings: in a specification the numbers are insets from each side, and after
 * `insetRect` they are coordinates in the unit square.
 */
interface Rect {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Paints with a gradient, laid over the painted element's own bounds or over `box` (px).
 * `transform` is a `gradientTransform` attribute with a leading blank; a box replaces it.
 */
export function buildGradientPaint(
  spec: GradientSpec,
  context: ThemeContext | null,
  transform = '',
  box?: { x: number; y: number; w: number; h: number },
): PaintServer {
  const id = nextDefId()
  const units = box ? 'userSpaceOnUse' : 'objectBoundingBox'
  // Maps the unit square onto the box: with x 10, y 20, w 30 and h 40 the corner 0,0 lands on
  // 10,20 and 1,1 on 40,60.
  const placement = box
    ? attr('gradientTransform', `matrix(${[box.w, 0, 0, box.h, box.x, box.y].map(fixed4).join(' ')})`)
    : transform
  // SVG raises an offset that is smaller than the one before it, so the stops must be in order.
  // Sorting a copy leaves the caller's list as it was.
  const stops = [...spec.stops].sort((a, b) => a.offset - b.offset)
  const stopColor = (stop: Stop) => stop.resolvedColor ?? resolvePaintColor(stop.color, context, '#E5E7EB')
  const stopMarkup = stops
    .map(stop => {
      // An opacity of 0 must be written. Only a missing one may be left out, as SVG then takes 1.
      const opacity = stop.opacity === undefined ? '' : attr('stop-opacity', stop.opacity)
      return `<stop${attr('offset', fixed4(stop.offset))}${attr('stop-color', stopColor(stop))}${opacity}/>`
    })
    .join('')
  const server = (markup: string): PaintServer => ({ defs: `<defs>${markup}</defs>`, fill: `url(#${id})` })

  if (spec.path === 'rect') {
    const outer = insetRect(spec.tileRect, 0)
    // Without a focus the insets of 0.5 meet in the centre, and the four sides become triangles.
    const focus = insetRect(spec.focus, 0.5)
    if (isFocusInside(focus, outer)) {
      const { gradients, polygons } = rectangleSides(outer, focus, stopMarkup)
      const [first] = stops
      // The sides leave the focus itself bare. If it has an area, a plain rectangle in the first
      // colour fills it, since the shading starts there with that colour.
      const hasArea = focus.right > focus.left && focus.bottom > focus.top
      const middle =
        first && hasArea
          ? `<rect${attr('x', focus.left)}${attr('y', focus.top)}${attr('width', focus.right - focus.left)}` +
            `${attr('height', focus.bottom - focus.top)}${attr('fill', stopColor(first))}` +
            `${first.opacity === undefined ? '' : attr('fill-opacity', first.opacity)}/>`
          : ''
      // Pattern content is drawn from the tile's own corner, so the group moves the outer
      // rectangle's corner back to 0,0. The crisp edges keep the background from showing through
      // the seams between the sides. A pattern knows the same matrix under the name
      // `patternTransform`.
      return server(
        `${gradients}<pattern${attr('id', id)}${attr('patternUnits', units)}` +
          `${attr('patternContentUnits', units)}${attr('x', outer.left)}${attr('y', outer.top)}` +
          `${attr('width', outer.right - outer.left)}${attr('height', outer.bottom - outer.top)}` +
          `${placement.replace('gradientTransform', 'patternTransform')}>` +
          `<g shape-rendering="crispEdges"${attr('transform', `translate(${0 - outer.left} ${0 - outer.top})`)}>` +
          `${polygons}${middle}</g></pattern>`,
      )
    }
  }

  const opening = `${attr('id', id)}${attr('gradientUnits', units)}`
  if (spec.path) {
    const focus = insetRect(spec.focus, 0.5)
    const cx = (focus.left + focus.right) / 2
    const cy = (focus.top + focus.bottom) / 2
    // A centre of 0.5,0.5 gives 0.7071, and a centre in the corner 0,0 gives 1.4142.
    const r = Math.hypot(Math.max(cx, 1 - cx), Math.max(cy, 1 - cy)) // to the farthest corner
    return server(
      `<radialGradient${opening}${box ? placement : ''}${attr('cx', fixed4(cx))}${attr('cy', fixed4(cy))}` +
        `${attr('r', fixed4(r))}>${stopMarkup}</radialGradient>`,
    )
  }

  // At 0 degrees the reach is 0.5 and the line runs from 0,0.5 to 1,0.5. At 45 degrees the reach
  // is 0.7071, dx and dy are 0.5, and it runs from 0,0 to 1,1.
  const angle = ((spec.angleDeg ?? 0) * Math.PI) / 180
  // a sloped gradient too begins in one corner and ends in another
  const reach = (Math.abs(Math.cos(angle)) + Math.abs(Math.sin(angle))) / 2
  const dx = Math.cos(angle) * reach
  const dy = Math.sin(angle) * reach
  return server(
    `<linearGradient${opening}${placement}${attr('x1', fixed4(0.5 - dx))}${attr('y1', fixed4(0.5 - dy))}` +
      `${attr('x2', fixed4(0.5 + dx))}${attr('y2', fixed4(0.5 + dy))}>${stopMarkup}</linearGradient>`,
  )
}

/** Keeps a gradient upright on the page while its shape turns, for fills that don't rotate with the shape. */
export function gradientCounterRotation(
  spec: GradientSpec,
  shape: ShapeHandle,
  { w, h }: { w: number; h: number },
): string {
  // Only an explicit false asks for an upright gradient. The sizes are divisors below, and the
  // negated test refuses NaN too.
  if (spec.rotateWithShape !== false || !(w > 0 && h > 0)) return ''
  const angle = (getShapeRotation(shape) * Math.PI) / 180
  const cos = Math.cos(angle)
  const sin = Math.sin(angle)
  // Width and height of the upright box around the turned shape: 200 by 100 turned by 90 degrees
  // gives 100 by 200.
  const turnedWidth = Math.abs(cos) * w + Math.abs(sin) * h
  const turnedHeight = Math.abs(sin) * w + Math.abs(cos) * h
  const flips = getShapeFlips(shape)
  const flipX = flips?.horizontal ? -1 : 1
  const flipY = flips?.vertical ? -1 : 1
  // The matrix takes a point of that upright box, turns it back into the shape's own frame, undoes
  // the flips, and scales it to the shape's unit square. For 200 by 100 at 90 degrees it is 0 -1 1
  // 0 0 1, so the page's top left corner 0,0 comes from the shape's bottom left corner 0,1.
  const a = (flipX * cos * turnedWidth) / w
  const b = (-flipY * sin * turnedWidth) / h
  const c = (flipX * sin * turnedHeight) / w
  const d = (flipY * cos * turnedHeight) / h
  // The last two numbers keep the centre 0.5,0.5 in place.
  const matrix = [a, b, c, d, (1 - a - c) / 2, (1 - b - d) / 2]
  return attr('gradientTransform', `matrix(${matrix.map(value => value.toFixed(6)).join(' ')})`)
}

/** The edges of the unit square after its insets. */
function insetRect(insets: Rect | undefined, standard: number): Rect {
  const { left, top, right, bottom } = insets ?? {
    left: standard,
    top: standard,
    right: standard,
    bottom: standard,
  }
  // Right and bottom are insets from the far edges: a right inset of 1 puts that edge at 0, and a
  // negative inset goes beyond the square.
  return { left, top, right: 1 - right, bottom: 1 - bottom }
}

/**
 * The focus may shrink to a line or a point, but the outer rectangle needs an area, as it becomes
 * the size of the pattern tile.
 */
function isFocusInside(focus: Rect, outer: Rect): boolean {
  return (
    outer.left <= focus.left &&
    focus.left <= focus.right &&
    focus.right <= outer.right &&
    outer.top <= focus.top &&
    focus.top <= focus.bottom &&
    focus.bottom <= outer.bottom &&
    outer.left < outer.right &&
    outer.top < outer.bottom
  )
}

/** Four quadrilaterals between the two rectangles, each shaded from the focus outwards. */
function rectangleSides(outer: Rect, focus: Rect, stops: string): { gradients: string; polygons: string } {
  const { left, top, right, bottom } = outer
  const corners = {
    outer: [
      [left, top],
      [right, top],
      [right, bottom],
      [left, bottom],
    ],
    focus: [
      [focus.left, focus.top],
      [focus.right, focus.top],
      [focus.right, focus.bottom],
      [focus.left, focus.bottom],
    ],
  }
  // Start and end of each side's shading, in the order top, right, bottom, left. That order must
  // match the corners, which go clockwise from the top left. Each run starts at the focus, where
  // offset 0 belongs.
  const runs = [
    [left, focus.top, left, top],
    [focus.right, top, right, top],
    [left, focus.bottom, left, bottom],
    [focus.left, top, left, top],
  ] as const
  let gradients = ''
  let polygons = ''
  runs.forEach(([x1, y1, x2, y2], side) => {
    // The focus touches this edge, so there is nothing between them to shade.
    if (x1 === x2 && y1 === y2) return
    const next = (side + 1) % 4
    // Along the outer edge and back along the focus. Joining with blanks writes each inner pair
    // with a comma, as in 0,0 1,0 0.5,0.5 0.5,0.5.
    const points = [corners.outer[side], corners.outer[next], corners.focus[next], corners.focus[side]]
    const id = nextDefId()
    gradients +=
      `<linearGradient${attr('id', id)} gradientUnits="userSpaceOnUse"${attr('x1', x1)}${attr('y1', y1)}` +
      `${attr('x2', x2)}${attr('y2', y2)}>${stops}</linearGradient>`
    polygons += `<polygon${attr('points', points.join(' '))}${attr('fill', `url(#${id})`)}/>`
  })
  return { gradients, polygons }
}

function fixed4(value: number): string {
  return value.toFixed(4)
}
