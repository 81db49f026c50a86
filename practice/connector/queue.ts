/*
 * Takes messages for the agent, lets the user reorder, edit, steer or cancel them while they wait,
 * and reports how each stands. A taken message has a record in session.messages, which stays, and
 * a row in session.queue while it waits. Rows are replaced rather than altered when they change,
 * so a row has to be looked up anew after each change.
 */
import { isHeld } from '../../src/agent-config/effective-settings'
import type { MessageBody, QueueEntry, QueueReceipt } from '../../src/shell/types'
import { awaitsSettings, deliver, isCutOff, isFree, sendNext } from './agents/work'
import { emit } from './events'
import type { Guest } from './sharing/records'
import {
  type Answers,
  type Call,
  type HostSession,
  Refusal,
  sessionOf,
  type TakenMessage,
  type World,
} from './world'

// Messages on their way to the agent. An id is taken once, however often it is sent.

export const queueAnswers: Answers = {
  'GET /sessions/:sid/queue': (world, { params }) => ({ queue: queueRows(sessionOf(world, params.sid)) }),

  'POST /sessions/:sid/queue': (world, { params, body, guest }) => {
    const session = sessionOf(world, params.sid)
    const { id, ...message } = body
    const known = session.messages.get(id)
    // A known id changes nothing, even with another text; the caller gets the receipt of the
    // message as it stands, so a request whose answer was lost can be repeated.
    if (!known) take(world, session, id, message, { guest })
    return receipt(session, id)
  },

  'POST /sessions/:sid/queue-receipts': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { history_revision } = session.state
    // An id without a record is reported as absent with the session's own history revision, so
    // there is one receipt for each id, in the order sent.
    const receipts = body.ids.map((id: string) => {
      const message = session.messages.get(id)
      return {
        id,
        status: message?.status ?? 'absent',
        history_revision: message?.revision ?? history_revision,
        display_in_chat: message?.shown ?? false,
      }
    })
    return { receipts, historyRevision: history_revision }
  },

  'PUT /sessions/:sid/queue/:id': (world, call) => {
    const { id, queue_revision, ...message } = call.body
    return changeRow(world, call, row => {
      // Saving needs a row that the edit call has opened. Once the editing was cancelled the row
      // is queued again, and a late save is refused.
      if (row.status !== 'editing') throw new Refusal(409, '原消息已结束编辑暂停，不能继续用旧版本保存。')
      // The caller must name the revision it has seen. A new row has 1, opening it for editing
      // makes that 2, and a save that sends 2 passes and leaves 3.
      checkRevision(row, queue_revision)
      return { ...row, status: 'queued', body: message }
    })
  },

  'POST /sessions/:sid/queue/:id/edit': (world, call) =>
    changeRow(world, call, row => {
      // A row that is being edited may be opened again. That raises its revision, so a save from
      // the earlier editor no longer fits.
      if (row.status !== 'queued' && row.status !== 'editing')
        throw new Refusal(409, '消息正在发送，不能再编辑')
      return { ...row, status: 'editing' }
    }),

  'POST /sessions/:sid/queue/:id/edit-cancel': (world, call) =>
    changeRow(world, call, row => {
      checkRevision(row, call.body.queue_revision)
      return { ...row, status: 'queued' }
    }),

  'POST /sessions/:sid/queue/:id/top': (world, { params }) => {
    const [session, row] = queuedRow(world, params)
    // The row moves as it is, with its revision, so an editor that has it open can still save.
    session.queue = [row, ...session.queue.filter(other => other !== row)]
    emit(world, session, 'queue/updated', { id: row.id })
    return { queue: queueRows(session) }
  },

  'POST /sessions/:sid/queue/:id/steer': (world, { params }) => {
    const [session, row] = queuedRow(world, params)
    if (session.state.status !== 'running') throw new Refusal(409, '当前没有正在执行的任务，消息继续排队')
    session.run?.added.push(row.body.text)
    deliver(world, session, row)
    return {}
  },

  'DELETE /sessions/:sid/queue/:id': (world, { params }) => {
    const [session, row] = queuedRow(world, params)
    cancel(world, session, row.id)
    return {}
  },

  'POST /sessions/:sid/queue/:id/cancel-unsubmitted': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const id = params.id ?? ''
    if (body.confirmed !== true) throw new Refusal(400, '取消需要确认')
    const message = session.messages.get(id)
    // This goes by the record and not by the row, so it also answers for a message that has left
    // the queue.
    if (message?.status === 'sent') throw new Refusal(409, 'Agent 已收到这条消息，不能再取消')
    // An id not seen before is recorded as cancelled. Should its message still arrive, the id is
    // known by then and nothing is queued.
    if (message) cancel(world, session, id)
    else session.messages.set(id, taken(session, { text: '', images: [] }, 'cancelled'))
    return receipt(session, id)
  },
}

