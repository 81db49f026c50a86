import { $, fromEnd } from '../../shell/frame/elements'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { hooks, publish } from '../../shell/hooks'
import { isAppForeground } from '../../shell/host'
import { initialize } from '../../shell/startup'
import { store } from '../../shell/store'
import { rememberChatPosition, restoreChatPosition } from '../../shell/sync/chat-position'
import { loadOlder } from '../../shell/sync/history'
import { poll } from '../../shell/sync/poll'
import { orphanPoll } from '../../shell/sync/poll-round'
import { acknowledgeConversation } from '../../shell/sync/read-marks'
import { refreshSessions } from '../../shell/sync/sessions'
import { renderMessages } from '../messages/message-list'
import { replyStream } from '../messages/reply-stream'
import { followEnd, isFollowing, updateScrollDown } from '../view-position'

/** So close to the list's end, the reader is back there. */
const endMargin = 8
/** So close to its beginning, older messages are wanted. */
const historyMargin = 240
/** A finger that moves less has only touched. */
const tapReach = 4
const keyboardReach = 10

interface ListTouch {
  y: number
  x: number
  /** The finger's last height. */
  lastY: number
  /** Where the keyboard still waits for a move. */
  keyboard: boolean
  /** The flags as they were, for a touch that turns out to be none. */
  replyFollowing: boolean
  chatFollowPaused: boolean
}

let touch: ListTouch | null = null
let foreground = true
/** The list's end was in view when the list last moved. */
let sawEnd = true
let lastTop = 0

/** The view goes along with new text until the reader takes over, and again once they are back at its end. */
export function initChatFollow(): void {
  foreground = isAppForeground()
  publish({ followKeyboard })
  const view = $('messages')
  const early = { capture: true, passive: true }
  view.addEventListener('touchstart', touchStart, early)
  view.addEventListener('touchend', touchEnd, early)
  view.addEventListener('touchcancel', touchEnd, early)
  view.addEventListener('touchmove', touchMove, { passive: true })
  view.addEventListener('scroll', scrolled, { passive: true })
  view.addEventListener('wheel', wheelTurned, { passive: true })
  view.addEventListener('keydown', keyPressed)
  view.addEventListener('click', cardPressed, true)
  const observer = new ResizeObserver(sizeChanged)
  observer.observe(view)
  observer.observe($('message-list'))

  let width = innerWidth
  addEventListener('resize', () => {
    const turned = innerWidth !== width
    width = innerWidth
    store.maxViewportHeight = turned ? innerHeight : Math.max(store.maxViewportHeight, innerHeight)
  })
  globalThis.visualViewport?.addEventListener('resize', followKeyboard)
  document.addEventListener('focusin', followKeyboard)
  document.addEventListener('focusout', () => requestAnimationFrame(() => hooks.fitQuestionLayout?.()))
  document.addEventListener('visibilitychange', resumeConversation)
  document.addEventListener('appforegroundchange', resumeConversation)
}

const isAtEnd = () => fromEnd($('messages')) < endMargin

/** The reader goes back in the conversation. */
function lookBack(): void {
  store.replyFollowing = false
  store.historyLoadArmed = true
  if ($('messages').scrollTop < historyMargin) void loadOlder()
}

function touchStart({ touches }: TouchEvent): void {
  const finger = touches[0]
  if (!finger || touches.length > 1) return
  const { clientX: x, clientY: y } = finger
  const { replyFollowing, chatFollowPaused } = store
  touch = { x, y, lastY: y, keyboard: true, replyFollowing, chatFollowPaused }
  store.chatTouchActive = true // nothing moves under the finger
  store.chatFollowPaused = true
  store.replyFollowing = false
}

function touchMove({ touches }: TouchEvent): void {
  const finger = touches[0]
  if (!finger || !touch) return
  if (finger.clientY > touch.lastY) lookBack()
  touch.lastY = finger.clientY
  if (touch.keyboard && Math.abs(finger.clientY - touch.y) > keyboardReach) {
    touch.keyboard = false
    hideKeyboard()
  }
}

