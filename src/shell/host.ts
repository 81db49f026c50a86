import { publish } from './hooks'

// Which of its three hosts the page runs in, which server it serves, and what that host keeps for it.

interface BridgeSettings {
  profileId?: string
  paired?: boolean
  server?: string
}

/** JSON text of the native part; a missing operation or a damaged reply counts as empty. */
export function bridgeRecord<T extends object>(operation: string): Partial<T> {
  try {
    return JSON.parse(globalThis.Native?.[operation]?.() ?? '{}') ?? {}
  } catch {
    return {}
  }
}

export function bridgeSettings(): BridgeSettings {
  return bridgeRecord<BridgeSettings>('settings')
}

/** The server of this page. It never changes while the page lives: another server means a reload. */
export const activeServerProfile: string = globalThis.Native
  ? bridgeSettings().profileId || 'legacy'
  : globalThis.VantleShare
    ? `shared:${globalThis.VantleShare.id}`
    : 'legacy'

export const desktopClient = Boolean(globalThis.VantleDesktop)

/** The name under which a preference of one server is kept. */
export function profileKey(key: string): string {
  return activeServerProfile === 'legacy' ? key : `server:${activeServerProfile}:${key}`
}

/** A stored JSON value. What is missing, null or damaged reads as the fallback. */
export function readPreference<T>(key: string, fallback: T): T {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') ?? fallback
  } catch {
    return fallback
  }
}

export function readText(key: string, fallback = ''): string {
  try {
    return localStorage.getItem(key) ?? fallback
  } catch {
    return fallback
  }
}

/** Stores a text as it stands and anything else as JSON; `null` removes. Says whether it was stored. */
export function writePreference(key: string, value: unknown): boolean {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value))
    return true
  } catch {
    return false // the store is full or forbidden
  }
}

let appForeground = bridgeRecord<{ locked: boolean }>('appSecurity').locked !== true

/** The app is unlocked and the page visible: only then do the loops work. */
export function isAppForeground(): boolean {
  return appForeground && !document.hidden
}

export function setAppForeground(visible: boolean): void {
  if (visible === appForeground) return
  appForeground = visible
  document.dispatchEvent(new Event('appforegroundchange'))
}

export function applyBottomInset(px: number): void {
  document.documentElement.style.setProperty('--bottom-inset', `${Math.max(0, Number(px) || 0)}px`)
}

/** Puts the keyboard of a phone away. */
export function hideKeyboard(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  globalThis.Native?.hideKeyboard?.()
}

export function initHost(): void {
  publish({ setAppForeground, applyBottomInset })
  const inset = globalThis.Native?.bottomInset?.()
  if (inset !== undefined) applyBottomInset(inset)
}

/** By the look itself: with the theme "system" the root has no `data-theme`. */
export function isDark(): boolean {
  return getComputedStyle(document.documentElement).colorScheme === 'dark'
}
