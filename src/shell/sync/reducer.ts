/*
 * Takes the open session's events one at a time: folds them into the store, keeps the outbox in
 * step and tells other parts of the page through optional `hooks`. `applyEvent` is the guarded way
 * in, and `apply` holds the order of work. Search settings, suggestions and retractions are dealt
 * with on the spot and end there; foreign and withdrawn events are dropped before `foldEvent`.
 * What the fold gives back decides whether the queue, the reply stream or the outbox has to
 * follow.
 */
import { hooks } from '../hooks'
import { activeServerProfile, profileKey } from '../host'
import { isClaude, store } from '../store'
import type { TimelineEvent } from '../types'
import { clearNotes, foldEvent, isForeign, isWithdrawn } from './fold'
import { recordsChanged } from './records'
import { outbox, persistOutbox, reconcileOutbox } from './sending/outbox'

const taskEvents = ['item/started', 'item/completed', 'task/updated', 'codex/childStatus']
/**
 * `queue/failed` is left out on purpose: its result is still unknown, so `logFailure` records it
 * instead.
 */
const queueOutcomes: Record<string, string> = {
  'queue/sent': 'sent',
  'queue/updated': 'queued',
  'queue/cancelled': 'cancelled',
}
const suggestionLength = 4_096
const suggestionCount = 100

/**
 * Folds one event of the open session into the store and tells the other rooms. `animate` marks an event that
 * arrives live; `stateOnly` one that came with a history page. The caller draws the list, once for each batch.
 */
export function applyEvent(event: TimelineEvent, animate = false, stateOnly = false): void {
  // The steps below read fields of `payload` directly. The copy spares them a null check and
  // leaves the caller's event as it was.
  const safe = event.payload ? event : { ...event, payload: {} }
  try {
    apply(safe, animate, stateOnly)
  } catch {
    // One damaged event must not stop the conversation for good: the next ones are read all the same.
  }
}

function apply(event: TimelineEvent, animate: boolean, stateOnly: boolean): void {
  const { method, payload } = event
  const sid = store.current?.id ?? ''
  // Comes before the early returns, so that a retraction drops the cached order too. The list is
  // built again when next asked for, not once per event.
  recordsChanged()
  clearNotes(store, event)

  if (method === 'session/search-settings') {
    noteSearchSettings(event, sid)
    return
  }
  if (isForeign(store, event)) return
  if (taskEvents.includes(method)) hooks.applyTaskActivity?.(event)
  if (method === 'queue/failed' || method === 'worker/error') logFailure(event, sid)
  if (!isClaude() && isChildActivity(event)) hooks.updateCodexTaskPanel?.(sid)

  if (method === 'claude/promptSuggestion') {
    noteSuggestion(event, sid)
    return
  }
  if (method === 'thread/items/retracted') {
    hooks.resetReplyStream?.()
    for (const id of payload.itemIds) {
      store.withdrawnItemIds.add(id)
      store.records.delete(id)
    }
    return
  }
  if (isWithdrawn(store, event)) return

  // Runs before the fold, so these pages get what the event carries, not the folded record.
  tellTaskPages(event, sid)
  const outcome = queueOutcomes[method]
  if (outcome) hooks.resolveQueueNotice?.(activeServerProfile, sid, payload.id, outcome)
  if (method === 'turn/started' && payload.turn?.id) store.claudeSuggestions.delete(profileKey(sid))

  const { item, queue } = foldEvent(store, outbox(), event, stateOnly)
  if (queue) {
    void persistOutbox()
    hooks.renderQueue?.()
  }
  // Stands before the check for `item`, since a turn can end badly without the fold giving one.
  if (animate && endsBadly(event)) hooks.finishReplyStream?.()
  if (!item) return
  // Without `animate`, text goes just to a stream that already exists. A forced poll thus hands a
  // running reply its whole text, with the last argument true, and starts no new stream.
  if ((item.type === 'agentMessage' || item.type === 'plan') && (animate || hooks.replyStreams?.(item.id))) {
    hooks.updateReplyStream?.(item.id, item.text ?? '', Boolean(item.completed), !animate)
  }
  if (item.type === 'userMessage' && item.clientId) reconcileOutbox()
}

function endsBadly({ method, payload }: TimelineEvent): boolean {
  if (['error', 'worker/error', 'connection/closed'].includes(method)) return true
  return method === 'turn/completed' && ['interrupted', 'failed'].includes(payload.turn?.status)
}

function isChildActivity({ method, payload }: TimelineEvent): boolean {
  if (method === 'codex/childStatus') return true
  return (
    (method === 'item/started' || method === 'item/completed') &&
    ['collabAgentToolCall', 'subAgentActivity'].includes(payload.item.type)
  )
}

function noteSearchSettings({ seq, payload }: TimelineEvent, sid: string): void {
  if (payload.protocol !== 1 || !store.current || payload.threadId !== store.current.thread_id) return
  const key = profileKey(`web-search:${sid}`)
  // Repeated or older events change nothing: with 12 stored, 9 and 12 are ignored and 13 replaces
  // it.
  if ((store.webSearchStates.get(key)?.seq ?? 0) >= seq) return
  store.webSearchStates.set(key, { ...payload, seq })
  hooks.renderHeader?.()
}

function noteSuggestion({ seq, payload }: TimelineEvent, sid: string): void {
  const { text } = payload
  if (isClaude() && typeof text === 'string' && text.length <= suggestionLength) {
    store.claudeSuggestions.set(profileKey(sid), { ...payload, seq })
    // A `Map` keeps the order of first insertion, so the first key is the oldest, even if its
    // value was replaced since. Each call adds at most one key: at 101, dropping one is enough.
    const [oldest] = store.claudeSuggestions.keys()
    if (store.claudeSuggestions.size > suggestionCount && oldest) store.claudeSuggestions.delete(oldest)
  }
  hooks.renderClaudeSuggestion?.()
}

/** History may repeat an event: its row is written once. */
function logFailure({ seq, method, payload }: TimelineEvent, sid: string): void {
  const id = `server:${seq}`
  if (!sid || hooks.sessionEventList?.(activeServerProfile, sid).some(row => row.id === id)) return
  const row = { id, sid, profile: activeServerProfile, time: Date.now(), paths: [] }
  hooks.saveSessionEvent?.(
    method === 'queue/failed'
      ? {
          ...row,
          queueId: payload.id,
          title: '排队消息发送待确认',
          status: 'unknown',
          detail: '服务端正在核对接收结果，请勿重复发送。',
        }
      : { ...row, title: 'Agent 连接异常', status: 'failed', detail: payload.message || '请查看请求日志' },
  )
}

function tellTaskPages({ method, payload }: TimelineEvent, sid: string): void {
  switch (method) {
    case 'task/updated':
      hooks.updateClaudeTaskPanel?.(sid, payload.task)
      hooks.updateClaudeTaskMessages?.(sid, payload.task.id)
      hooks.updateClaudeTaskOutput?.(sid, payload.task)
      break
    case 'task/messages/updated':
      hooks.updateClaudeTaskMessages?.(sid, payload.taskId)
      break
    case 'claude/sideQuestion':
      hooks.updateClaudeSideQuestions?.(sid, payload.item)
  }
}
