import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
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

/** For one opening of a page: makes a branch of a session, or a side chat. Of a branch, only its title tells whose it is. */
export function sessionFork({ id, title }: Pick<SessionState, 'id' | 'title'>) {
  const fork = makeOnce(
    () => store.sessions,
    async (body: { side: boolean }) => created(await api<SessionState>(route`/sessions/${id}/fork`, body)),
    () => api<SessionState[]>('/sessions'),
    (row, { side }) => (side ? row.parent_id === id : !row.side_chat && `${row.title}`.includes(title)),
  )
  return async (side: boolean): Promise<string> => {
    const session = await fork({ side })
    changeLists({ sessions: [session] })
    return session.id
  }
}
