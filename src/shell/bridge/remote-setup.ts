import type { HostKeyPrompt } from './channels'
import type {
  CodexDefaults,
  ComposeDetail,
  ComposeDocument,
  DockerReport,
  EnvironmentReport,
  GithubStatus,
  ManagementJob,
  PerformanceReport,
  SetupCommandLog,
  SetupProgress,
  TmuxOptions,
  ToolId,
  ToolResult,
} from './host-reports'
import type { Empty, Json } from './json'
import type { ProfileList } from './profiles'

export type ContainerVerb = 'start' | 'stop' | 'restart'
export type ComposeVerb = 'up' | 'stop' | 'restart' | 'down'

export type DockerBody =
  | { operation?: undefined }
  | { operation: 'install' }
  | { operation: 'project-detail'; project: string }
  | { operation: 'read'; project: string; path: string }
  | { operation: 'save'; project: string; path: string; revision: string; content: string }
  | { operation: 'daemon'; target: string; verb: ContainerVerb }
  // What the row showed of its subject: where that differs by now, the host refuses.
  | { operation: 'container'; target: string; name?: string; verb: ContainerVerb }
  | {
      operation: 'project'
      target: string
      project: string
      files?: string[]
      service: string
      verb: ComposeVerb
    }

interface DeployFields {
  /** Of the connector that runs now. */
  version: string
  port: number
  /** The device has fetched the package and pushed it to the host. */
  localDownload: boolean
  canRetryViaSsh: boolean
}

interface DockerFields {
  docker: DockerReport
  needsPython: boolean
  composeDetail: ComposeDetail
  composeDocument: ComposeDocument
}

interface GithubFields {
  github: GithubStatus
}

/** What each action takes, and what it may answer besides the `SetupOutcome`. */
interface SetupActions {
  detect: [Empty, EnvironmentReport]
  performance: [Empty, { performance: PerformanceReport }]
  install: [{ tools: ToolId[] } | { tool: ToolId }, EnvironmentReport & { toolResults: ToolResult[] }]
  deploy: [{ update: boolean; forceSsh?: boolean }, DeployFields]
  'configure-codex': [{ model: string; effort: string; permission: string }, { codex: CodexDefaults }]
  'configure-tmux': [TmuxOptions, object]
  docker: [DockerBody, DockerFields]
  'github-status': [Empty, GithubFields]
  'github-identity': [{ name: string; email: string }, GithubFields]
  'github-keygen': [{ port: number }, GithubFields]
  'github-apply': [{ port: number }, GithubFields]
  'github-test': [{ port: number }, GithubFields]
  /** `managementNext` is empty or missing at the end. */
  'management-jobs': [{ before?: string }, { managementJobs: ManagementJob[]; managementNext: string }]
  'management-job': [{ id: string }, { managementJob: ManagementJob }]
  'management-cancel': [{ id: string }, object]
  /** Afterwards the server's task rows show what the host knows of their end. */
  'management-sync': [Empty, object]
}

export type SetupAction = keyof SetupActions
export type SetupBody<Action extends SetupAction = SetupAction> = SetupActions[Action][0]
export type SetupReply<Action extends SetupAction> = SetupOutcome & Partial<SetupActions[Action][1]>

/** What any action may answer. With `needsTrust` it is a whole `HostKeyPrompt`. */
export interface SetupOutcome extends Partial<HostKeyPrompt> {
  ok: boolean
  error?: string
  message?: string
  logs?: SetupCommandLog[]
  /** The host goes on with it in the background. The task row with this id will tell the end. */
  pending?: boolean
  managementCommandId?: string
  profiles?: ProfileList
}

/** The answer to an action that is not known yet: the fields of all. */
export type RemoteSetupReply = SetupReply<'install'> &
  SetupReply<'performance'> &
  SetupReply<'deploy'> &
  SetupReply<'docker'> &
  SetupReply<'github-status'> &
  SetupReply<'management-jobs'> &
  SetupReply<'management-job'>

/** One run of remote setup, as the native part keeps it. */
export interface ServerTask {
  profile: string
  /** Its name. */
  server: string
  action: string
  status:
    | 'running'
    | 'completed'
    | 'failed'
    | 'interrupted'
    | 'needsTrust'
    | 'remotePending'
    | 'unknown'
    | 'cancelled'
  /** Milliseconds. */
  time: number
  /** Missing or 0 until it ends. A later end has a larger value. */
  finished?: number
  detail: string
  percent?: number
  /** Only where the host has taken the work over. */
  managementCommandId?: string
  toolResults?: ToolResult[]
}

export interface SetupCalls {
  remoteSetup(profile: string, action: SetupAction, body: Json<SetupBody>): RemoteSetupReply
  /** Removes the rows that have ended. */
  clearGlobalServerTasks(): void
}

export interface SetupGetters {
  /** Empty while nothing runs. */
  remoteSetupProgress(profile: string): Json<Partial<SetupProgress>>
  /** Oldest first. */
  globalServerTasks(): Json<ServerTask[]>
}
