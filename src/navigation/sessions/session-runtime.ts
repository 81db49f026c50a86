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
