import type { PresentationHandle, ShapeHandle } from '../../model/deck/handles'
import type { ShapePaint } from './shape-paint'

/** What a picture, or a shape filled with an image, is drawn from. Lengths in EMU. */
export interface PictureInput {
  presentation: PresentationHandle
  shape: ShapeHandle
  box: { x: number; y: number; w: number; h: number }
  /** The shape's rotation and flips: attribute text with a leading blank, or empty. */
  transform: string
  /** The shape's finished text, in a group with the transform of its own, so that no flip mirrors it. */
  text: string
  bytes: Uint8Array | null
  format: string | null
  paint: ShapePaint
}

export function renderPicture(_input: PictureInput): string {
  throw new Error('not drawn yet')
}