function touchEnd({ type, changedTouches }: TouchEvent): void {
  const finger = changedTouches[0]
  const ended = endTouch()
  if (!ended || !finger || type === 'touchcancel' || store.chatSelectionActive) return
  const followed = ended.replyFollowing && !ended.chatFollowPaused
  const tapped = Math.hypot(finger.clientX - ended.x, finger.clientY - ended.y) < tapReach
  const pushed = finger.clientY < ended.y - tapReach
  if ((tapped && followed) || (pushed && isAtEnd())) followEnd()
  else if (pushed) store.chatFollowPaused = false // the list may glide on to its end
}

function endTouch(): ListTouch | null {
  const ended = touch
  touch = null
  if (!store.chatTouchActive) return null
  store.chatTouchActive = false
  requestAnimationFrame(drawWhatWaited)
  return ended
}

function drawWhatWaited(): void {
  if (store.chatTouchActive) return
  if (store.chatTouchPendingRender) {
    store.chatTouchPendingRender = false
    renderMessages()
  }
  replyStream.schedule()
}

/** The finger on the list has become part of another gesture, which keeps its end for itself. */
export function forgetListTouch(): void {
  const ended = endTouch()
  if (!ended) return
  store.replyFollowing = ended.replyFollowing
  store.chatFollowPaused = ended.chatFollowPaused
}

function scrolled(): void {
  const { scrollTop } = $('messages')
  const atEnd = isAtEnd()
  if (atEnd || scrollTop < lastTop) sawEnd = atEnd
  lastTop = scrollTop
  if (!store.chatTouchActive && !store.chatFollowPaused && atEnd) store.replyFollowing = true
  updateScrollDown()
  acknowledgeConversation()
  if (store.historyLoadArmed && scrollTop < historyMargin) void loadOlder()
}

/** A picture has arrived, a diagram is drawn, a keyboard has opened: the end stays in view. */
function sizeChanged(): void {
  const view = $('messages')
  const movedUp = view.scrollTop < lastTop // its event is still to come
  if (store.current && sawEnd && !movedUp && isFollowing() && !store.chatSelectionActive)
    view.scrollTop = view.scrollHeight
  updateScrollDown()
}

/** A card that opens stays under the finger, also at the end of the list. */
function cardPressed({ target }: MouseEvent): void {
  if (target instanceof Element && target.closest('summary')) stayInPlace()
}

/** What is read stays in view while the list changes, also at its end. */
export function stayInPlace(): void {
  store.replyFollowing = false
  requestAnimationFrame(scrolled) // the end may still be in view
}

function wheelTurned({ deltaY, ctrlKey }: WheelEvent): void {
  if (ctrlKey) return // it zooms
  scrollWanted(Math.sign(deltaY))
  hideKeyboard()
}

const scrollKeys: Record<string, number | undefined> = {
  ArrowUp: -1,
  PageUp: -1,
  Home: -1,
  ArrowDown: 1,
  PageDown: 1,
  End: 1,
}

function keyPressed({ key }: KeyboardEvent): void {
  scrollWanted(scrollKeys[key] ?? 0)
}

function scrollWanted(direction: number): void {
  if (direction > 0) store.chatFollowPaused = false // following begins at the list's end
  if (direction >= 0) return
  store.chatFollowPaused = true
  lookBack()
}

/** A keyboard has opened or closed. The list follows its new size by itself. */
export function followKeyboard(): void {
  hooks.fitQuestionLayout?.()
}

/** The app goes to the background or comes back. */
function resumeConversation(): void {
  const visible = isAppForeground()
  if (visible === foreground) return
  if (!visible) rememberChatPosition()
  foreground = visible
  const share = globalThis.VantleShare
  const sid = store.current?.id
  const returns = visible && store.paired

  if (returns && !store.navigationReady && !share) void initialize()
  replyStream.finish()
  if (visible && store.appView === 'chat') restoreChatPosition()
  if (sid) {
    store.timingSyncPending.add(sid)
    hooks.refreshTaskActivity?.()
  }
  if (!share || !visible) orphanPoll() // it may have slept for hours
  if (returns && store.appView === 'chat') {
    hooks.renderActivity?.()
    acknowledgeConversation()
    if (share) void share.resume()
    else void poll(store.selecting, true)
  }
  if (returns && !share) refreshSessions().catch(() => {}) // the next reading of the lists is due in seconds
}
