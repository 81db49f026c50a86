import { hooks } from '../hooks'
import { profileKey, writePreference } from '../host'

let database: Promise<IDBDatabase | null> | undefined
/** A phone that hasn't opened the cache by then may never do so. */
const openTime = 3_000

/** The cache of all servers; null where the device has none, and the app works from the host alone. */
export function historyDatabase(): Promise<IDBDatabase | null> {
  database ??= openDatabase().then(db => {
    if (!db) database = undefined // the next call may be luckier
    return db
  })
  return database
}

function openDatabase(): Promise<IDBDatabase | null> {
  return new Promise(resolve => {
    setTimeout(resolve, openTime, null)
    try {
      const request = indexedDB.open('vantle-history', 2)
      request.onupgradeneeded = () => {
        const db = request.result
        if (db.objectStoreNames.contains('cache')) db.deleteObjectStore('cache')
        db.createObjectStore('cache')
      }
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => resolve(null)
      request.onblocked = () => resolve(null)
    } catch {
      resolve(null)
    }
  })
}

/** Runs one transaction. A failure gives null and is never thrown. */
async function transact<T>(
  mode: IDBTransactionMode,
  work: (cache: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | null> {
  const db = await historyDatabase()
  if (!db) return null
  return new Promise(resolve => {
    try {
      const transaction = db.transaction('cache', mode)
      const request = work(transaction.objectStore('cache'))
      transaction.oncomplete = () => resolve(request?.result ?? null)
      transaction.onerror = () => resolve(null)
      transaction.onabort = () => resolve(null)
    } catch {
      resolve(null) // the database has been closed under us
    }
  })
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
    : transact('readonly', cache => cache.get(profileKey(key)))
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

/** Removes all that the cache holds of sessions. */
export async function removeSessionCaches(ids: string[]): Promise<void> {
  if (!ids.length) return
  for (const sid of ids) writePreference(profileKey(`history-revision:${sid}`), null)
  hooks.dropSessionEvents?.(ids)
  await transact('readwrite', cache => {
    for (const sid of ids) {
      for (const kind of ['conversation', 'details', 'outbox']) cache.delete(profileKey(`${kind}:${sid}`))
      deletePages(cache, sid)
    }
    return undefined
  })
}

/** Empties the cache of all servers. */
export async function clearCache(): Promise<void> {
  await transact('readwrite', cache => cache.clear())
}
