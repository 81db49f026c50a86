// Records of the host and of the page. Fields in snake_case come from the host as they stand.

export type View = 'home' | 'chat' | 'server' | 'terminal' | 'settings'
export type AgentKind = 'codex' | 'claude'
export type ListFilter = 'all' | 'active' | 'attention' | 'starred'

export type SessionStatus =
  | 'starting'
  | 'idle'
  | 'running'
  | 'approval'
  | 'completed'
  | 'interrupted'
  | 'failed'
  | 'error'
  | 'disconnected'
  | 'deleting'
  | 'archived'

/** What one save of a session's settings sends: only what it is about. */
export interface SettingsBody {
  model?: string
  /** The agent's own model, for a session that leaves the gateway. */
  nativeModel?: string
  effort?: string
  sandbox?: string
  approval?: string
  permission_mode?: string
  mode?: string
  prompt_suggestions?: boolean
  output_style?: string
}

/** Settings that the host keeps until it can apply them. Those that have failed stay until saved anew or cancelled. */
export interface PendingConfig {
  status: 'pending' | 'applying' | 'applied' | 'failed'
  session_id?: string
  body?: SettingsBody
  /** The save has changed the session's binding to the model gateway. */
  kind?: 'gateway'
  /** Missing means the end of the turn. */
  waitingFor?: 'cli-view' | 'gateway-ready' | 'connection' | (string & {})
  error?: string
  /** A cancel must name it. */
  revision?: string
  result?: { reloadRequired?: boolean }
}

/** The reply to every save of settings. */
export interface ConfigSubmitResult {
  /** Missing where the settings apply at once. */
  pendingConfig?: PendingConfig
  deferred?: boolean
  /** Something of it takes effect only when the session reconnects. */
  reloadRequired?: boolean
}

export interface SessionState {
  id: string
  title: string
  project_id: string
  project_name?: string
  /** Missing means Codex. */
  agent?: AgentKind
  status: SessionStatus
  thread_id?: string
  turn_id?: string
  /** Unix seconds, like `updated`. */
  created?: number
  updated?: number
  history_revision?: number
  /** The event that completed the latest turn, on the scale of `seq`. */
  completion_seq?: number
  request_count?: number
  question_count?: number
  lifecycle_busy?: boolean
  pending_config?: PendingConfig | null
  manually_stopped?: boolean
  side_chat?: boolean
  parent_id?: string
  side_ephemeral?: boolean
  side_expires_at?: number
  shared_until?: number
  tmux_alive?: boolean
  connection_alive?: boolean
  management_mode?: string
  daemon_socket?: string
  runtime_kind?: string
  model?: string
  effort?: string
  sandbox?: string
  approval?: string
  collaboration_mode?: string
  claude_permission_mode?: string
  claude_prompt_suggestions?: boolean
  claude_agent?: string
  output_style?: string
}

export interface ProjectRecord {
  id: string
  name: string
  path: string
  agent?: AgentKind
  archived?: boolean | 0 | 1
  nativeProjectId?: string
}

/** A group chat among the sessions of the home page. */
export interface GroupHomeEntry {
  /** "group:<gid>" */
  id: string
  groupId: string
  title: string
  project_name: string
  /** Unix seconds. */
  updated?: number
  status: 'running' | 'idle'
  request_count: 0
  groupUnread: boolean
  groupLabel: string
}

/** One thing that happened in a session. `seq` rises within the session. */
export interface TimelineEvent {
  seq: number
  method: string
  // biome-ignore lint/suspicious/noExplicitAny: each method has a payload of its own, read where it is folded
  payload: any
  /** Unix seconds, with fractions. */
  created: number
}

export interface EventBatch {
  session: SessionState
  events: TimelineEvent[]
  requests: PendingRequest[]
  queue?: QueueEntry[]
  /** The history must be read again from its first page. */
  historyRequired?: boolean
  historyRevision?: number
  serverTime?: number
}

export interface HistoryPage {
  session: SessionState
  historyRevision?: number
  /** Oldest first. */
  items: TimelineItem[]
  stateEvents: TimelineEvent[]
  withdrawnItemIds: string[]
  cursor: number
  requests: PendingRequest[]
  queue?: QueueEntry[]
  /** Where the next older page ends, on the scale of `_order`. */
  before: number
  hasMore: boolean
  nativeHistory?: boolean
  serverTime?: number
}

export type ItemType =
  | 'userMessage'
  | 'agentMessage'
  | 'plan'
  | 'reasoning'
  | 'commandExecution'
  | 'mcpToolCall'
  | 'webSearch'
  | 'fileChange'
  | 'dynamicToolCall'
  | 'hookExecution'
  | 'contextCompaction'
  | 'collabAgentToolCall'
  | 'subAgentActivity'
  | 'systemNote'

