import type { ServerProfile, ServerSnapshot } from './bridge'
import type {
  AgentKind,
  AttachmentItem,
  ComposerDraft,
  ListFilter,
  NativeRecent,
  OutboxEntry,
  PendingRequest,
  PendingTurnTiming,
  ProjectRecord,
  PromptSuggestion,
  QueueEntry,
  SessionEventRow,
  SessionGoal,
  SessionState,
  TimelineItem,
  TokenUsage,
  TurnMetric,
  TurnPlan,
  TurnTiming,
  View,
  WebSearchState,
} from './types'

/**
 * The page's shared state. Everybody reads it. The files named above a group keep it; others may put a new record
 * in the place of an old one. Records are not changed in place: whoever draws them may compare by identity.
 */
export const store = {
  // The page. startup.ts, pairing
  paired: false,
  /** The server that the native part marks active. Another tab may switch it: this page's is `activeServerProfile`. */
  activeProfileId: 'legacy',
  /** The start-up navigation has finished. */
  navigationReady: false,
  navigationFailure: null as { profile: string; retryable: boolean } | null,
  // views.ts alone
  appView: 'home' as View,
  /** Largest height of the window: a lower one means that a keyboard is open. chat-follow.ts */
  maxViewportHeight: 0,

  // The user's servers; none without a native part. servers/
  serverProfiles: [] as Readonly<ServerProfile>[],
  /** The last probe of each, by profile. */
  serverSnapshots: new Map<string, Readonly<ServerSnapshot>>(),

  // The lists. sessions.ts; others change them through its `changeLists`
  projects: [] as Readonly<ProjectRecord>[],
  sessions: [] as Readonly<SessionState>[],
  selectedProject: '',
  // navigation/
  homeFilter: 'all' as ListFilter,
  sessionFilter: 'all' as ListFilter,
  sideChatParent: '',
  nativeRecent: new Map<string, { result: NativeRecent; checkedAt: number }>(),

  // The open conversation. sync/
  current: null as Readonly<SessionState> | null,
  /** +1 when another session opens: work begun under an older value is dropped. */
  selecting: 0,
  /** +1 when the conversation begins anew. */
  timelineEpoch: 0,
  timelineRevision: 0,
  polling: false,
  /** +1 for each poll round; raise it to drop the round on its way. */
  pollRevision: 0,
  cursor: 0,
  records: new Map<string, Readonly<TimelineItem>>(),
  withdrawnItemIds: new Set<string>(),
  /** Notes on a lost connection or a retry: the agent's next sign of life takes them away. */
  passingNotes: new Set<string>(),
  historyReady: false,
  historyBefore: 0,
  hasOlder: false,
  loadingOlder: false,
  /** The reader has scrolled up since the last older page. chat-follow.ts sets it */
  historyLoadArmed: false,
  nativeHistoryMode: false,
  /** Milliseconds to add to this device's clock for the host's time. */
  serverClockOffset: 0,
  requests: [] as Readonly<PendingRequest>[],
  messageQueue: [] as Readonly<QueueEntry>[],
  usage: null as Readonly<TokenUsage> | null,
  plan: null as Readonly<TurnPlan> | null,
  goal: null as Readonly<SessionGoal> | null,
  finishedTurns: new Set<string>(),
  turnMetrics: new Map<string, Readonly<TurnMetric>>(),
  /** The latest turn of each session. */
  turnTimes: new Map<string, Readonly<TurnTiming>>(),
  /** composer.ts sets it, the reducer removes it; so does whoever sees that no turn will come */
  pendingTurnTimes: new Map<string, Readonly<PendingTurnTiming>>(),
  timingSyncPending: new Set<string>(),
  webSearchStates: new Map<string, Readonly<WebSearchState>>(),
  claudeSuggestions: new Map<string, Readonly<PromptSuggestion>>(),

  // What is on its way to the host. sync/sending/, conversation/
  outboxes: new Map<string, Map<string, Readonly<OutboxEntry>>>(),
  /** The one lock: a submission or a cancellation for each session at a time. */
  outboxSubmitters: new Map<string, symbol>(),

  // Writing. conversation/
  drafts: new Map<string, Readonly<ComposerDraft>>(),
  attachments: [] as Readonly<AttachmentItem>[],
  goalInput: false,
  /** Sessions in which an edited message is being saved. */
  sending: new Set<string>(),
  /** The queued message that the composer edits, by session. */
  queueEdits: new Map<string, string>(),
  queueEditRevisions: new Map<string, number | undefined>(),
  /** The line above the composer while files are picked or sent, by session or "group-<gid>". */
  uploadStates: new Map<string, string>(),
  uploadTasks: new Map<string, Readonly<SessionEventRow>>(),

  // Answering. conversation/
  /** Keys of requests whose answer is on its way or has arrived. */
  responding: new Set<string>(),
  questionDrafts: new Map<string, string[]>(),
  elicitationDrafts: new Map<string, Record<string, unknown>>(),

  // Reading. conversation/
  /** Which cards the reader has opened or closed, by item. */
  detailPreferences: new Map<string, { open: boolean; completed: boolean }>(),
  /** Images of conversations as data addresses, by "<profile>:<sid>:<name>". */
  imageCache: new Map<string, string>(),
  /** The view goes along with new text. */
  replyFollowing: true,
  /** The reader has left the end: new text must not scroll the view. */
  chatFollowPaused: false,
  chatTouchActive: false,
  /** A draw waits until the finger is lifted or the selection is gone. */
  chatTouchPendingRender: false,
  chatSelectionActive: false,

  // Steering. runtime/
  composerPanel: null as 'queue' | 'questions' | null,
  /** The requests panel was left open, by `profileKey(sid)`. */
  questionPanels: new Map<string, boolean>(),
  claudeGoalSupport: new Map<string, boolean>(),
}

export type Store = typeof store

/** The agent has a turn to finish, or waits for the user in it. */
export function isRunning(status?: string): boolean {
  return status === 'running' || status === 'approval'
}

/** The time on the host's clock, which may differ from this device's, in ms. */
export function hostNow(): number {
  return Date.now() + store.serverClockOffset
}

/** Whether a session (else the open one) belongs to Claude Code. */
export function isClaude(state: { agent?: AgentKind } | null = store.current): boolean {
  return state?.agent === 'claude'
}

export function agentName(state: { agent?: AgentKind } | null = store.current): 'Claude Code' | 'Codex' {
  return isClaude(state) ? 'Claude Code' : 'Codex'
}

/** An upload or a send is under way, which a change of server or pairing would cut off. */
export function isSending(): boolean {
  return store.uploadStates.size > 0 || store.sending.size > 0
}

/** The page is that of a guest who holds no seat: they read, and can change nothing. */
export function isWatching(): boolean {
  return globalThis.VantleShare?.control === false
}

/** What the user calls a server. A browser knows no profiles, and only the one server. */
export function serverName(profileId: string): string {
  return store.serverProfiles.find(({ id }) => id === profileId)?.name || '当前服务器'
}
