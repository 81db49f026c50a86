import { toast } from '../../frame/notices'
import { hooks } from '../../hooks'
import { activeServerProfile } from '../../host'
import { store } from '../../store'
import type { ContentPart, MessageBody, OutboxEntry, OutboxState, QueueReceipt } from '../../types'
import { soon } from '../cache'
import { recordsChanged } from '../records'
import { forgetWaiting, outlivesPage, restoreOutboxes, storeOutbox } from './outbox-storage'

/** The messages of a session (else the open one) that the host doesn't have for good, in send order. */
export function outbox(sid = store.current?.id ?? ''): Map<string, OutboxEntry> {
  let entries = store.outboxes.get(sid)
  if (!entries) {
    entries = new Map()
    if (sid) store.outboxes.set(sid, entries)
  }
  return entries
}

/** A new message as the device holds and shows it. */
export function localMessage(
  messageId: string,
  body: MessageBody,
  state: OutboxState = 'sending',
): OutboxEntry {
  return {
    id: `local-${messageId}`,
    messageId,
    optimistic: true,
    completed: true,
    type: 'userMessage',
    state,
    historyRevision: store.timelineRevision,
    body,
    content: messageContent(body),
    goal: body.goal,
  }
}

export function messageContent(body: MessageBody): ContentPart[] {
  const displayName = (name: string) =>
    store.attachments.find(item => item.name === name)?.displayName ?? name
  return [
    { type: 'text', text: body.text ?? '' },
    ...(body.images ?? []).map(path => ({ type: 'localImage' as const, path })),
    ...(body.files ?? []).map(path => ({ type: 'mention' as const, path, name: displayName(path) })),
    ...(body.skills ?? []).map(({ name, path }) => ({ type: 'skill' as const, name, path })),
    ...(body.links ?? []).map(text => ({ type: 'text' as const, text })),
  ]
}

/** Gives up the unsent messages of a session that is gone. A submission on its way finds nothing to come back to. */
export function dropOutbox(sid: string): void {
  store.outboxes.delete(sid)
  forgetWaiting(sid)
}

/**
 * Takes up what a former page or another tab has left unsent in a session, or in all. Nobody waits long for a slow
 * device: what it has kept joins the others when it comes.
 */
export async function takeUpUnsent(sid?: string): Promise<void> {
  await soon(restoreOutboxes(outbox, sid), added => added.length && drawAnew())
}

let storageWarningShown = false

/** Stores the outbox of a session. Whoever changes an entry calls it. */
export async function persistOutbox(sid = store.current?.id): Promise<void> {
  recordsChanged()
  if (!sid) return
  const entries = outbox(sid)
  const late = new Promise<'late'>(resolve => setTimeout(resolve, 1_000, 'late'))
  const stored = await Promise.race([storeOutbox(sid, entries, drawAnew), late])
  if (stored === true || storageWarningShown) return
  // What the host has is not at stake, nor what waits in a safe place for a database that is merely slow.
  const unsent = [...entries].filter(([, entry]) => !entry.serverSeen)
  if (unsent.every(([id]) => stored === 'late' && outlivesPage(sid, entries, id))) return
  storageWarningShown = true
  toast('本地消息缓存暂不可用，仍会提交远端；确认服务器接收前请勿退出应用')
}

function drawAnew(): void {
  recordsChanged()
  drawDelivery()
}

interface Failure {
  status?: number
  message: string
}

/** What a failed submission makes of a message. A refusal waits for the user, anything else is tried again. */
export function afterFailure(entry: OutboxEntry, { status = 0, message }: Failure, now: number): OutboxEntry {
  const refused = status >= 400 && status < 500 && status !== 408 && status !== 429
  const retryCount = (entry.retryCount ?? 0) + 1
  return {
    ...entry,
    state: refused ? 'rejected' : 'recovering',
    deliveryError: (message || '消息发送失败').slice(0, 2_000),
    rejection: refused ? message || '服务器拒绝接收' : '',
    queueOnly: refused ? false : entry.queueOnly, // the user must see it to decide
    retryCount,
    retryAt: now + Math.min(30_000, 1_000 * 2 ** Math.min(retryCount, 5)),
  }
}

/** Where the host's word leaves a message that it has taken. */
export function stateOf(status: string): OutboxState {
  return status === 'sent' ? 'sent' : status === 'failed' ? 'recovering' : 'queued'
}

/** Hides a message until a receipt has told where it stands in the new history. */
function awaitTimeline(entry: OutboxEntry): OutboxEntry {
  const timelineQueueOnly = entry.timelineQueueOnly ?? Boolean(entry.queueOnly)
  return { ...entry, timelinePending: true, timelineQueueOnly, queueOnly: true }
}

/** What a submission's receipt makes of a message; null when the new history shows it already. */
export function afterReceipt(
  entry: OutboxEntry,
  receipt: QueueReceipt,
  openRevision: number,
): OutboxEntry | null {
  const state = entry.state === 'sent' ? 'sent' : stateOf(receipt.status) // its event may have come first
  const accepted: OutboxEntry = {
    ...entry,
    serverSeen: true,
    deliveryError: undefined,
    acceptedRevision: receipt.historyRevision,
    state,
    queueOnly: state !== 'sent' && receipt.displayInChat !== true,
  }
  if (!isStale(receipt, openRevision)) return accepted
  return accepted.state === 'sent' ? null : awaitTimeline(accepted)
}

export function isStale({ historyRevision }: QueueReceipt, openRevision: number): boolean {
  return Number.isInteger(historyRevision) && historyRevision! < openRevision
}

/** What a new history revision makes of a message; null when that history shows it. */
export function atRevision(entry: OutboxEntry, revision: number): OutboxEntry | null {
  const accepted = entry.acceptedRevision
  if (accepted !== undefined && accepted >= revision) return { ...entry, timelinePending: false }
  if (accepted !== undefined && entry.state === 'sent') return null
  return entry.historyRevision >= revision ? entry : awaitTimeline(entry)
}

/** Adjusts a session's messages to the history that its conversation now stands on. */
export function markTimelineOutbox(sid: string, revision: number): void {
  const entries = outbox(sid)
  if (!entries.size) return
  for (const [id, entry] of entries) putEntry(entries, id, atRevision(entry, revision))
  void persistOutbox(sid)
}

export function putEntry(entries: Map<string, OutboxEntry>, id: string, entry: OutboxEntry | null): void {
  if (entry) entries.set(id, entry)
  else entries.delete(id)
}

/** Drops what the conversation itself shows by now. */
export function reconcileOutbox(): void {
  const sid = store.current?.id
  const entries = outbox()
  if (!sid || !entries.size) return
  let dropped = false
  for (const { type, clientId } of store.records.values()) {
    if (type !== 'userMessage' || !clientId || !entries.delete(clientId)) continue
    dropped = true
    hooks.resolveQueueNotice?.(activeServerProfile, sid, clientId, 'sent')
  }
  if (dropped) void persistOutbox()
}

/** Draws everything that shows how far a message has come. */
export function drawDelivery(): void {
  hooks.renderQueue?.()
  hooks.renderMessages?.()
  hooks.renderHeader?.()
}
