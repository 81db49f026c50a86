/*
 * Serves the threads that agents keep outside sessions: lists them, pages through what was said,
 * and turns one into a session. Lists pass from threadsOf through a filter and pageOf to
 * threadRecord, which links a thread to its session by thread_id. Opening returns that session if
 * there is one; otherwise it checks what the caller has confirmed, and takeUp registers the
 * folder, adds a session and copies the conversation into it.
 */
import { pause } from '../../../src/shell/pause'
import type { AgentKind, NativeThread, ProjectRecord } from '../../../src/shell/types'
import { emit } from '../events'
import { type Answers, addSession, type Call, Refusal, sessionState, update, type World } from '../world'
import { writePast } from '../worlds/past'

// The threads that the agents keep by themselves, outside any session.

export interface HostThread extends NativeThread {
  agent: AgentKind
  title: string
  cwd: string
  /** What the user and the agent have said in turn, oldest first. `null` stands for a page without messages. */
  messages: (string | null)[]
  /** It ran outside the allowed roots. */
  outside?: boolean
  /** The desktop app holds it, and lets go when its task is interrupted or only when it is closed. */
  heldUntil?: 'interrupted' | 'closed'
  /** The one consent to close the desktop app that is good at the moment. */
  consent?: string
}

const listPage = 50
const historyPage = 30
const recentThreads = 40

export const threadAnswers: Answers = {
  'GET /native-codex/recent': world => {
    if (world.outdated) throw new Refusal(404, '没有这个接口')
    // Filtered before paging, so that archived threads take no places on the page.
    const threads = threadsOf(world, 'codex').filter(({ archived }) => !archived)
    const { data, nextCursor } = pageOf(threads, recentThreads)
    return { data: data.map(thread => threadRecord(world, thread)), nextCursor, loading: false }
  },

  'GET /native-:agent/threads': (world, { params, query }) => {
    const search = query.get('search')?.toLowerCase() ?? ''
    const [project, cwd, scope] = ['project_id', 'cwd', 'scope_id'].map(name => query.get(name))
    // A condition whose parameter is missing lets each thread pass, except that without
    // archived=true only unarchived ones do. Any scope_id keeps just the threads without a native
    // project.
    const threads = threadsOf(world, params.agent).filter(
      thread =>
        Boolean(thread.archived) === (query.get('archived') === 'true') &&
        `${thread.title} ${thread.cwd}`.toLowerCase().includes(search) &&
        (!project || thread.nativeProject?.id === project) &&
        (!cwd || thread.cwd === cwd) &&
        (!scope || !thread.nativeProject),
    )
    const { data, nextCursor } = pageOf(threads, listPage, query.get('cursor'))
    return { data: data.map(thread => threadRecord(world, thread)), nextCursor, truncated: false }
  },

  'GET /native-:agent/threads/:id/history': (world, { params, query }) => {
    // Numbered while still oldest first, so a message keeps its id on whichever page it appears.
    // The array is a new one, and reversing it leaves the thread as it is.
    const newestFirst = spoken(threadOf(world, params)).reverse()
    const start = Number(query.get('cursor') ?? 0)
    const ahead = newestFirst.slice(start, start + historyPage)
    const gap = ahead.indexOf(null)
    const items = gap < 0 ? ahead : ahead.slice(0, gap)
    // A page ends before the first null. If it starts at one, it is empty and the cursor still
    // moves on by one, or the reader would get the same page forever. With 30 to a page and a null
    // at 102, cursor 92 gives 10 items and then "102", which gives none and then "103".
    const next = start + Math.max(1, items.length)
    return {
      data: items.map(item => ({ item })),
      nextCursor: next < newestFirst.length ? String(next) : null,
    }
  },

  'POST /native-codex/threads/:id/desktop-close-preview': (world, { params }) => {
    const thread = threadOf(world, { ...params, agent: 'codex' })
    // A new preview replaces the token of the one before, which is no longer accepted.
    thread.consent = world.id('consent')
    return { processCount: 3, expiresIn: 120, token: thread.consent }
  },

  'POST /native-:agent/threads/:id/open': async (world, { params, body }) => {
    const thread = threadOf(world, params)
    const taken = sessionWith(world, thread)
    if (taken) return sessionState(taken)
    // Taken and cleared before the pause, so a token serves one attempt, even if that attempt is
    // refused below. A second call during the pause finds it gone.
    const { consent } = thread
    thread.consent = undefined
    await pause(700 / world.speed)
    if (thread.outside && body.confirmed_cwd !== thread.cwd) {
      throw new Refusal(403, '原会话目录不在允许的项目根目录内')
    }
    if (thread.agent === 'claude' && !body.confirmed) throw new Refusal(409, '请先退出原 Claude 客户端')
    if (body.desktop_close_token && body.desktop_close_token !== consent) {
      throw new Refusal(409, '授权已失效，请重新授权')
    }
    // A thread held until "interrupted" needs takeover; one held until "closed" needs
    // desktop_close_confirmed as well.
    if (thread.heldUntil && !body.takeover) throw new Refusal(409, '此会话正由 Codex 桌面端使用')
    if (thread.heldUntil === 'closed' && !body.desktop_close_confirmed) {
      throw new Refusal(409, '任务已中断，但 Codex 桌面端没有释放此会话')
    }
    return takeUp(world, thread)
  },
}

