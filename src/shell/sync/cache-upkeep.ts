import { historyDatabase, isHistoryCacheKey, transact } from './cache'

// The room that the conversations of all servers take on the device, and how it is won back.

/** In bytes; null where the cache can't be read, or nobody waits any more. */
export async function measureHistoryCache(signal: AbortSignal): Promise<number | null> {
  const keys = await transact('readonly', cache => cache.getAllKeys())
  if (!keys) return null
  const scratch = new Uint8Array(2 ** 16)
  let bytes = 0
  for (const key of historyKeys(keys)) {
    // One at a time: the page draws in between, and an unsent message needn't wait to be stored.
    const values = await transact('readonly', cache => cache.getAll(key))
    if (!values || signal.aborted) return null
    for (const value of values) bytes += byteLength(key + (JSON.stringify(value) ?? ''), scratch)
  }
  return bytes
}

/** Leaves unsent messages and the lists. False if the entries are still there. */
export async function deleteHistoryCache(): Promise<boolean> {
  if (!(await historyDatabase())) return true
  const keys = await transact('readwrite', cache => {
    const request = cache.getAllKeys()
    request.onsuccess = () => {
      for (const key of historyKeys(request.result)) cache.delete(key)
    }
    return request
  })
  return keys !== null
}

function historyKeys(keys: IDBValidKey[]): string[] {
  return keys.filter(key => typeof key === 'string').filter(isHistoryCacheKey)
}

/** In UTF-8. A buffer of its own for each conversation would keep the garbage collector busy. */
function byteLength(text: string, scratch: Uint8Array): number {
  const encoder = new TextEncoder()
  let bytes = 0
  for (let rest = text; rest; ) {
    const { read, written } = encoder.encodeInto(rest, scratch)
    bytes += written
    rest = rest.slice(read)
  }
  return bytes
}
