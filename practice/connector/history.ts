/*
 * Serves a session's conversation as pages read backwards, and the events after a cursor as
 * batches that can be waited for. Item order and event `seq` share one scale, which lets a history
 * page pick the state events that belong to its stretch. The page's `cursor` is where a reader
 * goes on with events, and `historyRequired` sends it back to the history when the kept events
 * can't serve it.
 */
import { pause } from '../../src/shell/pause'
import type { EventBatch, HistoryPage, TimelineEvent, TimelineItem } from '../../src/shell/types'
import { queueRows } from './queue'
import { openRequests } from './requests'
import { type Answers, type HostSession, sessionOf, sessionState, type World } from './world'

// What the app reads of a session: pages of its conversation, and the events since.

export const eventAnswers: Answers = {
  'GET /sessions/:sid/history': (world, { params, query }) =>
    historyPage(
      world,
      sessionOf(world, params.sid),
      Number(query.get('before') ?? 0),
      Number(query.get('limit') ?? 100),
    ),

  'GET /sessions/:sid/events': async (world, { params, query, signal }) => {
    const session = sessionOf(world, params.sid)
    const after = Number(query.get('after') ?? 0)
    const limit = Math.min(500, Number(query.get('limit') ?? 500))
    const wait = Number(query.get('wait_ms') ?? 0)
    // Only a reader that is up to date waits; one that is behind gets its events at once.
    if (wait && after === session.seq) await news(session, wait, signal)
    return eventBatch(world, session, after, limit)
  },
}

/** Plan, usage and goal hold on until the next such event. */
const lastingMethods = new Set([
  'turn/plan/updated',
  'thread/tokenUsage/updated',
  'thread/goal/updated',
  'thread/goal/cleared',
])
/** Events that rebuild what stands beside the conversation. */
const stateMethods = new Set([...lastingMethods, 'turn/started', 'turn/completed'])

/**
 * Take items of order 3, 8, 15 and 21 with a limit of 2. The first page holds 15 and 21, `from` is
 * 8 and `before` is 15. Asking again with 15 gives 3 and 8, with nothing left over, so `from` is
 * 0.
 */
function historyPage(world: World, session: HostSession, before: number, limit: number): HistoryPage {
  const order = (item?: TimelineItem) => item?._order ?? 0
  const older = [...session.items.values()].filter(item => !before || order(item) < before)
  const items = older.slice(-limit)
  const rest = older.length - items.length
  const from = order(older[rest - 1])
  // Starts right after the last item left out, so that state changes between that item and the
  // page's first aren't lost.
  const stateEvents = session.events.filter(
    ({ seq, method }) => stateMethods.has(method) && seq > from && (!before || seq < before),
  )
  // Only the newest page, asked for without `before`, also gets the lasting state from earlier on.
  return {
    session: sessionState(session),
    historyRevision: session.state.history_revision,
    items,
    stateEvents: before ? stateEvents : [...latestState(session, from), ...stateEvents],
    withdrawnItemIds: [...session.withdrawn],
    cursor: session.seq,
    requests: openRequests(session),
    queue: queueRows(session),
    before: order(items[0]),
    hasMore: rest > 0,
    nativeHistory: session.nativeHistory,
    serverTime: world.now() / 1_000,
  }
}

/** What was told last before the newest page. */
function latestState({ events }: HostSession, upTo: number): TimelineEvent[] {
  const latest = new Map<string, TimelineEvent>()
  for (const event of events) {
    // Relies on the events being kept in rising `seq`.
    if (event.seq > upTo) break
    if (lastingMethods.has(event.method)) latest.set(event.method, event)
  }
  // A replaced Map entry keeps its old place, so the order must be restored: plan at 2, usage at 5
  // and plan at 9 leave 9 before 5.
  return [...latest.values()].sort((one, other) => one.seq - other.seq)
}

function eventBatch(world: World, session: HostSession, after: number, limit: number): EventBatch {
  // `forgotten` counts the events dropped from the front, and `seq` rises by one. With 100
  // forgotten, a reader at 120 starts at index 20, which is event 121.
  const first = Math.max(0, after - session.forgotten)
  return {
    session: sessionState(session),
    events: session.events.slice(first, first + limit),
    requests: openRequests(session),
    queue: queueRows(session),
    historyRequired: after < session.forgotten || after > session.seq,
    historyRevision: session.state.history_revision,
    serverTime: world.now() / 1_000,
  }
}

/** Waits until something changes in the session, at most `ms`. */
async function news(session: HostSession, ms: number, signal?: AbortSignal): Promise<void> {
  // A change in the session ends the pause early by aborting it, along with the caller's own
  // signal if there is one.
  const changed = new AbortController()
  const wake = () => changed.abort()
  session.waiting.add(wake)
  try {
    await pause(ms, signal ? AbortSignal.any([signal, changed.signal]) : changed.signal)
  } catch {
    // A wake also lands here and counts as success; only the caller's abort is thrown on.
    signal?.throwIfAborted()
  } finally {
    // Removed on every way out, so that a timed-out wait leaves no callback behind.
    session.waiting.delete(wake)
  }
}
