/*
 * Turns the effects of a shape into SVG markup: one filter for those that change or surround the
 * drawing, and a masked, mirrored group for a reflection. The filter is a chain of primitives that
 * refer to each other by result name, closed by a merge that stacks the finished layers. Both
 * builders read the same effect list, draw fresh ids for their definitions and return null when
 * they have nothing to add.
 */
import type { ShapeHandle } from '../model/deck/handles'
import { type EffectSpec, getEffectsEffective } from '../model/shape/effects'
import { hasRoomForEffects, nextDefId } from './render-state'
import { attr, emuPerPx, emuToPx, formatPx, type Rect } from './svg-output'

/** In px. PowerPoint offers no larger glow, and growing a shape by more keeps the browser busy for many seconds. */
const largestGlow = 200
export const glowRadius = (radiusEmu: number) => Math.min(largestGlow, radiusEmu / emuPerPx)

/**
 * One filter for a shape's shadows, glow, soft edges and blur. The drawing goes into a `g` whose `filter` is
 * `url(#id)`; `defs` is written before it. The box is in EMU.
 */
export function buildEffectFilter(shape: ShapeHandle, box: Rect): { id: string; defs: string } | null {
  const effects = readEffects(shape)
  const reaches = effects.map(effect =>
    effect.kind === 'glow' || effect.kind === 'softEdge' ? glowRadius(effect.radiusEmu) : 0,
  )
  const [width, height] = [box.w / emuPerPx, box.h / emuPerPx]
  // The test for an empty list comes first, since the largest of no reaches would be -Infinity.
  if (!effects.length || !hasRoomForEffects(width, height, Math.max(...reaches))) return null
  const id = nextDefId()

  const primitives: string[] = []
  // Returns the result name, so that a later primitive can take this one as its input.
  const add = (name: string, result: string, attributes: Record<string, string>, content = '') => {
    const all = Object.entries({ ...attributes, result }).map(([key, value]) => attr(key, value))
    primitives.push(`<${name}${all.join('')}${content ? `>${content}</${name}>` : '/>'}`)
    return result
  }
  const flood = (result: string, effect: { color: string; opacity?: number }, fallback: string) =>
    add('feFlood', result, floodAttributes(effect, fallback))

  // Layers in `under` are painted before the drawing, those in `over` after it. Soft edges and
  // blur replace `under`, so it has to be reassignable.
  let under: string[] = []
  const over: string[] = []
  let keepsSource = true
  for (const effect of effects) {
    // The count of primitives so far keeps result names apart when a kind occurs twice. A shadow
    // followed by a glow gives shdwOut0, then glowExp1 to glowOut1. Zero also tells that no
    // primitive precedes, and then the input is the drawing by default.
    const k = primitives.length
    switch (effect.kind) {
      case 'outerShdw':
        under.push(
          add('feDropShadow', `shdwOut${k}`, {
            // Without it a later shadow would be that of the effect before it
            ...(k && { in: 'SourceGraphic' }),
            ...offsetAttributes(effect),
            stdDeviation: emuToPx(effect.blurEmu / 2),
            ...floodAttributes(effect, '#000000'),
          }),
        )
        break
      case 'innerShdw': {
        // What is left of the shape when its moved and blurred copy is taken away
        const blur = add('feGaussianBlur', `innerBlur${k}`, {
          in: 'SourceAlpha',
          stdDeviation: emuToPx(effect.blurEmu / 2),
        })
        const moved = add('feOffset', `innerOff${k}`, { in: blur, ...offsetAttributes(effect) })
        // Computes source minus moved copy. Where the shape has alpha 1 and the copy 0.25, the
        // mask is 0.75; outside the shape the result is negative and is cut to 0, so the shadow
        // stays inside.
        const mask = add('feComposite', `innerMask${k}`, {
          in: moved,
          in2: 'SourceAlpha',
          operator: 'arithmetic',
          k2: '-1',
          k3: '1',
        })
        const color = flood(`innerCol${k}`, effect, '#000000')
        // Goes above the drawing, which would otherwise cover it.
        over.push(add('feComposite', `innerOut${k}`, { in: color, in2: mask, operator: 'in' }))
        break
      }
      case 'glow': {
        const radius = glowRadius(effect.radiusEmu)
        // The radius is shared between growing and blurring: 10 px grows the shape by 5 and blurs
        // it with a deviation of 3.
        const grown = add('feMorphology', `glowExp${k}`, {
          in: 'SourceAlpha',
          operator: 'dilate',
          radius: formatPx(radius * 0.5),
        })
        const blur = add('feGaussianBlur', `glowBlur${k}`, {
          in: grown,
          stdDeviation: formatPx(radius * 0.3),
        })
        const color = flood(`glowCol${k}`, effect, '#FFFFFF')
        under.push(add('feComposite', `glowOut${k}`, { in: color, in2: blur, operator: 'in' }))
        break
      }
      case 'softEdge': {
        const radius = effect.radiusEmu / emuPerPx
        // The shape shrinks first so that the fade falls inside its outline. For 8 px it loses 4
        // at each edge, and two deviations of 2 lead back to the old edge.
        const core = add('feMorphology', `softCore${k}`, {
          in: 'SourceAlpha',
          operator: 'erode',
          radius: formatPx(radius / 2),
        })
        const mask = add('feGaussianBlur', `softMask${k}`, { in: core, stdDeviation: formatPx(radius / 4) })
        // Replaces what earlier effects put beneath. The result already holds the drawing, so the
        // sharp source must not be merged over it.
        under = [add('feComposite', `softOut${k}`, { in: 'SourceGraphic', in2: mask, operator: 'in' })]
        keepsSource = false
        break
      }
      case 'blur':
        under = [
          add('feGaussianBlur', `blurOut${k}`, {
            in: 'SourceGraphic',
            stdDeviation: emuToPx(effect.radiusEmu / 2),
          }),
        ]
        keepsSource = false
        break
    }
  }
  // Reached with a list that holds only kinds without a case above, such as a reflection.
  if (!under.length && !over.length) return null

  // feMerge paints its first node lowest, so this order is the stacking order.
  const layers = [...under, ...(keepsSource ? ['SourceGraphic'] : []), ...over]
  const merge = `<feMerge>${layers.map(layer => `<feMergeNode${attr('in', layer)}/>`).join('')}</feMerge>`
  // Measured on the bounding box of the drawing: whatever reaches further than a quarter of its
  // width or height beyond it is cut off.
  const region = 'x="-25%" y="-25%" width="150%" height="150%"'
  return { id, defs: `<defs><filter id="${id}" ${region}>${primitives.join('')}${merge}</filter></defs>` }
}

