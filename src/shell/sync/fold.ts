/*
 * Turns the host's events into the state of the open conversation: items, notes, plan, usage,
 * goal, queue and turn times. An event first passes through the switch, which changes the part it
 * concerns; then `settleItem` gives the item it names a place and a time. Notes on retries and
 * lost connections are also listed in `passingNotes`, from which `clearNotes` later removes them.
 * Records and outbox entries are replaced by new objects rather than changed in place, while the
 * maps that hold them stay the same.
 */
import type { Store } from '../store'
import type { OutboxEntry, TimelineEvent, TimelineItem } from '../types'
import { usableItem } from './replies'
import { messageSentTime } from './sending/sent-time'
import { turnCompleted, turnFailed, turnStarted } from './turn-timing'

/** What the fold reads and changes: the open conversation's own records, and nothing else. */
export type OpenConversation = Pick<
  Store,
  | 'current'
  | 'records'
  | 'withdrawnItemIds'
  | 'passingNotes'
  | 'finishedTurns'
  | 'turnTimes'
  | 'turnMetrics'
  | 'pendingTurnTimes'
  | 'timingSyncPending'
  | 'plan'
  | 'usage'
  | 'goal'
  | 'messageQueue'
>

/** What others must hear after an event. */
export interface Folded {
  /** The item that the event names, as it stands now. */
  item?: TimelineItem
  /** A message left the queue. */
  queue?: boolean
}

/**
 * Types whose start counts as a sign of life. A user message isn't among them, as it says nothing
 * about the agent.
 */
const progressItems = new Set([
  'agentMessage',
  'reasoning',
  'plan',
  'commandExecution',
  'mcpToolCall',
  'webSearch',
])

/** The agent is at work again, so that what was said of a lost connection or a retry is over. */
function isProgress({ method, payload }: TimelineEvent): boolean {
  if (method === 'item/started') return progressItems.has(payload.item.type)
  // An answer may complete without a start having been seen, so its completion counts too.
  return method === 'item/completed' && payload.item.type === 'agentMessage'
}

/** Takes away the notes that an event has made untrue. */
export function clearNotes(open: OpenConversation, event: TimelineEvent): void {
  const { method, payload } = event
  const begins = method === 'session/ready' || method === 'turn/started'
  const completes = method === 'turn/completed'
  if (!begins && !completes && !isProgress(event)) return
  // Turn events carry the turn itself, item events just its id.
  const turnId = payload.turn?.id ?? payload.turnId
  for (const id of open.passingNotes) {
    const note = open.records.get(id)
    // A retry note goes when a session or turn begins, when it has no turn, or when the event is
    // of its own turn: a note of turn A outlasts progress in B. Any other passing note goes at
    // each event that gets this far, except the completion of a turn.
    const over = note?.noteKind === 'retry' ? begins || !note.turnId || note.turnId === turnId : !completes
    if (!over) continue
    open.records.delete(id)
    // Deleting from a Set while it is being walked is allowed in JavaScript; the remaining ids are
    // still visited.
    open.passingNotes.delete(id)
  }
}

