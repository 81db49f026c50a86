import type { ShapeHandle, ShapeSnapshot } from '../deck/handles'
import { findExactPlaceholder, getLayoutMaster, getSlideLayout } from '../deck/layouts'

/**
 * The placeholders from which a shape inherits what it leaves open: that on its slide's layout, then that on the
 * master. Empty for a shape that is no placeholder.
 */
export function inheritedPlaceholders(shape: ShapeHandle, match = findExactPlaceholder): ShapeSnapshot[] {
  const { placeholderIdx, placeholderType } = shape.snapshot
  if (placeholderIdx === null && placeholderType === null) return []
  const layout = getSlideLayout(shape.slide)
  if (!layout) return []
  const onLayout = match(layout.part.shapes, placeholderIdx, placeholderType)
  // Slide and layout share their indexes, the master counts on its own: its 2 is the date, not the second column
  const type = placeholderType ?? onLayout?.placeholderType ?? 'body'
  const onMaster = match(getLayoutMaster(layout)?.shapes ?? [], null, type)
  return [onLayout, onMaster].filter(found => found !== undefined)
}

/** The layout or master on which one of a shape's inherited placeholders lies. */
export function placeholderPartName(shape: ShapeHandle, placeholder: ShapeSnapshot): string | undefined {
  const layout = getSlideLayout(shape.slide)
  if (!layout) return undefined
  const { placeholderIdx, placeholderType } = shape.snapshot
  const onLayout = findExactPlaceholder(layout.part.shapes, placeholderIdx, placeholderType)
  return onLayout === placeholder ? layout.partName : getLayoutMaster(layout)?.partName
}
