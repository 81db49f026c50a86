import type {
  CodexDefaults,
  ComposeDetail,
  ComposeDocument,
  DockerReport,
  EnvironmentReport,
  GithubStatus,
  HostKeyPrompt,
  HostSharingConfig,
  ManagementJob,
  PerformanceReport,
  SetupAction,
  SetupBody,
  SetupCommandLog,
  SetupProgress,
  TmuxOptions,
  ToolId,
  ToolResult,
} from '../../shell/bridge'

export type SetupTab = 'performance' | 'environment' | 'install' | 'configure' | 'connection'
export type DockerTab = 'docker-containers' | 'docker-projects' | 'docker-daemon'
export type WorkspaceTab = SetupTab | DockerTab | 'advanced'
export type ConfigPage = 'management' | 'vantleProviders' | 'codex' | 'tmux' | 'github' | 'sharing'

export interface InstallStep {
  tool: ToolId
  status: 'running' | 'done' | 'error' | 'unknown' | 'skipped' | 'remotePending'
}

/** One run, as the execution log keeps it. */
export interface SetupLogEntry {
  /** What was done, in the user's words. */
  action: string
  time: string
  /** "pending": the host was still at it when the run ended. "unknown": its answer never came. */
  outcome: 'done' | 'failed' | 'pending' | 'unknown'
  message: string
  logs: SetupCommandLog[]
}

/** An action with its body. */
export type SetupRun = { [Action in SetupAction]: { action: Action; body: SetupBody<Action> } }[SetupAction]

/**
 * What the page knows of one host and is doing there.
 * It is changed in place, and lives until the next load.
 */
export interface ServerWorkspace {
  readonly id: string

  // Where the user is
  tab: WorkspaceTab
  configPage?: ConfigPage
  backToAdvanced?: boolean
  logsOpen?: boolean
  logsReturnScrollTop?: number

  // The run
  busy: boolean
  /** Settles when it has ended. */
  run?: Promise<boolean>
  started: number
  steps: InstallStep[]
  error: string
  /** The run that has failed only asked for a report. */
  failedRead?: boolean
  message: string
  logs: SetupLogEntry[]
  installToolResults?: ToolResult[]
  /** Nothing runs until the user has trusted this key; then `pending` runs again. */
  trust?: Partial<HostKeyPrompt>
  pending?: () => unknown
  /** The host works in the background, and its receipt has not come. */
  remotePending?: boolean
  managementCommandId?: string
  pendingAction?: string

  // The connector
  /** What is shown of it is older than a failure or a deploy. */
  connectionStale?: boolean
  sshUpdateFallback?: boolean
  deploymentProgress?: SetupProgress & { tab: WorkspaceTab }
  connectorVersion?: string

  // What the host has reported
  environment?: EnvironmentReport
  performance?: PerformanceReport
  github?: GithubStatus
  managementJobs?: ManagementJob[]
  managementNext?: string
  /** Why the jobs could not be followed. */
  managementError?: string
  sharing?: HostSharingConfig
  sharingBusy?: boolean
  /** It finds out by itself whether a change has arrived whose reply was lost. */
  saveSharing?(address: string, expected: string): Promise<HostSharingConfig>
  sharingError?: string
  docker?: DockerReport
  composeDetail?: ComposeDetail
  composeDocument?: ComposeDocument & { project: string }

  // What the user has entered and not saved. A form shows the host's own in all the rest.
  installTicks?: Partial<Record<ToolId, boolean>>
  codexDraft?: Partial<CodexDefaults>
  tmuxDraft?: Partial<Omit<TmuxOptions, 'history'> & { history: string }>
  githubDraft?: { name?: string; email?: string }
  githubPort?: number
  sharingDraft?: { public_url?: string; enabled?: boolean }
  composeDraft?: string
}

export const serverWorkspaces = new Map<string, ServerWorkspace>()

export function workspaceState(id: string): ServerWorkspace {
  if (!serverWorkspaces.has(id)) serverWorkspaces.set(id, newWorkspace(id))
  return serverWorkspaces.get(id)!
}

export function newWorkspace(id: string): ServerWorkspace {
  return { id, tab: 'environment', busy: false, started: 0, steps: [], error: '', message: '', logs: [] }
}

/** Its server has been deleted, or is another host now. */
export function isDropped(state: ServerWorkspace): boolean {
  return serverWorkspaces.get(state.id) !== state
}

/** A text area gives every line end as a line feed, whatever it was given. */
export const asTyped = (text: string) => text.replace(/\r\n?/g, '\n')

export function hasComposeChanges({ composeDocument: file, composeDraft: draft }: ServerWorkspace): boolean {
  return file !== undefined && draft !== undefined && draft !== asTyped(file.content)
}

/** On any server. They live no longer than the page. */
export function hasComposeDrafts(): boolean {
  return [...serverWorkspaces.values()].some(hasComposeChanges)
}
