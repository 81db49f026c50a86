import { forgetNewMethods } from './older-methods'
import olderWorker from './older-worker?worker&url'

/** Lets a page that begins, and the workers that it starts, run as in the oldest supported browsers. */
export function makeOlder(page: Window & typeof globalThis): void {
  forgetNewMethods(page)
  page.Worker = class extends page.Worker {
    constructor(script: string | URL, options?: WorkerOptions) {
      const { href } = new URL(script, page.document.baseURI)
      super(`${olderWorker}&script=${encodeURIComponent(href)}`, options)
    }
  }

  const { matches } = page.Element.prototype
  const olderMatches = function (this: Element, selector: string) {
    if (selector.includes(':popover-open')) throw new page.DOMException(`unknown selector: ${selector}`)
    return matches.call(this, selector)
  }
  Object.assign(page.Element.prototype, { matches: olderMatches })

  // Such a browser leaves the reader's place to the page, and by the app's own styles it skips no rows.
  const { supports } = page.CSS
  page.CSS.supports = (...condition: [string]) =>
    !condition[0].includes('overflow-anchor') && supports(...condition)
  const sheet = new page.CSSStyleSheet()
  sheet.replaceSync('* { overflow-anchor: none !important; content-visibility: visible !important }')
  page.document.adoptedStyleSheets = [sheet]
}
