import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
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

/** Makes a branch or a side chat. It is never repeated: the host would make a second one. */
export async function forkSession(sid: string, side: boolean): Promise<string> {
  const session = created(await api<SessionState>(route`/sessions/${sid}/fork`, { side }))
  changeLists({ sessions: [session] })
  return session.id
}
