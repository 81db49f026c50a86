import type {
  EventBatch,
  HistoryPage,
  SessionState,
  TimelineEvent,
  TimelineItem,
} from '../../src/shell/types'
import { queueRows } from './queue'
import { openRequests } from './requests'
import { type Answers, type HostSession, pause, sessionOf, sessionState, update, type World } from './world'

// What happens in a session: a numbered list of events, and the conversation that they make up.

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
    if (wait && after === session.seq) await news(session, wait, signal)
    return eventBatch(world, session, after, limit)
  },
}

export function emit(
  world: World,
  session: HostSession,
  method: string,
  payload: object = {},
): TimelineEvent {
  const event = { seq: ++session.seq, method, payload, created: sessionTime(world, session) }
  session.events.push(event)
  record(session, event)
  return event
}

/** Unix seconds. */
export function sessionTime(world: World, session: HostSession): number {
  return Math.round(world.now() - session.ago * 1_000) / 1_000
}

/** Writes an event into the conversation and the session's record. */
function record(session: HostSession, event: TimelineEvent): void {
  const { threadId } = event.payload
  const foreign = threadId && threadId !== session.state.thread_id && session.state.agent !== 'claude'
  if (!foreign) writeDown(session, event)
  update(session, foreign ? {} : stateAfter(event))
}

function stateAfter({ seq, method, payload, created }: TimelineEvent): Partial<SessionState> {
  const updated = Math.floor(created)
  switch (method) {
    case 'turn/started':
      return { status: 'running', turn_id: payload.turn?.id, updated }
    case 'turn/completed':
      return { status: payload.turn?.status ?? 'completed', turn_id: undefined, completion_seq: seq, updated }
    case 'thread/conversation/rewound':
    case 'thread/history/synced':
      return { history_revision: payload.historyRevision, updated }
    case 'connection/closed':
      return { status: 'disconnected', connection_alive: false, turn_id: undefined, updated }
    case 'session/ready':
      return { status: 'idle', connection_alive: true, updated }
    default:
      return {}
  }
}

function writeDown(session: HostSession, { seq, method, payload, created }: TimelineEvent): void {
  switch (method) {
    case 'item/started':
    case 'item/completed': {
      const old = session.items.get(payload.item.id)
      const completed = method === 'item/completed'
      const turnId = payload.turnId ?? old?.turnId
      session.items.set(payload.item.id, {
        _order: seq,
        sentAt: created,
        ...old,
        ...payload.item,
        turnId,
        completed,
      })
      break
    }
    case 'item/agentMessage/delta':
    case 'item/plan/delta':
      extend(session, payload, 'text')
      break
    case 'item/commandExecution/outputDelta':
      extend(session, payload, 'aggregatedOutput')
      break
    case 'item/reasoning/summaryTextDelta':
      extend(session, payload, 'liveText')
      break
    case 'thread/items/retracted':
      for (const id of payload.itemIds) {
        session.items.delete(id)
        session.withdrawn.add(id)
      }
      break
    case 'thread/goal/updated':
      session.goal = payload.goal
      break
    case 'thread/goal/cleared':
      session.goal = null
      break
    case 'session/ready':
      session.startedWith = { promptSuggestions: Boolean(session.state.claude_prompt_suggestions) }
      break
    case 'turn/completed':
    case 'connection/closed':
      session.requests = [] // nobody waits for the answers any more
  }
}

function extend(
  { items }: HostSession,
  { itemId, delta }: { itemId: string; delta: string },
  field: 'text' | 'aggregatedOutput' | 'liveText',
): void {
  const item = items.get(itemId)
  if (item) items.set(itemId, { ...item, [field]: (item[field] ?? '') + delta })
}

export function spendTokens(world: World, session: HostSession, tokens: number): void {
  const total = session.tokens.total + Math.max(0, tokens)
  const context = Math.min(248_000, session.tokens.context + tokens)
  session.tokens = { total, context }
  emit(world, session, 'thread/tokenUsage/updated', {
    threadId: session.state.thread_id,
    tokenUsage: {
      modelContextWindow: 272_000,
      last: { totalTokens: context },
      total: { totalTokens: total },
    },
  })
}

/** Takes back everything from an item on. The history begins a new revision. */
export function rewind(world: World, session: HostSession, itemId: string): void {
  const ids = [...session.items.keys()]
  for (const id of ids.slice(ids.indexOf(itemId))) session.items.delete(id)
  const historyRevision = (session.state.history_revision ?? 0) + 1
  emit(world, session, 'thread/conversation/rewound', { historyRevision })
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

function historyPage(world: World, session: HostSession, before: number, limit: number): HistoryPage {
  const order = (item?: TimelineItem) => item?._order ?? 0
  const older = [...session.items.values()].filter(item => !before || order(item) < before)
  const items = older.slice(-limit)
  const rest = older.length - items.length
  const from = order(older[rest - 1])
  const stateEvents = session.events.filter(
    ({ seq, method }) => stateMethods.has(method) && seq > from && (!before || seq < before),
  )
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
    if (event.seq > upTo) break
    if (lastingMethods.has(event.method)) latest.set(event.method, event)
  }
  return [...latest.values()].sort((one, other) => one.seq - other.seq)
}

function eventBatch(world: World, session: HostSession, after: number, limit: number): EventBatch {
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
  const changed = new AbortController()
  const wake = () => changed.abort()
  session.waiting.add(wake)
  try {
    await pause(ms, signal ? AbortSignal.any([signal, changed.signal]) : changed.signal)
  } catch {
    signal?.throwIfAborted()
  } finally {
    session.waiting.delete(wake)
  }
}
