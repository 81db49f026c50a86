import type { ServerSnapshot } from '../shell/bridge'
import { store } from '../shell/store'

const drops = new Map<string, number>()

/** The server has changed: what was found before no longer counts, also where a probe is still on its way. */
export function dropSnapshot(id: string): void {
  store.serverSnapshots.delete(id)
  drops.set(id, snapshotDrops(id) + 1)
}

export function snapshotDrops(id: string): number {
  return drops.get(id) ?? 0
}

/** Writes what has become known since the probe into its result, if there is one. */
export function reviseSnapshot(id: string, revise: (old: ServerSnapshot) => Partial<ServerSnapshot>): void {
  const snapshot = store.serverSnapshots.get(id)
  if (snapshot) store.serverSnapshots.set(id, { ...snapshot, ...revise(snapshot) })
}
