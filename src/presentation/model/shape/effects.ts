/*
 * Finds the effects that apply to a shape and turns their XML into plain objects.
 * getEffectsEffective asks the shape and then its inherited placeholders through readOwnEffects,
 * where null means "ask the next" and an array, even an empty one, ends the search. readEffectList
 * then converts the chosen list in the order of the file, with small readers for colour, offset
 * and copy. Missing lengths and directions become 0, whereas most other attributes leave their
 * field out when they are missing or unusable.
 */
import {
  type ColorMap,
  type ColorRef,
  findColors,
  readColorAlpha,
  resolveColor,
  type ThemeColors,
} from '../color/colors'
import { getThemeContext } from '../color/theme'
import type { ShapeHandle } from '../deck/handles'
import { dmlChildren, findDmlChild, findPmlChild, getAttr, type XmlElement } from '../package/xml-tree'
import { parseAngle, parseFraction, parseIntOrNull, type TileAlignment, tileAlignments } from '../values'
import { inheritedPlaceholders } from './inherited-placeholders'
import { getStyleEffectRef } from './style-matrix'

interface EffectColor {
  /** #RRGGBB, or empty where the effect has no usable colour. */
  color: ColorRef
  /**
   * From 0 to 1; absent where the colour states none.
   */
  opacity?: number
}

interface EffectOffset {
  /**
   * Lengths are in EMU, the unit of the file, and are not converted.
   */
  blurEmu: number
  distEmu: number
  angleDeg: number
}

/** How a copy of the shape is stretched and slanted. Scales are fractions, the rest degrees. */
interface EffectCopy {
  scaleX?: number
  scaleY?: number
  skewX?: number
  skewY?: number
  alignment?: TileAlignment
}

export interface OuterShadow extends EffectColor, EffectOffset, EffectCopy {
  kind: 'outerShdw'
  rotateWithShape: boolean
}

export interface InnerShadow extends EffectColor, EffectOffset {
  kind: 'innerShdw'
}

export interface Glow extends EffectColor {
  kind: 'glow'
  radiusEmu: number
}

export interface Reflection extends EffectOffset, EffectCopy {
  kind: 'reflection'
  /** At the end of the fade. */
  opacity?: number
  startOpacity?: number
  startPosition?: number
  endPosition?: number
  /**
   * In degrees, like `angleDeg`.
   */
  fadeDirection?: number
  rotateWithShape?: boolean
}

interface Softening {
  kind: 'softEdge' | 'blur'
  radiusEmu: number
}

export type EffectSpec = OuterShadow | InnerShadow | Glow | Reflection | Softening

/** The shape's effects; where it says nothing of them, those of its placeholder on the layout or master. */
export function getEffectsEffective(shape: ShapeHandle): EffectSpec[] {
  // Placeholders supply only the element. The shape goes along to readOwnEffects, so inherited
  // effects too take the colours of the shape's own slide.
  for (const { element } of [shape, ...inheritedPlaceholders(shape)]) {
    const effects = readOwnEffects(shape, element)
    // An empty array is truthy, so a shape that states "no effects" hides those of its
    // placeholder.
    if (effects) return effects
  }
  return []
}

/** Whether the shape or its style says anything of effects, be it that there are none. */
export const hasEffects = (shape: ShapeHandle) => readOwnEffects(shape, shape.element) !== null

/**
 * Merges "says nothing" and "has none" into an empty array; hasEffects tells the two apart.
 */
export const getOwnOrStyleEffects = (shape: ShapeHandle) => readOwnEffects(shape, shape.element) ?? []

/** Null for an element that leaves its effects open. Effects in the form of a graph are not drawn. */
function readOwnEffects(shape: ShapeHandle, element: XmlElement): EffectSpec[] | null {
  const properties = findPmlChild(element, 'spPr')
  if (!properties) return null
  // A graph counts as a statement: the empty answer keeps the style and the placeholders from
  // filling in.
  if (findDmlChild(properties, 'effectDag')) return []
  const own = findDmlChild(properties, 'effectLst')
  if (!own && !findDmlChild(findPmlChild(element, 'style'), 'effectRef')) return null
  // The shape's own list replaces that of the style; the two are never merged.
  const list = own ?? getStyleEffectRef(shape, element)
  const { theme, colorMap } = getThemeContext(shape.slide)
  // A style reference that leads to no list, such as index 0, is still an answer and yields no
  // effects.
  return list ? readEffectList(list, theme, colorMap) : []
}

