import { untitled } from '../../conversation/composer/send'
import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { makeOnce } from '../../shell/sync/repeatable'
import { changeLists, created } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { SessionState } from '../../shell/types'

/** A row of the host's list of agent processes. */
export type RuntimeEntry = Pick<
  SessionState,
  'id' | 'title' | 'agent' | 'status' | 'tmux_alive' | 'management_mode' | 'daemon_socket' | 'runtime_kind'
>

/** How a session's agent runs at this moment, and what the connector can do about it. */
export interface SessionRuntime extends Partial<SessionState> {
  takeover_commands_supported?: boolean
  /** The session's last takeover. */
  takeover_command?: TakeoverReceipt
  repair_commands_supported?: boolean
  agent_state_known?: boolean
  /** New model settings wait to take effect. */
  model_activation_pending?: boolean
}

export const takeoverStatuses = ['queued', 'running', 'completed', 'failed', 'interrupted'] as const

/** The host's word on one takeover. */
export interface TakeoverReceipt {
  id: string
  session_id: string
  thread_id?: string
  status: (typeof takeoverStatuses)[number]
  /** What it does at the moment. */
  stage?: string
  error?: string
  /** The session after its move. */
  result?: SessionState
}

export async function readRuntime(sid: string): Promise<SessionRuntime> {
  return (await api<SessionRuntime | undefined>(route`/sessions/${sid}/runtime`)) ?? {}
}

export async function readRuntimeEntries(): Promise<RuntimeEntry[]> {
  return listOf(await api<RuntimeEntry[]>('/tmux'))
}

/** Restoring an archived session is a restart. */
export async function changeRuntime(sid: string, action: 'restart' | 'tmux-stop' | 'archive'): Promise<void> {
  await api(route`/sessions/${sid}/${action}`, {})
}

type Origin = Pick<SessionState, 'id'> & Partial<SessionState>

/** For one opening of a page: makes a branch of a session, or a side chat. */
export function sessionFork(origin: Origin) {
  const { id } = origin
  const fork = makeOnce(
    () => store.sessions,
    async (body: { side: boolean }) => created(await api<SessionState>(route`/sessions/${id}/fork`, body)),
    () => api<SessionState[]>('/sessions'),
    (row, { side }) => (side ? row.parent_id === id : mayBranchFrom(origin, row)),
  )
  return async (side: boolean): Promise<string> => {
    const session = await fork({ side })
    changeLists({ sessions: [session] })
    return session.id
  }
}

/** The host doesn't say where a branch comes from. Its title does, unless that is the one with which all begin. */
function mayBranchFrom(origin: Origin, row: SessionState): boolean {
  const { title = untitled, project_id } = origin
  const alike = row.project_id === project_id && isClaude(row) === isClaude(origin) && !row.side_chat
  return alike && title !== untitled && `${row.title}`.includes(title)
}
