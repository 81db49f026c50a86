import { $, fromEnd, update } from '../shell/frame/elements'
import { reducesMotion } from '../shell/host'
import { store } from '../shell/store'
import { holdElement } from '../shell/sync/reading-place'

// Where the view stands in the conversation, and the way back to its end.

/** Farther from the end, the way back to it is offered. */
const farFromEnd = 100

/** The reader wants to see what comes. */
export function isFollowing(): boolean {
  return store.replyFollowing && !store.chatFollowPaused
}

/** The view goes along with new text again. */
export function followEnd(): void {
  store.replyFollowing = true
  store.chatFollowPaused = false
}

/** Shows the end of the conversation, and what comes. */
export function goToEnd(): void {
  followEnd()
  scrollToEnd()
}

/**
 * Lets `draw` change a scrolling list of a page. A reader less than `margin` from its end stays at the end; for
 * any other, the first row in view (a child with a `data-item`) stays where it is.
 */
export function keepReadersPlace(list: HTMLElement, margin: number, draw: () => void): void {
  if (fromEnd(list) < margin) {
    draw()
    list.scrollTop = list.scrollHeight
    return
  }
  const { top } = list.getBoundingClientRect()
  const rows = [...list.querySelectorAll(':scope > [data-item]')]
  const putBack = holdElement(
    list,
    rows.find(row => row.getBoundingClientRect().bottom > top),
  )
  draw()
  putBack()
}

/** About the least that a message with this text takes of a view's height, in px: known before it is drawn. */
export function leastHeight(text: string): number {
  const lines = Math.max(text.match(/.+/g)?.length ?? 0, (text.length * 7) / Math.min(innerWidth, 760))
  return 40 + 22 * lines
}

export function scrollToEnd(): void {
  const view = $('messages')
  view.scrollTop = view.scrollHeight
}

/** The open group chat covers the conversation. The list of recent sessions has no end to go back to. */
function shownFeed(): HTMLElement | null {
  const inGroup = document.body.classList.contains('group-chat-open')
  return inGroup ? document.getElementById('group-feed') : store.current && $('messages')
}

/** Shows the button while the view's end is far away, right above the view's bottom edge. */
export function updateScrollDown(): void {
  const button = $('scroll-down')
  const feed = shownFeed()
  const far = feed && feed.clientHeight > 0 && fromEnd(feed) >= farFromEnd
  update(button, { hidden: store.appView !== 'chat' || $<HTMLDialogElement>('modal').open || !far })
  if (button.hidden || !feed) return
  const above = $('app').getBoundingClientRect().bottom - feed.getBoundingClientRect().bottom
  const bottom = `${Math.max(12, above + 12)}px`
  if (button.style.bottom !== bottom) button.style.bottom = bottom
}

export function scrollDown(): void {
  const feed = shownFeed()
  if (!feed) return
  if (feed === $('messages')) followEnd()
  // On a long way, rows that come into view turn out higher than they were thought, and the end moves on.
  const isFar = fromEnd(feed) > 2 * feed.clientHeight
  feed.scrollTo({ top: feed.scrollHeight, behavior: isFar || reducesMotion() ? 'instant' : 'smooth' })
}
