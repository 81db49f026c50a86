/*
 * Opens a deck and reads what its presentation part says: the slides in order, their size, the
 * first number and the first master. Opening only wraps the package; the other functions start
 * from the root of the presentation part and follow relationship ids to part names. The slide list
 * is built once for each package and shared by its callers, who should therefore not change it.
 * `buildSlideHandle` also serves layouts and masters, whose decoration is handed out as shapes of
 * a slide handle.
 */
import { isBlob } from '../../platform'
import { RelationshipType } from '../package/namespaces'
import { Package, parseXmlCached, type Relationship } from '../package/package'
import { resolveRelationshipTarget } from '../package/part-names'
import {
  childElements,
  findPmlChild,
  findPmlChildren,
  getAttr,
  getRelAttr,
  type XmlElement,
} from '../package/xml-tree'
import { parseIntOrNull } from '../values'
import type { PresentationHandle, ShapeSnapshot, SlideHandle, SlideSize, SlideSummary } from './handles'
import { readSlideSummary, requirePml, shapeHandle } from './shape-tree'

const presentationPartName = '/ppt/presentation.xml'

interface PartSize {
  cx: number
  cy: number
  type?: string
}

/**
 * `id` is NaN when the element has none that can be read; the part is reached through `rId` alone.
 */
interface ListedPart {
  id: number
  rId: string
}

interface PresentationInfo {
  slideMasters: ListedPart[]
  slides: ListedPart[]
  notesMaster: { rId: string } | null
  slideSize: PartSize | null
  notesSize: PartSize | null
}

/** Opens a deck. What its parts hold is read when it is asked for. */
export async function loadPresentation(bytes: unknown): Promise<PresentationHandle> {
  return { package: Package.load(await toPackageBytes(bytes)) }
}

async function toPackageBytes(source: unknown): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source
  // A view on the caller's buffer, not a copy. Only a blob has to be waited for.
  if (source instanceof ArrayBuffer) return new Uint8Array(source)
  if (isBlob(source)) return new Uint8Array(await source.arrayBuffer())
  throw new TypeError('loadPresentation: expected Uint8Array | ArrayBuffer | Blob')
}

const slideLists = new WeakMap<Package, SlideHandle[]>()

/** The slides in the order of the show: one list, with the same handles, for the life of the package. */
export function getSlides(presentation: PresentationHandle): SlideHandle[] {
  let slides = slideLists.get(presentation.package)
  if (!slides) {
    // If building throws, nothing is stored, and the next call tries again.
    slides = buildSlideList(presentation.package)
    slideLists.set(presentation.package, slides)
  }
  return slides
}

function buildSlideList(deck: Package): SlideHandle[] {
  const root = getPresentationRoot(deck)
  const rels = deck.getRels(presentationPartName)
  if (!root || !rels) return []
  // A Map keeps the last of equal keys, so the reversed order lets the first relationship with an
  // id win. `toReversed` leaves the package's own list as it is.
  const byId = new Map(rels.items.toReversed().map(item => [item.id, item]))
  return readPresentation(root).slides.map(({ rId }) => {
    const found = byId.get(rId)
    // One slide that cannot be found refuses the whole list, so positions in it never shift
    // silently.
    if (!found) throw new Error(`presentation.xml.rels missing entry for ${rId}`)
    const partName = resolveRelationshipTarget(presentationPartName, found.target)
    const part = deck.getPart(partName)
    if (!part) throw new Error(`slide part ${partName} not found`)
    return buildSlideHandle(deck, partName, readSlideSummary(parseXmlCached(part.data)))
  })
}

/** A handle over a slide, or over a layout or master whose decoration `shownOn` shows. */
export function buildSlideHandle(
  deck: Package,
  partName: string,
  part: SlideSummary,
  shown: ShapeSnapshot[] = part.shapes,
  shownOn?: SlideHandle,
): SlideHandle {
  // The handle exists before its shapes because each shape points back to it. `shownOn` is left
  // out entirely when there is none, while `shapes` is there even when empty: `isLayoutHandle`
  // tells the two kinds of handle apart by that key.
  const slide: SlideHandle = { package: deck, partName, part, shapes: [], ...(shownOn && { shownOn }) }
  slide.shapes = shown.map(snapshot => shapeHandle(slide, snapshot))
  return slide
}

