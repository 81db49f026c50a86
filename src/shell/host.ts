import { withoutNulls } from './border'
import type { BridgeSettings, Getters, Parsed } from './bridge'
import { publish } from './hooks'

// Which of its three hosts the page runs in, which server it serves, and what that host keeps for it.

/** What a getter's JSON text holds. */
type Read<Name extends keyof Getters> = Parsed<ReturnType<Getters[Name]>>
type GettersOf<Kind> = { [Name in keyof Getters]: Read<Name> extends Kind ? Name : never }[keyof Getters]

/** A record of the native part; a missing operation or a damaged reply counts as empty. */
export function bridgeRecord<Name extends Exclude<GettersOf<object>, GettersOf<unknown[]>>>(
  getter: Name,
  ...args: Parameters<Getters[Name]>
): Partial<Read<Name>> {
  return bridgeJson(getter, args) ?? {}
}

/** The same for a list. */
export function bridgeList<Name extends GettersOf<unknown[]>>(getter: Name): Read<Name> {
  const rows = bridgeJson(getter, [])
  return (Array.isArray(rows) ? rows : []) as Read<Name>
}

function bridgeJson(getter: keyof Getters, args: unknown[]) {
  const bridge = globalThis.Native as Record<string, ((...args: unknown[]) => string) | undefined> | undefined
  try {
    return withoutNulls(JSON.parse(bridge?.[getter]?.(...args) ?? 'null'))
  } catch {
    return null
  }
}

export function bridgeSettings(): Partial<BridgeSettings> {
  return bridgeRecord('settings')
}

/** The server that the native part would give to a new page. */
export const nativeProfile = () => bridgeSettings().profileId || 'legacy'

/** The server of this page. It never changes while the page lives: another server means a reload. */
export const activeServerProfile: string = globalThis.Native
  ? nativeProfile()
  : globalThis.VantleShare
    ? `shared:${globalThis.VantleShare.id}`
    : 'legacy'

export const desktopClient = Boolean(globalThis.VantleDesktop)

/** The name under which a preference of one server is kept. */
export function profileKey(key: string, profile = activeServerProfile): string {
  return profile === 'legacy' ? key : `server:${profile}:${key}`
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

/** The names of all preferences that begin so. */
export function preferenceKeys(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter(key => key.startsWith(prefix))
  } catch {
    return []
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

/** Stands in where the browser refuses the tab its storage. */
const tabTexts = new Map<string, string>()

/** A text that is kept for this tab alone, also over a reload. */
export function readTabText(key: string): string {
  try {
    return tabTexts.get(key) ?? sessionStorage.getItem(key) ?? ''
  } catch {
    return ''
  }
}

/** `null` removes. Says whether the browser has taken it: what it refuses lives as long as the page. */
export function writeTabText(key: string, text: string | null): boolean {
  tabTexts.delete(key)
  try {
    if (text === null) sessionStorage.removeItem(key)
    else sessionStorage.setItem(key, text)
    return true
  } catch {
    if (text !== null) tabTexts.set(key, text)
    return false
  }
}

let appForeground = bridgeRecord('appSecurity').locked !== true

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

/** There is a mouse or a touchpad, and so a real keyboard: one types on at once, and none comes up on the screen. */
export const atDesk = () => matchMedia('(pointer: fine)').matches

export function initHost(): void {
  publish({ setAppForeground, applyBottomInset })
  const inset = globalThis.Native?.bottomInset?.()
  if (inset !== undefined) applyBottomInset(inset)
}

/** By the look itself: with the theme "system" the root has no `data-theme`. */
export function isDark(): boolean {
  return getComputedStyle(document.documentElement).colorScheme === 'dark'
}

let systemReducesMotion: MediaQueryList | undefined

/** By the app's own setting or by the system's. */
export function reducesMotion(): boolean {
  const { reduceMotion } = document.documentElement.dataset
  systemReducesMotion ??= matchMedia('(prefers-reduced-motion: reduce)')
  return reduceMotion === 'true' || systemReducesMotion.matches
}
