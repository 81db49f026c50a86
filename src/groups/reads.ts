import { hooks } from '../shell/hooks'
import { activeServerProfile, readText, writePreference } from '../shell/host'
import { conversationMark, raiseConversationMark } from '../shell/sync/read-marks'
import { conversationId, groups } from './state'
import type { GroupState, GroupSummary } from './types'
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

/** Whoever sends and leaves has read their own message: the mark goes on to the next one of somebody else. */
export function passOwnMessages(gid: string, { messages, has_more }: GroupState): void {
  const mark = groupMark(gid)
  if (has_more && (messages[0]?.seq ?? 0) > mark) return // what lies before them may be unread
  const unseen = messages.findIndex(({ seq, sender }) => seq > mark && sender !== 'user')
  const passed = unseen < 0 ? messages : messages.slice(0, unseen)
  raiseGroupMark(gid, passed.at(-1)?.seq ?? 0)
}

/** What has been read in these groups is read in their members' sessions too. Says whether that was news. */
export function synchronizeGroupReads(rows: Pick<GroupSummary, 'id' | 'read_links'>[]): boolean {
  const news = rows
    .flatMap(({ id, read_links }) => [...coveredSessions(read_links, groupMark(id))])
    .filter(([sid, seq]) => seq > conversationMark(sid))
  for (const [sid, seq] of news) raiseConversationMark(sid, seq)
  return news.length > 0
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