/** The mirrored, fading copy of `markup`, to be written in front of the drawing. The box is in EMU. */
export function renderReflection(
  shape: ShapeHandle,
  markup: string,
  box: Rect,
): { svg: string; defs: string } | null {
  const effect = readEffects(shape).find(each => each.kind === 'reflection')
  if (!effect) return null
  const { scaleY = -1, startOpacity = 1, opacity = 0, startPosition = 0 } = effect
  // Keeps the gradient stops in order: a start of 0.6 with an end of 0.3 ends at 0.6.
  const endPosition = Math.max(startPosition, effect.endPosition ?? 1)
  const bottom = (box.y + box.h) / emuPerPx
  // Scaling mirrors about y = 0, so the shift must bring the bottom edge back to itself plus the
  // distance. With bottom 100, distance 4 and scale -1 it is 204: the bottom lands at 104, and a
  // top at 40 lands at 164.
  const shift = effect.distEmu / emuPerPx + bottom * (1 - scaleY)

  const maskId = nextDefId()
  const gradientId = nextDefId()
  // Offset 0 lies at the edge that touches the shape
  const [y1, y2] = scaleY < 0 ? [1, 0] : [0, 1]
  const stop = (offset: number, alpha: number) =>
    `<stop offset="${offset.toFixed(3)}" stop-color="#fff" stop-opacity="${alpha.toFixed(3)}"/>`
  // The mask's unit square stretches over the bounding box of the copy. Its stops are white, so
  // their opacity alone decides how much shows.
  const defs =
    `<defs><linearGradient id="${gradientId}" x1="0" y1="${y1}" x2="0" y2="${y2}">` +
    `${stop(startPosition, startOpacity)}${stop(endPosition, opacity)}</linearGradient>` +
    `<mask id="${maskId}" maskContentUnits="objectBoundingBox">` +
    `<rect width="1" height="1" fill="url(#${gradientId})"/></mask></defs>`
  // The scale applies before the translation; in the other order the shift would be scaled too.
  const transform = `translate(0 ${formatPx(shift)}) scale(1 ${scaleY})`
  const svg = `<g transform="${transform}" mask="url(#${maskId})" data-pptx-reflection="1">${markup}</g>`
  return { svg, defs }
}

/** A shape whose effects can't be read is drawn without them. */
function readEffects(shape: ShapeHandle): EffectSpec[] {
  try {
    return getEffectsEffective(shape)
  } catch {
    return []
  }
}

function offsetAttributes(effect: { distEmu: number; angleDeg: number }): { dx: string; dy: string } {
  // SVG's y axis points down, so 90° moves a shadow straight down and 0° to the right.
  const angle = (effect.angleDeg * Math.PI) / 180
  return { dx: emuToPx(effect.distEmu * Math.cos(angle)), dy: emuToPx(effect.distEmu * Math.sin(angle)) }
}

function floodAttributes(
  effect: { color: string; opacity?: number },
  fallback: string,
): Record<string, string> {
  // An empty colour also takes the fallback, while an opacity of 0 is kept.
  return { 'flood-color': effect.color || fallback, 'flood-opacity': (effect.opacity ?? 1).toFixed(3) }
}
