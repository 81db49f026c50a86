import { deadAfter } from '../../src/shell/sync/dead-request'
import type { PageWindow } from './frame'

/** Gives a function after which the requests that a page has begun since count as dead: no test waits so long. */
export function deadRequests(window: PageWindow): () => void {
  const wait = window.setTimeout.bind(window)
  const patient: (() => void)[] = []
  const setTimeout = (run: () => void, ms?: number) => {
    if (ms !== deadAfter) return wait(run, ms)
    patient.push(run)
    return wait(() => {})
  }
  Object.assign(window, { setTimeout })
  return () => {
    for (const giveUp of patient.splice(0)) giveUp()
  }
}
