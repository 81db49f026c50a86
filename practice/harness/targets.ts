import { isUnread } from '../../src/shell/frame/touch/unread-danger'

// Finds what a test names, as a person would find it.

/** An element is not there, or not to be used, and the message says why. A wait goes on after it. */
export class MissingElement extends Error {}

/** What content slides under. */
const bars = '.bottom-nav, .page-head, .dialog-actions'

/** The first visible element of a selector, else the first one. */
export function look(document: Document, selector: string): HTMLElement | null {
  const found = [...document.querySelectorAll<HTMLElement>(selector)]
  return found.find(element => element.checkVisibility()) ?? found[0] ?? null
}

export function writable(document: Document, selector: string): HTMLInputElement | HTMLTextAreaElement {
  return usable(look(document, selector)) as HTMLInputElement
}

/** The middle of an element, once it is in view, enabled and not covered. */
export function touchable(document: Document, target: string | Element): { x: number; y: number } {
  const element = usable(typeof target === 'string' ? named(document, target) : target)
  element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
  const { left, top, width, height } = element.getBoundingClientRect()
  const point = { x: left + width / 2, y: top + height / 2 }
  const hit = document.elementFromPoint(point.x, point.y)
  if (!hit) throw new MissingElement('it lies outside the screen')
  if (!element.contains(hit) && !hit.contains(element)) {
    // A person would scroll it out from under a bar: the next try finds it there.
    if (hit.closest(bars)) element.scrollIntoView({ block: 'center', behavior: 'instant' })
    throw new MissingElement(`it is covered by ${hit.outerHTML.slice(0, 200)}`)
  }
  return point
}

/** The first element of a selector whose box reaches below a height of the screen, whatever the font. */
export function elementBelow(document: Document, selector: string, y: number): Element {
  const found = [...document.querySelectorAll(selector)].find(row => row.getBoundingClientRect().bottom > y)
  if (!found) throw new MissingElement(`the page has no ${selector} below ${y}`)
  return found
}

function usable(element?: Element | null): Element {
  if (!element?.isConnected) throw new MissingElement('it is not on the page')
  if (!element.checkVisibility()) throw new MissingElement('it is hidden')
  if (element.matches(':disabled, [aria-disabled=true] *')) throw new MissingElement('it is disabled')
  if (isUnread(element)) throw new MissingElement('nobody can have read it yet')
  return element
}

/** By a selector, else by the text or the label of a control. */
function named(document: Document, name: string): Element | null | undefined {
  if (/^[#.[]|^[a-z]+[#.[:]/.test(name)) return look(document, name)
  const controls = document.querySelectorAll(
    'button, a, summary, label, select, [role=option], [role=menuitem]',
  )
  const visible = [...controls].filter(element => element.checkVisibility()).reverse() // a dialog comes last
  return (
    visible.find(element => element.textContent?.trim() === name || element.ariaLabel === name) ??
    visible.find(element => element.textContent?.includes(name))
  )
}
