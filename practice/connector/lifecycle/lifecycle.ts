/*
 * Forks, restarts, stops, archives and deletes sessions. Whatever ends a session's work goes
 * through `cutOff`, reached from `restart` or `stop`, and both set the session's fields before the
 * turn is cut. Side chats are tied to their parent by `parent_id` and are deleted with it, whereas
 * a plain fork gets a copy of the messages and no such tie.
 */
import { endTurn, sendNext } from '../agents/work'
import { emit } from '../events'
import {
  type Answers,
  addSession,
  type HostSession,
  Refusal,
  sessionOf,
  sessionState,
  update,
  type World,
} from '../world'
import { writePast } from '../worlds/past'

// The life of a session: it branches, stops, starts again, is put away and goes.

const sideChatLife = 24 * 3_600

export const lifecycleAnswers: Answers = {
  'GET /tmux': world =>
    [...world.sessions.values()].map(({ state }) => {
      const { id, title, agent, status, tmux_alive, management_mode, daemon_socket, runtime_kind } = state
      return { id, title, agent, status, tmux_alive, management_mode, daemon_socket, runtime_kind }
    }),

  'POST /sessions/:sid/fork': (world, { params, body }) => {
    const parent = sessionOf(world, params.sid)
    const { id: parent_id, title, project_id, agent, status } = parent.state
    // For this agent a side chat is refused whatever the state, and a plain fork only during a
    // turn. Other agents may branch at any time.
    if (agent === 'claude' && (body.side || status === 'running' || status === 'approval')) {
      throw new Refusal(409, body.side ? 'Claude Code 没有侧边聊天' : '请等待当前任务结束后再分支')
    }
    // In seconds, while the world's clock runs in milliseconds: at 1,000,000 ms the chat expires
    // at 1,000 + 86,400 = 87,400.
    const side_expires_at = Math.floor(world.now() / 1_000) + sideChatLife
    const branch = addSession(world, {
      id: world.id('session'),
      title: `${title} · ${body.side ? '侧边对话' : '分支'}`,
      project_id,
      agent,
      ...(body.side && { side_chat: true, side_ephemeral: true, parent_id, side_expires_at }),
    })
    // A side chat begins without the parent's messages.
    if (!body.side) copyMessages(world, parent, branch)
    emit(world, branch, 'session/ready')
    return sessionState(branch)
  },

  'GET /sessions/:sid/side-chats': (world, { params }) => ({
    sessions: sideChats(world, sessionOf(world, params.sid)).map(sessionState),
  }),

  'POST /sessions/:sid/restart': (world, { params }) => {
    restart(world, sessionOf(world, params.sid))
    return {}
  },

  'POST /sessions/:sid/tmux-stop': (world, { params }) => {
    const session = sessionOf(world, params.sid)
    if (session.quirks.refusesStop) throw new Refusal(409, session.quirks.refusesStop)
    stop(world, session, { manually_stopped: true })
    return {}
  },

  'POST /sessions/:sid/archive': (world, { params }) => {
    const session = sessionOf(world, params.sid)
    // Unlike `tmux-stop` and deletion, archiving doesn't cut off a turn but refuses while there is
    // one.
    if (session.state.turn_id) throw new Refusal(409, '请先停止当前任务')
    stop(world, session, { status: 'archived' })
    return {}
  },

  'DELETE /sessions/:sid': (world, { params }) => {
    const session = sessionOf(world, params.sid)
    // The side chats are looked up before anything is removed.
    return { deletedSessions: removeSessions(world, [session, ...sideChats(world, session)]) }
  },
}

/** Starts the agent's program anew. What has waited in the queue goes on. */
export function restart(world: World, session: HostSession): void {
  update(session, { manually_stopped: true }) // the turn that is cut off must not begin the next one
  cutOff(world, session)
  // The mark is lifted only after the cut, and before `sendNext` takes up the queue.
  update(session, { tmux_alive: true, manually_stopped: false })
  emit(world, session, 'session/ready')
  sendNext(world, session)
}

/**
 * The fields come first, so that whatever the end of the turn sets off already finds the session
 * stopped.
 */
function stop(world: World, session: HostSession, fields: Partial<HostSession['state']>): void {
  update(session, { ...fields, tmux_alive: false, connection_alive: false })
  cutOff(world, session)
}

function cutOff(world: World, session: HostSession): void {
  const { turn_id } = session.state
  // A live run is told to stop through its own signal. A turn id without a run has nobody to end
  // it, so it is closed here as interrupted. With neither, nothing happens.
  if (session.run) session.run.stop.abort()
  else if (turn_id) endTurn(world, session, turn_id, { status: 'interrupted' })
}

/** Gives the ids of the sessions that have gone. */
export function removeSessions(world: World, sessions: HostSession[]): string[] {
  for (const session of sessions) {
    // Stopped while still in the world, so that no run goes on for a session that has gone.
    stop(world, session, { manually_stopped: true })
    world.sessions.delete(session.state.id)
  }
  return sessions.map(({ state }) => state.id)
}

function sideChats(world: World, parent: HostSession): HostSession[] {
  return [...world.sessions.values()].filter(
    ({ state }) => state.side_chat && state.parent_id === parent.state.id,
  )
}

/**
 * Takes over completed messages of the user and the agent, leaving out other items and anything
 * unfinished. An item without `text` gives the text of its first content part.
 */
function copyMessages(world: World, from: HostSession, to: HostSession): void {
  const messages = [...from.items.values()]
    .filter(({ type, completed }) => completed && (type === 'userMessage' || type === 'agentMessage'))
    .map(({ type, text, content }) => ({ type, text: text ?? content?.[0]?.text }))
  writePast(world, to, messages)
  update(to, { completion_seq: 0 }) // nothing in it is news
}
