/*
 * Answers the calls about a group's members: finding sessions that could join, adding, changing
 * and removing members, and reaching the session behind one. Routes that name a member go through
 * `addressed`, which turns the two ids into records or refuses, and `workingSession` goes on from
 * there to the session. Loading the group tools outlives its call: `loadTools` keeps changing the
 * job object stored on the member, and the tools-load routes read or cancel that same object.
 */
import { pause } from '../../../src/shell/pause'
import type { AgentKind } from '../../../src/shell/types'
import { saveSettings } from '../config/held-settings'
import { emit } from '../events'
import { requestAnswers } from '../requests'
import {
  type Answers,
  addSession,
  type Call,
  type HostSession,
  Refusal,
  sessionOf,
  type World,
} from '../world'
import { usualSettings } from '../worlds/models'
import { cancelWaiting } from './dispatch'
import { groupOf, type HostGroup, type HostMember, isOutdated, memberOf } from './records'

const maxMembers = 16
const candidatesPerPage = 12

export const memberAnswers: Answers = {
  'GET /agent-group-candidates': (world, { query }) => {
    // Called only for its refusal: an unknown group gives a 404 instead of a list.
    groupOf(world, query.get('gid'))
    const search = (query.get('search') ?? '').toLowerCase()
    // A missing offset counts as 0, because Number(null) is 0. The first page is then 0 to 12, and
    // with 30 matches `hasMore` stays true until the offset 24 gives a `nextOffset` of 36.
    const nextOffset = Number(query.get('offset')) + candidatesPerPage
    const found = [...world.sessions.values()]
      .filter(({ state }) => `${state.title} ${state.agent}`.toLowerCase().includes(search))
      .map(session => {
        const { id, title, agent } = session.state
        return { id, title, agent, eligible: !obstacle(session), reason: obstacle(session) }
      })
    return {
      sessions: found.slice(nextOffset - candidatesPerPage, nextOffset),
      projects: world.projects
        .filter(({ archived }) => !archived)
        .map(({ id, name, agent }) => ({ id, name, agent })),
      hasMore: found.length > nextOffset,
      nextOffset,
    }
  },

  'POST /agent-groups/:gid/members': (world, { params, body }) => {
    const group = groupOf(world, params.gid)
    const { session_id, name, role } = body
    // The limit and the duplicate are checked before `startSession`, so that a refusal here leaves
    // no new session behind.
    if (group.members.length >= maxMembers) throw new Refusal(409, `每个群最多 ${maxMembers} 名成员`)
    if (group.members.some(member => member.session_id === session_id))
      throw new Refusal(409, '这个会话已在群中')
    // Without a session id a new session is started for the member. Such a member has the group
    // tools from the beginning, while one that brings its own session must load them.
    const session = session_id ? sessionOf(world, session_id) : startSession(world, group, body)
    if (obstacle(session)) throw new Refusal(409, obstacle(session))
    const id = world.id('member')
    group.members.push({ id, session_id: session.state.id, name, role, color: '', hasTools: !session_id })
    return { id }
  },

  'PATCH /agent-groups/:gid/members/:member': (world, call) => {
    const { name, role, color } = call.body
    // The body has to carry all three fields: Object.assign also copies undefined over an old
    // value.
    Object.assign(addressed(world, call).member, { name, role, color })
    return {}
  },

  'DELETE /agent-groups/:gid/members/:member': (world, call) => {
    const { group, member } = addressed(world, call)
    // Tasks hold the member object itself, so they are matched by identity. Their waiting work is
    // cancelled before the member leaves the list.
    cancelWaiting(
      world,
      group.tasks.filter(task => task.member === member),
    )
    group.members = group.members.filter(other => other !== member)
    return {}
  },

  'POST /agent-groups/:gid/members/:member/config': (world, call) =>
    saveSettings(world, workingSession(world, call), call.body),

  'POST /agent-groups/:gid/members/:member/interrupt': (world, call) => {
    const { run } = workingSession(world, call)
    // The turn must still be the current one, so a late call can't stop the turn that came after
    // it.
    const interrupted = run?.turnId === call.body.turnId
    if (interrupted) run?.stop.abort()
    return { interrupted }
  },

  'POST /agent-groups/:gid/members/:member/respond': (world, call) => {
    const params = { sid: addressed(world, call).member.session_id }
    // The session's own route does the work; only the `sid` is put in place of the group's
    // parameters.
    return requestAnswers['POST /sessions/:sid/respond']!(world, { ...call, params })
  },

  'GET /agent-groups/:gid/members/:member/tools': (world, call) => {
    const { group, member } = addressed(world, call)
    if (isOutdated(world, group)) return { ready: true }
    if (member.hasTools) return { ready: true, catalogProtocol: 1, toolCount: 9 }
    return { ready: false, catalogProtocol: 1, message: '当前会话还没有连接群工具' }
  },

  'GET /agent-groups/:gid/members/:member/tools-load': (world, call) => ({
    job: addressed(world, call).member.job,
  }),

  'POST /agent-groups/:gid/members/:member/tools-load': (world, call) => {
    const { member } = addressed(world, call)
    // Repeating a request id gives back the job it began. For a new id the call isn't awaited, yet
    // `member.job` is already the new job below, since `loadTools` sets it before its first await.
    if (member.job?.id !== call.body.request_id)
      void loadTools(world, member, workingSession(world, call), call.body.request_id)
    return { job: member.job }
  },

  'DELETE /agent-groups/:gid/members/:member/tools-load/:job': (world, call) => {
    const { job } = addressed(world, call).member
    // Only a pending job can be cancelled. The change is made on the object that `loadTools`
    // holds, which is how its loop learns of it.
    if (!job || job.id !== call.params.job || job.status !== 'pending')
      throw new Refusal(409, '加载已经开始，不能再取消')
    return { job: Object.assign(job, { status: 'cancelled', message: '已取消加载群工具' }) }
  },
}