/** One entry of a conversation. */
export interface TimelineItem {
  id: string
  type: ItemType
  turnId?: string
  completed?: boolean
  /** Place in the conversation: the seq of the event that first brought the item. */
  _order?: number
  seq?: number
  /** Unix seconds. */
  sentAt?: number
  text?: string
  /** An interim message: not the answer of its turn. */
  phase?: 'commentary' | (string & {})
  content?: ContentPart[]
  /** The outbox id of a user message that this device sent. */
  clientId?: string
  deliveryEcho?: boolean
  sharedAuthor?: string
  goal?: boolean
  truncated?: boolean
  /** System notes: whether it tells of a failure. Tool calls: what went wrong. */
  error?: unknown
  noteKind?: 'retry' | 'connection' | 'error' | 'interrupted'
  /** The model has refused a message, which may be written anew. */
  modelNotice?: { retryMessage?: Pick<TimelineItem, 'content' | 'goal'> }
  /** What became of a slash command that the agent's program handles by itself. */
  localCommand?: { kind: string; suggestion?: string }
  command?: string
  aggregatedOutput?: string
  exitCode?: number | null
  status?: string
  permissionDenial?: { reasonCode?: string; reason?: string; message?: string }
  changes?: { path: string; diff?: string; kind?: unknown }[]
  server?: string
  tool?: string
  arguments?: unknown
  result?: unknown
  query?: string
  action?: unknown
  kind?: string
  agentPath?: string
  /** The sub-agents that a step is about: one for an activity, any number for a call. */
  agentThreadId?: string
  receiverThreadIds?: string[]
  prompt?: string
  model?: string
  agentsStates?: Record<string, { status?: string } | undefined>
  summary?: string[]
  liveText?: string
  hookEvent?: string
  hookName?: string
  output?: string
  blocksInput?: boolean
  /** Not from the host: the message stands in this device's outbox. */
  optimistic?: boolean
  historyReplay?: boolean
}

export interface ContentPart {
  type: 'text' | 'localImage' | 'image' | 'mention' | 'skill' | 'nativeAttachment'
  text?: string
  path?: string
  name?: string
  kind?: string
  blockIndex?: number
  digest?: string
}

/** What one user message submits. */
export interface MessageBody {
  text: string
  images: string[]
  web_search_mode?: WebSearchMode
  files?: string[]
  skills?: { name: string; path: string }[]
  links?: string[]
  goal?: true
}

export type OutboxState = 'sending' | 'queued' | 'sent' | 'recovering' | 'rejected' | 'failed'

/** A user message held on the device until the host has it for good. Drawn like a conversation item. */
export interface OutboxEntry extends TimelineItem {
  type: 'userMessage'
  messageId: string
  optimistic: true
  state: OutboxState
  historyRevision: number
  body: MessageBody
  content: ContentPart[]
  /** Shown in the queue panel alone. */
  queueOnly?: boolean
  /** Hidden and not submitted until the host has said where it stands in the new history. */
  timelinePending?: boolean
  timelineQueueOnly?: boolean
  /** The host has accepted it durably. */
  serverSeen?: boolean
  acceptedRevision?: number
  /** Not submitted again before this time, in ms since the page began: a device may correct its clock. */
  retryAt?: number
  retryCount?: number
  deliveryError?: string
  rejection?: string
  timelineRetryAt?: number
  /** The answer to a question, shown here and never submitted from here. */
  answer?: boolean
  requestKey?: string
}

export type QueueStatus = 'queued' | 'editing' | 'sending' | 'interrupting' | 'failed' | 'sent' | 'cancelled'

/** A row of the host's message queue. Its id is the `messageId` of the outbox entry. */
export interface QueueEntry {
  id: string
  status: QueueStatus
  body: MessageBody
  channel?: string
  waiting?: { code: string; message?: string } | null
  error?: string
  revision?: number
  display_in_chat?: boolean
  sharedEditable?: boolean
}

/** The host's word on a message that was submitted. */
export interface QueueReceipt {
  id: string
  durable?: boolean
  status: QueueStatus
  historyRevision?: number
  displayInChat?: boolean
  queue?: QueueEntry[]
}

export interface RequestQuestion {
  id: string
  question: string
  options?: { label: string; description?: string }[]
  allowFreeText?: boolean
  isSecret?: boolean
}

export interface ElicitationField {
  name: string
  label?: string
  type?: string
  format?: string
  required?: boolean
  default?: unknown
  description?: string
  options?: { value: string; label?: string }[]
}

export interface Elicitation {
  server?: string
  message?: string
  mode?: string
  url?: string
  fields?: ElicitationField[]
}

export type Decision = 'accept' | 'acceptForSession' | 'decline' | 'cancel'

