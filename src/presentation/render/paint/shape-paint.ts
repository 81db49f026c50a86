/*
 * Turns the fill and line of a shape into SVG paint values. Interior and outline are resolved
 * separately, each to a colour, a paint server or 'none', and their definitions are joined. If
 * there is a stroke, its width, opacity, dash, cap, join and arrowheads are added to the same
 * paint object. Whoever draws with the result must also write out its `defs`, because fill, stroke
 * and markers may refer to ids in them.
 */
import type { ThemeContext } from '../../model/color/theme'
import type { ShapeHandle } from '../../model/deck/handles'
import {
  type GradientSpec,
  getFillColorEffective,
  getFillOpacityEffective,
  getGradientFillEffective,
  getPatternFillEffective,
  type ShapeFill,
} from '../../model/shape/fills'
import {
  getLineCap,
  getLineColor,
  getLineCompound,
  getLineDash,
  getLineEnds,
  getLineGradient,
  getLineJoin,
  getLineOpacity,
  type LineStyle,
} from '../../model/shape/lines'
import { getTransformEffective, type ShapeBounds } from '../../model/shape/shapes'
import { nextDefId } from '../render-state'
import { attr, emuPerPx, presetDashArrays } from '../svg-output'
import { resolvePaintColor } from './colors'
import { buildGradientPaint, gradientCounterRotation } from './gradient'
import { buildPatternPaint } from './pattern'

/** The paint of a shape. The `…Attrs` texts are empty or begin with a blank. */
export interface ShapePaint {
  /** 'none', a colour as the deck has it, or the url of a server in `defs`: write it through `attr`. */
  fill: string
  /**
   * Holds the opacity of a solid fill below 1.
   */
  fillAttrs: string
  stroke: string
  /** In EMU; 0 while `stroke` is 'none'. */
  strokeWidth: number
  defs: string
  strokeAttrs: string
  /**
   * References to the arrowheads, kept apart from `strokeAttrs` so that an outline can be drawn
   * without them, as renderPicture does.
   */
  markerAttrs: string
  /** How far a line may stop before its ends, in EMU: the rest lies under an arrowhead and would blunt its tip. */
  hiddenStart: number
  hiddenEnd: number
}

const defaultLineEmu = 9525
const defaultLineColor = '#9CA3AF'

