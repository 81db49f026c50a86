import type { AgentKind, AttachmentItem, PendingConfig, PendingRequest } from '../shell/types'

// What the host keeps of a group. Times are Unix seconds.

/** A row of the list. */
export interface GroupSummary {
  id: string
  name: string
  latest_seq?: number
  read_links: GroupReadLink[]
  working_count?: number
  paused?: boolean
  updated?: number
  created?: number
}

/** Ties a message to the place in its sender's own conversation that covers it: who reads one has read both. */
export interface GroupReadLink {
  seq: number
  session_id: string
  event_seq?: number
}

/** An older connector has only the first three. */
export interface GroupSettings {
  name: string
  paused?: boolean
  muted?: boolean
  wake_attention_seconds?: number
  unlimited?: boolean
  max_depth?: number
  max_dispatches?: number
  asset_count_limit?: number
  asset_total_mb?: number
  asset_file_mb?: number
}

/** A group as one read gives it. Everything but `messages` is whole, also in an incremental reply. */
export interface GroupState extends GroupSettings {
  members: GroupMember[]
  messages: GroupMessage[]
  /** Where the next sync goes on, if `sync_version` is 1. */
  cursor?: number
  sync_version?: number
  /** There are messages before the first of these. */
  has_more?: boolean
  /** Further changes wait after this reply. */
  has_newer?: boolean
  incremental?: boolean
  /** What was read before can't be continued. */
  reset?: boolean
  deliveries: GroupDelivery[]
  alerts: GroupAlert[]
  work: GroupWorkRow[]
  read_links: GroupReadLink[]
  notification_seq?: number
  group_goals_supported?: boolean
  pause_preserves_queue?: boolean
  rounds: GroupRound[]
}

export interface GroupMember {
  id: string
  name: string
  agent?: AgentKind
  /** Of its session. */
  status?: string
  color?: string
  role?: string
  model?: string
  effort?: string
  sandbox?: string
  session_id?: string
  queued?: number
  pending_config?: PendingConfig
}

export interface GroupMessage {
  id: string
  seq: number
  /** "user", or the id of a member. */
  sender: string
  sender_name?: string
  agent?: AgentKind
  model?: string
  text: string
  /** "notification" is a reminder. */
  kind?: string
  created?: number
  attachments: AttachmentItem[]
  reply_to?: string
}

/** One message on its way to one member. */
export interface GroupDelivery {
  message_id: string
  member_id: string
  name?: string
  /** In the member's queue. */
  status: string
  /** Of the member's work on it. */
  task_status?: string
  wake?: GroupWake
  replied?: boolean
  recoverable?: boolean
  error?: string
}

/** A reminder: of the kind "inbox" to claim a task, else to resume it. */
export interface GroupWake {
  kind?: string
  state?: string
  reason?: string
  attention_notified?: boolean
}

export interface GroupWorkRow {
  member_id: string
  name?: string
  status: string
  /** Present while the task can be stopped. */
  turn_id?: string
}

/** A member's request that waits for the user. An older connector doesn't say what is asked. */
export interface GroupAlert {
  member_id: string
  name: string
  approval?: boolean
  method?: string
  payload?: PendingRequest['payload'] & { turnId?: string }
}

/** The work that followed from one message of the user, whose id it has. */
export interface GroupRound {
  id: string
  text?: string
  used?: number
  depth?: number
}

export interface GroupTask {
  name?: string
  state?: string
  attention?: boolean
  message_seq?: number
  reason?: string
  dependencies: { name?: string }[]
  wait_mode?: string
  deadline?: number
  wake?: GroupWake
  runtime_status?: string
  session_id?: string
}

export interface GroupGoal {
  id: string
  title: string
  criteria: string
  resolution?: string
  phase?: string
  /** "active" or "paused" while it is open. */
  state?: string
  revision?: number
  work_version?: number | string
  root_id: string
  counts?: { completed?: number }
  total?: number
}

/** A round that can still take a goal. */
export interface GroupGoalRound {
  id: string
  seq: number
  created?: number
  preview?: string
}

export interface GroupAsset {
  id: string
  title?: string
  name: string
  size?: number
  created?: number
  summary?: string
  sender?: string
  source_name?: string
  source_agent?: string
  source_kind?: string
  source_project?: string
  source_path?: string
  source_session?: string
}
