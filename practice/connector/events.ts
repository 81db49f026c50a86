/*
 * Gives each event of a session its number and time, appends it to the session's list and derives
 * the conversation and state from it. emit is the way in: record passes the event to writeDown for
 * the items, to noteRuntimeEvent and, as a patch from stateAfter, to update. spendTokens and
 * rewind first change the session themselves and then emit an event that tells of it.
 */
import type { SessionState, TimelineEvent } from '../../src/shell/types'
import { noteRuntimeEvent } from './runtime/records'
import { tokenUsage } from './runtime/usage'
import { type HostSession, update, type World } from './world'

// What happens in a session: a numbered list of events, and the conversation that they make up.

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
  // The clock counts milliseconds while ago counts seconds, so a session with an ago of 60 lives a
  // minute in the past. The result keeps three decimals.
  return Math.round(world.now() - session.ago * 1_000) / 1_000
}

/** Writes an event into the conversation and the session's record. */
function record(session: HostSession, event: TimelineEvent): void {
  const { threadId } = event.payload
  // An event that names another thread leaves the conversation and state alone, except with the
  // agent claude, but still reaches the runtime's records. One without a thread id belongs to the
  // session.
  const foreign = threadId && threadId !== session.state.thread_id && session.state.agent !== 'claude'
  if (!foreign) writeDown(session, event)
  noteRuntimeEvent(session.runtime, event)
  update(session, foreign ? {} : stateAfter(event))
}

/**
 * Returns only the fields that change. turn_id is named with undefined, not left out, where a turn
 * has ended; events without a case change nothing.
 */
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
      // The order of the spreads matters: an item started at seq 5 and completed at seq 9 keeps
      // _order 5 and its first time, while the newer fields of the payload replace the old ones.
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
  // A delta for an unknown item is dropped. A known item is replaced by a copy, so whoever holds
  // the earlier object sees no change.
  const item = items.get(itemId)
  if (item) items.set(itemId, { ...item, [field]: (item[field] ?? '') + delta })
}

export function spendTokens(world: World, session: HostSession, tokens: number): void {
  // A negative amount shrinks the context but never the total: with 200,000 in context, -150,000
  // leaves 50,000. Growth of the context stops at 248,000.
  const total = session.tokens.total + Math.max(0, tokens)
  const context = Math.min(248_000, session.tokens.context + tokens)
  session.tokens = { total, context }
  emit(world, session, 'thread/tokenUsage/updated', {
    threadId: session.state.thread_id,
    tokenUsage: tokenUsage(world, session),
  })
}

/** Takes back everything from an item on. The history begins a new revision. */
export function rewind(world: World, session: HostSession, itemId: string): void {
  // The Map keeps the order in which items first came, so everything from this position on is
  // later. The id must be among the items.
  const ids = [...session.items.keys()]
  for (const id of ids.slice(ids.indexOf(itemId))) session.items.delete(id)
  const historyRevision = (session.state.history_revision ?? 0) + 1
  emit(world, session, 'thread/conversation/rewound', { historyRevision })
}
