import { render } from 'lit-html'
import { $ } from '../elements'

/** A rectangle in pixels of the window. */
interface Box {
  top: number
  bottom: number
  left: number
  right: number
}

/** Between a menu and what it belongs to; the tip of its arrow lies there. */
const anchorGap = 14
const edgeGap = 8
const cornerWidth = 16

/** Puts a menu above its anchor, or below it where there is no room, with the arrow on the anchor's middle. */
export function positionConversationMenu(menu: HTMLElement, anchor: Box, bounds: Box = wholeWindow()): void {
  const { offsetWidth: width, offsetHeight: height } = menu
  const above = anchor.top - height - anchorGap
  const fitsAbove = above >= bounds.top + edgeGap
  const top = Math.min(fitsAbove ? above : anchor.bottom + anchorGap, bounds.bottom - height - edgeGap)
  const middle = (anchor.left + anchor.right) / 2
  const left = Math.max(bounds.left + edgeGap, Math.min(bounds.right - width - edgeGap, middle - width / 2))
  const arrow = Math.max(cornerWidth, Math.min(width - cornerWidth, middle - left))
  menu.dataset.side = fitsAbove ? 'above' : 'below'
  menu.style.top = `${Math.max(bounds.top + edgeGap, top)}px`
  menu.style.left = `${left}px`
  menu.style.setProperty('--menu-arrow-left', `${arrow}px`)
}

function wholeWindow(): Box {
  return { top: 0, bottom: innerHeight, left: 0, right: innerWidth }
}

/** A part of a menu that is put together once, and not drawn again. */
export function drawn(template: unknown): DocumentFragment {
  const fragment = document.createDocumentFragment()
  render(template, fragment)
  return fragment
}

export interface FloatingMenu {
  readonly element: HTMLElement
  dismiss(): void
}

/** An empty menu above everything, also above an open dialog. Whatever else the user does takes it away. */
export function openFloatingMenu(name: string, label: string): FloatingMenu {
  const element = document.createElement('div')
  element.className = `${name} text-selection-actions`
  element.role = 'toolbar'
  element.ariaLabel = label
  element.popover = 'manual'
  const end = new AbortController()
  const { signal } = end
  const dismiss = () => {
    end.abort()
    element.remove()
  }
  element.addEventListener('pointerdown', event => event.preventDefault()) // focus and selection stay
  const pressed = (event: Event) => element.contains(event.target as Node) || dismiss()
  document.addEventListener('pointerdown', pressed, { signal, capture: true })
  document.addEventListener('scroll', dismiss, { signal, capture: true })
  const leave = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault() // the dialog below stays open
    event.stopPropagation()
    dismiss()
  }
  document.addEventListener('keydown', leave, { signal, capture: true })
  $('modal').addEventListener('close', dismiss, { signal })
  const host = [...document.querySelectorAll('dialog[open]')].at(-1) ?? document.body
  host.append(element)
  element.showPopover?.()
  return { element, dismiss }
}
