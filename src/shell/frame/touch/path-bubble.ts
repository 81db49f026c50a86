import { startHold } from './hold'

let bubble: HTMLElement | null = null

/** Takes the bubble with the full path away. */
export function hidePathBubble(): void {
  bubble?.remove()
  bubble = null
}

/**
 * A long press on anything with a `data-full-path` shows that path: names of folders are cut where room is short.
 */
export function initPathBubble(): void {
  addEventListener(
    'pointerdown',
    event => {
      if (bubble?.contains(event.target as Node)) return
      hidePathBubble()
      const element = event.target instanceof Element && event.target.closest<HTMLElement>('[data-full-path]')
      if (element) startHold(event, () => showPathBubble(element))
    },
    true,
  )
  addEventListener('resize', hidePathBubble)
  addEventListener('scroll', event => event.target !== bubble && hidePathBubble(), true)
  addEventListener('keydown', hideByEscape, true)
}

function hideByEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !bubble) return
  event.preventDefault() // the dialog below stays open
  hidePathBubble()
}

function showPathBubble(element: HTMLElement): void {
  const path = element.dataset.fullPath
  if (!path) return
  bubble = document.createElement('div')
  bubble.id = 'project-path-preview'
  bubble.role = 'tooltip'
  bubble.textContent = path
  // A dialog covers the page: the bubble joins it, or the top layer where there is one.
  bubble.popover = 'manual'
  ;(element.closest('dialog') ?? document.body).append(bubble)
  bubble.showPopover?.()

  const anchor = element.getBoundingClientRect()
  const { offsetWidth: width, offsetHeight: height } = bubble
  const above = anchor.top >= height + 12
  const left = Math.min(anchor.left, innerWidth - width - 12)
  const top = Math.min(above ? anchor.top - height - 10 : anchor.bottom + 10, innerHeight - height - 12)
  bubble.style.left = `${Math.max(12, left)}px`
  bubble.style.top = `${Math.max(12, top)}px`
}
