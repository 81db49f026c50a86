import { cdp } from 'vitest/browser'

/** A finger on the screen. Distances are in the app's own pixels. */
export interface Finger {
  move(byX: number, byY: number): Promise<void>
  lift(): Promise<void>
}

interface Point {
  id: number
  x: number
  y: number
}

/** The browser makes the click after the touch has ended. One that has not come by then was swallowed. */
const clickDelay = 2_000

/** The browser counts a touch so soon after a tap, and so near it, as the second half of a double tap. */
const doubleTap = { ms: 420, px: 24 }

let lastTap = { x: 0, y: 0, time: -Infinity }
const fingers = new Map<number, Point>()
let lastFinger = 0

type TouchType = 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel'

const browser = () => cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> }

async function send(type: TouchType): Promise<void> {
  const touchPoints = type === 'touchStart' || type === 'touchMove' ? [...fingers.values()] : []
  await browser().send('Input.dispatchTouchEvent', { type, touchPoints })
}

/** Whether a touch at a point of a frame's viewport would now make a double tap of the last one. */
export function wouldDouble(frame: Window, x: number, y: number): boolean {
  const { left, top, scale } = placeOf(frame)
  const distance = Math.hypot(left + x * scale - lastTap.x, top + y * scale - lastTap.y)
  return distance < doubleTap.px && performance.now() - lastTap.time < doubleTap.ms
}

/** Puts a finger down at a point of a frame's viewport. A second one makes a pinch. */
export function touch(frame: Window, x: number, y: number): Finger {
  const id = ++lastFinger
  const { left, top, scale } = placeOf(frame)
  const point = { id, x: left + x * scale, y: top + y * scale }
  fingers.set(id, point)
  // Not awaited here: on a busy machine, a round trip before the first move would make a long press.
  const down = send('touchStart')
  return {
    async move(byX, byY) {
      point.x += byX * scale
      point.y += byY * scale
      await Promise.all([down, send('touchMove')])
    },
    async lift() {
      fingers.delete(id)
      await Promise.all([down, send(fingers.size ? 'touchMove' : 'touchEnd')])
      lastTap = { ...point, time: performance.now() }
    },
  }
}

/** Touches a point and lets go, and waits until the page has had the click, if it lets one come. */
export async function tapAt(frame: Window, x: number, y: number): Promise<void> {
  const events: Event[] = []
  const note = (event: Event) => events.push(event)
  const types = ['touchstart', 'touchend', 'click', 'pagehide']
  for (const type of types) frame.addEventListener(type, note, { capture: true, passive: true })
  const allowHolds = delayHolds(frame)

  const { left, top, scale } = placeOf(frame)
  const id = ++lastFinger
  const point = { id, x: left + x * scale, y: top + y * scale }
  fingers.set(id, point)
  const down = send('touchStart')
  fingers.delete(id)
  // Both leave together: on a busy machine, a round trip between them would make a long press.
  await Promise.all([down, send(fingers.size ? 'touchMove' : 'touchEnd')])
  lastTap = { ...point, time: performance.now() }

  const ended = () => events.some(event => event.defaultPrevented || !event.type.startsWith('touch'))
  const end = performance.now() + clickDelay
  while (!ended() && performance.now() < end) await new Promise(requestAnimationFrame)
  if (frame.closed) return
  for (const type of types) frame.removeEventListener(type, note, { capture: true })
  allowHolds()
}

/** The browser may stand still in the middle of a tap: the timers by which a page knows a long press wait for that. */
function delayHolds(frame: Window): () => void {
  const { setTimeout } = frame
  const end = new AbortController()
  const options = { capture: true, passive: true, signal: end.signal }
  const later: typeof setTimeout = (work, ms = 0, ...args) => setTimeout(work, ms + clickDelay, ...args)
  frame.addEventListener('pointerdown', () => (frame.setTimeout = later), options)
  frame.addEventListener('pointerup', () => (frame.setTimeout = setTimeout), options)
  return () => {
    end.abort()
    frame.setTimeout = setTimeout
  }
}

/** The second half says itself that it is one: on a busy machine it would come too late to count. */
export async function doubleTapAt(frame: Window, x: number, y: number): Promise<void> {
  await tapAt(frame, x, y)
  for (const type of ['mousePressed', 'mouseReleased'])
    await mouseAt(frame, x, y, type, { button: 'left', clickCount: 2 })
}

/** A mouse at a point of a frame's viewport: 'mousePressed', 'mouseMoved' or 'mouseReleased'. */
export async function mouseAt(frame: Window, x: number, y: number, type: string, button: object) {
  const { left, top, scale } = placeOf(frame)
  const place = { x: left + x * scale, y: top + y * scale }
  await browser().send('Input.dispatchMouseEvent', { type, ...place, ...button })
}

/** Lifts what an earlier test has left on the screen: the browser would count it to the next touch. */
export async function liftAll(): Promise<void> {
  fingers.clear()
  await send('touchCancel').catch(() => {}) // there may be none
}

/** Where a frame stands on the browser's page: the test runner shrinks its own frame to fit the window. */
function placeOf(frame: Window): { left: number; top: number; scale: number } {
  const element = frame.frameElement as HTMLElement | null
  if (!element) return { left: 0, top: 0, scale: 1 }
  const outer = placeOf(element.ownerDocument.defaultView!)
  const { left, top, width } = element.getBoundingClientRect()
  return {
    left: outer.left + left * outer.scale,
    top: outer.top + top * outer.scale,
    scale: (outer.scale * width) / element.offsetWidth,
  }
}