export function readEffectList(
  list: XmlElement,
  theme: ThemeColors | null,
  colorMap: ColorMap | null,
): EffectSpec[] {
  // Each element gives one entry or none, so kinds without a case drop out and the rest keep their
  // order.
  return dmlChildren(list).flatMap((effect): EffectSpec[] => {
    const kind = effect.name.localName
    switch (kind) {
      case 'outerShdw': {
        const alignment = readAlignment(effect, 'b')
        return [
          {
            kind,
            ...readEffectColor(effect, theme, colorMap),
            ...readOffset(effect),
            ...readCopy(effect),
            ...(alignment && { alignment }),
            rotateWithShape: turnsWithShape(effect) ?? true,
          },
        ]
      }
      case 'innerShdw':
        return [{ kind, ...readEffectColor(effect, theme, colorMap), ...readOffset(effect) }]
      case 'glow':
        return [{ kind, ...readEffectColor(effect, theme, colorMap), radiusEmu: wholeNumber(effect, 'rad') }]
      case 'reflection': {
        const alignment = readAlignment(effect)
        // Unlike the outer shadow, a reflection gets no default for alignment or turning: what the
        // file leaves out stays absent.
        const rotateWithShape = turnsWithShape(effect)
        return [
          {
            kind,
            ...readOffset(effect),
            ...readNumbers(effect, parseFraction, {
              opacity: 'endA',
              startOpacity: 'stA',
              startPosition: 'stPos',
              endPosition: 'endPos',
            }),
            ...readNumbers(effect, parseAngle, { fadeDirection: 'fadeDir' }),
            ...readCopy(effect),
            ...(alignment && { alignment }),
            ...(rotateWithShape !== undefined && { rotateWithShape }),
          },
        ]
      }
      case 'softEdge':
      case 'blur':
        return [{ kind, radiusEmu: wholeNumber(effect, 'rad') }]
      default:
        return []
    }
  })
}

function readEffectColor(
  effect: XmlElement,
  theme: ThemeColors | null,
  colorMap: ColorMap | null,
): EffectColor {
  // Only the first colour of the effect counts.
  const [element] = findColors(effect)
  const opacity = readColorAlpha(element)
  return { color: resolveColor(element, theme, colorMap) ?? '', ...(opacity !== null && { opacity }) }
}

/**
 * Missing or unreadable numbers count as 0, so the lengths built from this are always set.
 */
const wholeNumber = (effect: XmlElement, name: string) => parseIntOrNull(getAttr(effect, name)) ?? 0

function readOffset(effect: XmlElement): EffectOffset {
  // Directions are stored in 60000ths of a degree: 5400000 gives 90.
  return {
    blurEmu: wholeNumber(effect, 'blurRad'),
    distEmu: wholeNumber(effect, 'dist'),
    angleDeg: wholeNumber(effect, 'dir') / 60000,
  }
}

function readCopy(effect: XmlElement): Omit<EffectCopy, 'alignment'> {
  return {
    ...readNumbers(effect, parseFraction, { scaleX: 'sx', scaleY: 'sy' }),
    ...readNumbers(effect, parseAngle, { skewX: 'kx', skewY: 'ky' }),
  }
}

/** The fields whose attributes hold a number. */
function readNumbers<Field extends string>(
  effect: XmlElement,
  parse: (text: string) => number,
  attributes: Record<Field, string>,
): Partial<Record<Field, number>> {
  const fields: Partial<Record<Field, number>> = {}
  for (const field of Object.keys(attributes) as Field[]) {
    // A missing attribute is parsed as empty text. The check for a finite number then leaves its
    // field out, so an absent scale is not mistaken for 0.
    const value = parse(getAttr(effect, attributes[field]) ?? '')
    if (Number.isFinite(value)) fields[field] = value
  }
  return fields
}

function readAlignment(effect: XmlElement, standard?: TileAlignment): TileAlignment | undefined {
  // The default replaces only a missing attribute. An unknown word matches no name and gives
  // undefined, even where a default was passed.
  const text = getAttr(effect, 'algn') ?? standard
  return tileAlignments.find(name => name === text)
}

function turnsWithShape(effect: XmlElement): boolean | undefined {
  const text = getAttr(effect, 'rotWithShape')
  // Undefined for a missing attribute lets each effect choose its own default; any text but "0"
  // and "false" counts as true.
  return text === null ? undefined : text !== '0' && text !== 'false'
}
