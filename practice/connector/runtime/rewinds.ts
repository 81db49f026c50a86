/*
 * Plays two ways of going back to a message of the user, each with a preview first. The
 * conversation way keeps a record by preview token in session.runtime.rewinds, which goes from
 * preview to verifying and then to finalized or rejected; that last step is taken in stateOf, when
 * the state is asked for. The way for files keeps no record, as its token can be worked out again
 * from the session.
 */
import { pause } from '../../../src/shell/pause'
import type { TimelineItem } from '../../../src/shell/types'
import { rewind } from '../events'
import { type Answers, type HostSession, Refusal, sessionOf, type World } from '../world'
import type { Rewind } from './records'

// Going back to before a message of the user: in the conversation, or in the files.

export const rewindAnswers: Answers = {
  'POST /sessions/:sid/conversation-rewind-preview': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { rewinds } = session.runtime
    // A rewind already begun for this message is answered with its own state. This has to come
    // before itemsFrom, which refuses a message that is no longer there.
    for (const [token, { messageId, status }] of rewinds) {
      const isBegun = status === 'verifying' || status === 'finalized'
      if (messageId === body.message_id && isBegun) return stateOf(world, session, token)
    }
    const items = itemsFrom(session, body.message_id)
    const token = world.id('preview')
    // Only messages are counted: a question, a tool call and a reply make 2. The first item exists
    // for certain, as itemsFrom returns at least the user's message.
    rewinds.set(token, {
      status: 'preview',
      messageId: body.message_id,
      removedMessages: items.filter(({ type }) => type === 'userMessage' || type === 'agentMessage').length,
      prefillText: items[0]!.content?.find(({ type }) => type === 'text')?.text ?? '',
    })
    return stateOf(world, session, token)
  },

  'POST /sessions/:sid/conversation-rewind': async (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { rewinds } = session.runtime
    const preview = rewinds.get(body.preview_token)
    // A token starts one rewind. After that its status is no longer preview, so using it again is
    // refused.
    if (preview?.status !== 'preview' || preview.messageId !== body.message_id) {
      throw new Refusal(409, '这次预览已经失效')
    }
    // This is stored before the wait, so a status request that comes meanwhile can find the rewind
    // and even finish it.
    rewinds.set(body.preview_token, { ...preview, status: 'verifying', operationId: world.id('rewind') })
    await pause(900 / world.speed)
    return stateOf(world, session, body.preview_token)
  },

  'POST /sessions/:sid/conversation-rewind-status': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    for (const [token, { operationId }] of session.runtime.rewinds) {
      // Either the operation id or the preview token will do. A mere preview has no operation id
      // and is passed over.
      if (operationId && [operationId, token].includes(body.operation_id))
        return stateOf(world, session, token)
    }
    throw new Refusal(404, '没有这次回退的记录')
  },

  'POST /sessions/:sid/rewind-preview': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const changes = itemsFrom(session, body.message_id).flatMap(item => item.changes ?? [])
    const lines = changes.flatMap(({ diff = '' }) => diff.split('\n'))
    const folder = world.projects.find(({ id }) => id === session.state.project_id)?.path
    // A file changed by several items is listed once, but the lines of each change are counted.
    return {
      canRewind: true,
      filesChanged: [...new Set(changes.map(({ path }) => `${folder}/${path}`))],
      insertions: lines.filter(line => line.startsWith('+')).length,
      deletions: lines.filter(line => line.startsWith('-')).length,
      previewToken: checkpointToken(session, body.message_id),
    }
  },

  'POST /sessions/:sid/rewind-files': async (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    if (body.preview_token !== checkpointToken(session, body.message_id)) {
      return { restored: false, error: '预览之后文件又有变化' }
    }
    await pause(700 / world.speed)
    return { restored: true, skippedLinks: 0 }
  },
}

/** A message of the user and all that has come after it. */
function itemsFrom(session: HostSession, id: string): TimelineItem[] {
  if (session.run) throw new Refusal(409, '请等待当前任务结束')
  const items = [...session.items.values()]
  // A Map keeps the order of insertion, so all from this place on came after the message.
  const place = items.findIndex(item => item.id === id && item.type === 'userMessage')
  if (place < 0) throw new Refusal(404, '找不到这条消息')
  return items.slice(place)
}

/**
 * For message m1 in a session of 12 items this gives checkpoint:m1:12. A thirteenth item makes the
 * old token fail.
 */
function checkpointToken({ items }: HostSession, messageId: string): string {
  return `checkpoint:${messageId}:${items.size}`
}

/** Looks how a rewind stands. One that is under way comes to its end here, unless there is trouble. */
function stateOf(world: World, session: HostSession, token: string) {
  const { rewinds, rewindTrouble: trouble } = session.runtime
  const known = rewinds.get(token)!
  let status: Rewind['status'] = known.status
  if (status === 'verifying' && trouble === 'rejected') status = 'rejected'
  if (status === 'verifying' && !trouble) {
    // The conversation is cut only on the step from verifying to finalized, so asking again
    // doesn't cut it twice.
    status = 'finalized'
    rewind(world, session, known.messageId)
  }
  rewinds.set(token, { ...known, status })
  // The trouble named reconnect ends with the session/ready event in noteRuntimeEvent; the next
  // look at the state then finishes the rewind.
  const reconnectRequired = status === 'verifying' && trouble === 'reconnect'
  return { ...known, status, previewToken: token, reconnectRequired }
}
