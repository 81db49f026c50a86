import type { ThemeColors } from '../../model/color/theme'
import type { PresentationHandle, ShapeHandle } from '../../model/deck/handles'
import type { RenderContext } from '../render-state'
import type { Rect } from './records'

/** Draws the text of a shape whose rectangle is `box` (EMU). Empty when there is nothing to draw. */
export function renderTextBody(
  _presentation: PresentationHandle,
  _shape: ShapeHandle,
  _box: Rect,
  _theme: ThemeColors | null,
  _placeholderType: string | null,
  _context: RenderContext,
): string {
  throw new Error('not written yet')
}
