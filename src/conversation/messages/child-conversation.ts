import { html, render } from 'lit-html'
import { iconButton } from '../../shell/frame/parts'
import { fromEnd } from '../view-position'

/** Draws rows (a `repeat` over messages) into a read-only list, unless the reader has text selected in it. */
export function renderChildConversation(list: HTMLElement, rows: unknown): void {
  const selection = getSelection()
  if (selection && !selection.isCollapsed && list.contains(selection.anchorNode)) return
  render(rows, list)
}

/** The list must lie this far below the view before the button shows. */
const farFromEnd = 100

/** Adds the button back to the list's end. Call what it returns on every scroll and after every draw. */
export function childConversationScroll(list: HTMLElement, latest: () => void): () => void {
  list.classList.add('conversation-feed')
  const place = document.createElement('div')
  place.className = 'child-scroll'
  place.hidden = true
  render(
    html`${iconButton({ icon: 'arrow-down', title: '回到底部', name: 'child-scroll-down', click: latest })}`,
    place,
  )
  list.after(place)
  return () => {
    place.hidden = fromEnd(list) < farFromEnd
  }
}
