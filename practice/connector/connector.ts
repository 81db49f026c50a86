import { pause } from '../../src/shell/pause'
import type { PendingRequest, ProjectRecord, SessionState, TimelineItem } from '../../src/shell/types'
import { configAnswers } from './config/index'
import { furnishedDisk, furnishProject } from './disk/contents'
import { projectFileAnswers } from './disk/project-files'
import { fileAnswers } from './files'
import { catalogueAnswers } from './gateway/catalogue'
import { configurationAnswers } from './gateway/configuration'
import { madeUpGateway } from './gateway/suppliers'
import { groupChatAnswers } from './groups/index'
import { type GroupSeed, seedGroup } from './groups/seeds'
import { eventAnswers } from './history'
import { hostSharingAnswers } from './host-sharing'
import { lifecycleAnswers } from './lifecycle/lifecycle'
import { recoveryAnswers } from './lifecycle/recovery'
import { newProjectAnswers } from './new-projects'
import { officePushAnswers } from './office-push'
import { projectAnswers } from './projects'
import { queueAnswers } from './queue'
import { requestAnswers } from './requests'
import { runtimeAnswers } from './runtime/index'
import { sessionAnswers } from './sessions'
import { type AppCall, answerGuest } from './sharing/guest-calls'
import { admit, guestAnswers } from './sharing/guests'
import { randomHex } from './sharing/records'
import { shareAnswers } from './sharing/shares'
import { connectorVersion, systemAnswers } from './system'
import { agentProjectAnswers } from './threads/agent-projects'
import { type HostThread, threadAnswers } from './threads/threads'
import { workViewAnswers } from './work-view'
import { type Answers, Refusal, type SessionQuirks, type World } from './world'
import { demonstration } from './worlds/demonstration'
import { smallWorld } from './worlds/small'

export interface HostRequest {
  method: string
  /** With its query. The owner's has no prefix, a guest's begins with "/share/". */
  path: string
  body?: unknown
  /** The header of a guest. The owner's has been checked before. */
  authorization?: string | null
  signal?: AbortSignal
}

export interface HostReply {
  status: number
  /** JSON, or the bytes of a download. */
  body: unknown
}

/** A session of a small world: what is left out is filled in. */
export interface SessionSeed extends Partial<SessionState> {
  id: string
  /** The conversation, oldest first. */
  items?: Partial<TimelineItem>[]
  requests?: PendingRequest[]
  /** Texts that wait in the queue. */
  queue?: string[]
  /** The older part of the history comes from the agent's own record. */
  nativeHistory?: boolean
  quirks?: SessionQuirks
}

export interface ConnectorOptions {
  /** Without sessions the host shows its demonstration world. */
  sessions?: SessionSeed[]
  projects?: ProjectRecord[]
  groups?: GroupSeed[]
  /** The agents' own threads in a small world. */
  threads?: HostThread[]
  /** Where a browser reaches the practice pages. */
  origin?: string
  /** Of the connector: that of the app, unless this says otherwise. */
  version?: string
  /** How many times faster than life the agents work. */
  speed?: number
  /** Milliseconds. */
  now?: () => number
  id?: (kind: string) => string
  /** The history revision that all sessions begin with. */
  revision?: number
  convertModel?: World['convertModel']
  cli?: World['cli']
}

export interface Connector {
  world: World
  /** Answers one request. Rejects only when `signal` aborts. */
  handle(request: HostRequest): Promise<HostReply>
}

/** How a connector that is out of reach fails: with what a browser says then. */
export const unreachable = () => new TypeError('Failed to fetch')

const answers: Answers = {
  ...systemAnswers,
  ...hostSharingAnswers,
  ...projectAnswers,
  ...newProjectAnswers,
  ...officePushAnswers,
  ...sessionAnswers,
  ...shareAnswers,
  ...guestAnswers,
  ...lifecycleAnswers,
  ...recoveryAnswers,
  ...workViewAnswers,
  ...threadAnswers,
  ...agentProjectAnswers,
  ...eventAnswers,
  ...queueAnswers,
  ...requestAnswers,
  ...runtimeAnswers,
  ...fileAnswers,
  ...catalogueAnswers,
  ...configurationAnswers,
  ...configAnswers,
  ...groupChatAnswers,
  ...projectFileAnswers,
}

const routes = Object.entries(answers).map(([name, answer]) => {
  const [method, path = ''] = name.split(' ')
  return { name, method, answer, pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`) }
})

/** The connector's API from memory, over made-up projects and scripted agents. */
export function createConnector(options: ConnectorOptions = {}): Connector {
  const { sessions, projects, speed = 1, revision = 0 } = options
  const now = options.now ?? Date.now
  const id = options.id ?? randomId
  const world: World = {
    projects: projects ?? [],
    sessions: new Map(),
    groups: new Map(),
    threads: options.threads ?? [],
    officePush: { robots: new Map(), deliveries: [] },
    outdated: false,
    gateway: madeUpGateway(now()),
    uploads: new Map(),
    claudeProjects: new Map(),
    replyFlags: {},
    origin: options.origin ?? 'https://practice.example.net',
    publicUrl: '',
    shares: new Map(),
    disk: furnishedDisk(now),
    convertModel: options.convertModel,
    cli: options.cli ?? 'tmux',
    version: options.version ?? connectorVersion,
    speed,
    now,
    id,
    revision,
    started: now(),
  }
  if (sessions) smallWorld(world, sessions)
  else demonstration(world)
  for (const seed of options.groups ?? []) seedGroup(world, seed)
  for (const { path } of world.projects) furnishProject(world.disk, path)
  const caughtUp = pause(0) // agents that are already at work catch up with the present first
  return { world, handle: request => caughtUp.then(() => handle(world, request)) }
}

/** Only a session with 32 hex digits has a work view. */
function randomId(kind: string): string {
  if (kind === 'session') return randomHex(16)
  return `${kind}-${Math.random().toString(36).slice(2, 12)}`
}

async function handle(world: World, request: HostRequest): Promise<HostReply> {
  try {
    const reply = await answer(world, request)
    if (reply instanceof Uint8Array) return { status: 200, body: reply }
    return { status: 200, body: JSON.parse(JSON.stringify(reply)) } // as on the wire: nothing is shared
  } catch (error) {
    if (request.signal?.aborted || !(error instanceof Refusal)) throw error
    return { status: error.status, body: error.message ? { detail: error.message } : {} }
  }
}

async function answer(world: World, request: HostRequest): Promise<unknown> {
  const [, shareId, path] = /^\/share\/([^/?]+)\/api(\/.*)$/.exec(request.path) ?? []
  if (path) {
    const reply = await answerGuest(admit(world, shareId, request), findCall(world, { ...request, path }))
    admit(world, shareId, request) // who was put out while the call waited gets no more news
    return reply
  }
  const found = findCall(world, request)
  if (found) return found.answer(found.call)
  throw new Refusal(404, `练习服务器不认识这个请求：${request.method} ${request.path.split('?')[0]}`)
}

function findCall(
  world: World,
  { method, path, body, signal, authorization }: HostRequest,
): AppCall | undefined {
  const [pathname = '', query] = path.split('?')
  for (const route of routes) {
    const match = route.method === method && route.pattern.exec(pathname)
    if (!match) continue
    const params = Object.fromEntries(
      Object.entries(match.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]),
    )
    const call = { params, query: new URLSearchParams(query), body: body ?? {}, signal, authorization }
    return { name: route.name, call, answer: call => route.answer(world, call) }
  }
  return undefined
}
