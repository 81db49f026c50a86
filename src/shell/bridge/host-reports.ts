// What a host reports of itself during remote setup.

export type ToolId = 'python' | 'tmux' | 'docker' | 'codex' | 'claude' | 'cc-switch' | 'node' | 'npm'

export interface ToolState {
  installed: boolean
  version?: string
  /** False where the tool cannot run. */
  supported?: boolean
  /** Docker alone: its service answers, and how it is reached. */
  daemon?: boolean
  access?: 'sudo' | 'direct' | 'unavailable'
}

export interface CodexDefaults {
  model?: string
  model_reasoning_effort?: string
  sandbox_mode?: string
}

export interface TmuxOptions {
  history: number
  mouse: boolean
  status: boolean
  prefix: 'C-b' | 'C-a'
}

export interface EnvironmentReport {
  ok: boolean
  /** The name "Windows" marks a Windows host. */
  system: { name: string; arch: string; user: string; python: string }
  tools: Partial<Record<ToolId, ToolState>>
  /** The connector. */
  service: { installed?: boolean; online?: boolean; port?: number; version?: string }
  codex?: CodexDefaults
  /** As far as the user's own file sets them. */
  tmux?: Partial<TmuxOptions>
}

export interface Usage {
  usedBytes: number
  totalBytes: number
}

export interface PerformanceReport {
  /** Unix seconds. */
  sampledAt: number
  cores: number
  cpuPercent: number | null
  loadAverage: number[]
  uptimeSeconds: number
  memory: Usage
  swap: Usage
  disks: (Usage & { path: string })[]
  network: {
    name: string
    receiveBytesPerSecond: number
    sendBytesPerSecond: number
    receivedBytes: number
    sentBytes: number
  }[]
}

export interface DockerContainer {
  ID: string
  Names?: string
  Image?: string
  State?: string
  Status?: string
  Ports?: string
}

export interface ComposeProject {
  Name: string
  Status?: string
  ConfigFiles?: string
}

export interface DockerReport {
  status: Partial<ToolState>
  containers: DockerContainer[]
  projects: ComposeProject[]
  requirements: { id: string; name: string; ready: boolean }[]
  canInstall: boolean
  installReason?: string
  needsPython?: boolean
  composeError?: string
}

export interface ComposeDetail {
  name: string
  files: string[]
  services: string[]
  containers: { Service: string; Name?: string; Names?: string; Status?: string; State?: string }[]
}

export interface ComposeDocument {
  path: string
  content: string
  /** Sent back with a save, which the host refuses if the file has changed since. */
  revision: string
}

export interface GithubStatus {
  gitInstalled: boolean
  name: string
  email: string
  sshInstalled: boolean
  keygenInstalled: boolean
  /** Empty without a key. */
  publicKey: string
  fingerprint: string
  keyPath: string
  configured: boolean
  port: number
  /** The last test. `checkedAt` is in Unix seconds. */
  connection?: { ok: boolean; account: string; port: number; checkedAt: number }
}

/** One command that ran on the host, or a step that is no command. */
export interface SetupCommandLog {
  command?: string
  output: string
  exitCode?: number
  durationMs?: number
}

export interface SetupProgress {
  percent: number
  label: string
}

/** Work that the host keeps and runs by itself. */
export interface ManagementJob {
  id: string
  action: string
  operation?: string
  status: 'queued' | 'running' | 'completed' | 'failed' | 'interrupted' | 'cancelled'
  progress?: SetupProgress
  /** Unix seconds. */
  created: number
  result?: { error?: string; message?: string; logs?: SetupCommandLog[]; toolResults?: ToolResult[] }
}

export interface ToolResult {
  tool: ToolId
  ok: boolean
}