/** `box` is where the shape is drawn, in EMU: its own bounds, unless a group shows it at another size. */
export function resolveShapePaint(
  shape: ShapeHandle,
  fill: ShapeFill,
  line: LineStyle,
  context: ThemeContext | null,
  box: ShapeBounds | null = getTransformEffective(shape),
): ShapePaint {
  // A shape without bounds gets an empty box; outlinePaint then measures a gradient by the line's
  // width.
  const subject: Subject = { shape, context, box: box ?? { x: 0, y: 0, w: 0, h: 0 } }
  const interior = interiorPaint(fill, subject)
  const outline = outlinePaint(line, subject)
  const paint: ShapePaint = {
    fill: interior.fill,
    fillAttrs: interior.attrs,
    stroke: outline.stroke,
    strokeWidth: 0,
    defs: interior.defs + outline.defs,
    strokeAttrs: '',
    markerAttrs: '',
    hiddenStart: 0,
    hiddenEnd: 0,
  }
  // Without a stroke the width stays 0 and no arrowheads are built.
  if (outline.stroke === 'none') return paint

  // A missing, null or zero width becomes the default of 9525 EMU.
  const width = ('widthEmu' in line && line.widthEmu) || defaultLineEmu
  const opacity = getLineOpacity(shape)
  if (opacity !== null && opacity < 1) paint.strokeAttrs += attr('stroke-opacity', opacity.toFixed(3))
  paint.strokeAttrs += dashAttribute(getLineDash(shape), width / emuPerPx)
  // A cap that isn't set writes no attribute, which leaves SVG's own default in force.
  const cap = { rnd: 'round', sq: 'square', flat: 'butt', none: '' }[getLineCap(shape) ?? 'none']
  if (cap) paint.strokeAttrs += attr('stroke-linecap', cap)
  const join = getLineJoin(shape)
  if (join) paint.strokeAttrs += attr('stroke-linejoin', join)
  // Has to be set before the arrowheads, whose hidden lengths are multiples of it.
  paint.strokeWidth = getLineCompound(shape) === 'dbl' ? Math.max(width, 19050) : width

  const head = getLineEnds(shape, 'head')
  if (head && head.type !== 'none') {
    // The marker is drawn pointing forwards; 'auto-start-reverse' turns it round at the start, so
    // both ends share one drawing.
    const marker = buildArrowMarker(
      head.type,
      head.width,
      head.length,
      outline.headColor,
      'auto-start-reverse',
    )
    paint.defs += marker.def
    paint.markerAttrs += attr('marker-start', `url(#${marker.id})`)
    // Half the length of the arrowhead: a line of 9525 EMU with a medium head, 5 widths long, may
    // stop 23812.5 EMU early.
    paint.hiddenStart = (paint.strokeWidth * arrowSize(head.length)) / 2
  }
  const tail = getLineEnds(shape, 'tail')
  if (tail && tail.type !== 'none') {
    const marker = buildArrowMarker(tail.type, tail.width, tail.length, outline.tailColor, 'auto')
    paint.defs += marker.def
    paint.markerAttrs += attr('marker-end', `url(#${marker.id})`)
    paint.hiddenEnd = (paint.strokeWidth * arrowSize(tail.length)) / 2
  }
  return paint
}

/** The dash of a line `widthPx` wide: attribute text with a leading blank, empty for a solid line. */
export function dashAttribute(dash: string | null | undefined, widthPx: number): string {
  // A dash name that the table doesn't know is drawn as a solid line.
  const lengths = !dash || dash === 'solid' ? undefined : presetDashArrays.get(dash)
  if (!lengths?.length) return ''
  return attr('stroke-dasharray', lengths.map(length => (length * widthPx).toFixed(2)).join(' '))
}

/** An arrowhead, measured in widths of its line, whose tip stands on the end point. */
function buildArrowMarker(
  type: string,
  width: string | undefined,
  length: string | undefined,
  color: string,
  orient: 'auto' | 'auto-start-reverse',
): { id: string; def: string } {
  // Colour and size are written into the marker, so each arrowhead gets a definition and id of its
  // own.
  const id = nextDefId()
  const along = arrowSize(length)
  const across = arrowSize(width)
  const middle = across / 2
  // Joins the points to a closed path, such as "M0 0L5 2.5L0 5z" for a medium triangle.
  const path = (...points: [number, number][]) =>
    `<path${attr('d', `M${points.map(([x, y]) => `${x} ${y}`).join('L')}z`)}${attr('fill', color)}/>`
  let content = ''
  switch (type) {
    case 'triangle':
    case 'arrow':
      content = path([0, 0], [along, middle], [0, across])
      break
    case 'stealth':
      // The fourth point pulls the back edge in to 0.4 of the length, which makes the notch.
      content = path([0, 0], [along, middle], [0, across], [0.4 * along, middle])
      break
    case 'diamond':
      content = path([0, middle], [along / 2, 0], [along, middle], [along / 2, across])
      break
    case 'oval':
      content =
        `<ellipse${attr('cx', along / 2)}${attr('cy', middle)}${attr('rx', along / 2)}${attr('ry', middle)}` +
        `${attr('fill', color)}/>`
  }
  // View box and marker size are equal, and SVG scales markers by the stroke width unless told
  // otherwise, so one unit is one line width. `refX` at the full length puts the tip on the end
  // point. A type without a case above yields an empty marker.
  const def =
    `<defs><marker${attr('id', id)}${attr('viewBox', `0 0 ${along} ${across}`)}${attr('refX', along)}` +
    `${attr('refY', middle)}${attr('markerWidth', along)}${attr('markerHeight', across)}` +
    `${attr('orient', orient)}>${content}</marker></defs>`
  return { id, def }
}

