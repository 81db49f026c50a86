const news = new EventTarget()
let reached = true

/** The loops say how their last round went. Other requests don't: they may fail for reasons of their own. */
export function noteReach(answered: boolean): void {
  if (answered === reached) return
  reached = answered
  news.dispatchEvent(new Event('change'))
}

/** Calls back when the active server's connector stops answering, and when it answers again. */
export function onReachChange(listener: (reached: boolean) => void, signal?: AbortSignal): void {
  news.addEventListener('change', () => listener(reached), { signal })
}
