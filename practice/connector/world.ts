import type { TakeoverReceipt } from '../../src/navigation/sessions/session-runtime'
import type {
  MeshDocument,
  MessageBody,
  PendingRequest,
  ProjectRecord,
  QueueEntry,
  QueueStatus,
  RequestResponse,
  SessionGoal,
  SessionState,
  TimelineEvent,
  TimelineItem,
} from '../../src/shell/types'
import type { Disk } from './disk/disk'
import type { Gateway } from './gateway/suppliers'
import type { HostGroup } from './groups/records'
import type { HostOfficePush } from './office-push'
import { emptyRuntime, type RuntimeRecords } from './runtime/records'
import type { Guest, HostShare } from './sharing/records'
import type { HostThread } from './threads/threads'
import type { ClaudeProject } from './worlds/claude/project'

/** Everything that the host keeps, and its clock. */
export interface World {
  projects: ProjectRecord[]
  sessions: Map<string, HostSession>
  groups: Map<string, HostGroup>
  uploads: Map<string, StoredFile>
  disk: Disk
  /** Turns a CAD file into meshes. Without it the host leaves every model to the page. */
  convertModel?(source: Uint8Array, format: string): Promise<MeshDocument>
  threads: HostThread[]
  gateway: Gateway
  officePush: HostOfficePush
  /** Where its agents run. "none": beside a real shell, which can't reach made-up agents. */
  cli: 'tmux' | 'windows' | 'none'
  /** An older connector: it knows no takeover, no repair and no search for the agents' own threads. */
  outdated: boolean
  /** Claude Code's configuration, by project. It is made up when a session first asks for it. */
  claudeProjects: Map<string, ClaudeProject>
  /** What replies about that configuration say in place of the truth, wherever they have such a flag. */
  replyFlags: Partial<Record<ReplyFlag, boolean>>
  /** Where a browser reaches the practice pages. */
  origin: string
  /** Where guests reach them from outside. Empty while sharing is local only. */
  publicUrl: string
  shares: Map<string, HostShare>
  /** Of the connector. */
  version: string
  /** How many times faster than life the agents work. */
  speed: number
  /** Milliseconds. */
  now(): number
  id(kind: string): string
  /** The history revision that sessions begin with. */
  revision: number
  started: number
}

type ReplyFlag = 'saved' | 'refreshFailed' | 'scopeConfirmed' | 'catalogConfirmed' | 'applied' | 'truncated'

export interface HostSession {
  state: SessionState
  /** All events since `forgotten`, each with the next number. */
  events: TimelineEvent[]
  seq: number
  /** Events up to this one can no longer be read. */
  forgotten: number
  /** The conversation, oldest first. */
  items: Map<string, TimelineItem>
  withdrawn: Set<string>
  requests: OpenRequest[]
  queue: QueueEntry[]
  /** Rows of the queue that a paused group keeps from the agent. */
  heldBack: Set<string>
  /** Every message that the host has ever taken, by its id. */
  messages: Map<string, TakenMessage>
  goal: SessionGoal | null
  runtime: RuntimeRecords
  /** Tokens that the agent has used, and how many of them it still has in view. */
  tokens: { total: number; context: number }
  /** The agent at work. */
  run: Run | null
  /** What happens now is written down as if it had happened so many seconds ago. */
  ago: number
  nativeHistory: boolean
  /** `state.model` is a model of the gateway. */
  gateway: boolean
  /** A terminal is attached to the agent's own program: settings wait until it lets go. */
  workView: boolean
  /** What the agent's program was started with, of the settings that it reads only then. */
  startedWith: { promptSuggestions: boolean }
  takeovers: TakeoverReceipt[]
  /** The seats for guests, over all its shares. */
  maxControllers: number
  quirks: SessionQuirks
  /** Called at the next change. */
  waiting: Set<() => void>
}

/** How a session makes trouble. */
export interface SessionQuirks {
  /** Why it can't be stopped. */
  refusesStop?: string
  /** Its next repair leaves the model settings pending. */
  modelPending?: boolean
  /** What its takeover does at the last stage. */
  takeover?: 'fails' | 'stays'
}

export interface TakenMessage {
  status: QueueStatus
  body: MessageBody
  revision: number
  shown: boolean
  /** Who has written it, unless the owner has. */
  guest?: Guest
}

export interface OpenRequest extends PendingRequest {
  answer?(response: RequestResponse): void
}

export interface Run {
  turnId: string
  stop: AbortController
  /** What the user has added while the agent works. */
  added: string[]
}

export interface StoredFile {
  name: string
  type: string
  bytes: Uint8Array
  /** The session that it was sent to. */
  sessionId?: string
}

/** The host says no. The text is shown to the user. */
export class Refusal extends Error {
  status: number

  constructor(status: number, detail: string) {
    super(detail)
    this.status = status
  }
}

export interface Call {
  /** The named pieces of the path. */
  params: Record<string, string>
  query: URLSearchParams
  // biome-ignore lint/suspicious/noExplicitAny: each call has a body of its own, read where it is answered
  body: any
  signal?: AbortSignal
  authorization?: string | null
  /** Who calls, unless the owner does. */
  guest?: Guest
}

/** Answers by 'POST /sessions/:sid/queue'. */
export type Answers = Record<string, (world: World, call: Call) => unknown>

export function addSession(world: World, state: Partial<SessionState> & { id: string }): HostSession {
  const project = world.projects.find(({ id }) => id === state.project_id) ?? world.projects[0]
  const now = Math.floor(world.now() / 1_000)
  const session: HostSession = {
    state: {
      title: state.id,
      project_id: project?.id ?? '',
      project_name: project?.name,
      agent: project?.agent ?? 'codex',
      status: 'idle',
      thread_id: `thread-${state.id}`,
      created: now,
      updated: now,
      history_revision: world.revision,
      completion_seq: 0,
      tmux_alive: true,
      connection_alive: true,
      collaboration_mode: 'default',
      ...state,
    },
    events: [],
    seq: 0,
    forgotten: 0,
    items: new Map(),
    withdrawn: new Set(),
    requests: [],
    queue: [],
    heldBack: new Set(),
    messages: new Map(),
    goal: null,
    runtime: emptyRuntime(),
    tokens: { total: 0, context: 0 },
    run: null,
    ago: 0,
    nativeHistory: false,
    gateway: false,
    workView: false,
    startedWith: { promptSuggestions: Boolean(state.claude_prompt_suggestions) },
    takeovers: [],
    maxControllers: 3,
    quirks: {},
    waiting: new Set(),
  }
  world.sessions.set(state.id, session)
  return session
}

export function sessionOf(world: World, sid: string | undefined): HostSession {
  const session = world.sessions.get(sid ?? '')
  if (!session) throw new Refusal(404, '会话不存在')
  return session
}

export function projectPath(world: World, sid: string | undefined): string {
  const { project_id } = sessionOf(world, sid).state
  return world.projects.find(({ id }) => id === project_id)?.path ?? '/srv/apps'
}

/** Changes a session's record and wakes who waits for news of it. */
export function update(session: HostSession, fields: Partial<SessionState> = {}): void {
  session.state = { ...session.state, ...fields }
  const waiting = [...session.waiting]
  session.waiting.clear()
  for (const wake of waiting) wake()
}

/** A session's record as the lists and the conversation get it. */
export function sessionState({ state, requests }: HostSession): SessionState {
  const questions = requests.filter(({ payload }) => payload.questions)
  return { ...state, request_count: requests.length, question_count: questions.length }
}
