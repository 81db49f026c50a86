import { hideKeyboard, leaveField } from '../../shell/frame/focus/leave-field'
import type { Place } from '../../shell/frame/touch/selection-handles'
import { isOnScreen } from '../on-screen'
import { focusTerminalInput } from '../page/input'
import { activeItem, type DrawnTerminal } from '../terminals'
import { lineCounter, selectCells, terminalCell } from './cells'
import { hideTerminalContext, openTerminalContext } from './context-toolbar'
import { guardMouse } from './mouse'
import { fling, scrollLines } from './scrolling'
import { clearTerminalSelection } from './selection'

/** The one finger that is being followed, and where it went down. */
interface Gesture extends Place {
  /** Up to here its way has been turned into scrolling. */
  lastY: number
  toLines(pixels: number): number
  /** Of its last move, in px per ms. Positive when it moves up. */
  velocity: number
  time: number
  /** It scrolls or selects, so it is no tap. */
  dragging?: boolean
  /** It has opened the toolbar. */
  held?: boolean
  /** It began in selection mode. */
  selectionTap?: boolean
  /** The cell where its selection began. */
  anchor?: number
}

const holdTime = 500
/** A finger that stays within so many pixels has not moved. */
const reach = 8
/** A finger that has rested this long before it lifts throws nothing. */
const restTime = 90

const placeOf = ({ clientX, clientY }: Touch | MouseEvent): Place => ({ x: clientX, y: clientY })
const hasLeft = (start: Place, { x, y }: Place) => Math.hypot(x - start.x, y - start.y) > reach
const isSideways = (start: Place, { x, y }: Place) => Math.abs(x - start.x) > Math.abs(y - start.y)

/** A second finger has come: the pinch takes over. */
export function cancelTerminalGesture(): void {
  activeItem()?.cancelScroll?.()
  hideTerminalContext()
}

/** Takes all touches from the emulator and the browser: a tap, a drag, a fling and a long press are ours. */
export function attachTerminalTouchScroll(item: DrawnTerminal): void {
  const { term } = item
  const root = term.element!
  const noteTouch = guardMouse(item)
  let gesture: Gesture | undefined
  let holdTimer: ReturnType<typeof setTimeout> | undefined
  let stopFling: (() => void) | undefined

  function cancelScroll(): void {
    clearTimeout(holdTimer)
    stopFling?.()
  }

  /** A touch alone never raises the keyboard. */
  function touched(): void {
    noteTouch()
    term.textarea!.inputMode = 'none'
  }

  function start(event: TouchEvent): void {
    cancelScroll()
    touched()
    hideTerminalContext()
    gesture = undefined
    if (event.touches.length !== 1) return
    event.preventDefault()
    const place = placeOf(event.touches[0]!)
    const selectionTap = item.selectionMode
    const toLines = lineCounter(term)
    gesture = { ...place, lastY: place.y, toLines, velocity: 0, time: event.timeStamp, selectionTap }
    if (!selectionTap) holdTimer = setTimeout(hold, holdTime)
  }

  function hold(): void {
    if (!gesture || gesture.dragging || !isOnScreen(item)) return
    gesture.held = true
    openTerminalContext(item, gesture)
  }

  function move(event: TouchEvent): void {
    if (event.touches.length !== 1) gesture = undefined
    if (!gesture) return
    const place = placeOf(event.touches[0]!)
    if (hasLeft(gesture, place)) clearTimeout(holdTimer)
    if (event.cancelable) event.preventDefault()
    if (gesture.held) return
    if (item.selectionMode) selectTo(gesture, place)
    else if (gesture.dragging || Math.abs(place.y - gesture.y) >= reach) {
      if (!gesture.dragging && isSideways(gesture, place)) gesture = undefined
      else dragTo(gesture, place, event.timeStamp)
    }
  }

  function selectTo(moved: Gesture, place: Place): void {
    moved.anchor ??= terminalCell(term, moved)
    const cell = terminalCell(term, place)
    selectCells(term, Math.min(moved.anchor, cell), Math.max(moved.anchor, cell) + 1)
    beginDrag(moved)
  }

  function dragTo(moved: Gesture, place: Place, now: number): void {
    beginDrag(moved)
    moved.velocity = (moved.lastY - place.y) / Math.max(8, now - moved.time)
    moved.time = now
    scrollTo(moved, place)
  }

  function scrollTo(moved: Gesture, place: Place): void {
    scrollLines(item, moved.toLines(moved.lastY - place.y), place)
    moved.lastY = place.y
  }

  function beginDrag(moved: Gesture): void {
    moved.dragging = true
    if (!root.contains(document.activeElement)) return
    leaveField() // at a desk, too: it is a finger that scrolls
    hideKeyboard()
  }

  function end(event: TouchEvent): void {
    const ended = gesture
    gesture = undefined
    clearTimeout(holdTimer)
    if (event.cancelable) event.preventDefault()
    noteTouch()
    if (!ended || ended.held) return
    if (item.selectionMode) {
      if (ended.selectionTap && !ended.dragging) clearTerminalSelection(item)
      return
    }
    // A busy page may hear of a quick swipe only when it ends.
    const place = placeOf(event.changedTouches[0]!)
    if (hasLeft(ended, place)) {
      if (!isSideways(ended, place)) scrollTo(ended, place)
      beginDrag(ended)
    }
    if (!ended.dragging) {
      if (!event.touches.length) focusTerminalInput(item)
    } else if (event.timeStamp - ended.time < restTime) {
      stopFling = fling(item, { ...ended, at: { x: ended.x, y: ended.lastY } })
    }
  }

  function cancel(): void {
    gesture = undefined
    cancelScroll()
  }

  function openMenu(event: MouseEvent): void {
    event.preventDefault()
    cancelScroll()
    if (gesture) gesture.held = true
    openTerminalContext(item, placeOf(event))
  }

  /** Nobody else sees these events. */
  function take<Type extends keyof HTMLElementEventMap>(
    type: Type,
    handle: (event: HTMLElementEventMap[Type]) => void,
  ): void {
    const listener = (event: HTMLElementEventMap[Type]) => {
      event.stopImmediatePropagation()
      handle(event)
    }
    root.addEventListener(type, listener, { capture: true, passive: type === 'touchcancel' })
  }

  function press(event: PointerEvent): void {
    if (event.pointerType !== 'touch') return
    event.preventDefault()
    touched()
  }

  item.cancelScroll = cancelScroll
  root.addEventListener('pointerdown', press, true)
  take('touchstart', start)
  take('touchmove', move)
  take('touchend', end)
  take('touchcancel', cancel)
  take('contextmenu', openMenu)
}
