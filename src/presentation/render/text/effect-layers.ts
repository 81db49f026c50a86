/** Shadows, glows, reflections and bevels: copies of a line's text, drawn through a filter or a mask. */

import { glowRadius } from '../effects'
import { hasRoomForEffects } from '../render-state'
import { attr, emuPerPx, formatCoord } from '../svg-output'
import type { TextPiece } from './records'
import { effectiveSizePx } from './records'
import type { LinePosition, LineSegment, NextEffectId } from './segments'
import { effectLayerStyle, numbers, placedSegments, segmentTspan, textStart } from './segments'

const defaultOffsetEmu = 38100
const defaultBlurEmu = 50800
/**
 * The copies repeat text that is also drawn normally. Hiding them keeps screen readers from
 * reading it twice and lets clicks through to the text and its links.
 */
const hidden = ' aria-hidden="true" pointer-events="none"'
/**
 * Percentages here refer to the bounding box of the filtered element, so a text 200 wide gets 50
 * more on either side before blur is cut off.
 */
const roomyRegion = ' x="-25%" y="-25%" width="150%" height="150%"'

/** The segments that carry an effect and show something, each at its place, as far as the slide has room for them. */
function segmentsWith(segments: LineSegment[], position: LinePosition, has: (piece: TextPiece) => unknown) {
  // Leaves early when no segment has the effect. Otherwise the whole line is placed before it is
  // filtered, so that segments without the effect still count in the positions of the others.
  if (!segments.some(segment => has(segment.piece))) return []
  return placedSegments(segments, position).filter(
    ({ segment }) => !segment.isTab && segment.width > 0 && has(segment.piece) && hasRoomFor(segment),
  )
}

/**
 * Asks for the area that a filter would cover, with twice the glow radius on every side, the same
 * margin that the glow filter uses. A width of 100, a size of 20 and a glow of 5 ask for 120 by
 * 60.
 */
function hasRoomFor({ piece, width }: LineSegment): boolean {
  const glow = piece.glow ? textGlowRadius(piece.glow) : 0
  return hasRoomForEffects(width + 4 * glow, 2 * effectiveSizePx(piece) + 4 * glow, glow)
}

const textGlowRadius = ({ radiusEmu = 63500 }) => Math.max(0, glowRadius(radiusEmu))

/**
 * An absent value takes the fallback, and the result is then held between 0 and `most`: 1.4
 * becomes 1.
 */
const fraction = (value: number | undefined, fallback: number, most = 1) =>
  Math.min(most, Math.max(0, value ?? fallback))
/**
 * A blur in the deck counts as two standard deviations, so it is halved after the change to
 * pixels. Negative values become 0.
 */
const deviation = (blurEmu: number) => Math.max(0, blurEmu / emuPerPx / 2)
const radians = (degrees: number) => (degrees * Math.PI) / 180

/**
 * Angles turn clockwise because y grows downwards: 0 points right and 90 straight down.
 */
function direction(angleDeg: number, distance: number): { dx: number; dy: number } {
  return { dx: Math.cos(radians(angleDeg)) * distance, dy: Math.sin(radians(angleDeg)) * distance }
}

/**
 * Gives the offset as `dx` and `dy` for the filter and also as `distance`, which the outer shadow
 * needs for its margin.
 */
function readShadow({ angleDeg = 45, distEmu = defaultOffsetEmu, blurEmu = defaultBlurEmu }) {
  const distance = distEmu / emuPerPx
  return { distance, blur: deviation(blurEmu), ...direction(angleDeg, distance) }
}

/**
 * The flood fills the whole filter region. It takes the shape of the letters just in a later
 * composite that refers to `result`.
 */
function flood(color: string, opacity: number | undefined, result: string): string {
  const strength = fraction(opacity, 1).toFixed(3)
  return `<feFlood${attr('flood-color', color)}${attr('flood-opacity', strength)}${attr('result', result)}/>`
}

function blurred(source: string, blur: number, result: string): string {
  return `<feGaussianBlur${attr('in', source)}${numbers({ stdDeviation: blur })}${attr('result', result)}/>`
}

function shifted(source: string, { dx, dy }: { dx: number; dy: number }, result: string): string {
  return `<feOffset${attr('in', source)}${numbers({ dx, dy })}${attr('result', result)}/>`
}

