import { toast } from '../shell/frame/notices'
import { hooks } from '../shell/hooks'
import { activeServerProfile, profileKey, readText, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { sendKey } from './sending'
import { activeItem, closeTerminals, isConnected, type TerminalItem, terminalsChanged } from './terminals'

// A session seen through its agent's own command line, in place of its messages.

/** One attempt to open the view. It writes into itself alone, so a late one can't speak for a later one. */
export interface Opening {
  sid: string
  connecting: boolean
  error: string
}

let latest: Opening | undefined
/** How often each view has been released, by `viewIdentity`. */
const releases = new Map<string, number>()

const wishKey = (sid: string) => profileKey(`terminal-view:${sid}`)
const viewIdentity = (profile: string, sid: string) => JSON.stringify([profile, sid])

const workViewClass = 'session-terminal-view'

export function workViewShown(): boolean {
  return store.appView === 'chat' && document.body.classList.contains(workViewClass)
}

export const wantsWorkView = (sid: string) => readText(wishKey(sid)) === 'true'
export const viewRevision = (sid: string) => releases.get(viewIdentity(activeServerProfile, sid)) ?? 0

/** Whether this is the work view of a session on the active server. */
export function belongsTo(item: TerminalItem | undefined, sid = store.current?.id): item is TerminalItem {
  return Boolean(sid) && item?.sessionId === sid && item?.profileId === activeServerProfile
}

/** Shows or hides the view of the open session, and remembers the wish. */
export function setWorkView(shown: boolean): void {
  if (!shown) hooks.clearTerminalSelections?.()
  document.body.classList.toggle(workViewClass, shown)
  if (store.current) writePreference(wishKey(store.current.id), String(shown))
  hooks.renderWorkViewButton?.()
}

export function beginOpening(sid: string): Opening {
  latest = { sid, connecting: false, error: '' }
  return latest
}

/** The one that the view on screen waits for, or has come from. */
export function shownOpening(): Opening | undefined {
  return workViewShown() && latest?.sid === store.current?.id ? latest : undefined
}

/** The host holds new settings back until no terminal is attached. Says how many it has closed. */
export function releaseSessionSettingsView(profile: string, sid: string): number {
  const identity = viewIdentity(profile, sid)
  releases.set(identity, (releases.get(identity) ?? 0) + 1)
  const closed = closeTerminals(item => item.profileId === profile && item.sessionId === sid)
  if (profile === activeServerProfile && sid === store.current?.id) setWorkView(false)
  terminalsChanged()
  return closed
}

export function removeDeletedSessionTerminals(ids: string[]): void {
  for (const sid of ids) {
    releaseSessionSettingsView(activeServerProfile, sid) // also a channel that is still on its way
    writePreference(wishKey(sid), null)
  }
}

export function sendWorkViewKey(bytes: string): void {
  if (!workViewShown()) return
  const item = activeItem()
  if (belongsTo(item) && isConnected(item)) sendKey(item, bytes)
  else toast('请等待当前会话终端连接')
}
