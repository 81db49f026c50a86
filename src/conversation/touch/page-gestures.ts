import { $ } from '../../shell/frame/elements'
import { showSidebar } from '../../shell/frame/views'
import { hooks } from '../../shell/hooks'
import { hideKeyboard, readPreference, writePreference } from '../../shell/host'
import { store } from '../../shell/store'
import { holdReadingPlace } from '../../shell/sync/reading-place'
import { forgetListTouch } from './chat-follow'
import { clearChatSelection } from './text-selection'

/** Two fingers set the size of the text, one opens and closes the drawer. */
export function initPageGestures(): void {
  const early = { capture: true, passive: false }
  document.addEventListener('touchstart', pinchStart, early)
  document.addEventListener('touchmove', pinchMove, early)
  document.addEventListener('touchend', pinchEnd, early)
  document.addEventListener('touchcancel', pinchEnd, early)

  document.addEventListener('touchstart', swipeStart, { passive: true })
  document.addEventListener('touchmove', swipeMove, early)
  document.addEventListener('touchend', swipeEnd, { passive: true })
  document.addEventListener('touchcancel', dropDrawerSwipe, { passive: true })
}

// Pinch

const smallestFont = 10
const largestFont = 28
const bubbleTime = 900

interface Pinch {
  distance: number
  size: number
  set(size: number): void
}

let pinch: Pinch | null = null

/** Whose text the fingers are on: its size, and how to change it. */
function pinchedText(target: Element): Omit<Pinch, 'distance'> | null {
  if ($('messages').contains(target)) {
    return { size: Number(readPreference('chatSize', 14)) || 14, set: setChatFont }
  }
  if ($('document-reader').contains(target) && target.closest('#reader-content')) {
    return { size: hooks.readerFontSize?.() || 13, set: size => hooks.setReaderFontSize?.(size) }
  }
  if ($('terminal-page').contains(target) && target.closest('#terminal-surface')) {
    return { size: hooks.terminalFontSize?.() || 13, set: size => hooks.setTerminalFontSize?.(size) }
  }
  return null
}

/** What is being read stays where it is, while everything above it grows or shrinks. */
function setChatFont(size: number): void {
  if (size === readPreference('chatSize', 14)) return
  const keepPlace = holdReadingPlace()
  writePreference('chatSize', String(size))
  document.documentElement.style.setProperty('--chat-font-size', `${size}px`)
  keepPlace()
}

function pinchStart(event: TouchEvent): void {
  const text = event.touches.length === 2 && pinchedText(event.target as Element)
  if (!text) return
  take(event)
  dropDrawerSwipe()
  forgetListTouch()
  clearChatSelection()
  hooks.cancelTerminalGesture?.()
  pinch = { ...text, distance: fingerDistance(event.touches) }
  showFontSize(pinch.size)
}

function pinchMove(event: TouchEvent): void {
  if (!pinch) return
  take(event)
  if (event.touches.length !== 2) return
  const wanted = Math.round((pinch.size * fingerDistance(event.touches)) / Math.max(1, pinch.distance))
  const size = Math.max(smallestFont, Math.min(largestFont, wanted))
  pinch.set(size)
  showFontSize(size)
}

function pinchEnd(event: TouchEvent): void {
  if (!pinch) return
  take(event)
  if (!event.touches.length) pinch = null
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
  clearTimeout(bubbleTimer)
  bubbleTimer = setTimeout(() => {
    fontBubble?.remove()
    fontBubble = null
  }, bubbleTime)
}

// Drawer

/** A finger must have moved so far before it is clear where it goes, in px. */
const decision = 8
const shortestSwipe = 48
/** A swipe is so much longer than it is high. */
const flatness = 1.3

const swipeAreas = '#home, #messages, #group-chat-page, .topbar'
/** What a finger moves sideways by itself, and where it writes. */
const sidewaysParts =
  'input, textarea, select, [contenteditable], .quick-tools, .filter-tabs, .bottom-nav, ' +
  'pre, table, .md-block, .md-table-scroll, .md-diagram, .math-block, .math-inline'

interface DrawerSwipe {
  x: number
  y: number
  /** The drawer was open. */
  open: boolean
  sideways: boolean
}

let swipe: DrawerSwipe | null = null

/** The finger has found something else to do. */
export function dropDrawerSwipe(): void {
  swipe = null
}

function swipeStart({ touches, target }: TouchEvent): void {
  swipe = null
  const finger = touches[0]
  const drawerView = store.appView === 'home' || store.appView === 'chat'
  if (!finger || touches.length > 1 || !drawerView || $<HTMLDialogElement>('modal').open) return
  const touched = target as Element
  const open = $('sidebar').classList.contains('open')
  const own = touched.closest(sidewaysParts) && !touched.closest('.ssh-preview')
  const begins = open ? touched.closest('#sidebar, #shade') : touched.closest(swipeAreas) && !own
  if (begins) swipe = { x: finger.clientX, y: finger.clientY, open, sideways: false }
}

function swipeMove(event: TouchEvent): void {
  const finger = event.touches[0]
  if (!swipe || !finger || event.touches.length > 1) return
  if (!swipe.sideways) {
    const across = Math.abs(finger.clientX - swipe.x)
    const along = Math.abs(finger.clientY - swipe.y)
    if (across <= decision && along <= decision) return
    if (along >= across) swipe = null
    if (across < flatness * along || !swipe) return
    swipe.sideways = true
  }
  if (event.cancelable) event.preventDefault() // the page must not scroll along
}

function swipeEnd({ changedTouches }: TouchEvent): void {
  const ended = swipe
  swipe = null
  const finger = changedTouches[0]
  if (!ended || !finger) return
  const across = finger.clientX - ended.x
  const along = Math.abs(finger.clientY - ended.y)
  if (Math.abs(across) < shortestSwipe || Math.abs(across) < flatness * along) return
  if (ended.open !== across < 0) return
  if (!ended.open) hideKeyboard()
  showSidebar(!ended.open)
}