/** Outer shadows and glows. They lie behind the text. */
export function emitShadowGlowLayer(
  segments: LineSegment[],
  position: LinePosition,
  nextId: NextEffectId,
): string {
  let markup = ''
  const { baselineY } = position
  // A segment with both effects gets two copies, the shadow first, so its glow is painted over its
  // shadow.
  for (const { segment, x } of segmentsWith(segments, position, piece => piece.shadow ?? piece.glow)) {
    const { shadow, glow } = segment.piece
    const size = effectiveSizePx(segment.piece)
    // The region is given in user space, from 1.5 sizes above the baseline to half a size below,
    // plus the margin all round. With the baseline at 100, a size of 20 and a margin of 10, it
    // runs from y = 60 to 120. Anything the filter paints outside it is cut off.
    const copyThrough = (id: string, margin: number, steps: string) => {
      const region = numbers({
        x: x - margin,
        y: baselineY - 1.5 * size - margin,
        width: segment.width + 2 * margin,
        height: 2 * size + 2 * margin,
      })
      const filter = `<filter${attr('id', id)} filterUnits="userSpaceOnUse"${region}>${steps}</filter>`
      return `<defs>${filter}</defs>${filteredCopy(segment, { ...position, x }, id)}`
    }
    if (shadow) {
      const { distance, blur, dx, dy } = readShadow(shadow)
      // The last step keeps the colour where the blurred, moved letters are. The letters
      // themselves are not merged in, so this copy shows nothing but the shadow.
      const steps =
        blurred('SourceAlpha', blur, 'shadowBlur') +
        shifted('shadowBlur', { dx, dy }, 'shadowOffset') +
        flood(shadow.color || '#000000', shadow.opacity, 'shadowColor') +
        '<feComposite in="shadowColor" in2="shadowOffset" operator="in"/>'
      // A Gaussian blur has practically faded out after three deviations: a distance of 4 and a
      // deviation of 2 need a margin of 10.
      markup += copyThrough(nextId('outer-shadow'), Math.max(1, distance + 3 * blur), steps)
    }
    if (glow) {
      const radius = textGlowRadius(glow)
      const steps =
        `<feMorphology in="SourceAlpha" operator="dilate"${numbers({ radius: radius / 2 })}` +
        ` result="glowExpanded"/>${blurred('glowExpanded', radius / 2, 'glowBlur')}` +
        flood(glow.color || '#FFFF00', glow.opacity, 'glowColor') +
        '<feComposite in="glowColor" in2="glowBlur" operator="in"/>'
      // The letters grow by half the radius and are blurred with a deviation of half the radius,
      // so the glow reaches 0.5 + 3 × 0.5 = 2 radii: 20 for a radius of 10.
      markup += copyThrough(nextId('glow'), Math.max(1, 2 * radius), steps)
    }
  }
  return markup
}

function filteredCopy(segment: LineSegment, position: LinePosition, filterId: string): string {
  return segmentCopy(segment, position, attr('filter', `url(#${filterId})`) + hidden)
}

/**
 * `x` is here the left edge of the segment, not the anchor of the line. Without the change to
 * 'start', a copy from a centred or right-aligned line would land too far left.
 */
function segmentCopy(segment: LineSegment, position: LinePosition, more = ''): string {
  return `${textStart({ ...position, anchor: 'start' }, more)}${segmentTspan(segment, position)}</text>`
}

