import { hooks } from '../shell/hooks'
import { activeServerProfile, readText, writePreference } from '../shell/host'
import { conversationMark, raiseConversationMark } from '../shell/sync/read-marks'
import { conversationId, groups } from './state'
import type { GroupSummary } from './types'
import { coveredSessions, hasUnread } from './unread'

// Reads flow both ways between a group and the sessions of its members.

export const groupReadKey = (gid: string) => `group-read:${activeServerProfile}:${gid}`

const groupMark = (gid: string) => Number(readText(groupReadKey(gid))) || 0

export function groupUnread(row: GroupSummary): boolean {
  return hasUnread(row, groupMark(row.id), conversationMark)
}

export function raiseGroupMark(gid: string, seq: number): void {
  if (seq > groupMark(gid)) writePreference(groupReadKey(gid), String(seq))
}

/** What has been read in these groups is read in their members' sessions too. */
export function synchronizeGroupReads(rows: Pick<GroupSummary, 'id' | 'read_links'>[]): void {
  for (const { id, read_links } of rows) {
    for (const [sid, seq] of coveredSessions(read_links, groupMark(id))) raiseConversationMark(sid, seq)
  }
}

/** The place up to which each group was last found read through its members. */
const told = new Map<string, string>()

/** A session has been read on. That happens for each piece of a streaming answer, so only news is passed on. */
export function synchronizeGroupSessionReads(): void {
  for (const row of groups.rows) {
    const seq = row.read_links.reduce((last, { event_seq = 0 }) => Math.max(last, event_seq), 0)
    const place = `${row.latest_seq}:${seq}`
    if (told.get(row.id) === place || groupUnread(row)) continue
    told.set(row.id, place)
    if (seq > 0) globalThis.Native?.conversationRead?.(activeServerProfile, conversationId(row.id), seq)
    hooks.renderGroupBadges?.()
  }
}