function taken(session: HostSession, body: MessageBody, status: TakenMessage['status']): TakenMessage {
  // This is the session's history revision at the time of taking. A queue row's revision is
  // another number, which counts the changes to that row.
  return { status, body, revision: session.state.history_revision ?? 0, shown: false }
}

export function take(
  world: World,
  session: HostSession,
  id: string,
  body: MessageBody,
  { guest, channel }: { guest?: Guest; channel?: string } = {},
): void {
  const { status } = session.state
  // Both refusals come before anything is stored, so the id stays free and the message can be sent
  // again after the session is restored.
  if (status === 'archived') throw new Refusal(409, '会话已归档，请先恢复会话')
  if (status === 'deleting') throw new Refusal(409, '会话正在删除')
  const message = { ...taken(session, body, 'queued'), guest }
  // The map holds this same object, so setting shown below reaches the stored record too.
  session.messages.set(id, message)
  // What the agent takes at once already stands in the conversation.
  message.shown =
    isFree(session) && !awaitsSettings(session) && !session.queue.length && !session.heldBack.has(id)
  // The row is added only after shown is worked out, because that asks whether the queue was empty
  // before this message.
  session.queue = [
    ...session.queue,
    { id, status: 'queued', body, channel, revision: 1, display_in_chat: message.shown },
  ]
  emit(world, session, 'queue/updated', { id })
  sendNext(world, session)
}

function receipt(session: HostSession, id: string): QueueReceipt {
  const { status, revision, shown } = session.messages.get(id)!
  return {
    id,
    durable: true,
    status,
    historyRevision: revision,
    displayInChat: shown,
    queue: queueRows(session),
  }
}

/**
 * Finds a row that may still be changed. It returns the very object that stands in the queue,
 * which the callers need, as they compare rows by identity.
 */
function queuedRow(world: World, { sid, id }: Call['params']): [HostSession, QueueEntry] {
  const session = sessionOf(world, sid)
  const row = session.queue.find(row => row.id === id)
  if (!row) throw new Refusal(409, '这条消息已不在队列中')
  if (row.status === 'sending') throw new Refusal(409, '消息正在发送')
  return [session, row]
}

function checkRevision(row: QueueEntry, revision: number): void {
  if (row.revision !== revision) throw new Refusal(409, '原消息已被其他操作修改，不能继续用旧版本保存。')
}

/**
 * Runs one change to a row. If the change throws, nothing has been written. Otherwise the row gets
 * the next revision, and its status and body are copied to the message record, so that receipts
 * agree with the queue.
 */
function changeRow(world: World, { params }: Call, change: (row: QueueEntry) => QueueEntry) {
  const [session, row] = queuedRow(world, params)
  const changed = { ...change(row), revision: (row.revision ?? 0) + 1 }
  session.queue = session.queue.map(other => (other === row ? changed : other))
  const message = session.messages.get(row.id)!
  session.messages.set(row.id, { ...message, status: changed.status, body: changed.body })
  emit(world, session, 'queue/updated', { id: row.id })
  // A row that is back in queued may be able to go now. The rows are read after this call, so the
  // answer shows what it did to the queue.
  sendNext(world, session)
  return { queue: queueRows(session) }
}

/**
 * The row goes and the record stays, so later receipts can still tell of the cancelling. The id
 * must have a record already, or the stored one would lack its body and revision.
 */
export function cancel(world: World, session: HostSession, id: string): void {
  session.queue = session.queue.filter(row => row.id !== id)
  session.messages.set(id, { ...session.messages.get(id)!, status: 'cancelled' })
  emit(world, session, 'queue/cancelled', { id })
}

/** The queue as the app gets it: the first row says why it waits, unless the agent is simply at work. */
export function queueRows(session: HostSession): QueueEntry[] {
  // The first queued row need not be the first in the queue: with one row in editing and two
  // queued behind it, the reason stands on the second. It is put on a copy, so the stored row
  // never carries it.
  const first = session.queue.find(row => row.status === 'queued')
  const waiting = whyWaiting(session)
  return session.queue.map(row => (row === first && waiting ? { ...row, waiting } : row))
}

function whyWaiting(session: HostSession): QueueEntry['waiting'] {
  // The first reason that fits wins, so a stopped session with an open request is reported as
  // paused.
  if (session.state.manually_stopped) return { code: 'paused', message: '会话已暂停，恢复连接后继续发送' }
  if (session.requests.length) return { code: 'request', message: '处理完当前请求后继续发送' }
  if (isCutOff(session)) return { code: 'connection', message: '正在重新连接 Agent，连上后自动发送' }
  const held = session.state.pending_config
  if (!isHeld(held)) return undefined
  if (held.status === 'failed')
    return { code: 'settings-failed', message: '设置未生效，重试或取消后继续发送' }
  if (held.waitingFor === 'gateway-ready') return { code: 'model-ready', message: '新模型连接就绪后继续发送' }
  return { code: 'settings', message: '新设置生效后继续发送' }
}