export function getPresentationRoot(deck: Package): XmlElement | null {
  const part = deck.getPart(presentationPartName)
  return part && parseXmlCached(part.data)
}

/** Only what drawing needs is required: a fault in the notes, or a missing id, refuses no deck. */
export function readPresentation(root: XmlElement): PresentationInfo {
  requirePml(root, 'presentation')
  // The list element is named after its entries: `sldId` is looked up inside `sldIdLst`.
  const entries = (name: string) => findPmlChildren(findPmlChild(root, `${name}Lst`), name)
  const slides = entries('sldId').flatMap(listedPart)
  // `listedPart` drops an entry without a relationship id, so a shorter result means that one was
  // missing. For masters and notes such entries are simply skipped.
  if (slides.length < entries('sldId').length) throw new Error('<p:sldId>: missing r:id attribute')
  const slideSize = readSize(findPmlChild(root, 'sldSz'))
  // `readSize` gives null both for no element and for one without `cx` or `cy`; only the second is
  // an error.
  if (!slideSize && findPmlChild(root, 'sldSz')) throw new Error('<sldSz>: missing cx/cy attribute')
  const [notes] = entries('notesMasterId').flatMap(listedPart)
  return {
    slideMasters: entries('sldMasterId').flatMap(listedPart),
    slides,
    notesMaster: notes ? { rId: notes.rId } : null,
    slideSize,
    notesSize: readSize(findPmlChild(root, 'notesSz')),
  }
}

/**
 * Returns a list of one or none, so that `flatMap` drops entries that lead nowhere.
 */
function listedPart(element: XmlElement): ListedPart[] {
  const rId = getRelAttr(element, 'id')
  return rId === null ? [] : [{ id: Number.parseInt(getAttr(element, 'id') ?? '', 10), rId }]
}

function readSize(element: XmlElement | null): PartSize | null {
  const cx = getAttr(element, 'cx')
  const cy = getAttr(element, 'cy')
  const type = getAttr(element, 'type')
  if (cx === null || cy === null) return null
  // Text that is no number becomes NaN here and is left to the caller: `cx="abc"` passes this
  // point and `getSlideSize` turns it into null.
  return { cx: Number.parseInt(cx, 10), cy: Number.parseInt(cy, 10), ...(type !== null && { type }) }
}

/** The slide's place in the show from 0, or −1. */
export function getSlideIndex(slide: SlideHandle): number {
  // Compared by part name, so another handle on the same slide is found too. Decoration carries
  // the name of its layout or master and gives −1.
  return getSlides({ package: slide.package }).findIndex(other => other.partName === slide.partName)
}

/** Null where the deck states none with an area. */
export function getSlideSize(presentation: PresentationHandle): SlideSize | null {
  const root = getPresentationRoot(presentation.package)
  const size = root && readPresentation(root).slideSize
  // Written as a negated `> 0` because every comparison with NaN is false; `cx <= 0` would let NaN
  // through.
  if (!size || !(size.cx > 0 && size.cy > 0)) return null
  const { cx, cy, type } = size
  return { width: cx, height: cy, ...(type !== undefined && { type }) }
}

export function getFirstSlideNumber(presentation: PresentationHandle): number {
  const value = parseIntOrNull(getAttr(getPresentationRoot(presentation.package), 'firstSlideNum'))
  // Numbering starts at 1 when the attribute is absent or not an exact integer.
  return value !== null && Number.isSafeInteger(value) ? value : 1
}

export function getPresentationSlideRels(presentation: PresentationHandle): Relationship[] {
  const items = presentation.package.getRels(presentationPartName)?.items ?? []
  // An external target is no part name in this package, so it cannot lead to a slide handle.
  return items.filter(item => item.type === RelationshipType.slide && item.targetMode === 'Internal')
}

export function getFirstSlideMasterPartName(deck: Package): string | null {
  const rels = deck.getRels(presentationPartName)
  const root = getPresentationRoot(deck)
  if (!rels || !root) return null
  const masters = rels.items.filter(item => item.type === RelationshipType.slideMaster)
  const wanted = getRelAttr(childElements(findPmlChild(root, 'sldMasterIdLst'))[0], 'id')
  // The first entry of the master list decides. If its id is missing or matches no master
  // relationship, the first such relationship stands in, and with none at all the result is null.
  const found = masters.find(item => item.id === wanted) ?? masters[0]
  return found ? resolveRelationshipTarget(presentationPartName, found.target) : null
}