/** Events of a sub-agent's thread don't belong to the conversation of its parent. */
export function isForeign({ current }: OpenConversation, { method, payload }: TimelineEvent): boolean {
  // Without a known thread there is nothing to compare with, and events other than those of items
  // and turns are let through.
  if (!current?.thread_id || current.agent === 'claude' || !/^(item|turn)\//.test(method)) return false
  const thread = payload.threadId ?? payload.thread_id ?? payload.thread?.id ?? payload.item?.threadId
  // An event that names no thread counts as the conversation's own.
  return Boolean(thread) && thread !== current.thread_id
}

export function isWithdrawn({ withdrawnItemIds }: OpenConversation, { payload }: TimelineEvent): boolean {
  return withdrawnItemIds.has(payload.item?.id ?? payload.itemId)
}

/**
 * Folds one event into the open conversation. `stateOnly` is for the events that come with a history page:
 * they rebuild plan, usage and timing, and leave no notes.
 */
export function foldEvent(
  open: OpenConversation,
  outbox: Map<string, OutboxEntry>,
  event: TimelineEvent,
  stateOnly: boolean,
): Folded {
  const { seq, method, payload } = event
  const sid = open.current?.id ?? ''
  const folded: Folded = {}

  switch (method) {
    case 'queue/sent': {
      const entry = outbox.get(payload.id)
      // The event's number becomes the message's place, so it stands where it was sent and not
      // where it was queued.
      if (entry) outbox.set(payload.id, { ...entry, queueOnly: false, state: 'sent', _order: seq })
      open.messageQueue = open.messageQueue.filter(row => row.id !== payload.id)
      folded.queue = true
      break
    }
    case 'queue/cancelled':
      outbox.delete(payload.id)
      open.messageQueue = open.messageQueue.filter(row => row.id !== payload.id)
      folded.queue = true
      break
    case 'turn/started':
      if (payload.turn?.id) turnStarted(open, sid, event)
      break
    case 'turn/completed':
      // The tokens come from the last usage that was folded, so usage events have to come before
      // the completion; a later one is added by `countTokens`.
      if (payload.turn?.id) turnCompleted(open, sid, event, open.usage?.total?.totalTokens ?? 0)
      if (!stateOnly) noteTurnEnd(open, event)
      break
    case 'item/started':
    case 'item/completed': {
      const { item, turnId } = payload
      const old = open.records.get(item.id)
      const completed = method === 'item/completed'
      // New fields lie over the old ones, so text collected from pieces gives way to the item's
      // own, and `_order` and `sentAt` stay unless the item brings them.
      open.records.set(item.id, { ...old, ...usableItem(item), turnId: turnId ?? old?.turnId, completed })
      break
    }
    case 'item/agentMessage/delta':
      extend(open, event, 'agentMessage', 'text')
      break
    case 'item/plan/delta':
      extend(open, event, 'plan', 'text')
      break
    case 'item/commandExecution/outputDelta':
      extend(open, event, 'commandExecution', 'aggregatedOutput')
      break
    case 'turn/plan/updated':
      open.plan = payload
      break
    case 'thread/tokenUsage/updated':
      countTokens(open, sid, payload.tokenUsage)
      break
    case 'thread/goal/updated':
      open.goal = payload.goal
      break
    case 'thread/goal/cleared':
      open.goal = null
      break
    case 'error':
    case 'worker/error':
    case 'connection/closed':
      // An error that the agent will retry leaves the turn running. A connection closed on purpose
      // still ends it, but the next line leaves no note of it.
      if (!(method === 'error' && payload.willRetry)) turnFailed(open, sid, event, open.current?.turn_id)
      if (!stateOnly && !(method === 'connection/closed' && payload.intentional)) noteFailure(open, event)
      break
    default:
      if (method.includes('reasoning') && method.endsWith('Delta'))
        extend(open, event, 'reasoning', 'liveText')
  }

  // Comes after the switch because a first piece or an item's start creates the record only there.
  folded.item = settleItem(open, event)
  return folded
}

/** Text arrives in pieces, sometimes before the item itself. */
function extend(
  open: OpenConversation,
  { payload }: TimelineEvent,
  type: TimelineItem['type'],
  field: 'text' | 'aggregatedOutput' | 'liveText',
): void {
  // Appends a piece to one field of the item, which is created if need be: `你好` and then `，世界`
  // give `你好，世界`. The turn stays known when a later piece doesn't name it.
  const { itemId: id, delta = '', turnId } = payload
  const fresh: TimelineItem = { id, type, ...(type === 'reasoning' && { summary: [] }) }
  const item = open.records.get(id) ?? fresh
  open.records.set(id, { ...item, [field]: (item[field] ?? '') + delta, turnId: turnId ?? item.turnId })
}

function countTokens(open: OpenConversation, sid: string, usage: OpenConversation['usage']): void {
  open.usage = usage
  // Usage events are credited to the turn that was timed last, whether or not it has ended.
  const turnId = open.turnTimes.get(sid)?.turnId ?? ''
  const metric = open.turnMetrics.get(turnId)
  if (metric) open.turnMetrics.set(turnId, { ...metric, tokens: usage?.total?.totalTokens ?? 0 })
}

/** Gives the item that an event names its place and its time, where it has none. */
function settleItem(
  { records }: OpenConversation,
  { seq, payload, created }: TimelineEvent,
): TimelineItem | undefined {
  const id = payload.item?.id ?? payload.itemId
  const item = records.get(id)
  if (!item) return undefined
  // A replayed event has no say about the time, nor has one without a creation time; an item that
  // already has a sent time keeps it.
  const timed = created > 0 && !payload.historyReplay && messageSentTime(item) === null
  if (item._order && !timed) return item
  // The first number stays: an item begun at 1 and completed at 3 keeps place 1, so a long answer
  // doesn't move below what came meanwhile.
  const settled = { ...item, _order: item._order || seq, ...(timed && { sentAt: created }) }
  records.set(id, settled)
  return settled
}

function addNote(open: OpenConversation, seq: number, note: Partial<TimelineItem>): void {
  // The id comes from the event's number, so the same event folded again replaces its note instead
  // of adding a second.
  const id = `note-${seq}`
  open.records.set(id, { id, type: 'systemNote', completed: true, seq, _order: seq, ...note })
  if (passes(note)) open.passingNotes.add(id)
}

/** Notes that the agent's next sign of life makes untrue. */
export function passes({ noteKind }: Partial<TimelineItem>): boolean {
  return noteKind === 'retry' || noteKind === 'connection'
}

function noteFailure(open: OpenConversation, { seq, method, payload }: TimelineEvent): void {
  const retries = method === 'error' && payload.willRetry
  // The text is the nested error's message, else the payload's own, else the whole payload as
  // JSON, so a note isn't left without words.
  addNote(open, seq, {
    text: payload.error?.message ?? payload.message ?? JSON.stringify(payload),
    error: !payload.intentional,
    noteKind: retries ? 'retry' : method === 'connection/closed' ? 'connection' : 'error',
    turnId: payload.turnId ?? open.current?.turn_id,
  })
}

function noteTurnEnd(open: OpenConversation, { seq, payload }: TimelineEvent): void {
  const { id: turnId, status, error } = payload.turn ?? {}
  // An error explains more than the bare interruption, so a turn with both leaves one note.
  if (error) {
    addNote(open, seq, {
      text: error.message ?? JSON.stringify(error),
      error: true,
      noteKind: 'error',
      turnId,
    })
  } else if (status === 'interrupted') {
    addNote(open, seq, { text: '回复已中断', noteKind: 'interrupted', turnId })
  }
}