function arrowSize(size: string | undefined): number {
  // A missing size counts as medium, 5 line widths.
  return size === 'sm' ? 3 : size === 'lg' ? 7 : 5
}

interface Subject {
  shape: ShapeHandle
  context: ThemeContext | null
  box: ShapeBounds
}

function interiorPaint(
  fill: ShapeFill,
  { shape, context, box }: Subject,
): { fill: string; attrs: string; defs: string } {
  const plain = (color: string, attrs = '') => ({ fill: color, attrs, defs: '' })
  switch (fill.kind) {
    case 'solid': {
      // The colour that the model resolves comes first, then the fill's own colour read with the
      // theme, then a light grey.
      const color = getFillColorEffective(shape) ?? resolvePaintColor(fill.color, context, '#E5E7EB')
      const opacity = getFillOpacityEffective(shape)
      return plain(color, opacity !== null && opacity < 1 ? attr('fill-opacity', opacity.toFixed(3)) : '')
    }
    case 'gradient': {
      const spec = getGradientFillEffective(shape)
      // If the gradient can't be read, a single colour stands in for it, or no fill at all.
      if (!spec) return plain(getFillColorEffective(shape) ?? 'none')
      return { ...buildGradientPaint(spec, context, gradientCounterRotation(spec, shape, box)), attrs: '' }
    }
    case 'pattern': {
      const pattern = getPatternFillEffective(shape)
      return pattern ? { ...buildPatternPaint(pattern), attrs: '' } : plain('#BFDBFE')
    }
    default:
      return plain('none')
  }
}

interface Outline {
  stroke: string
  defs: string
  /**
   * Arrowheads are filled with a plain colour, since `stroke` may be the url of a gradient.
   */
  headColor: string
  tailColor: string
}

function outlinePaint(line: LineStyle, { shape, context, box }: Subject): Outline {
  if (line.kind === 'solid') {
    const color = getLineColor(shape) ?? resolvePaintColor(line.color, context, defaultLineColor)
    return { stroke: color, defs: '', headColor: color, tailColor: color }
  }
  const spec = line.kind === 'gradient' ? getLineGradient(shape) : null
  // The second test is implied by the first, but it lets the compiler narrow `line`, so that
  // `widthEmu` can be read below.
  if (!spec || line.kind !== 'gradient') {
    return { stroke: 'none', defs: '', headColor: defaultLineColor, tailColor: defaultLineColor }
  }
  // Sorted in a copy, because the stops belong to the spec, which buildGradientPaint still reads.
  // The first and last then give the colours of the two ends.
  const stops = [...spec.stops].sort((a, b) => a.offset - b.offset)
  const endColor = (stop: GradientSpec['stops'][number] | undefined) =>
    stop ? (stop.resolvedColor ?? resolvePaintColor(stop.color, context, defaultLineColor)) : defaultLineColor
  const { x, y, w, h } = box
  // A straight line has no area, and a gradient over an empty area draws nothing: it gets the line's own width
  const width = line.widthEmu ?? defaultLineEmu
  const server =
    w > 0 && h > 0
      ? buildGradientPaint(spec, context, gradientCounterRotation(spec, shape, box))
      : buildGradientPaint(spec, context, '', {
          x: (w > 0 ? x : x - width / 2) / emuPerPx,
          y: (h > 0 ? y : y - width / 2) / emuPerPx,
          w: Math.max(w, width) / emuPerPx,
          h: Math.max(h, width) / emuPerPx,
        })
  return {
    stroke: server.fill,
    defs: server.defs,
    headColor: endColor(stops[0]),
    tailColor: endColor(stops.at(-1)),
  }
}
