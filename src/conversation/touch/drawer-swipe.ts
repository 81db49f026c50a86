import { $ } from '../../shell/frame/elements'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { showSidebar } from '../../shell/frame/views'
import { store } from '../../shell/store'
import { isEnlarged } from './enlarged-page'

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

/** One finger opens and closes the drawer. */
export function initDrawerSwipe(): void {
  document.addEventListener('touchstart', swipeStart, { passive: true })
  document.addEventListener('touchmove', swipeMove, { capture: true, passive: false })
  document.addEventListener('touchend', swipeEnd, { passive: true })
  document.addEventListener('touchcancel', dropDrawerSwipe, { passive: true })
}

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
  const begins = open
    ? touched.closest('#sidebar, #shade')
    : !isEnlarged() && touched.closest(swipeAreas) && !own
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
