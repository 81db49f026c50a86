import type { GroupReadLink, GroupSummary } from './types'

/** Whether an answer was read neither in the group, up to `mark`, nor in its sender's own session. */
export function hasUnread(
  { latest_seq = 0, read_links }: Pick<GroupSummary, 'latest_seq' | 'read_links'>,
  mark: number,
  sessionMark: (sid: string) => number,
): boolean {
  if (latest_seq <= mark) return false
  const covered = ({ session_id, event_seq = 0 }: GroupReadLink) =>
    event_seq > 0 && sessionMark(session_id) >= event_seq
  return (
    read_links.every(({ seq }) => seq < latest_seq) ||
    read_links.some(link => link.seq > mark && !covered(link))
  )
}

/** How far each member's session is read by whoever has read the group up to `mark`. */
export function coveredSessions(links: GroupReadLink[], mark: number): Map<string, number> {
  const places = new Map<string, number>()
  for (const { seq, session_id, event_seq = 0 } of links) {
    if (seq <= mark && event_seq > (places.get(session_id) ?? 0)) places.set(session_id, event_seq)
  }
  return places
}
