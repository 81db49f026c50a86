import { profileKey, readPreference, writePreference } from '../../host'
import { store } from '../../store'
import type { OutboxEntry } from '../../types'
import { cached, changeCached } from '../cache'

// Unsent messages on the device. All tabs share them: each writes the messages that it holds, removes those that it
// has held and settled, and leaves the others alone.

type Entries = Map<string, OutboxEntry>
type Pair = [id: string, entry: OutboxEntry]

/** Every message that an outbox of this tab has held, and whether the database was last seen to have it. */
const histories = new WeakMap<Entries, Map<string, boolean>>()

function heldBy(entries: Entries): Map<string, boolean> {
  const held = histories.get(entries) ?? new Map<string, boolean>()
  histories.set(entries, held)
  for (const id of entries.keys()) if (!held.has(id)) held.set(id, false)
  return held
}

/** The sessions that have something unsent on this device. */
export function pendingOutboxes(): string[] {
  const sids = readPreference<unknown>(profileKey('pending-outboxes'), [])
  return Array.isArray(sids) ? sids.filter(sid => typeof sid === 'string') : []
}

/** Adds to an outbox what a former page or another tab has stored, all due at once. Gives what was added. */
export async function restoreOutbox(sid: string, entries: Entries): Promise<OutboxEntry[]> {
  const unfinished = readUnfinished(sid) // first: messages move from here into the database
  const stored = new Map(pairsOf(await cached(`outbox:${sid}`)))
  const held = heldBy(entries)
  const added = [...new Map([...stored, ...unfinished])].filter(([id]) => !held.has(id))
  for (const [id, entry] of added) {
    entries.set(id, { ...entry, retryAt: 0 })
    held.set(id, stored.has(id))
  }
  return added.map(([id]) => entries.get(id)!)
}

/**
 * Stores an outbox, and says whether the next start will find it. Messages that another tab has settled meanwhile
 * are taken out of it, and `shrunk` is called.
 */
export async function storeOutbox(sid: string, entries: Entries, shrunk: () => void): Promise<boolean> {
  const held = heldBy(entries)
  const fresh = [...entries].filter(([id]) => !held.get(id))
  writeUnfinished(sid, [...readUnfinished(sid).filter(([id]) => !held.has(id)), ...fresh])
  if (entries.size) listPending(sid, true)

  const attached = () => store.outboxes.get(sid) === entries
  let gone: string[] = []
  const written = await changeCached(`outbox:${sid}`, value => {
    const stored = new Map(pairsOf(value))
    if (!attached()) return [...stored]
    // Nothing stored at all means that the cache was emptied, not that somebody has settled them.
    if (Array.isArray(value)) gone = [...entries.keys()].filter(id => held.get(id) && !stored.has(id))
    for (const id of held.keys()) if (!entries.has(id)) stored.delete(id)
    heldBy(entries)
    return [...new Map([...stored, ...entries])].filter(([id]) => !gone.includes(id))
  })
  if (!written || !attached()) return false

  const stored = new Map(written)
  for (const id of held.keys()) held.set(id, stored.has(id))
  for (const id of gone) entries.delete(id)
  const unfinished = readUnfinished(sid).filter(([id]) => !stored.has(id))
  writeUnfinished(sid, unfinished)
  const listed = listPending(sid, stored.size + unfinished.length + entries.size > 0)
  if (gone.length) shrunk()
  return listed
}

/** The next start would find this message, even if the database did nothing more. */
export function outlivesPage(sid: string, entries: Entries, id: string): boolean {
  const written = heldBy(entries).get(id) || readUnfinished(sid).some(pair => pair[0] === id)
  return written && pendingOutboxes().includes(sid)
}

/** The session is gone. Its entry in the database goes with the rest of its cache. */
export function forgetStoredOutbox(sid: string): void {
  writeUnfinished(sid, [])
  listPending(sid, false)
}

function listPending(sid: string, pending: boolean): boolean {
  const others = pendingOutboxes().filter(id => id !== sid)
  return writePreference(profileKey('pending-outboxes'), pending ? [...others, sid] : others)
}

/** What the database has not yet taken. A page that is left right after a tap doesn't let it finish. */
function readUnfinished(sid: string): Pair[] {
  return pairsOf(readPreference(profileKey(`outbox:${sid}`), null))
}

function writeUnfinished(sid: string, pairs: Pair[]): void {
  if (!globalThis.VantleShare) writePreference(profileKey(`outbox:${sid}`), pairs.length ? pairs : null)
}

/** A damaged value counts as empty. */
function pairsOf(value: unknown): Pair[] {
  return Array.isArray(value) ? value.filter(pair => Array.isArray(pair) && pair[1]?.messageId) : []
}
