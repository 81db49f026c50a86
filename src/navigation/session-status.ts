import { hooks } from '../shell/hooks'
import { isClaude, store } from '../shell/store'
import { codexSideChat } from '../shell/sync/sessions'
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

export function matchesSession(
  session: Pick<SessionState, 'id' | 'status' | 'request_count'>,
  filter: ListFilter,
  starred: Set<string>,
): boolean {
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

type RuntimeKind = Pick<SessionState, 'management_mode' | 'daemon_socket' | 'runtime_kind'>

/** The agent runs in a service that the app doesn't manage: the app only holds a connection to it. */
export function sharedServiceSession({ management_mode, daemon_socket }: RuntimeKind): boolean {
  return management_mode === 'shared' || Boolean(daemon_socket)
}

/** The agent is a background process of Windows, and has no tmux session. */
export function nativeWindowsSession(session: RuntimeKind | null = store.current): boolean {
  return session?.runtime_kind === 'windows' || (hooks.nativeWindowsHost?.() ?? false)
}

/** How a session runs, and what stopping and starting it therefore mean. */
export function sessionRuntimeLabels(session: RuntimeKind) {
  if (sharedServiceSession(session)) {
    return {
      mode: '外部共享服务接入',
      stop: '断开 App 连接',
      restart: '重新连接共享服务',
      note: '断开只关闭 App 连接并暂停本端排队消息，原生任务可能继续运行。需要停止当前任务时，请使用“停止当前任务”。',
    }
  }
  return {
    mode: `App 独立管理 · ${nativeWindowsSession(session) ? 'Windows 后台进程' : 'tmux'}`,
    stop: '停止 Agent 进程',
    restart: '恢复 Agent 进程',
    note: '停止会中断当前任务、关闭 App 管理的 Agent 进程并暂停排队消息。会话记录保留，可恢复连接。',
  }
}

/** The main session whose side chats belong to the open conversation. Claude Code has none. */
export function sideChatParentId(): string | undefined {
  const { current } = store
  if (!current || isClaude(current)) return undefined
  return codexSideChat(current) ? current.parent_id : current.id
}

export function sideChatsOf(parent: string | undefined): SessionState[] {
  return parent
    ? store.sessions.filter(session => codexSideChat(session) && session.parent_id === parent)
    : []
}
