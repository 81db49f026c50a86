import type { MeasureText, ResolveFamily } from './text/records'

/** What the renderer hands down with every shape. Groups and the decoration pass draw with changed copies. */
export interface RenderContext {
  /** The product of the scales of the groups around the shape. */
  groupScale: { sx: number; sy: number }
  /** True when the groups around the shape mirror it. */
  groupReflected: boolean
  /** SVG transforms that undo those of the groups around the shape, the innermost first. */
  inverseGroupTransform: string
  /** How text is written: as SVG text, or else as XHTML. */
  mode: TextLayoutMode
  measure: MeasureText
  resolveFamily: ResolveFamily
  /** False while the decoration of master and layout is drawn. */
  ownShapes: boolean
  /**
   * The slide's background as a group that shapes can show through themselves, and its size in px. The first shape
   * that needs it sets the id; all copies of the context share this one record.
   */
  background: { id: string; width: number; height: number }
}

export type TextLayoutMode = 'svg' | 'foreignObject'

/**
 * What every drawing function of a render reads. Set at the start of each render, which is one synchronous call,
 * so two never mix.
 */
export let renderTextColor = '#000000'
export let slideNumberText = '1'

/** More than any slide can show. Past it a shape is a box, so that no deck keeps us busy. */
export const mostOnSlide = {
  shapes: 5_000,
  characters: 20_000,
  cells: 5_000,
  chartPoints: 20_000,
  /** The px that shadows, glows and soft edges work on, each as often as its cost tells. */
  effects: 200_000_000,
}

/** What is left of that for the rest of the slide. A text or chart that finds any is drawn to its end. */
export const roomOnSlide = { ...mostOnSlide }

export function setRenderState(textColor: string, slideNumber: string): void {
  renderTextColor = textColor
  slideNumberText = slideNumber
  Object.assign(roomOnSlide, mostOnSlide)
}

/** For effects on `width` × `height` px. Growing or shrinking a shape costs the more, the further it reaches. */
export function hasRoomForEffects(width: number, height: number, reach = 0): boolean {
  const hasRoom = roomOnSlide.effects > 0
  roomOnSlide.effects -= width * height * (8 + reach)
  return hasRoom
}

let defCount = 0

/** An id for a gradient, pattern, clip path, filter…, unique as long as the library is loaded. */
export const nextDefId = () => `vxdef-${(defCount++).toString(36)}`
