import { listOf } from '../shell/border'
import type { ProfileAction, ProfileBodies, ProfileList, ServerProfile } from '../shell/bridge'
import { hooks } from '../shell/hooks'
import { store } from '../shell/store'
import { nativeCall } from '../shell/transport'
import { renderServers } from './server-view'
import { dropSnapshot } from './snapshots'
import { serverWorkspaces } from './workspace/state'

// The mirror of the servers that the native part keeps. Their credentials stay there.

export const defaultAgentPort = 18_866

/** The servers whose card shows its details. */
export const expandedServers = new Set<string>()

const news = new EventTarget()

/** Calls back when a list has come, whoever has asked for it. */
export function onProfilesChange(listener: () => void, signal: AbortSignal): void {
  news.addEventListener('change', listener, { signal })
}

export function serverProfile(id: string): ServerProfile | undefined {
  return store.serverProfiles.find(profile => profile.id === id)
}

/** Reads the list anew. A browser has none. */
export async function loadProfiles(): Promise<ServerProfile[]> {
  if (globalThis.Native?.profiles) await profileAction('list', {})
  return store.serverProfiles
}

export async function profileAction<Action extends ProfileAction>(
  action: Action,
  value: ProfileBodies[Action],
): Promise<void> {
  const before = 'id' in value ? serverProfile(value.id) : undefined
  const list = await nativeCall('profiles', action, JSON.stringify(value))
  mirror(list)
  if (before && action !== 'activate') forgetOutdated(before)
  renderServers()
}

/** Takes the list that another operation has brought along. */
export function takeProfiles(list: ProfileList): void {
  mirror(list)
  renderServers()
}

function mirror({ profiles, activeId }: ProfileList): void {
  store.serverProfiles = listOf(profiles)
  store.activeProfileId = activeId ?? store.activeProfileId
  news.dispatchEvent(new Event('change'))
}

/**
 * What was known of a server before it was changed.
 * A report or a host key must not pass for another host's.
 */
function forgetOutdated(before: ServerProfile): void {
  const { id } = before
  const now = serverProfile(id)
  dropSnapshot(id)
  if (now?.host !== before.host) expandedServers.delete(id)
  if (!now || loginOf(now) !== loginOf(before)) serverWorkspaces.delete(id)
  if (!now) hooks.forgetServerTerminals?.(id)
}

function loginOf({ host, port, username, remoteSystem = 'linux', wslDistribution }: ServerProfile): string {
  return JSON.stringify([host, port, username, remoteSystem, wslDistribution || 'Ubuntu'])
}

/** The mirror still holds this record, field for field. */
export function isUnchanged(profile: ServerProfile): boolean {
  return JSON.stringify(serverProfile(profile.id)) === JSON.stringify(profile)
}

/** Its agents can be asked: it has a connector, and is paired with it. */
export function isConnected({ apiUrl, paired }: ServerProfile): boolean {
  return Boolean(apiUrl) && paired
}
