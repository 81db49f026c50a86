import { preferenceKeys, profileKey, readPreference, readText, writePreference } from '../../host'
import { store } from '../../store'
import type { OutboxEntry } from '../../types'
import { cachedOutboxes, changeCached } from '../cache'

// Unsent messages on the device. The database keeps a list for each session, in send order. What it hasn't taken yet
// waits in localStorage: a page that is left right after a tap doesn't let it finish. All tabs share both. Each writes
// the messages that it holds, removes those that it has held and settled, and leaves the others alone. localStorage
// tells a tab late of what others have written, so there each message has a key of its own.

type Entries = Map<string, OutboxEntry>
type Pair = [id: string, entry: OutboxEntry]

interface WaitingMessage {
  sid: string
  /** Grows in send order, also from one tab to the next. */
  place: number
  entry: OutboxEntry
}

/** Every message that an outbox of this tab has held, and whether the database was last seen to have it. */
const histories = new WeakMap<Entries, Map<string, boolean>>()

function heldBy(entries: Entries): Map<string, boolean> {
  const held = histories.get(entries) ?? new Map<string, boolean>()
  histories.set(entries, held)
  for (const id of entries.keys()) if (!held.has(id)) held.set(id, false)
  return held
}

/** +1 whenever unsent messages are given up: what was read before must not bring them back. */
let forgettings = 0

/**
 * Adds to the outboxes what a former page or another tab has stored, all due at once: to that of one session, else to
 * all. What waits for the database is there at once. Gives what was added.
 */
export async function restoreOutboxes(
  outbox: (sid: string) => Entries,
  only?: string,
): Promise<OutboxEntry[]> {
  const added = [...waitingMessages(only)].flatMap(([sid, pairs]) => takeUp(outbox(sid), pairs, false))
  let asked: number
  let lists: Map<string, unknown>
  do {
    asked = forgettings
    lists = await cachedOutboxes(only)
  } while (asked !== forgettings)
  for (const [sid, list] of lists) {
    const pairs = pairsOf(list)
    if (pairs.length) added.push(...takeUp(outbox(sid), pairs, true))
  }
  return added
}

/**
 * The order is that of the stored ones: where the device is slow, the user may have written more meanwhile. What was
 * under way went with the page that had sent it, and is in doubt.
 */
function takeUp(entries: Entries, stored: Pair[], inDatabase: boolean): OutboxEntry[] {
  const held = heldBy(entries)
  const added = stored
    .filter(([id]) => !held.has(id))
    .map(([, entry]) => {
      const state = entry.state === 'sending' ? 'recovering' : entry.state
      return { ...entry, state, retryAt: 0, timelineRetryAt: 0 }
    })
  for (const [id] of stored) if (inDatabase || !held.has(id)) held.set(id, inDatabase)
  if (!added.length) return added
  const known = new Map([...entries, ...added.map(pairOf)])
  const first = stored.flatMap(([id]) => known.get(id) ?? [])
  entries.clear()
  for (const entry of [...first, ...known.values()]) entries.set(entry.messageId, entry)
  return added
}

/**
 * Stores an outbox, and says whether the database has taken it. Messages that another tab has settled meanwhile are
 * taken out of it, and `shrunk` is called.
 */
export async function storeOutbox(sid: string, entries: Entries, shrunk: () => void): Promise<boolean> {
  const held = heldBy(entries)
  let place = 0
  for (const [id, entry] of entries) {
    if (held.get(id)) continue
    const own = readPreference<Partial<WaitingMessage>>(waitingKey(sid, id), {}).place
    place = Math.max(place + 1, own ?? Date.now())
    keepWaiting(sid, id, { sid, place, entry })
  }
  for (const id of held.keys()) if (!entries.has(id)) keepWaiting(sid, id, null)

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
  for (const id of stored.keys()) keepWaiting(sid, id, null)
  if (formerList(sid).every(([id]) => held.has(id))) writePreference(formerKey(sid), null)
  if (gone.length) shrunk()
  return true
}

/** The next start would find this message, even if the database did nothing more. */
export function outlivesPage(sid: string, entries: Entries, id: string): boolean {
  return heldBy(entries).get(id) || readText(waitingKey(sid, id)) !== ''
}

/** A session is gone, or the pairing with all of them. The database's lists go with the rest of the cache. */
export function forgetWaiting(only?: string): void {
  forgettings++
  for (const [sid, pairs] of waitingMessages(only)) {
    for (const [id] of pairs) keepWaiting(sid, id, null)
    writePreference(formerKey(sid), null)
  }
}

const waitingKey = (sid: string, id: string) => profileKey(`unsent:${sid}:${id}`)

function keepWaiting(sid: string, id: string, message: WaitingMessage | null): void {
  if (!globalThis.VantleShare) writePreference(waitingKey(sid, id), message)
}

/** What the database has not yet taken, by session and in send order. */
function waitingMessages(only?: string): Map<string, Pair[]> {
  const former = formerKey('')
  const sids = only ? [only] : preferenceKeys(former).map(key => key.slice(former.length))
  const waiting = new Map(sids.map(sid => [sid, formerList(sid)]))
  const messages = preferenceKeys(profileKey('unsent:'))
    .map(key => readPreference<Partial<WaitingMessage>>(key, {}))
    .filter((message): message is WaitingMessage => Boolean(message.sid && message.entry?.messageId))
    .sort((one, other) => one.place - other.place)
  for (const { sid, entry } of messages) {
    if (!only || sid === only) waiting.set(sid, [...(waiting.get(sid) ?? []), [entry.messageId, entry]])
  }
  return waiting
}

/** An earlier version kept a list for each session. It may still run in another tab, and write it anew. */
const formerKey = (sid: string) => profileKey(`outbox:${sid}`)
const formerList = (sid: string) => pairsOf(readPreference(formerKey(sid), null))

const pairOf = (entry: OutboxEntry): Pair => [entry.messageId, entry]

/** A damaged value counts as empty. */
function pairsOf(value: unknown): Pair[] {
  return Array.isArray(value) ? value.filter(pair => Array.isArray(pair) && pair[1]?.messageId) : []
}
