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
  return [layout.part, getLayoutMaster(layout)].flatMap(
    source => (source && match(source.shapes, placeholderIdx, placeholderType)) ?? [],
  )
}