/** An approval, questions or a form that the agent waits for. */
export interface PendingRequest {
  method: string
  payload: {
    /** Sent back as it came. */
    requestId: unknown
    reason?: string
    command?: string
    changes?: unknown
    permissions?: unknown
    availableDecisions?: string[]
    questions?: RequestQuestion[]
    description?: string
    helpUrl?: string
    displayAnswer?: boolean
    elicitation?: Elicitation
  }
}

export interface RequestResponse {
  decision?: Decision
  answers?: Record<string, { answers: string[] }>
  content?: Record<string, unknown>
}

export interface TurnTiming {
  turnId: string
  /** Milliseconds, like `end`. */
  start: number
  end: number | null
  seq: number
}

export interface TurnMetric extends TurnTiming {
  end: number
  status: string
  tokens?: number
}

/** The device has asked an idle session for a turn that has not begun yet. */
export interface PendingTurnTiming {
  start: number
  end: null
  previousTurnId?: string
  after: number
}

export interface TurnPlan {
  explanation?: string
  plan: { step: string; status: string }[]
}

export interface SessionGoal {
  objective: string
  status: 'active' | 'paused' | 'blocked' | 'usageLimited' | 'budgetLimited' | 'complete'
  timeUsedSeconds?: number
  reason?: string
}

/** A sub-agent of a session, or work that Claude Code does beside its conversation. */
export interface AgentTask {
  /** For a sub-agent of Codex, its thread. */
  id: string
  type?: 'codex_agent' | 'local_agent' | 'local_bash' | 'local_workflow' | (string & {})
  status?: string
  description?: string
  agentPath?: string
  model?: string
  effort?: string
  summary?: string
  lastTool?: string
  updatedAt?: number
  /** The event that has last changed it on this device. */
  updatedSeq?: number
  /** When the host has last seen it for itself, in Unix seconds. */
  observedAt?: number
  isBackgrounded?: boolean
  toolUseId?: string
  runId?: string
  workflowRunId?: string
  workflowName?: string
  workflowProgress?: WorkflowProgressEntry[]
}

/** The heading of a phase, or a step in one. */
export interface WorkflowProgressEntry {
  type?: 'workflow_phase' | 'workflow_agent' | (string & {})
  title?: string
  index?: number
  phaseTitle?: string
  label?: string
  state?: 'start' | 'done' | 'error' | (string & {})
  cached?: boolean
  lastToolName?: string
  agentId?: string
}

/** A question to Claude Code beside the conversation, which does not hear of it. */
export interface SideQuestion {
  /** Chosen by the device that asks. */
  id: string
  seq: number
  question: string
  response?: string
  status: 'submitting' | 'running' | 'completed' | 'unanswered' | 'failed' | 'unknown' | (string & {})
  truncated?: boolean
  /** Unix seconds of the host, like `updatedAt`. */
  createdAt?: number
  updatedAt?: number
  error?: string
  /** Not from the host: it has not confirmed the question. */
  local?: boolean
}

export interface RateLimitWindow {
  name: string
  utilization: number
  resetsAt?: number
}

export interface TokenUsage {
  modelContextWindow?: number
  last?: { totalTokens: number }
  total?: { totalTokens: number }
  breakdown?: { name: string; tokens: number }[]
  autoCompact?: {
    enabled?: boolean
    threshold?: number
    effectiveWindow?: number
    enforced?: boolean
    source?: string
    receivedAt?: number
  }
  fastMode?: { state: string; reason?: string; receivedAt?: number }
  rateLimit?: {
    status?: string
    name?: string
    utilization?: number
    resetsAt?: number
    windows?: RateLimitWindow[]
    overageStatus?: string
    overageResetsAt?: number
    isUsingOverage?: boolean
    overageInUse?: boolean
    rateLimitGraceActive?: boolean
    overageEnabled?: boolean
    receivedAt?: number
  }
}

export type WebSearchMode = 'off' | 'auto' | 'on'

/** The search setting that the agent really applies. */
export interface WebSearchState {
  protocol: 1
  threadId: string
  catalog: 'disabled' | 'live'
  reason?: string
  seq: number
}

export interface PromptSuggestion {
  text: string
  threadId: string
  turnId: string
  seq: number
}

/** Something added to a message: an uploaded image or file, a link or a skill. */
export interface AttachmentItem {
  /** Missing means an image. */
  kind?: 'image' | 'file' | 'link' | 'skill'
  name: string
  path?: string
  absolutePath?: string
  /** Saved into a folder of the host: it cannot be attached. */
  directoryOnly?: boolean
  uploadIndex?: number
  displayName?: string
  size?: number
  localPreview?: string
}

