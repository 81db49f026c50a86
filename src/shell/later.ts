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
