import type { Package } from '../package/package'
import type { XmlElement } from '../package/xml-tree'

/**
 * Handles are plain records. A slide is the same when package and part name are, a shape when its `element` is:
 * compare these, never the handles themselves.
 */
export interface PresentationHandle {
  package: Package
}

export interface SlideHandle {
  package: Package
  /** For decoration shapes this is the layout or master on which they lie. */
  partName: string
  /** Every shape of the tree, each group followed by all its members. */
  part: SlideSummary
  /** One handle for each shape of `part`; decoration has only those that are no placeholders. */
  shapes: ShapeHandle[]
  /** The slide on which decoration is shown: colours and fonts are that slide's. Absent on a slide itself. */
  shownOn?: SlideHandle
}

export interface LayoutHandle {
  package: Package
  partName: string
  part: LayoutSummary
  /** The slide through which this layout was reached. */
  shownOn?: SlideHandle
}

export interface ShapeHandle {
  slide: SlideHandle
  element: XmlElement
  snapshot: ShapeSnapshot
}

export interface CellHandle {
  /** The graphic frame that holds the table. */
  table: ShapeHandle
  element: XmlElement
  row: number
  col: number
}

export type ShapeKind = 'shape' | 'picture' | 'group' | 'graphicFrame' | 'connector'

export interface ShapeSnapshot {
  kind: ShapeKind
  id: number
  name: string
  placeholderType: string | null
  placeholderIdx: number | null
  /** The plain text of a `p:sp`, else empty. */
  text: string
  element: XmlElement
}

export interface SlideSummary {
  shapes: ShapeSnapshot[]
  root: XmlElement
}

export interface LayoutSummary extends SlideSummary {
  name: string
  layoutType: string | null
}

export interface SlideSize {
  width: number
  height: number
  type?: string
}

export interface CustomShow {
  id: number
  name: string
  slides: SlideHandle[]
}

export type ClickAction =
  | { kind: 'nextSlide' | 'prevSlide' | 'firstSlide' | 'lastSlide' | 'lastSlideViewed' | 'endShow' }
  | { kind: 'customShow'; id: number; returnToShow: boolean }
  | { kind: 'slide'; slide: SlideHandle }
  | { kind: 'url'; url: string }

export const isLayoutHandle = (handle: SlideHandle | LayoutHandle): handle is LayoutHandle =>
  !('shapes' in handle)
export const isCellHandle = (handle: ShapeHandle | CellHandle): handle is CellHandle => 'table' in handle
