import { listOf } from '../border'
import { hooks } from '../hooks'
import { profileKey, readPreference, writePreference } from '../host'
import { pause } from '../pause'

let database: Promise<IDBDatabase | null> | undefined
/** The latest request for it, however long it takes. */
let opening: Promise<IDBDatabase | null> | undefined
/** A phone that hasn't opened the cache by then may never do so, and another tab may hold it for as long as it likes. */
const patience = 3_000

/** Gives null where the device takes too long. What comes after all is for `late`. */
export async function soon<T>(reading: Promise<T>, late?: (result: T) => void): Promise<T | null> {
  const inTime = await Promise.race([reading.then(result => ({ result })), pause(patience)])
  if (!inTime && late) void reading.then(late)
  return inTime?.result ?? null
}

/** The cache of all servers; null where the device has none in time, and the app works from the host alone. */
export function historyDatabase(): Promise<IDBDatabase | null> {
  if (globalThis.VantleShare) return Promise.resolve(null) // a guest's conversation stays in memory
  database ??= soon(openDatabase()).then(db => {
    if (!db) database = undefined // the next call may be luckier
    return db
  })
  return database
}

function openDatabase(): Promise<IDBDatabase | null> {
  opening = new Promise<IDBDatabase | null>(resolve => {
    try {
      const request = indexedDB.open('vantle-history', 2)
      request.onupgradeneeded = () => {
        const db = request.result
        if (db.objectStoreNames.contains('cache')) db.deleteObjectStore('cache')
        db.createObjectStore('cache')
      }
      request.onsuccess = () => {
        const db = request.result
        db.onversionchange = () => db.close() // a later version of the app, in another tab, waits for it
        resolve(db)
        database ??= Promise.resolve(db) // it came late, and serves from now on
      }
      request.onerror = () => resolve(null)
    } catch {
      resolve(null)
    }
  })
  return opening
}

/**
 * Runs one transaction. A failure gives null and is never thrown. A cache that takes long to open is one, unless
 * somebody is `patient`.
 */
export async function transact<T>(
  mode: IDBTransactionMode,
  work: (cache: IDBObjectStore) => IDBRequest<T> | undefined,
  patient = false,
): Promise<T | null> {
  // A browser may close the database under a page that rests: the second attempt opens it anew.
  for (let attempts = 0; attempts < 2; attempts++) {
    const opened = historyDatabase()
    const db = (await opened) ?? (patient && (await opening))
    if (!db) break
    try {
      return finished(db.transaction('cache', mode), work)
    } catch {
      if (database === opened) database = undefined
    }
  }
  return null
}

function finished<T>(
  transaction: IDBTransaction,
  work: (cache: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | null> {
  return new Promise<T | null>(resolve => {
    const request = work(transaction.objectStore('cache'))
    transaction.oncomplete = () => resolve(request?.result ?? null)
    transaction.onerror = () => resolve(null)
    transaction.onabort = () => resolve(null)
  }).catch(() => null)
}

/** Reads a value of the active server, or stores one. Never rejects: null stands for a miss and for a failure. */
export function cached<T>(key: string): Promise<T | null>
export function cached(key: string, value: unknown): Promise<unknown>
export async function cached(key: string, ...values: unknown[]): Promise<unknown> {
  const share = globalThis.VantleShare
  if (share) {
    if (values.length) share.cache.set(key, values[0])
    return share.cache.get(key) ?? null
  }
  return values.length
    ? transact('readwrite', cache => cache.put(values[0], profileKey(key)))
    : soon(cachedLate(key))
}

/** Reads a value, however long the device takes: for whoever goes on without it meanwhile. */
export function cachedLate<T>(key: string): Promise<T | null> {
  return transact<T>('readonly', cache => cache.get(profileKey(key)), true)
}

/** The outboxes of the active server as they were stored, or that of one session, by session. However long it takes. */
export async function cachedOutboxes(sid?: string): Promise<Map<string, unknown>> {
  const prefix = profileKey('outbox:')
  const range = sid ? IDBKeyRange.only(prefix + sid) : IDBKeyRange.bound(prefix, `${prefix}\uffff`)
  let keys: IDBRequest<IDBValidKey[]> | undefined
  const readAll = (cache: IDBObjectStore) => {
    keys = cache.getAllKeys(range)
    return cache.getAll(range)
  }
  const values = await transact('readonly', readAll, true)
  return new Map(values?.map((value, index) => [String(keys!.result[index]).slice(prefix.length), value]))
}

/**
 * Replaces a value by what `change` makes of it, with no other tab's write in between, however long the device takes.
 * Null: it was not stored.
 */
export async function changeCached<T>(key: string, change: (value: unknown) => T): Promise<T | null> {
  const share = globalThis.VantleShare
  if (share) return share.cache.set(key, change(share.cache.get(key))).get(key) as T
  let changed: T | null = null
  const replace = (cache: IDBObjectStore) => {
    const read = cache.get(profileKey(key))
    read.onsuccess = () => cache.put((changed = change(read.result)), profileKey(key))
    return cache.count(profileKey(key)) // any result tells the end from a failure
  }
  const done = await transact('readwrite', replace, true)
  return done === null ? null : changed
}

/** Whether an entry may be cleared to make room: unsent messages and lists may not. */
export function isHistoryCacheKey(key: string): boolean {
  return /^(conversation|conversation-page|session|page):/.test(key.replace(/^server:[^:]*:/, ''))
}

function deletePages(cache: IDBObjectStore, sid: string): void {
  const prefix = profileKey(`conversation-page:${sid}:`)
  cache.delete(IDBKeyRange.bound(prefix, `${prefix}\uffff`))
}

/** Forgets a conversation whose history the host has rewritten. */
export async function discardTimelineCache(sid: string): Promise<void> {
  await transact('readwrite', cache => {
    cache.delete(profileKey(`conversation:${sid}`))
    deletePages(cache, sid)
    return undefined
  })
}

/** A page may end before the database has done its work: what is still to go is noted where it can't be lost. */
const removalsKey = profileKey('pending-removals')
const pendingRemovals = () => listOf(readPreference<string[]>(removalsKey, []))

function noteRemovals(ids: string[]): void {
  writePreference(removalsKey, ids.length ? ids : null)
}

/** Removes all that the cache holds of sessions. */
export async function removeSessionCaches(ids: string[]): Promise<void> {
  for (const sid of ids) writePreference(profileKey(`history-revision:${sid}`), null)
  hooks.dropSessionEvents?.(ids)
  if (globalThis.VantleShare) return // a guest has nothing in the database
  noteRemovals([...pendingRemovals(), ...ids])
  await finishRemovals()
}

/** Also at the start, for what the last page has left undone. */
export async function finishRemovals(): Promise<void> {
  const ids = pendingRemovals()
  if (!ids.length) return
  const done = await transact('readwrite', cache => {
    for (const sid of ids) {
      for (const kind of ['conversation', 'details', 'outbox']) cache.delete(profileKey(`${kind}:${sid}`))
      deletePages(cache, sid)
    }
    return cache.count(removalsKey) // any result tells the end from a failure
  })
  if (done !== null) noteRemovals(pendingRemovals().filter(sid => !ids.includes(sid)))
}

/** Empties the cache of all servers. */
export async function clearCache(): Promise<void> {
  await transact('readwrite', cache => cache.clear())
}
