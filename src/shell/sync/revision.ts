import { profileKey, readText, writePreference } from '../host'

// The host counts each rewrite of a session's history. What stands under a lower revision is void.

interface Revised {
  historyRevision?: unknown
  session?: { history_revision?: unknown } | null
  history_revision?: unknown
}

/** The history revision of any reply or record; what is no whole number counts as 0. */
export function historyVersion(value: unknown): number {
  const { historyRevision, session, history_revision } = (value ?? {}) as Revised
  return wholeNumber(historyRevision ?? session?.history_revision ?? history_revision)
}

function wholeNumber(value: unknown): number {
  const revision = Number(value ?? 0)
  return Number.isSafeInteger(revision) && revision >= 0 ? revision : 0
}

const revisionKey = (sid: string) => profileKey(`history-revision:${sid}`)

/** The highest revision that this device has seen of a session. */
export function knownHistoryVersion(sid: string): number {
  return wholeNumber(readText(revisionKey(sid)))
}

export function rememberHistoryVersion(sid: string, revision: number): void {
  writePreference(revisionKey(sid), String(revision))
}
