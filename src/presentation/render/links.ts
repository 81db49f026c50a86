import type { ClickAction } from '../model/deck/handles'
import { getSlideIndex } from '../model/deck/presentation'
import { attr } from './svg-output'

const internalTargets: { [kind in ClickAction['kind']]?: string } = {
  endShow: '#pptx-end-show',
  lastSlideViewed: '#pptx-last-slide-viewed',
  nextSlide: '#pptx-next-slide',
  prevSlide: '#pptx-prev-slide',
  firstSlide: '#pptx-first-slide',
  lastSlide: '#pptx-last-slide',
}

/**
 * The link target of a click action. Targets within the show begin with "#"; a URL from the deck passes only with a
 * scheme that cannot run anything.
 */
export function clickActionHref(action: ClickAction | null | undefined): string | undefined {
  if (!action) return undefined
  switch (action.kind) {
    case 'url':
      return /^(https?|mailto):/i.test(action.url) ? action.url : undefined
    case 'customShow':
      return `#pptx-custom-show?id=${action.id}&return=${action.returnToShow}`
    case 'slide': {
      const index = getSlideIndex(action.slide)
      return index < 0 ? undefined : `#slide-${index + 1}`
    }
    default:
      return internalTargets[action.kind]
  }
}

/** A jump inside the deck stays on the page; everything else opens beside it. */
export function linkAttributes(href: string): string {
  return attr('href', href) + (href.startsWith('#') ? '' : ' target="_blank" rel="noopener noreferrer"')
}
