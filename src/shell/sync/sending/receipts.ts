/*
 * Settles by question, not by resending, what became of messages the device can't place. Entries
 * of the open session's outbox that are in doubt, together with notices of unknown status, go to
 * the host as one list of ids, and each receipt then removes its entry, leaves it alone or moves
 * it to a new state. The same entries are walked by flushOutbox, which awaits this check before it
 * submits anything, so an "absent" message goes out in the same run. An answer is used only while
 * the same session, epoch and history revision still hold.
 */
import { hooks } from '../../hooks'
import { activeServerProfile } from '../../host'
import { route } from '../../route'
import { store } from '../../store'
import { api } from '../../transport'
import type { OutboxEntry } from '../../types'
import { unlessDead } from '../dead-request'
import { historyVersion } from '../revision'
import { outbox, persistOutbox, putEntry, stateOf } from './outbox'

/**
 * In milliseconds, on the performance.now() clock that the retry times are compared with.
 */
const checkPause = 30_000
const checkSize = 200

export interface DeliveryReceipt {
  id: string
  /** The host says "absent" of a message it never got, and "unknown" while it checks. */
  status: string
  history_revision?: number
  historyRevision?: number
  display_in_chat?: boolean
  displayInChat?: boolean
}

/**
 * A status outside this set leaves the entry as it was, so a host with a new word for something
 * can't drop or resend a message.
 */
const knownStatuses = new Set([
  ...['queued', 'sending', 'interrupting', 'editing', 'failed', 'sent', 'cancelled', 'unknown', 'absent'],
])

/** Asks the host what became of messages. */
export function queueReceipts(sid: string, ids: string[]) {
  return api<{ receipts?: DeliveryReceipt[]; historyRevision?: number }>(
    route`/sessions/${sid}/queue-receipts`,
    { ids },
  )
}

/** What the host's answer makes of a message in doubt; null removes it. */
export function afterCheck(
  entry: OutboxEntry,
  receipt: DeliveryReceipt,
  revision: number,
  now: number,
): OutboxEntry | null {
  const { status } = receipt
  if (!knownStatuses.has(status) || (entry.state === 'sent' && status !== 'sent')) return entry
  if (status === 'cancelled') return null
  // An entry with an answer is skipped by flushOutbox, so "absent" can't send it out again; it
  // stays in doubt and is asked about after the pause.
  if (status === 'unknown' || (status === 'absent' && entry.answer)) {
    return { ...entry, state: 'recovering', timelineRetryAt: now + checkPause }
  }
  const acceptedRevision = receipt.history_revision ?? receipt.historyRevision
  // Taken at revision 3 while the conversation stands on 5: that history holds the message
  // already, and keeping the entry would show it twice.
  if (status === 'sent' && acceptedRevision !== undefined && acceptedRevision < revision) return null

  const settled = { ...entry, timelinePending: false, timelineQueueOnly: undefined }
  if (status === 'absent') {
    // The host never got it: it goes out again.
    const refused = entry.state === 'rejected'
    // awaitTimeline has set queueOnly to true and put the former value aside. With false put
    // aside, ?? keeps that false and the message shows in the chat again.
    const queueOnly = refused ? false : (entry.timelineQueueOnly ?? entry.queueOnly)
    const state = refused ? 'rejected' : 'recovering'
    // flushOutbox passes over whatever has serverSeen, hence false; the current revision keeps
    // atRevision from hiding the entry again.
    return { ...settled, historyRevision: revision, serverSeen: false, retryAt: 0, state, queueOnly }
  }
  const inChat = receipt.display_in_chat ?? receipt.displayInChat
  return {
    ...settled,
    serverSeen: true,
    acceptedRevision,
    state: stateOf(status),
    queueOnly: status !== 'sent' && inChat !== true,
  }
}

/** Whether only the host can say what became of a message. */
function inDoubt(entry: OutboxEntry, now: number): boolean {
  // This comes first, so that even a pending entry rests between two questions.
  if ((entry.timelineRetryAt ?? 0) > now) return false
  if (entry.timelinePending) return true
  if (!entry.serverSeen || entry.state === 'sent') return false
  return entry.state === 'recovering' || !store.messageQueue.some(row => row.id === entry.messageId)
}

const checks = new Map<string, Promise<void>>()

/** Asks the host about the open session's messages in doubt, instead of sending them again. */
export async function reconcileTimelineOutbox(sid: string): Promise<void> {
  if (store.current?.id !== sid) return
  const now = performance.now()
  const doubtful = [...outbox(sid).values()].filter(entry => inDoubt(entry, now))
  const notices = (hooks.sessionEventList?.(activeServerProfile, sid) ?? []).filter(
    row => row.status === 'unknown' && row.queueId && (row.receiptRetryAt ?? 0) <= now,
  )
  const ids = [...new Set([...doubtful.map(entry => entry.messageId), ...notices.map(row => row.queueId!)])]
  if (!ids.length) return

  const key = `${activeServerProfile}:${sid}:${store.timelineEpoch}`
  const running = checks.get(key)
  if (running) return running
  // Of 250 ids the first 200 are asked about; the other 50 get no pause and remain due for a later
  // call.
  const asked = new Set(ids.slice(0, checkSize))
  // Marked before the request goes out, so a failed one is not repeated at once either.
  for (const row of notices) if (asked.has(row.queueId!)) row.receiptRetryAt = now + checkPause
  for (const entry of doubtful) {
    if (asked.has(entry.messageId))
      outbox(sid).set(entry.messageId, { ...entry, timelineRetryAt: now + checkPause })
  }
  const check = checkReceipts(sid, asked).finally(() => {
    // Removes only its own promise, never one that has since taken the key.
    if (checks.get(key) === check) checks.delete(key)
  })
  checks.set(key, check)
  return check
}

async function checkReceipts(sid: string, asked: Set<string>): Promise<void> {
  const { timelineEpoch, timelineRevision } = store
  const stillOpen = () => store.current?.id === sid && store.timelineEpoch === timelineEpoch
  const reply = await unlessDead(queueReceipts(sid, [...asked])) // submissions wait for it
  if (!stillOpen() || historyVersion(reply) !== timelineRevision) return

  const entries = outbox(sid)
  for (const receipt of reply.receipts ?? []) {
    if (!asked.has(receipt.id)) continue
    hooks.resolveQueueNotice?.(activeServerProfile, sid, receipt.id, receipt.status)
    const entry = entries.get(receipt.id)
    // An id that came from a notice alone may have no entry here.
    if (!entry) continue
    const checked = afterCheck(entry, receipt, timelineRevision, performance.now())
    putEntry(entries, receipt.id, checked)
    if (!checked || checked.state === 'sent') {
      store.messageQueue = store.messageQueue.filter(row => row.id !== receipt.id)
    }
  }
  await persistOutbox(sid)
  // Storing can take a while, and the user may have opened another session meanwhile.
  if (!stillOpen()) return
  hooks.renderQueue?.()
  hooks.renderMessages?.()
}
