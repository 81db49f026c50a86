import { route } from '../../shell/route'
import { store } from '../../shell/store'
import {
  localMessage,
  messageContent,
  outbox,
  persistOutbox,
  putEntry,
} from '../../shell/sync/sending/outbox'
import type { OutboxEntry, QueueEntry } from '../../shell/types'
import { sameMessage } from '../composer/message-body'

/** Where the host keeps a waiting message. */
export const queuePath = (sid: string, id: string) => route`/sessions/${sid}/queue/${id}`

/** Ids of the messages that stand in the conversation for good. */
export function echoes(): Set<string | undefined> {
  const users = [...store.records.values()].filter(item => item.type === 'userMessage')
  return new Set(users.map(item => item.clientId))
}

/** A queued message may have been written elsewhere; it belongs into the conversation all the same. */
export function adoptHostQueue(): void {
  const entries = outbox()
  const waiting = store.messageQueue.filter(row => entries.get(row.id)?.state !== 'sent')
  if (waiting.length < store.messageQueue.length) store.messageQueue = waiting
  const rows = new Map(waiting.map(row => [row.id, row]))
  const echoed = rows.size ? echoes() : null
  let changed = false
  const put = (id: string, entry: OutboxEntry) => {
    if (entries.get(id) === entry) return
    putEntry(entries, id, entry)
    changed = true
  }
  for (const [id, entry] of entries) if (!rows.has(id)) put(id, afterLeaving(entry))
  for (const [id, row] of rows) if (!echoed?.has(id)) put(id, fromRow(entries.get(id), row))
  if (changed) void persistOutbox()
}

/** The host had a message and lists it no more: only a receipt can say what became of it. */
function afterLeaving(entry: OutboxEntry): OutboxEntry {
  const { queueOnly, serverSeen, timelinePending, state } = entry
  const lost = queueOnly && serverSeen && !timelinePending && state !== 'sent' && state !== 'recovering'
  return lost ? { ...entry, state: 'recovering' } : entry
}

/** What the host's row makes of the device's message: the same object where it says nothing new. */
function fromRow(entry: OutboxEntry | undefined, row: QueueEntry): OutboxEntry {
  const known = entry ?? localMessage(row.id, row.body, 'queued')
  const { body } = row
  const state = row.status === 'failed' ? 'recovering' : 'queued'
  const queueOnly = !row.display_in_chat
  const same = sameMessage(known.body, body)
  if (entry?.serverSeen && same && entry.state === state && entry.queueOnly === queueOnly) return entry
  // The content is kept while it can be: it has the names that the user gave the files.
  const words = same ? {} : { body, content: messageContent(body), goal: body.goal }
  return { ...known, ...words, state, queueOnly, serverSeen: true }
}