/** What a person has written to a session and not sent. */
export interface ComposerDraft {
  text: string
  attachments: AttachmentItem[]
  goalInput: boolean
}

export interface NavigationCache {
  projects: ProjectRecord[]
  sessions: SessionState[]
}

/** What the device keeps of a conversation, to draw it before the host has answered. */
export interface ConversationSnapshot {
  session?: SessionState
  historyRevision: number
  withdrawnItemIds: string[]
  cursor: number
  records: [string, TimelineItem][]
  usage: TokenUsage | null
  plan: TurnPlan | null
  goal: SessionGoal | null
  finishedTurns: string[]
  turnMetrics: [string, TurnMetric][]
  timing?: TurnTiming
  before: number
  nativeHistory: boolean
  hasOlder: boolean
  oldestLoaded: number
}

export interface ChatPosition {
  top: number
  bottom: boolean
  anchor?: string
  offset: number
}

/** Carries the target over the reload that a change of server needs. */
export interface ServerNavigationHandoff {
  profileId: string
  sessionId: string
  sidebar: boolean
}

/** A row of a session's event log. An upload of the page has the same form. */
export interface SessionEventRow {
  id: string
  title: string
  status: 'running' | 'completed' | 'failed' | 'unknown'
  time: number
  detail: string
  sid: string
  profile: string
  paths: string[]
  queueId?: string
  receiptRetryAt?: number
  uploadId?: string
  percent?: number
}

/** One failed request, as the log keeps it. The order of the keys is the order of a report's lines. */
export interface DiagnosticEntry {
  时间: string
  服务器: string
  请求: string
  耗时: string
  请求编号: string
  状态: number | string
  异常: string
  响应类型: string
  错误: string
  详情: string
}

/** The agents' own recent threads, as the host reports them. */
export interface NativeRecent {
  data: NativeThread[]
  loading?: boolean
  error?: string
  /** The host has more than these. */
  nextCursor?: string
  /** Not from the host: its connector is too old to look for threads. */
  unsupported?: boolean
}

export interface NativeThread {
  id: string
  title?: string
  cwd?: string
  updatedAt?: number
  sessionId?: string
  archived?: boolean
  agent?: AgentKind
  nativeProject?: { id: string; name: string; position?: number }
}

/** A folder of the host, as the folder browsers read it. */
export interface ServerDirectoryPage {
  path: string
  parent?: string
  entries: { name: string; path: string }[]
  hasMore: boolean
}

/** A file of the host, ready to be shown. Its kind says which of the fields it has. */
export interface DocumentPayload {
  /** "text", "image", "directory", "pdf", "document", or another for a file without a preview. */
  kind: string
  name: string
  /** From the project's folder, absolute, or a label of the caller's. Relative links begin here. */
  path?: string
  /** Of the whole file, in bytes. */
  size?: number
  content?: string
  /** Only the first 256 KB of a text have come, or nothing of a picture that is too large. */
  truncated?: boolean
  editable?: boolean
  /** A save names the version that it changes. */
  revision?: string
  /** The project in which a text is saved. */
  projectId?: string
  mime?: string
  encoding?: string
  /** Unix seconds. */
  modified?: number
  permissions?: string
  mode?: string
  uid?: number
  gid?: number
  dataUrl?: string
  /** Which viewer reads `base64` or `model`: "pdf", "docx", "xlsx", "step"… */
  format?: string
  base64?: string
  /** The host turns a model into meshes: "queued", another word while it works, then "ready" with `model`. */
  conversion?: string
  model?: MeshDocument
}

/** A 3D model as triangles. Lengths are millimetres, colours go from 0 to 1. */
export interface MeshDocument {
  meshes: {
    name?: string
    color?: [red: number, green: number, blue: number]
    attributes: { position: { array: number[] }; normal?: { array: number[] } }
    index: { array: number[] }
  }[]
}

export interface ReaderOptions {
  /** The user has closed the reader. It is not called when another document takes its place. */
  onClose?(): void
}

/** What a share lets its guests do, beside reading and writing. */
export interface ShareCapabilities {
  session_settings: boolean
  permission_settings: boolean
  goals: boolean
  web_search: boolean
  file_resources: boolean
}

/** The page runs for a guest of a shared session. */
export interface ShareContext {
  id: string
  sessionId: string
  apiBase: string
  token: string
  request(path: string, body?: unknown, method?: string): Promise<unknown>
  cache: Map<string, unknown>
  /** As of the last heartbeat; empty before the first. */
  capabilities: Partial<ShareCapabilities>
  /** The guest holds a seat. */
  control: boolean
  assetBase: string
  /** No poll before this time, in ms since the page began, unless it is forced. */
  retryAt: number
  resume(force?: boolean): Promise<void>
}

declare global {
  var VantleShare: ShareContext | undefined
}
