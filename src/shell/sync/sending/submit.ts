import type { RequestError } from '../../errors'
import { route } from '../../route'
import { isWatching, store } from '../../store'
import { api } from '../../transport'
import type { MessageBody, OutboxEntry, QueueReceipt, QueueStatus } from '../../types'
import { unlessDead } from '../dead-request'
import { recordsChanged } from '../records'
import { queueOf } from '../replies'
import { afterFailure, afterReceipt, drawDelivery, isStale, outbox, persistOutbox, putEntry } from './outbox'
import { type DeliveryReceipt, reconcileTimelineOutbox } from './receipts'

const queueStatuses: QueueStatus[] = [
  'queued',
  'editing',
  'sending',
  'interrupting',
  'failed',
  'sent',
  'cancelled',
]

/** Safe to repeat: the host knows a message by its id and takes it once. */
async function submitMessage(sid: string, id: string, body: MessageBody): Promise<QueueReceipt> {
  const request = api<QueueReceipt & DeliveryReceipt>(route`/sessions/${sid}/queue`, { id, ...body })
  const receipt = await unlessDead(request)
  if (receipt.id !== id || receipt.durable !== true || !queueStatuses.includes(receipt.status)) {
    throw new Error('消息可能还没发出去，请稍后重试')
  }
  // Some hosts write the fields of a receipt in one way, some in the other.
  const { history_revision: historyRevision, display_in_chat: displayInChat } = receipt
  return { historyRevision, displayInChat, ...receipt }
}

/** Submits a session's unsent messages, one after the other. A refused or failing one holds back those behind it. */
export async function flushOutbox(sid: string): Promise<void> {
  const mayWork = () => store.paired && navigator.onLine && !isWatching()
  if (!mayWork() || store.outboxSubmitters.has(sid) || !store.outboxes.get(sid)?.size) return
  const lock = Symbol(sid)
  store.outboxSubmitters.set(sid, lock)
  const entries = outbox(sid)
  const attached = () =>
    store.paired && store.outboxes.get(sid) === entries && store.outboxSubmitters.get(sid) === lock
  try {
    await reconcileTimelineOutbox(sid).catch(() => {})
    // The walk sees messages that are written while it runs, and not those that are taken back.
    for (const id of entries.keys()) {
      if (!attached() || !mayWork()) return
      const entry = entries.get(id)!
      if (entry.answer || entry.timelinePending || entry.serverSeen || entry.state === 'sent') continue
      if (entry.state === 'rejected' || (entry.retryAt ?? 0) > performance.now()) return
      await submitEntry(sid, entries, entry, attached)
      if (!attached()) return
      const stored = persistOutbox(sid)
      if (store.current?.id === sid) drawDelivery() // at once: the lock may be gone when the database is done
      await stored
      if (entries.get(id) && !entries.get(id)?.serverSeen) return
    }
  } finally {
    if (store.outboxSubmitters.get(sid) === lock) store.outboxSubmitters.delete(sid)
  }
}

async function submitEntry(
  sid: string,
  entries: Map<string, OutboxEntry>,
  { messageId: id, body }: OutboxEntry,
  attached: () => boolean,
): Promise<void> {
  try {
    const receipt = await submitMessage(sid, id, body)
    const entry = entries.get(id) // read again: much may have happened meanwhile
    if (!attached() || !entry) return
    const open = store.current?.id === sid
    const revision = open ? store.timelineRevision : 0
    putEntry(entries, id, receipt.status === 'cancelled' ? null : afterReceipt(entry, receipt, revision))
    if (open && receipt.queue && !isStale(receipt, revision)) store.messageQueue = queueOf(receipt.queue)
  } catch (error) {
    const entry = entries.get(id)
    if (!attached() || !entry) return
    const failure = { status: refusalStatus(error), message: error instanceof Error ? error.message : '' }
    const failed = afterFailure(entry, failure, performance.now())
    entries.set(id, failed)
    if (failed.state === 'rejected') store.pendingTurnTimes.delete(sid) // no turn will come of it
  }
}

/**
 * Here a refusal counts whoever it comes from: a website between us and the host gives a page of its own, and would
 * give it again. Only a 401 may be that of a network which lets everything through once somebody has logged in.
 */
function refusalStatus(error: unknown): number {
  const { status, diagnostics } = (error ?? {}) as RequestError
  const code = status ?? diagnostics?.status ?? 0
  return code === 401 ? 0 : code
}

/** Submits what waits in every session. */
export function flushOutboxes(): void {
  for (const sid of store.outboxes.keys()) flushOutbox(sid).catch(() => {})
}

/**
 * The host is in reach again. What has failed on the way needn't wait for its next attempt, and a request that was
 * under way when the network went may never end: the host takes a message once, however often it comes.
 */
export function retryOutboxes(): void {
  store.outboxSubmitters.clear()
  for (const entries of store.outboxes.values()) {
    for (const [id, entry] of entries) if (entry.retryAt) entries.set(id, { ...entry, retryAt: 0 })
  }
  recordsChanged()
  flushOutboxes()
}
