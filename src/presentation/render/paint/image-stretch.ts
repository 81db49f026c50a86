import type { RectFractions } from '../../model/values'
import type { Rect } from '../svg-output'

/** Where the whole image lies, so that what its crop leaves of it fills `box` after its insets. */
export function stretchedImageBox(box: Rect, insets: RectFractions, crop: RectFractions): Rect {
  const w =
    (box.w * Math.max(0, 1 - insets.left - insets.right)) / Math.max(0.001, 1 - crop.left - crop.right)
  const h =
    (box.h * Math.max(0, 1 - insets.top - insets.bottom)) / Math.max(0.001, 1 - crop.top - crop.bottom)
  return {
    x: box.x + box.w * insets.left - w * crop.left,
    y: box.y + box.h * insets.top - h * crop.top,
    w,
    h,
  }
}
