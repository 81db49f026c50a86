import type { ShareLogin } from '../records'

// A guest's login outlives the page: on the device, else for this tab, else not at all.

const stores = ['localStorage', 'sessionStorage'] as const
const shareLoginKey = (shareId: string) => `vantle-share:${shareId}`

export function isLogin(value: unknown): value is ShareLogin {
  const { token, sessionId } = (value ?? {}) as Partial<ShareLogin>
  return Boolean(token && sessionId)
}

export function readLogin(shareId: string): ShareLogin | undefined {
  const read = (store: Storage): unknown => JSON.parse(store.getItem(shareLoginKey(shareId)) ?? 'null')
  return stores.map(name => attempt(name, read)).find(isLogin)
}

export function keepLogin(shareId: string, login: ShareLogin): void {
  const write = (store: Storage) => {
    store.setItem(shareLoginKey(shareId), JSON.stringify(login))
    return true
  }
  forgetLogin(shareId)
  stores.some(name => attempt(name, write))
}

export function forgetLogin(shareId: string): void {
  for (const name of stores) attempt(name, store => store.removeItem(shareLoginKey(shareId)))
}

/** A store may be forbidden, full or damaged. */
function attempt<T>(name: (typeof stores)[number], use: (store: Storage) => T): T | undefined {
  try {
    return use(globalThis[name])
  } catch {
    return undefined
  }
}
