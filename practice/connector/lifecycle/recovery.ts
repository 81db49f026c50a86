/*
 * Reports how a session is run, and brings it back under control by takeover or repair. A takeover
 * answers at once with a receipt kept on the session; `takeOver` then works in the background and
 * changes that same object, so asking for the receipt shows the progress. A repair instead holds
 * its answer until the restart is done. Both end in the lifecycle's `restart`.
 */
import type { SessionRuntime, TakeoverReceipt } from '../../../src/navigation/sessions/session-runtime'
import { pause } from '../../../src/shell/pause'
import {
  type Answers,
  type HostSession,
  Refusal,
  sessionOf,
  sessionState,
  update,
  type World,
} from '../world'
import { restart } from './lifecycle'

// Two ways to bring a session's agent back under control: the takeover from a shared service, and the repair.

const stages = ['正在暂停共享服务中的会话…', '正在备份目标和消息队列…', '正在启动独立进程…']

export const recoveryAnswers: Answers = {
  'GET /sessions/:sid/runtime': (world, { params }) => runtime(world, sessionOf(world, params.sid)),

  'POST /sessions/:sid/takeover': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const known = session.takeovers.find(({ id }) => id === body.id)
    // A repeated id gets its existing receipt, whatever has become of it, and starts no second
    // takeover.
    if (known) return known
    const { id: session_id, thread_id, daemon_socket } = session.state
    if (body.thread_id !== thread_id) throw new Refusal(409, '原生会话已变化')
    // An empty socket marks a session that is already managed here; a completed takeover empties
    // it.
    if (!daemon_socket) throw new Refusal(409, '会话已由 Vantle 管理')
    const receipt: TakeoverReceipt = { id: body.id, session_id, thread_id, status: 'queued' }
    // Stored before the work begins, so the receipt can be asked for from the start.
    session.takeovers.push(receipt)
    void takeOver(world, session, receipt)
    return receipt
  },

  'GET /sessions/:sid/takeover/:id': (world, { params }) => {
    const receipt = sessionOf(world, params.sid).takeovers.find(({ id }) => id === params.id)
    if (!receipt) throw new Refusal(404, '接管任务不存在')
    return receipt
  },

  'POST /sessions/:sid/repair': async (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    // A session without a thread is matched by null, not by a missing field.
    if (body.expected_thread_id !== (session.state.thread_id ?? null))
      throw new Refusal(409, '原生会话已变化')
    await pause(900 / world.speed)
    restart(world, session)
    // Read before it is cleared, so the pending model is reported by this repair and not by the
    // next.
    const { modelPending = false } = session.quirks
    session.quirks.modelPending = false
    return { ...runtime(world, session), model_activation_pending: modelPending }
  },
}

/**
 * An outdated world leaves out the takeover and repair fields altogether. Otherwise
 * `takeover_command` is the latest receipt, or undefined if there has been none.
 */
function runtime(world: World, session: HostSession): SessionRuntime {
  const { id, thread_id, connection_alive, manually_stopped, lifecycle_busy } = session.state
  const { management_mode = 'managed', daemon_socket = '' } = session.state
  return {
    id,
    thread_id,
    connection_alive,
    management_mode,
    daemon_socket,
    manually_stopped,
    lifecycle_busy,
    agent_state_known: connection_alive,
    ...(!world.outdated && {
      takeover_commands_supported: true,
      takeover_command: session.takeovers.at(-1),
      repair_commands_supported: true,
    }),
  }
}

async function takeOver(world: World, session: HostSession, receipt: TakeoverReceipt): Promise<void> {
  // Each stage takes 200 ms before it shows and 2 seconds after, so the three need 6.6 seconds at
  // speed 1.
  for (const stage of stages) {
    await pause(200 / world.speed)
    Object.assign(receipt, { status: 'running', stage })
    await pause(2_000 / world.speed)
  }
  // Whoever takes the quirk away tells the session with `update`.
  while (session.quirks.takeover === 'stays') await new Promise<void>(wake => session.waiting.add(wake))
  // Looked at only after the stages, so a failure comes late. The socket stays as it was, which
  // lets a new id try again.
  if (session.quirks.takeover === 'fails') {
    update(session, { manually_stopped: true })
    Object.assign(receipt, { status: 'failed', error: '共享服务没有释放此会话' })
    return
  }
  // The session counts as managed before it restarts, and the receipt is completed last, together
  // with the state after the restart.
  update(session, { management_mode: 'managed', daemon_socket: '' })
  restart(world, session)
  Object.assign(receipt, { status: 'completed', result: sessionState(session) })
}
