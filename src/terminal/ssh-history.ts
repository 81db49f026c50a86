import { listOf } from '../shell/border'
import { hooks } from '../shell/hooks'
import { readPreference, writePreference } from '../shell/host'
import { allTerminals, isLive } from './terminals'

export interface SshHistoryEntry {
  /** Of the terminal that the row was written for. */
  id: string
  profileId: string
  number?: number
  /** Milliseconds. */
  at: number
  /** Empty for a plain shell. */
  tmuxTarget: string
}

const historyKey = 'ssh-history'
const mostRows = 12

/** Newest first. */
export let sshHistory: SshHistoryEntry[] = []

export function loadSshHistory(): void {
  sshHistory = uniqueSshHistory(storedRows())
}

const storedRows = () => listOf(readPreference<unknown[]>(historyKey, [])).flatMap(usableRow)

/** Adds a row, and drops others. What another tab has added stays. */
export function changeSshHistory(
  drops: (row: SshHistoryEntry) => boolean,
  ...added: SshHistoryEntry[]
): void {
  const live = allTerminals().filter(isLive)
  const liveIds = new Set(live.map(({ id }) => id))
  const liveRows = sshHistory.filter(({ id }) => liveIds.has(id))
  const rows = [...storedRows(), ...liveRows].filter(row => !drops(row))
  sshHistory = uniqueSshHistory([...added, ...rows], liveIds)
  writePreference(historyKey, sshHistory)
  hooks.renderSshHome?.()
}

/** For each server: one row for each tmux session, one for each live shell, and one for all shells that are gone. */
export function uniqueSshHistory(items: unknown[], liveIds = new Set<string>()): SshHistoryEntry[] {
  const rows = new Map<string, SshHistoryEntry>()
  for (const row of items.flatMap(usableRow).sort((one, other) => other.at - one.at)) {
    const { id, profileId, tmuxTarget } = row
    const key = JSON.stringify([profileId, tmuxTarget, !tmuxTarget && liveIds.has(id) ? id : ''])
    if (!rows.has(key)) rows.set(key, row)
  }
  return [...rows.values()].slice(0, mostRows)
}

function usableRow(item: unknown): SshHistoryEntry[] {
  const { id, profileId, number, at, tmuxTarget } = (item ?? {}) as Record<string, unknown>
  if (typeof id !== 'string' || typeof profileId !== 'string') return []
  // Older rows hold an id of tmux, which may be another session's by now.
  const target = typeof tmuxTarget === 'string' && !/^\$\d+$/.test(tmuxTarget) ? tmuxTarget : ''
  return [{ id, profileId, number: Number(number) || undefined, at: Number(at) || 0, tmuxTarget: target }]
}
