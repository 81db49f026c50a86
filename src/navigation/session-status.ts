import { statuses } from '../shell/text'
import type { ListFilter, SessionState } from '../shell/types'

/** What a session asks of its user at a glance: the class of its mark. */
export function sessionStatusClass({ status, lifecycle_busy, request_count }: SessionState): string {
  if (lifecycle_busy) return 'running'
  if (['error', 'failed', 'disconnected'].includes(status)) return 'error'
  if (status === 'archived') return 'muted'
  if (request_count || status === 'approval') return 'approval'
  if (status === 'running' || status === 'starting') return 'running'
  if (status === 'interrupted') return 'approval'
  return status === 'idle' || status === 'completed' ? 'online' : 'muted'
}

/** What stands below a session's title in the tree. A session at rest has nothing to say. */
export function sidebarSessionLabel(session: SessionState): string {
  const { status, lifecycle_busy, pending_config } = session
  if (lifecycle_busy) return pending_config?.status === 'applying' ? '正在应用设置' : '正在连接'
  return requestLabel(session) || (status === 'completed' || status === 'idle' ? '' : statusLabel(session))
}

export function requestLabel({ question_count, request_count }: SessionState): string {
  return question_count ? '等待回答' : request_count ? '等待审批' : ''
}

/** A newer host may know a status that this app doesn't. */
export function statusLabel({ status }: SessionState): string {
  return statuses[status] ?? status
}

export function matchesSession(session: SessionState, filter: ListFilter, starred: Set<string>): boolean {
  const { id, status, request_count } = session
  switch (filter) {
    case 'all':
      return true
    case 'active':
      return status === 'running' || status === 'starting'
    case 'attention':
      return Boolean(request_count) || ['approval', 'error', 'failed', 'disconnected'].includes(status)
    case 'starred':
      return starred.has(id)
  }
}
