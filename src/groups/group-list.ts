import { listOf } from '../shell/border'
import { errorText } from '../shell/errors'
import { $ } from '../shell/frame/elements'
import { hooks } from '../shell/hooks'
import { store } from '../shell/store'
import { unlessDead } from '../shell/sync/dead-request'
import { renderCompletionBadges } from '../shell/sync/read-marks'
import { isNamed } from '../shell/sync/replies'
import { api } from '../shell/transport'
import type { GroupHomeEntry } from '../shell/types'
import { groupUnread, synchronizeGroupReads } from './reads'
import { groups } from './state'
import type { GroupSummary } from './types'

// The groups of the server, for the sidebar and the home page.

const period = 15_000

/** How the reading of the list goes. */
export const listLoad = { latest: 0, loading: false, error: '' }

/** Never rejects: a failure stands in the sidebar. Only the latest load counts. */
export async function loadGroups(): Promise<void> {
  if (!store.paired) return
  const number = ++listLoad.latest
  listLoad.loading = true
  hooks.renderGroupBadges?.()
  const outcome = await readGroups().catch(errorText)
  if (number !== listLoad.latest) return
  Object.assign(listLoad, { loading: false, error: typeof outcome === 'string' ? outcome : '' })
  if (typeof outcome !== 'string') showRows(outcome)
  hooks.renderGroupBadges?.()
}

export async function readGroups(): Promise<GroupSummary[]> {
  const rows = await unlessDead(api<GroupSummary[]>('/agent-groups'))
  if (!Array.isArray(rows)) throw new Error('群聊列表返回格式异常，请重新加载')
  return rows
    .filter(isNamed)
    .map(row => ({ ...row, name: String(row.name ?? ''), read_links: listOf(row.read_links) }))
}

function showRows(rows: GroupSummary[]): void {
  const changed = JSON.stringify(rows) !== JSON.stringify(groups.rows)
  if (changed) groups.rows = rows
  // The open chat may have brought the row up to date before its answer was read.
  const read = synchronizeGroupReads(rows)
  if (!changed && !read) return
  renderCompletionBadges()
  if (store.appView === 'home') hooks.renderHome?.()
}

/** The open chat knows more of its group than the list does. */
export function reviseGroupRow(gid: string, revise: (row: GroupSummary) => GroupSummary): void {
  groups.rows = groups.rows.map(row => (row.id === gid ? revise(row) : row))
  hooks.renderGroupBadges?.()
}

/** The list is read again: one that is on its way would bring the group back. */
export function removeGroupRow(gid: string): void {
  showRows(groups.rows.filter(({ id }) => id !== gid))
  void loadGroups()
}

/** What a row says under its name. */
export function groupLabel({ working_count = 0, paused }: GroupSummary, quiet = '协作群'): string {
  return working_count > 0 ? `${working_count} 位成员处理中` : paused ? '已暂停派发' : quiet
}

export function homeGroupSessions(): GroupHomeEntry[] {
  return groups.rows.map(row => {
    const unread = groupUnread(row)
    return {
      id: `group:${row.id}`,
      groupId: row.id,
      title: row.name,
      project_name: '群聊',
      updated: row.updated || row.created,
      status: row.working_count ? 'running' : 'idle',
      request_count: 0,
      groupUnread: unread,
      groupLabel: groupLabel(row, unread ? '有未读回复' : undefined),
    }
  })
}

let homeRefreshAt = Number.NEGATIVE_INFINITY
let homeRefreshing = false

/** The home page calls it on every draw. */
export function refreshHomeGroups(): void {
  const due = !homeRefreshing && performance.now() - homeRefreshAt >= period
  if (!due || !store.paired || store.appView !== 'home' || document.hidden) return
  homeRefreshAt = performance.now()
  homeRefreshing = true
  void loadGroups().finally(() => (homeRefreshing = false))
}

/** Also beside a session: the dot on the sidebar's switch must stay true. */
export function startListLoop(): void {
  setInterval(() => {
    if (store.appView !== 'chat') refreshHomeGroups()
    // A slow load is left to end: a new one would drop its answer, time after time.
    else if (store.paired && !document.hidden && !listLoad.loading && !$<HTMLDialogElement>('modal').open)
      void loadGroups()
  }, period)
}
