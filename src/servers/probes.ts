import { updateNativeRecent } from '../navigation/threads/native-threads'
import { listOf } from '../shell/border'
import type { ConnectionState, ServerProfile } from '../shell/bridge'
import { isAppForeground } from '../shell/host'
import { store } from '../shell/store'
import { nativeCall } from '../shell/transport'
import { connectionNames } from './connection-state'
import { isUnchanged, serverProfile } from './profiles'
import { renderServers, renderServerView } from './server-view'
import { snapshotDrops } from './snapshots'

/** So long a result counts as recent, in ms. */
export const probeInterval = 30_000

let pass: Promise<unknown> | null = null

export function probeRunning(): boolean {
  return pass !== null
}

/**
 * Probes the servers without a recent result, or all. Gives those whose snapshot it has stored; nothing if it
 * has not run, as in the background or beside another pass.
 */
export async function refreshServerPreviews(force = false): Promise<Set<string> | undefined> {
  if (!globalThis.Native?.serverProbe || pass || !isAppForeground()) return undefined
  const stored = new Set<string>()
  const due = store.serverProfiles.filter(({ id }) => force || !isRecent(id))
  pass = twoAtATime(due, async profile => {
    if (await probe(profile)) stored.add(profile.id)
  }).finally(() => {
    pass = null
    renderServerView()
  })
  renderServerView()
  await pass
  return stored
}

/** A forced pass for whoever has just changed a server: one that is running may have asked it before. */
export async function probeAfresh(): Promise<Set<string> | undefined> {
  while (pass) await pass
  return refreshServerPreviews(true)
}

/** One server, out of turn: something has just failed there, or works again. */
export async function probeServer(id: string): Promise<void> {
  const profile = serverProfile(id)
  if (profile && globalThis.Native?.serverProbe && isAppForeground()) await probe(profile)
}

/** When each server was last probed, in ms since the page began: a device may correct its clock. */
const probed = new Map<string, number>()

function isRecent(id: string): boolean {
  return store.serverSnapshots.has(id) && performance.now() - probed.get(id)! <= probeInterval
}

/** A failure leaves the old result. Says whether there is a new one. */
async function probe(profile: ServerProfile): Promise<boolean> {
  const { id } = profile
  const drops = snapshotDrops(id)
  const found = await nativeCall('serverProbe', id).catch(() => undefined)
  if (!found || !isUnchanged(profile) || drops !== snapshotDrops(id)) return false
  probed.set(id, performance.now())
  store.serverSnapshots.set(id, {
    ...found,
    ssh: knownState(found.ssh),
    agent: knownState(found.agent),
    checkedAt: found.checkedAt || Date.now(),
    projects: listOf(found.projects),
    sessions: listOf(found.sessions),
  })
  updateNativeRecent(id, found.nativeCodex)
  renderServers()
  return true
}

function knownState(state: ConnectionState): ConnectionState {
  return Object.hasOwn(connectionNames, state) ? state : 'unknown'
}

/** Works through the servers in their order. A phone's connection has no room for more at once. */
export async function twoAtATime<T>(servers: T[], work: (server: T) => Promise<void>): Promise<void> {
  const waiting = servers.values()
  const worker = async () => {
    for (const server of waiting) await work(server)
  }
  await Promise.all([worker(), worker()])
}
