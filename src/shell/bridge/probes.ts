import type { NativeRecent, ProjectRecord, SessionState } from '../types'

export type ConnectionState =
  | 'reconnecting'
  | 'disconnected'
  | 'connected'
  | 'reachable'
  | 'unreachable'
  | 'online'
  | 'offline'
  | 'unknown'
  | 'unpaired'
  | 'unconfigured'

/** What a connector says of itself. */
export interface ConnectorStatus {
  version?: string
  uptimeSeconds?: number
  sessions?: { running?: number }
  pendingRequests?: number
  queuedMessages?: number
  storage?: { freeBytes: number; totalBytes: number }
}

/** How a server was doing when it was last probed. */
export interface ServerSnapshot {
  ssh: ConnectionState
  agent: ConnectionState
  status?: ConnectorStatus
  /** How long the SSH port took to take a connection. */
  latencyMs?: number
  /** Milliseconds. */
  checkedAt: number
  projects: ProjectRecord[]
  sessions: SessionState[]
  /** Why the lists could not be read. */
  navigationError?: string
  nativeCodex?: NativeRecent
}

export type DiagnosisStage = 'ssh-address' | 'ssh-auth' | 'agent-address' | 'agent'

export type DiagnosisCode =
  | 'agent-tunnel'
  | 'dns'
  | 'timeout'
  | 'route'
  | 'refused'
  | 'tls'
  | 'host-key'
  | 'ssh-auth'
  | 'credentials'
  | 'forwarding'
  | 'pairing'
  | 'unconfigured'
  | 'configuration'
  | 'response'
  | `http-${number}`
  | 'connection'
  | 'dependency'

export interface DiagnosisCheck {
  /** The page looks for "SSH · TCP" and "SSH · 身份验证". */
  name: string
  state: 'passed' | 'failed' | 'skipped'
  code?: DiagnosisCode
  detail: string
  elapsedMs?: number
}

export interface ProbeCalls {
  /** A dead server is an answer, not a failure. */
  serverProbe(profile: string): ServerSnapshot
  serverDiagnose(profile: string, stage: DiagnosisStage): { checks: DiagnosisCheck[] }
}
