/*
 * Remembers where the reader was in recently read conversations and scrolls back there. A note
 * holds the scroll position, whether the end was near, and the row at the top with its distance
 * from the view's edge. Both functions build the same key from profile and session, and neither
 * acts while the view has no height. The notes live in this module's memory, so they end with the
 * page.
 */
import { $, fromEnd } from '../frame/elements'
import { hooks } from '../hooks'
import { profileKey } from '../host'
import { store } from '../store'
import type { ChatPosition } from '../types'
import { topRow } from './reading-place'

const positions = new Map<string, ChatPosition>()
const remembered = 40

/** Notes where the reader is in the open conversation. */
export function rememberChatPosition(): void {
  const view = $('messages')
  const sid = store.current?.id
  const hidden = document.body.classList.contains('group-chat-open') || !view.clientHeight
  if (!sid || store.appView !== 'chat' || hidden) return
  const edge = view.getBoundingClientRect().top
  const anchor = topRow()
  const key = profileKey(`scroll:${sid}`)
  positions.delete(key) // the newest stands last
  positions.set(key, {
    top: view.scrollTop,
    bottom: fromEnd(view) <= 100,
    anchor: anchor?.dataset.item,
    offset: anchor ? anchor.getBoundingClientRect().top - edge : 0,
  })
  // A Map lists its keys in order of insertion, so the first is the conversation noted longest
  // ago.
  const [oldest] = positions.keys()
  if (positions.size > remembered && oldest) positions.delete(oldest)
}

/** Brings the reader back to where they were. */
export function restoreChatPosition(): void {
  const view = $('messages')
  const sid = store.current?.id
  if (!sid || !view.clientHeight || store.chatSelectionActive) return
  const position = positions.get(profileKey(`scroll:${sid}`))
  const anchor = position?.anchor && view.querySelector(`[data-item="${CSS.escape(position.anchor)}"]`)
  // Without a note, or with one within 100 px of the end, the reader lands at the newest message.
  if (!position || position.bottom) view.scrollTop = view.scrollHeight
  else if (anchor) {
    // A row noted 30 px below the edge that now stands 250 px below it moves the list by 220.
    view.scrollTop += anchor.getBoundingClientRect().top - view.getBoundingClientRect().top - position.offset
  } else view.scrollTop = position.top
  hooks.updateScrollDown?.()
}