/** A thread for a small world: what is left out is filled in. */
export function madeUpThread(id: string, fields: Partial<HostThread> = {}): HostThread {
  return { id, agent: 'codex', title: `会话 ${id}`, cwd: `/srv/apps/${id}`, messages: [], ...fields }
}

/** Newest first. */
export function threadsOf(world: World, agent?: string | null): HostThread[] {
  // filter makes a new array, so sorting leaves the world's own order alone. A thread without
  // updatedAt counts as 0 and comes last.
  return world.threads
    .filter(thread => thread.agent === agent)
    .sort((one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0))
}

/**
 * The cursor is a position in the rows, written as text. Of 120 rows by 50, the pages start at 0,
 * "50" and "100", and the last has no next cursor.
 */
export function pageOf<T>(rows: T[], length: number, cursor?: string | null) {
  const start = Number(cursor ?? 0)
  const end = start + length
  return { data: rows.slice(start, end), nextCursor: end < rows.length ? String(end) : null }
}

/** The project in a folder; it is registered if there is none. */
export function projectIn(world: World, path: string, agent: AgentKind): ProjectRecord {
  const known = world.projects.find(project => project.path === path && (project.agent ?? 'codex') === agent)
  if (known) return known
  const project = { id: world.id('project'), name: folderName(path), path, agent }
  world.projects = [...world.projects, project]
  return project
}

/**
 * Accepts both kinds of slash. A path that ends in one has an empty last piece and is returned
 * whole.
 */
export const folderName = (path: string) => path.split(/[\\/]/).at(-1) || path

function threadOf(world: World, { agent, id }: Call['params']): HostThread {
  const thread = world.threads.find(thread => thread.agent === agent && thread.id === id)
  if (!thread) throw new Refusal(404, '原生会话不存在')
  return thread
}

function sessionWith(world: World, { id }: HostThread) {
  return [...world.sessions.values()].find(({ state }) => state.thread_id === id)
}

function threadRecord(world: World, thread: HostThread): NativeThread {
  const { id, title, cwd, updatedAt, archived, nativeProject } = thread
  return {
    id,
    title,
    cwd,
    updatedAt,
    archived,
    nativeProject,
    sessionId: sessionWith(world, thread)?.state.id,
  }
}

function spoken({ id, messages }: HostThread) {
  // Counts messages but not nulls, so speakers go on alternating across a gap: odd numbers are the
  // user's, even ones the agent's.
  let said = 0
  return messages.map(text => {
    if (text === null) return null
    return ++said % 2
      ? { id: `${id}-${said}`, type: 'userMessage' as const, content: [{ type: 'text', text }] }
      : { id: `${id}-${said}`, type: 'agentMessage' as const, text }
  })
}

function takeUp(world: World, thread: HostThread) {
  const { id: thread_id, title, cwd, agent } = thread
  const project_id = projectIn(world, cwd, agent).id
  // The thread_id given here takes the place of addSession's default; by it sessionWith finds this
  // session when the thread is opened again.
  const session = addSession(world, { id: world.id('session'), title, project_id, agent, thread_id })
  const items = spoken(thread).filter(item => item !== null)
  writePast(
    world,
    session,
    items.map(({ type, text, content }) => ({ type, text: text ?? content?.[0]?.text })),
  )
  emit(world, session, 'session/ready')
  update(session, { completion_seq: 0 })
  // Changes the world's own thread: from now on it is listed among the unarchived ones and nothing
  // holds it.
  Object.assign(thread, { archived: false, heldUntil: undefined })
  return sessionState(session)
}
