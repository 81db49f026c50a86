/*
 * Answers the calls that list, create, rename, interrupt, configure and compact sessions. Handlers
 * look up the session, refuse what its state does not allow, and then change it through update,
 * emit or the turn helpers. Compaction is the one that goes on after its reply.
 */
import { pause } from '../../src/shell/pause'
import { endTurn } from './agents/work'
import { emit, spendTokens } from './events'
import { type Answers, addSession, Refusal, sessionOf, sessionState, update } from './world'
import { usualSettings } from './worlds/models'

export const sessionAnswers: Answers = {
  'GET /sessions': (world, { query }) => {
    const sessions = [...world.sessions.values()].map(sessionState)
    // Only the exact text 'true' brings in archived sessions.
    const archived = query.get('include_archived') === 'true'
    return sessions
      .filter(({ status }) => archived || status !== 'archived')
      .sort((one, other) => (other.updated ?? 0) - (one.updated ?? 0))
  },

  'POST /sessions': (world, { body }) => {
    const project = world.projects.find(({ id }) => id === body.project_id)
    if (!project) throw new Refusal(404, '项目不存在')
    const { title, agent, claude_agent } = body
    // The usual settings are spread last, so they win over an earlier field of the same name.
    const session = addSession(world, {
      id: world.id('session'),
      title,
      agent,
      claude_agent,
      project_id: project.id,
      project_name: project.name,
      ...usualSettings(agent),
    })
    emit(world, session, 'session/ready')
    return sessionState(session)
  },

  'POST /sessions/:sid/rename': (world, { params, body }) => {
    const title = String(body.title ?? '').trim()
    if (!title) throw new Refusal(400, '名称不能为空')
    update(sessionOf(world, params.sid), { title })
    return {}
  },

  'POST /sessions/:sid/interrupt': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { status, turn_id } = session.state
    // The check applies only if the caller names a turn. It keeps an interrupt meant for one turn
    // from hitting the next.
    if (body.expectedTurnId && body.expectedTurnId !== turn_id) throw new Refusal(409, 'Current turn changed')
    if (status !== 'running' && status !== 'approval') throw new Refusal(409, '当前没有正在执行的任务')
    // A live run is told to stop through its abort signal. A session can also be running without a
    // run object, as when it was seeded so; then the turn has to be ended here.
    if (session.run) session.run.stop.abort()
    else endTurn(world, session, turn_id, { status: 'interrupted' })
    return {}
  },

  'POST /sessions/:sid/mode': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    update(session, { collaboration_mode: body.mode })
    emit(world, session, 'session/configured')
    return {}
  },

  'POST /sessions/:sid/compact': (world, { params }) => {
    const session = sessionOf(world, params.sid)
    if (session.run) throw new Refusal(409, '请等待当前任务结束后再整理上下文')
    const item = { id: world.id('item'), type: 'contextCompaction' }
    emit(world, session, 'item/started', { item })
    // The reply does not wait for this. The context is read after the pause, so the reduction
    // covers what has been added meanwhile: at 100,000 tokens, spendTokens gets -80,000.
    void pause(2_000 / world.speed).then(() => {
      emit(world, session, 'item/completed', { item })
      spendTokens(world, session, Math.round(-0.8 * session.tokens.context))
    })
    return {}
  },
}
