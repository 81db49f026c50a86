/*
 * Turns the links and custom shows of a deck into plain `ClickAction` and `CustomShow` records. A
 * link is tried as a jump within the show, then as a custom show, then as a link to one slide, and
 * last as an external hyperlink. Slides in the results are the very handles of `getSlides`, so the
 * whole slide list is built when one is needed.
 */
import { RelationshipType } from '../package/namespaces'
import { findRelationship } from '../package/package'
import { resolveRelationshipTarget } from '../package/part-names'
import { findPmlChild, findPmlChildren, getAttr, getRelAttr, type XmlElement } from '../package/xml-tree'
import type { ClickAction, CustomShow, PresentationHandle, SlideHandle } from './handles'
import { getPresentationRoot, getPresentationSlideRels, getSlides } from './presentation'

/**
 * A Map and not an object literal, because the key comes from the document: `constructor` would
 * find an inherited member on a plain object, but finds nothing here.
 */
const jumps = new Map<string, ClickAction>([
  ['nextslide', { kind: 'nextSlide' }],
  ['previousslide', { kind: 'prevSlide' }],
  ['firstslide', { kind: 'firstSlide' }],
  ['lastslide', { kind: 'lastSlide' }],
  ['lastslideviewed', { kind: 'lastSlideViewed' }],
  ['endshow', { kind: 'endShow' }],
])

export function getCustomShows(presentation: PresentationHandle): CustomShow[] {
  const list = findPmlChild(getPresentationRoot(presentation.package), 'custShowLst')
  const shows = findPmlChildren(list, 'custShow')
  if (!shows.length) return []
  const byPartName = new Map(getSlides(presentation).map(slide => [slide.partName, slide]))
  // A relationship whose target is no listed slide maps to undefined and is filtered out below, so
  // a show may have fewer slides than it lists. A slide listed twice stays twice.
  const byRelId = new Map(
    getPresentationSlideRels(presentation).map(rel => [
      rel.id,
      byPartName.get(resolveRelationshipTarget('/ppt/presentation.xml', rel.target)),
    ]),
  )
  return shows.map(show => ({
    id: Number(getAttr(show, 'id') ?? 0),
    name: getAttr(show, 'name') ?? '',
    slides: findPmlChildren(findPmlChild(show, 'sldLst'), 'sld')
      .map(element => byRelId.get(getRelAttr(element, 'id') ?? ''))
      .filter(slide => slide !== undefined),
  }))
}

const showIds = new WeakMap<XmlElement, Set<number>>()

/** Kept by the presentation's root: each link to a custom show asks whether the deck has it. */
function hasCustomShow(presentation: PresentationHandle, id: number): boolean {
  const root = getPresentationRoot(presentation.package)
  // Without a root `ids` stays null and the answer is false. A new root object gets a new set.
  let ids = root && showIds.get(root)
  if (root && !ids) {
    ids = new Set(getCustomShows(presentation).map(show => show.id))
    showIds.set(root, ids)
  }
  return ids?.has(id) ?? false
}

/** What a click on an `a:hlinkClick` does; null when it does nothing that we know. */
export function readClickAction(slide: SlideHandle, link: XmlElement): ClickAction | null {
  const action = getAttr(link, 'action') ?? ''
  const jump = /^ppaction:\/\/hlinkshowjump\?jump=(\w+)$/.exec(action)
  const known = jumps.get(jump?.[1] ?? '')
  if (known) return known
  const presentation: PresentationHandle = { package: slide.package }
  if (action.startsWith('ppaction://customshow')) {
    const match = /^ppaction:\/\/customshow\?id=(\d+)(?:&return=(true|false))?$/.exec(action)
    const id = Number(match?.[1])
    // When the pattern does not match, `id` is NaN, which this check refuses together with numbers
    // too large to be exact.
    if (!Number.isSafeInteger(id) || !hasCustomShow(presentation, id)) return null
    return { kind: 'customShow', id, returnToShow: match?.[2] === 'true' }
  }
  const rel = findRelationship(slide.package, slide.partName, getRelAttr(link, 'id'))
  // Both the action and the relationship type must say slide. A slide relationship under another
  // action falls through to null.
  if (action === 'ppaction://hlinksldjump' && rel?.type === RelationshipType.slide) {
    const partName = resolveRelationshipTarget(slide.partName, rel.target)
    const target = getSlides(presentation).find(other => other.partName === partName)
    return target ? { kind: 'slide', slide: target } : null
  }
  if (rel?.type === RelationshipType.hyperlink && rel.targetMode === 'External') {
    return { kind: 'url', url: rel.target }
  }
  return null
}
