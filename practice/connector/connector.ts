import type { PendingRequest, ProjectRecord, SessionState, TimelineItem } from '../../src/shell/types'
import { configAnswers } from './config/index'
import { furnishedDisk, furnishProject } from './disk/contents'
import { projectFileAnswers } from './disk/project-files'
import { fileAnswers } from './files'
import { catalogueAnswers } from './gateway/catalogue'
import { configurationAnswers } from './gateway/configuration'
import { madeUpGateway } from './gateway/suppliers'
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
import { connectorVersion, systemAnswers } from './system'
import { agentProjectAnswers } from './threads/agent-projects'
import { type HostThread, threadAnswers } from './threads/threads'
import { workViewAnswers } from './work-view'
import { type Answers, pause, Refusal, type SessionQuirks, type World } from './world'
import { demonstration } from './worlds/demonstration'
import { smallWorld } from './worlds/small'

export interface HostRequest {
  method: string
  /** With its query, without any prefix. */
  path: string
  body?: unknown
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
  ...projectFileAnswers,
}

const routes = Object.entries(answers).map(([call, answer]) => {
  const [method, path = ''] = call.split(' ')
  return { method, answer, pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`) }
})

/** The connector's API from memory, over made-up projects and scripted agents. */
export function createConnector(options: ConnectorOptions = {}): Connector {
  const { sessions, projects, speed = 1, revision = 0 } = options
  const now = options.now ?? Date.now
  const id = options.id ?? randomId
  const world: World = {
    projects: projects ?? [],
    sessions: new Map(),
    threads: options.threads ?? [],
    officePush: { robots: new Map(), deliveries: [] },
    outdated: false,
    gateway: madeUpGateway(now()),
    uploads: new Map(),
    claudeProjects: new Map(),
    replyFlags: {},
    origin: options.origin ?? 'https://practice.example.net',
    publicUrl: '',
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
  for (const { path } of world.projects) furnishProject(world.disk, path)
  const caughtUp = pause(0) // agents that are already at work catch up with the present first
  return { world, handle: request => caughtUp.then(() => handle(world, request)) }
}

/** Only a session with 32 hex digits has a work view. */
function randomId(kind: string): string {
  if (kind === 'session')
    return Array.from({ length: 32 }, () => Math.floor(16 * Math.random()).toString(16)).join('')
  return `${kind}-${Math.random().toString(36).slice(2, 12)}`
}

async function handle(world: World, { method, path, body, signal }: HostRequest): Promise<HostReply> {
  const [pathname = '', query] = path.split('?')
  for (const route of routes) {
    const match = route.method === method && route.pattern.exec(pathname)
    if (!match) continue
    const params = Object.fromEntries(
      Object.entries(match.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]),
    )
    try {
      const call = { params, query: new URLSearchParams(query), body: body ?? {}, signal }
      const reply = await route.answer(world, call)
      if (reply instanceof Uint8Array) return { status: 200, body: reply }
      return { status: 200, body: JSON.parse(JSON.stringify(reply)) } // as on the wire: nothing is shared
    } catch (error) {
      if (signal?.aborted) throw error
      if (error instanceof Refusal) return { status: error.status, body: { detail: error.message } }
      throw error
    }
  }
  return { status: 404, body: { detail: `练习服务器不认识这个请求：${method} ${pathname}` } }
}