/** Mirrored copies that fade out, each turned about its alignment point. */
export function emitReflectionLayer(
  segments: LineSegment[],
  position: LinePosition,
  descent: number,
  nextId: NextEffectId,
): string {
  let markup = ''
  const { baselineY } = position
  for (const { segment, x } of segmentsWith(segments, position, piece => piece.reflection)) {
    const reflection = segment.piece.reflection!
    const { scaleX = 1, scaleY = 1, skewX = 0, skewY = 0, alignment = 'b', fadeDirection } = reflection
    const id = nextId('reflection')
    const blur = deviation(reflection.blurEmu)

    const start = fraction(reflection.startOpacity, 1).toFixed(3)
    const end = fraction(reflection.opacity, 0).toFixed(3)
    const endPosition = fraction(reflection.endPosition, 1)
    // The start may not lie beyond the end, since gradient offsets must not decrease: a start of
    // 0.8 with an end of 0.5 becomes 0.5. Before the start and after the end the opacity stays
    // level.
    const startPosition = fraction(reflection.startPosition, 0, endPosition)
    const stop = (offset: string, opacity: string) =>
      `<stop offset="${offset}" stop-color="#fff" stop-opacity="${opacity}"/>`
    const stops =
      stop('0', start) +
      stop(startPosition.toFixed(3), start) +
      stop(endPosition.toFixed(3), end) +
      stop('1', end)
    // The mask works in the copy's own coordinates, before the transform. The fade is therefore
    // laid over the upright text and turns over with it when `scaleY` is negative. The white stops
    // make opacity alone decide how much shows.
    const defs =
      `<linearGradient${attr('id', `${id}-gradient`)}${fadeLine(fadeDirection)}>${stops}</linearGradient>` +
      `<mask${attr('id', `${id}-mask`)} maskContentUnits="objectBoundingBox">` +
      `<rect width="1" height="1"${attr('fill', `url(#${id}-gradient)`)}/></mask>`
    const blurDef = blur
      ? `<filter${attr('id', `${id}-blur`)}${roomyRegion}>` +
        `<feGaussianBlur${numbers({ stdDeviation: blur })}/></filter>`
      : ''

    const pivot = reflectionPivot(segment, x, baselineY, descent, alignment)
    const { dx, dy } = direction(reflection.angleDeg, reflection.distEmu / emuPerPx)
    const skew = skewX || skewY ? ` skewX(${formatCoord(skewX)}) skewY(${formatCoord(skewY)})` : ''
    // Transforms apply from right to left: the pivot moves to the origin, the copy is scaled and
    // skewed there, and it then moves back with the offset added. With `scaleY` -1, a pivot at y =
    // 100 and `dy` 2, a point at 90 goes to -10, 10 and finally 112.
    const transform =
      `translate(${formatCoord(pivot.x + dx)} ${formatCoord(pivot.y + dy)})${skew}` +
      ` scale(${formatCoord(scaleX)} ${formatCoord(scaleY)})` +
      ` translate(${formatCoord(-pivot.x)} ${formatCoord(-pivot.y)})`
    const group =
      attr('transform', transform) +
      attr('mask', `url(#${id}-mask)`) +
      (blur ? attr('filter', `url(#${id}-blur)`) : '')
    markup +=
      `<defs>${defs}${blurDef}</defs><g${group} data-pptx-reflection="text"${hidden}>` +
      `${segmentCopy(segment, { ...position, x })}</g>`
  }
  return markup
}

/** From the foot of the text upwards, or along the direction that the deck gives. */
function fadeLine(fadeDirection = 90): string {
  if (fadeDirection === 90) return ' x1="0" y1="1" x2="0" y2="0"'
  // The line runs through the centre of the box, half a unit each way. A direction of 0 starts at
  // x = 1 and ends at x = 0, both at half height.
  const { dx, dy } = direction(fadeDirection, 0.5)
  const ends = { x1: 0.5 + dx, y1: 0.5 + dy, x2: 0.5 - dx, y2: 0.5 - dy }
  return Object.entries(ends)
    .map(([name, value]) => attr(name, value.toFixed(3)))
    .join('')
}

function reflectionPivot(
  { piece, width }: LineSegment,
  x: number,
  baselineY: number,
  descent: number,
  alignment: string,
) {
  // Alignments that neither list names fall to the centre across and to the foot upwards. With the
  // baseline at 100, a size of 20 and a descent of 5, the pivot lies at 80 for the top, 90 for the
  // middle and 105 for the foot.
  const across = ['l', 'tl', 'bl'].includes(alignment) ? 0 : ['r', 'tr', 'br'].includes(alignment) ? 1 : 0.5
  const up = ['tl', 't', 'tr'].includes(alignment) ? 1 : ['l', 'ctr', 'r'].includes(alignment) ? 0.5 : 0
  return { x: x + width * across, y: up ? baselineY - piece.sizePx * up : baselineY + descent }
}

/** Shadows that fall into the letters. They lie on the text. */
export function emitInnerShadowLayer(
  segments: LineSegment[],
  position: LinePosition,
  nextId: NextEffectId,
): string {
  let markup = ''
  for (const { segment, x } of segmentsWith(segments, position, piece => piece.innerShadow)) {
    const shadow = segment.piece.innerShadow!
    const id = nextId('inner-shadow')
    const { blur, dx, dy } = readShadow(shadow)
    // Subtracts the blurred, moved letters from the original ones, which leaves the edge that the
    // moved copy no longer covers. Where a letter is solid and the copy has an alpha of 0.3, 0.7
    // remains. The last composite keeps the colour inside the letters.
    const steps =
      blurred('SourceAlpha', blur, 'innerBlur') +
      shifted('innerBlur', { dx, dy }, 'innerOff') +
      '<feComposite in="innerOff" in2="SourceAlpha" operator="arithmetic" k2="-1" k3="1" result="innerMask"/>' +
      flood(shadow.color || '#000000', shadow.opacity, 'innerColor') +
      '<feComposite in="innerColor" in2="innerMask" operator="in" result="innerOut"/>' +
      '<feComposite in="innerOut" in2="SourceAlpha" operator="in"/>'
    const filter = `<filter${attr('id', id)}${roomyRegion}>${steps}</filter>`
    markup += `<defs>${filter}</defs>${filteredCopy(segment, { ...position, x }, id)}`
  }
  return markup
}

/** Light and shade on the edges of the letters, as if the text were embossed: one copy of the whole line. */
export function emitBevelLayer(
  segments: LineSegment[],
  position: LinePosition,
  nextId: NextEffectId,
): string {
  const bevelled = ({ piece, isTab }: LineSegment) => !!piece.bevel && !isTab
  // One filter covers the whole line, so the first bevelled segment with a width supplies the
  // settings for all of them.
  const first = segments.find(segment => bevelled(segment) && segment.width > 0)
  const bevel = first?.piece.bevel
  if (!bevel || !hasRoomFor(first)) return ''
  const { profile, azimuthDeg, elevationDeg, contrast, specular } = bevel
  const id = nextId('bevel')
  // This is the brightness that the diffuse light gives a flat surface, and it must come out fully
  // transparent. The two factors are scaled so that full light and full dark both reach an opacity
  // of `contrast`. An elevation of 30 gives a level of 0.5, and a contrast of 0.4 then makes both
  // factors 0.8. The elevation has to lie strictly between 0 and 90, as both divisions depend on
  // it.
  const level = Math.sin(radians(elevationDeg))
  const light = contrast / (1 - level)
  const shade = contrast / level
  const source = `<feDistantLight${numbers({ azimuth: azimuthDeg, elevation: elevationDeg })}/>`
  const surface = numbers({ surfaceScale: (bevel.heightEmu / emuPerPx) * bevel.relief })
  // Blurred alpha is about 0.5 at the outline of a letter, so the lower half of the table is zero
  // and the profile starts at the middle. A profile of 0, 0.7, 1 becomes 0, 0, 0, 0.7, 1: an alpha
  // of 0.75 gives a height of 0.7.
  const heights = [...profile.slice(1).map(() => 0), ...profile].map(formatCoord).join(' ')
  const highlight = specular
    ? `<feSpecularLighting in="bevelHeight"${surface} lighting-color="#fff" result="bevelSpecular"` +
      `${numbers({ specularConstant: specular.constant, specularExponent: specular.exponent })}>` +
      `${source}</feSpecularLighting>`
    : ''
  // Later layers are merged on top of earlier ones, so highlights cover light and light covers
  // shade.
  const layers = ['bevelShade', 'bevelLight', ...(specular ? ['bevelSpecular'] : [])]
  const steps =
    blurred('SourceAlpha', bevel.widthEmu / emuPerPx / 2, 'bevelBlur') +
    '<feComponentTransfer in="bevelBlur" result="bevelHeight">' +
    `<feFuncA type="table"${attr('tableValues', heights)}/></feComponentTransfer>` +
    `<feDiffuseLighting in="bevelHeight"${surface} diffuseConstant="1" lighting-color="#fff"` +
    ` result="bevelDiffuse">${source}</feDiffuseLighting>` +
    alphaFromDiffuse(1, light, -light * level, 'bevelLight') +
    alphaFromDiffuse(0, -shade, shade * level, 'bevelShade') +
    highlight +
    `<feMerge result="bevelMerged">${layers.map(name => `<feMergeNode in="${name}"/>`).join('')}</feMerge>` +
    '<feComposite in="bevelMerged" in2="SourceAlpha" operator="in"/>'
  const filter =
    `<filter${attr('id', id)}${roomyRegion} color-interpolation-filters="sRGB" data-pptx-bevel="1">` +
    `${steps}</filter>`
  // Segments without a bevel stay in the copy to hold their place, because the text is laid out
  // from the anchor of the whole line.
  const copy = segments.map(segment =>
    segmentTspan(
      bevelled(segment) ? segment : { ...segment, piece: effectLayerStyle(segment.piece) },
      position,
    ),
  )
  const more = `${attr('filter', `url(#${id})`)}${hidden} data-pptx-bevel="text"`
  return `<defs>${filter}</defs>${textStart(position, more)}${copy.join('')}</text>`
}

/** Makes white (1) or black (0) whose opacity follows the brightness of the lit surface. */
function alphaFromDiffuse(color: 0 | 1, factor: number, offset: number, result: string): string {
  // The colour rows ignore the input and give a constant. The alpha row reads red alone, which is
  // enough because white light makes the channels equal. With a factor of 0.8 and an offset of
  // -0.4, a brightness of 0.75 gives 0.2, while 0.5 or less gives nothing.
  const colorRow = [0, 0, 0, 0, color]
  const matrix = [...colorRow, ...colorRow, ...colorRow, factor, 0, 0, 0, offset].map(formatCoord).join(' ')
  return `<feColorMatrix in="bevelDiffuse" type="matrix"${attr('values', matrix)}${attr('result', result)}/>`
}
