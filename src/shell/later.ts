// Work that can wait, so that it doesn't hold up what the person is looking at.

/** Lets the frame that is being made reach the screen first. In the background it waits for the app's return. */
export function afterPaint(work: () => void): void {
  requestAnimationFrame(() => setTimeout(work))
}

/** A pause between two frames is shorter than this, in ms. */
const rest = 20
const patience = 1_500

/** Puts off work that would cost a frame until nothing on the page moves, for a second and a half at most. */
export function whenAtRest(work: () => void): void {
  if (!('requestIdleCallback' in globalThis)) {
    setTimeout(work, 200)
    return
  }
  const due = performance.now() + patience
  const wait = () => requestIdleCallback(look, { timeout: Math.max(1, due - performance.now()) })
  const look = (idle: IdleDeadline) =>
    idle.timeRemaining() > rest || performance.now() >= due ? work() : wait()
  wait()
}
