import type { PendingTurnTiming, TimelineEvent, TurnMetric, TurnTiming } from '../types'

// When each turn began and ended. The host may repeat events: what is older than a known timing changes nothing.

/** The part of the store that keeps time. */
export interface Clocks {
  turnTimes: Map<string, TurnTiming>
  turnMetrics: Map<string, TurnMetric>
  pendingTurnTimes: Map<string, PendingTurnTiming>
  timingSyncPending: Set<string>
  finishedTurns: Set<string>
}

/** The device's own start time gives way once the host tells of the turn that was asked for. */
function dropPending(clocks: Clocks, sid: string, seq: number, turnId: string): void {
  const pending = clocks.pendingTurnTimes.get(sid)
  if (pending && seq > pending.after && pending.previousTurnId !== turnId) clocks.pendingTurnTimes.delete(sid)
}

export function turnStarted(clocks: Clocks, sid: string, { seq, payload, created }: TimelineEvent): void {
  const { id: turnId, startedAt } = payload.turn
  clocks.timingSyncPending.delete(sid)
  dropPending(clocks, sid, seq, turnId)
  const latest = clocks.turnTimes.get(sid)
  const old = clocks.turnMetrics.get(turnId)
  if ((latest && seq < latest.seq) || (old && seq <= old.seq)) return
  clocks.turnTimes.set(sid, { turnId, start: (startedAt || created) * 1_000, end: null, seq })
}

export function turnCompleted(clocks: Clocks, sid: string, event: TimelineEvent, tokens: number): void {
  const { seq, created } = event
  const { id: turnId, startedAt, completedAt, durationMs, status } = event.payload.turn
  dropPending(clocks, sid, seq, turnId)
  clocks.finishedTurns.add(turnId)
  const old = clocks.turnMetrics.get(turnId)
  if (old && seq < old.seq) return

  const latest = clocks.turnTimes.get(sid)
  const known = latest && latest.turnId === turnId ? latest.start : created * 1_000
  const start = startedAt ? startedAt * 1_000 : known
  const end = durationMs == null ? (completedAt || created) * 1_000 : start + durationMs
  const timing = { turnId, start, end, seq }
  clocks.turnMetrics.set(turnId, { ...timing, status, tokens })
  if (!latest || latest.seq <= seq) clocks.turnTimes.set(sid, timing)
}

/** A failure ends the turn that runs. */
export function turnFailed(
  clocks: Clocks,
  sid: string,
  { seq, method, payload, created }: TimelineEvent,
  runningTurn?: string,
): void {
  const { turnId } = payload
  const pending = clocks.pendingTurnTimes.get(sid)
  if (pending && seq > pending.after && (!turnId || turnId === runningTurn))
    clocks.pendingTurnTimes.delete(sid)

  const latest = clocks.turnTimes.get(sid)
  if (!latest || latest.end !== null || (turnId && turnId !== latest.turnId) || seq < latest.seq) return
  const end = Math.max(latest.start, created * 1_000)
  clocks.turnTimes.set(sid, { ...latest, end })
  const status = method === 'connection/closed' ? 'disconnected' : 'error'
  clocks.turnMetrics.set(latest.turnId, { ...latest, end, seq, status })
}
