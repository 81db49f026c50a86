import { store } from '../store'

let started = 0

/** Begins a round of the poll, in place of any that is on its way, and gives its number. */
export function beginRound(): number {
  store.polling = true
  started = performance.now()
  return ++store.pollRevision
}

/** How long the round has been on its way, in ms. */
export function roundTime(): number {
  return performance.now() - started
}

/** Gives up the round on its way, so that the next one can start at once. */
export function orphanPoll(): void {
  store.pollRevision++
  store.polling = false
}

/** Keeps new rounds back until `store.polling` is cleared. */
export function holdPoll(): void {
  beginRound()
}
