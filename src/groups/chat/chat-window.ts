import type { OlderBatch } from '../group-host'
import type { GroupMessage, GroupState, GroupWorkRow } from '../types'

// The messages that a page holds: one unbroken run that ends at the newest.

export const maxMessages = 200
const batchSize = 50
const maxSnapshotLength = 500_000

export interface ChatWindow {
  /** Its messages are those on screen, oldest first; `has_more` speaks of what lies before them. */
  state: GroupState
  /** The rows of the snapshot just above them, not yet shown. */
  cachedOlder: GroupMessage[]
  /** The host has rows before those too. */
  cacheBoundaryMore?: boolean
}

/** The first paint needs only the last rows. */
export function windowOfSnapshot(snapshot: GroupState): ChatWindow {
  const rows = joined(snapshot.messages).slice(-maxMessages)
  const cachedOlder = rows.slice(0, -batchSize)
  const has_more = snapshot.has_more || cachedOlder.length > 0
  return {
    state: { ...snapshot, messages: rows.slice(-batchSize), has_more },
    cachedOlder,
    cacheBoundaryMore: snapshot.has_more,
  }
}

/** What the next sync asks for; nothing where the host, or what is held, allows only a full read. */
export function syncPosition(state?: GroupState): { after: number; visibleFrom: number } | undefined {
  const after = Number(state?.cursor)
  if (state?.sync_version !== 1 || !Number.isSafeInteger(after) || after < 0) return undefined
  return { after, visibleFrom: state.messages[0]?.seq ?? 0 }
}

export function mergeLatest(held: ChatWindow | undefined, reply: GroupState): ChatWindow {
  const fresh = joined(reply.messages)
  if (held && reply.incremental) {
    return fitted(held, reply, joined(held.state.messages, fresh), held.state.has_more)
  }
  const first = fresh[0]?.seq
  const last = held?.state.messages.at(-1)?.seq ?? Number.NEGATIVE_INFINITY
  // More has come than one read carries: joined, the rows between would be missing for good.
  if (!held || reply.reset || first === undefined || (reply.has_more && first > last + 1)) {
    return fitted({ cachedOlder: [] }, reply, fresh, reply.has_more)
  }
  const above = held.state.messages.filter(({ seq }) => seq < first)
  return fitted(held, reply, joined(above, fresh), above.length ? held.state.has_more : reply.has_more)
}

/** The next older rows, where the snapshot has them. */
export function cachedBatch({ cachedOlder, cacheBoundaryMore }: ChatWindow): OlderBatch | undefined {
  if (!cachedOlder.length) return undefined
  return {
    messages: cachedOlder.slice(-batchSize),
    has_more: cachedOlder.length > batchSize || cacheBoundaryMore,
  }
}

/** Takes the rows before `before`. A window that begins elsewhere by now would get a hole, and stays. */
export function withOlder(held: ChatWindow, batch: OlderBatch, before: number): ChatWindow {
  const { state } = held
  if (state.messages[0]?.seq !== before) return held
  return fitted(held, state, joined(batch.messages, state.messages), batch.has_more)
}

function fitted(
  cache: Omit<ChatWindow, 'state'>,
  state: GroupState,
  rows: GroupMessage[],
  more?: boolean,
): ChatWindow {
  const cut = rows.length > maxMessages
  const first = rows[0]?.seq ?? 0
  return {
    state: { ...state, messages: rows.slice(-maxMessages), has_more: cut || Boolean(more) },
    cachedOlder: cut || !more ? [] : cache.cachedOlder.filter(({ seq }) => seq < first),
    cacheBoundaryMore: cache.cacheBoundaryMore,
  }
}

/** One row for each id, the later winning, oldest first. */
function joined(...lists: GroupMessage[][]): GroupMessage[] {
  return [...new Map(lists.flat().map(row => [row.id, row])).values()].sort(
    (one, other) => one.seq - other.seq,
  )
}

/** What the device keeps of a group. Who works and what waits would be stale, and is left out. */
export function snapshotOf(id: string, { state, cachedOlder, cacheBoundaryMore }: ChatWindow) {
  const rows = [...cachedOlder, ...state.messages]
  let length = 0
  const tooMuch = rows.findLastIndex(row => (length += JSON.stringify(row).length) > maxSnapshotLength)
  const messages = rows.slice(tooMuch + 1).slice(-maxMessages)
  return {
    id,
    name: state.name,
    paused: state.paused,
    // Where even the newest row is too long to keep, there is nothing to go on from.
    cursor: messages.length || !rows.length ? state.cursor : undefined,
    sync_version: state.sync_version,
    members: state.members.map(({ id, name, agent, model, color, session_id }) => ({
      id,
      name,
      agent,
      model,
      color,
      session_id,
    })),
    messages,
    has_more:
      messages.length < rows.length || Boolean(cachedOlder.length ? cacheBoundaryMore : state.has_more),
    deliveries: [],
    alerts: [],
    work: [],
  }
}

/** The host counts the user's own messages too. */
export function latestSeq({ messages }: GroupState): number {
  return messages.at(-1)?.seq ?? 0
}

/** One row for each member: what it is doing, else the last thing that waits for it. */
export function groupWorkRows(work: GroupWorkRow[]): GroupWorkRow[] {
  const rows = new Map<string, GroupWorkRow>()
  for (const row of work) {
    if ((rows.get(row.member_id)?.status ?? 'queued') === 'queued') rows.set(row.member_id, row)
  }
  return [...rows.values()]
}
