/*
 * A pinch changes the font size of the chat, the document reader or the terminal, whichever is
 * under the fingers. The start of the pinch records size and distance, each move derives a new
 * size from these two, and the end comes when the last finger has left. Until then every touch
 * event is withheld from the listeners that follow. The drawer's swipe and the watch for an
 * enlarged page are started here as well.
 */
import { chatFontSize, largestFont, setChatFontSize, smallestFont } from '../../shell/frame/chat-font'
import { $ } from '../../shell/frame/elements'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { holdTextAt } from '../../shell/sync/reading-place'
import { isBusy } from '../messages/conversation-rows'
import { forgetListTouch, stayInPlace } from './chat-follow'
import { dropDrawerSwipe, initDrawerSwipe } from './drawer-swipe'
import { initEnlargedPage, isEnlarged } from './enlarged-page'
import { clearChatSelection } from './text-selection'

/** Two fingers set the size of the text, one opens and closes the drawer. */
export function initPageGestures(): void {
  // Capturing at the document comes before the listeners of the elements below, and a passive
  // listener could not prevent scrolling.
  const early = { capture: true, passive: false }
  document.addEventListener('touchstart', pinchStart, early)
  document.addEventListener('touchmove', pinchMove, early)
  document.addEventListener('touchend', pinchEnd, early)
  document.addEventListener('touchcancel', pinchEnd, early)
  initDrawerSwipe()
  initEnlargedPage()
}

const bubbleTime = 900

interface Pinch {
  /** It has the class "pinched" while the fingers are on it. */
  area?: Element
  /**
   * Distance and size stay those of the start, so rounding does not add up from move to move.
   */
  distance: number
  size: number
  set(size: number): void
}

let pinch: Pinch | null = null

/** Whose text the fingers are on: its size, and how to change it. */
function pinchedText(target: Element, [one, other]: TouchList): Omit<Pinch, 'distance'> | null {
  if ($('messages').contains(target)) {
    const middle = (one!.clientY + other!.clientY) / 2
    return { size: chatFontSize(), set: size => setChatFont(size, middle) }
  }
  const area = target.closest('#document-reader #reader-content')
  if (area)
    return { area, size: hooks.readerFontSize?.() || 13, set: size => hooks.setReaderFontSize?.(size) }
  if ($('terminal-page').contains(target) && target.closest('#terminal-surface')) {
    return { size: hooks.terminalFontSize?.() || 13, set: size => hooks.setTerminalFontSize?.(size) }
  }
  return null
}

/** What is between the fingers stays where it is, while everything above it grows or shrinks. */
function setChatFont(size: number, middle: number): void {
  // Many small moves round to the same size; they need no new layout.
  if (size === chatFontSize()) return
  if (!isBusy(store.current?.status)) stayInPlace() // else the view may be following an answer
  // The place must be noted before the size changes and restored after it.
  const keepPlace = holdTextAt($('messages'), middle)
  setChatFontSize(size)
  keepPlace()
}

function pinchStart(event: TouchEvent): void {
  const text = event.touches.length === 2 && pinchedText(event.target as Element, event.touches)
  if (!text) return
  forgetListTouch()
  if (isEnlarged() && !$('terminal-page').contains(event.target as Element)) return // a terminal takes all touches
  take(event)
  // The drawer's own touchstart listener no longer gets this event, so the first finger's swipe
  // has to be dropped from here.
  dropDrawerSwipe()
  clearChatSelection()
  hooks.cancelTerminalGesture?.()
  pinch = { ...text, distance: fingerDistance(event.touches) }
  pinch.area?.classList.add('pinched')
  showFontSize(pinch.size)
}

function pinchMove(event: TouchEvent): void {
  if (!pinch) return
  // Also taken when one finger has left: the other must not begin to scroll or swipe.
  take(event)
  if (event.touches.length !== 2) return
  // From 14 px, fingers going from 100 to 150 px apart ask for 21. Fingers that began on one point
  // count as 1 px apart, which avoids a division by zero.
  const wanted = Math.round((pinch.size * fingerDistance(event.touches)) / Math.max(1, pinch.distance))
  const size = Math.max(smallestFont, Math.min(largestFont, wanted))
  pinch.set(size)
  showFontSize(size)
}

function pinchEnd(event: TouchEvent): void {
  if (!pinch) return
  take(event)
  // These are the fingers still down; the pinch lasts until there are none.
  if (event.touches.length) return
  pinch.area?.classList.remove('pinched')
  pinch = null
}

/** Nobody else sees this touch. */
function take(event: TouchEvent): void {
  if (event.cancelable) event.preventDefault()
  event.stopImmediatePropagation()
}

function fingerDistance([one, other]: TouchList): number {
  return one && other ? Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY) : 0
}

let fontBubble: HTMLElement | null = null
let bubbleTimer: ReturnType<typeof setTimeout> | undefined

function showFontSize(size: number): void {
  if (!fontBubble) {
    fontBubble = document.createElement('div')
    fontBubble.className = 'font-size-bubble'
    fontBubble.role = 'status'
    document.body.append(fontBubble)
  }
  fontBubble.textContent = `${size} px`
  // Each new size restarts the time, so the bubble stays as long as the fingers change something.
  clearTimeout(bubbleTimer)
  bubbleTimer = setTimeout(() => {
    fontBubble?.remove()
    fontBubble = null
  }, bubbleTime)
}