function addressed(world: World, { params }: Call) {
  const group = groupOf(world, params.gid)
  return { group, member: memberOf(group, params.member) }
}

const workingSession = (world: World, call: Call) =>
  sessionOf(world, addressed(world, call).member.session_id)

/** Why a session can't join; else empty. */
function obstacle({ state }: HostSession): string {
  if (state.side_chat) return '临时侧边会话不能加入群聊'
  return state.status === 'archived' || state.status === 'deleting' ? '会话已归档或正在删除' : ''
}

function startSession(
  world: World,
  group: HostGroup,
  body: { project_id: string; agent: AgentKind; name: string },
) {
  const { project_id, agent, name } = body
  // Checked first, so that no session is made for an unknown project.
  if (!world.projects.some(({ id }) => id === project_id)) throw new Refusal(404, '项目不存在')
  const title = `${group.settings.name} · ${name}`
  const session = addSession(world, {
    id: world.id('session'),
    title,
    agent,
    project_id,
    ...usualSettings(agent),
  })
  emit(world, session, 'session/ready')
  return session
}

/** Waits until the member has nothing to do. */
async function loadTools(world: World, member: HostMember, session: HostSession, id: string): Promise<void> {
  const job = { id, status: 'pending', message: '等待成员空闲后加载群工具' }
  member.job = job
  // Being woken says only that something has changed, so the status of both job and session is
  // looked at again each time. A cancelled job ends the loop at the next wake.
  while (job.status === 'pending' && ['running', 'approval'].includes(session.state.status)) {
    await new Promise<void>(resolve => session.waiting.add(resolve))
  }
  // Cancelled while it waited: the member's tools stay as they were.
  if (job.status !== 'pending') return
  Object.assign(job, { status: 'loading', message: '正在加载群工具…' })
  // Scaled by the world's speed: 3 seconds at speed 1, 300 ms at speed 10.
  await pause(3_000 / world.speed)
  member.hasTools = true
  Object.assign(job, { status: 'ready', message: '群工具已加载' })
}
