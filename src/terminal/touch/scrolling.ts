import type { Place } from '../../shell/frame/touch/selection-handles'
import { isOnScreen } from '../on-screen'
import { sendInput } from '../sending'
import { type DrawnTerminal, isConnected } from '../terminals'
import { clamp, screenOf } from './cells'

/** Pixels in a millisecond. */
const fastest = 2.5
const slowest = 0.03
/** What is left of the speed after 16 ms. */
const decay = 0.92
/** A frame that came late doesn't make the text jump. */
const longestFrame = 32

const tracksMouse = ({ term }: DrawnTerminal) => term.modes.mouseTrackingMode !== 'none'

/** The program on the server scrolls, not the emulator's own history. */
function scrollsApplication(item: DrawnTerminal): boolean {
  if (item.scrollMode !== 'auto') return item.scrollMode === 'application'
  return tracksMouse(item) || item.term.buffer.active.type === 'alternate'
}

/** Positive lines lead to newer output. */
export function scrollLines(item: DrawnTerminal, lines: number, at: Place): void {
  if (!lines) return
  if (!scrollsApplication(item) || !tracksMouse(item)) item.term.scrollLines(lines)
  else if (isConnected(item)) turnWheel(item, lines, at)
}

/** The emulator makes a report of each notch, in the coding that the program has asked for. All leave as one. */
function turnWheel(item: DrawnTerminal, lines: number, { x, y }: Place): void {
  const { left, right, top, bottom } = screenOf(item.term).getBoundingClientRect()
  const notch = {
    bubbles: true,
    cancelable: true,
    clientX: clamp(x, left + 1, right - 1),
    clientY: clamp(y, top + 1, bottom - 1),
    deltaMode: WheelEvent.DOM_DELTA_LINE,
    deltaY: Math.sign(lines),
  }
  item.scrollBatch = ''
  try {
    for (let count = Math.abs(lines); count; count--)
      item.term.element!.dispatchEvent(new WheelEvent('wheel', notch))
  } finally {
    const reports = item.scrollBatch
    item.scrollBatch = undefined
    if (reports) sendInput(item, reports)
  }
}

interface Release {
  /** Pixels in a millisecond, positive towards newer output. */
  velocity: number
  at: Place
  toLines(pixels: number): number
}

/** Scrolls on after the finger has gone, ever more slowly. Gives what stops it. */
export function fling(item: DrawnTerminal, { velocity, at, toLines }: Release): () => void {
  const { buffer, modes } = item.term
  const application = scrollsApplication(item)
  // When the program ends, wheel reports would be typed into the shell behind it.
  const situation = () =>
    [scrollsApplication(item), item.term.modes.mouseTrackingMode, buffer.active.type].join()
  const began = situation()
  let speed = clamp(velocity, -fastest, fastest)
  let previous = performance.now()
  let frame = application && modes.mouseTrackingMode === 'none' ? 0 : requestAnimationFrame(step)

  function step(now: number): void {
    if (!isOnScreen(item) || !isConnected(item) || item.selectionMode || situation() !== began) return
    const elapsed = clamp(now - previous, 0, longestFrame)
    previous = now
    speed *= decay ** (elapsed / 16)
    const lines = toLines(speed * elapsed)
    const top = buffer.active.viewportY
    scrollLines(item, lines, at)
    const atEnd = !application && lines !== 0 && buffer.active.viewportY === top
    if (Math.abs(speed) > slowest && !atEnd) frame = requestAnimationFrame(step)
  }

  return () => cancelAnimationFrame(frame)
}
