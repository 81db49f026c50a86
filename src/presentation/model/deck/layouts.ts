import { RelationshipType } from '../package/namespaces'
import { parseXmlCached, relatedPartName } from '../package/package'
import { getAttr, type XmlElement } from '../package/xml-tree'
import type { LayoutHandle, ShapeHandle, ShapeSnapshot, SlideHandle, SlideSummary } from './handles'
import { buildSlideHandle } from './presentation'
import { readLayoutSummary, readShapeTree } from './shape-tree'

const layouts = new WeakMap<SlideHandle, LayoutHandle | null>()

/** The slide's layout, or null. Decoration has none: it is no slide. */
export function getSlideLayout(slide: SlideHandle): LayoutHandle | null {
  let layout = layouts.get(slide)
  if (layout === undefined) {
    layout = findSlideLayout(slide)
    layouts.set(slide, layout)
  }
  return layout
}

function findSlideLayout(slide: SlideHandle): LayoutHandle | null {
  if (slide.shownOn) return null
  const partName = relatedPartName(slide.package, slide.partName, RelationshipType.slideLayout, {
    external: true,
  })
  const part = partName === null ? null : slide.package.getPart(partName)
  if (!part || partName === null) return null
  const summary = readLayoutSummary(parseXmlCached(part.data))
  return { package: slide.package, partName, part: summary, shownOn: slide }
}

interface MasterSummary extends SlideSummary {
  partName: string
}

const masters = new WeakMap<LayoutHandle, MasterSummary | null>()

/** The shapes of the layout's master, for placeholders that inherit from it. */
export function getLayoutMaster(layout: LayoutHandle): MasterSummary | null {
  let master = masters.get(layout)
  if (master === undefined) {
    master = findLayoutMaster(layout)
    masters.set(layout, master)
  }
  return master
}

function findLayoutMaster(layout: LayoutHandle): MasterSummary | null {
  const partName = relatedPartName(layout.package, layout.partName, RelationshipType.slideMaster, {
    external: true,
  })
  const part = partName === null ? null : layout.package.getPart(partName)
  if (!part || partName === null) return null
  const root = parseXmlCached(part.data)
  return { partName, root, shapes: readShapeTree(root, 'sldMaster').shapes }
}

/** The layout's shapes that every slide shows: those that are no placeholders. */
export function getLayoutDecorationShapes(layout: LayoutHandle): ShapeHandle[] {
  return decorationShapes(layout, layout)
}

export function getMasterDecorationShapes(layout: LayoutHandle): ShapeHandle[] {
  const master = getLayoutMaster(layout)
  return master ? decorationShapes(layout, { partName: master.partName, part: master }) : []
}

function decorationShapes(
  layout: LayoutHandle,
  source: { partName: string; part: SlideSummary },
): ShapeHandle[] {
  const shown = source.part.shapes.filter(
    shape => shape.placeholderType === null && shape.placeholderIdx === null,
  )
  return buildSlideHandle(layout.package, source.partName, source.part, shown, layout.shownOn).shapes
}

function hidesMasterShapes(root: XmlElement): boolean {
  const shown = getAttr(root, 'showMasterSp')
  return shown === '0' || shown === 'false'
}

export const slideHidesMasterShapes = (slide: SlideHandle) => hidesMasterShapes(slide.part.root)
export const layoutHidesMasterShapes = (layout: LayoutHandle) => hidesMasterShapes(layout.part.root)

const placeholderTypeFallbacks = new Map([
  ['ctrTitle', ['ctrTitle', 'title']],
  ['title', ['title', 'ctrTitle']],
  ['subTitle', ['subTitle', 'body']],
])

/**
 * The placeholder from which bounds, body properties and text are inherited: the same index, else the type or one
 * that stands in for it.
 */
export function findPlaceholderMatch(
  shapes: ShapeSnapshot[],
  index: number | null,
  type: string | null,
): ShapeSnapshot | undefined {
  return findPlaceholder(shapes, index, type === null ? [] : (placeholderTypeFallbacks.get(type) ?? [type]))
}

/** The placeholder from which fills, lines and effects are inherited: the same index, else exactly the same type. */
export function findExactPlaceholder(
  shapes: ShapeSnapshot[],
  index: number | null,
  type: string | null,
): ShapeSnapshot | undefined {
  return findPlaceholder(shapes, index, type === null ? [] : [type])
}

interface Placeholders {
  byIndex: Map<number | null, ShapeSnapshot>
  byType: Map<string | null, ShapeSnapshot>
}

const placeholders = new WeakMap<ShapeSnapshot[], Placeholders>()

/** Of several that fit the first counts. Kept by the list of shapes: each detail of a placeholder asks for it. */
function findPlaceholder(
  shapes: ShapeSnapshot[],
  index: number | null,
  types: string[],
): ShapeSnapshot | undefined {
  let known = placeholders.get(shapes)
  if (!known) {
    const last = shapes.toReversed()
    known = {
      byIndex: new Map(last.map(shape => [shape.placeholderIdx, shape])),
      byType: new Map(last.map(shape => [shape.placeholderType, shape])),
    }
    placeholders.set(shapes, known)
  }
  const { byIndex, byType } = known
  const found = index === null ? undefined : byIndex.get(index)
  return found ?? types.map(type => byType.get(type)).find(shape => shape !== undefined)
}
