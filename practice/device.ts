import type { ConversationSnapshot } from '../src/shell/types'
import type { PracticeHost } from './host'

// What the app has kept on the device, seen from outside.

function openCache(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open('vantle-history', 2)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}

async function cache<T>(
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const db = await openCache()
  const transaction = db.transaction('cache', mode)
  const request = work(transaction.objectStore('cache'))
  await new Promise(resolve => {
    transaction.oncomplete = resolve
  })
  db.close()
  return request.result
}

/** Puts a value there, whatever the app would think of it. */
export async function keepOnDevice(key: string, value: unknown): Promise<void> {
  await cache('readwrite', store => store.put(value, key))
}

export function keysOnDevice(): Promise<IDBValidKey[]> {
  return cache('readonly', store => store.getAllKeys())
}

/** Waits until a conversation is kept up to its last event: the app saves it when it has time. */
export async function conversationKept(host: PracticeHost, sid: string): Promise<void> {
  const kept = () =>
    cache<ConversationSnapshot | undefined>('readonly', store => store.get(`conversation:${sid}`))
  while ((await kept())?.cursor !== host.session(sid).seq) await new Promise(requestAnimationFrame)
}

let held = false

/** Waits for the writes that the app has begun: a person's next step is never quicker than they are. */
export async function writesHaveEnded(): Promise<void> {
  if (!held && (await indexedDB.databases()).length) await keysOnDevice()
}

/** Keeps the device busy: the app's reads and writes wait until the returned function is called. */
export async function holdDevice(): Promise<() => void> {
  const db = await openCache()
  held = true
  const store = db.transaction('cache', 'readwrite').objectStore('cache')
  await new Promise<void>(begun => {
    const goOn = () => {
      begun()
      if (held)
        store.get('').onsuccess = goOn // a transaction lives as long as it is asked
      else db.close()
    }
    store.get('').onsuccess = goOn
  })
  return () => {
    held = false
  }
}

/** From now on a tab sees in localStorage only what it stores itself: the browser tells it late of other tabs. */
export function delayNews(window: Window): void {
  const { localStorage } = window
  const seen = Object.create({
    getItem: (key: string) => (Object.hasOwn(seen, key) ? seen[key] : null),
    setItem(key: string, text: string) {
      localStorage.setItem(key, text)
      seen[key] = String(text)
    },
    removeItem(key: string) {
      localStorage.removeItem(key)
      delete seen[key]
    },
  })
  Object.assign(seen, { ...localStorage })
  Object.defineProperty(window, 'localStorage', { value: seen })
}
