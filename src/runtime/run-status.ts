import { isRunning, store } from '../shell/store'

/** The run has ended badly, or for good. */
export function hasStopped(status: string): boolean {
  return ['interrupted', 'failed', 'error', 'disconnected', 'archived'].includes(status)
}

const outcomes = ['completed', 'interrupted', 'failed', 'error', 'disconnected']

/** What the open session does. The events tell of a turn's end before the session's record does. */
export function chatRunStatus(): string {
  const { current } = store
  if (!current) return ''
  const { id, status, turn_id: turnId } = current
  const timing = store.turnTimes.get(id)
  if (!isRunning(status) || !timing || timing.end === null || store.pendingTurnTimes.has(id)) return status
  if (turnId && turnId !== timing.turnId) return status
  const outcome = store.turnMetrics.get(timing.turnId)?.status ?? ''
  return outcomes.includes(outcome) ? outcome : status
}
