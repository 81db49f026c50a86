import { errorText } from '../../shell/errors'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { queueOf } from '../../shell/sync/replies'
import { messageContent, outbox, persistOutbox } from '../../shell/sync/sending/outbox'
import { api } from '../../shell/transport'
import type { ComposerDraft, MessageBody, QueueEntry } from '../../shell/types'
import { queuePath } from '../queue/host-queue'
import { endQueueEdit } from '../queue/queue-edit-conflict'
import { renderQueue } from '../queue/queue-panel'
import { emptyComposer } from './composer'
import { composerDraft, storeDrafts } from './drafts'
import { sameMessage } from './message-body'

// Saving the composer's text over the queued message that it came from.

/** The host holds this text already, and no longer as one that is being edited. */
export function isSaved(id: string, body: MessageBody): boolean {
  const row = store.messageQueue.find(row => row.id === id)
  return row !== undefined && row.status !== 'editing' && sameMessage(row.body, body)
}

/** What was sent of each edit and not confirmed. */
const unconfirmed = new Map<string, MessageBody>()

/** The reply got lost, and the user has typed on: the message must be held once more before it takes the new text. */
export function isSavedSoFar(id: string): boolean {
  const sent = unconfirmed.get(id)
  return sent !== undefined && isSaved(id, sent)
}

async function holdAgain(sid: string, id: string): Promise<void> {
  const { queue } = await unlessDead(api<{ queue: QueueEntry[] }>(`${queuePath(sid, id)}/edit`, {}))
  store.queueEditRevisions.set(sid, queue.find(row => row.id === id)?.revision)
}

export async function saveQueueEdit(
  sid: string,
  id: string,
  body: MessageBody,
  draft: ComposerDraft,
): Promise<void> {
  const content = messageContent(body) // names of files are known only while they are in the composer
  store.sending.add(sid)
  hooks.renderHeader?.()
  try {
    if (isSavedSoFar(id)) await holdAgain(sid, id)
    const edit = { id, ...body, queue_revision: store.queueEditRevisions.get(sid) }
    unconfirmed.set(id, body)
    const { queue } = await unlessDead(api<{ queue: QueueEntry[] }>(queuePath(sid, id), edit, 'PUT'))
    const entry = outbox(sid).get(id)
    if (entry) {
      outbox(sid).set(id, { ...entry, body, content, goal: body.goal })
      void persistOutbox(sid)
    }
    finishQueueEdit(sid, draft, queue)
  } catch (error) {
    toast(errorText(error))
  } finally {
    store.sending.delete(sid)
    hooks.renderHeader?.()
  }
}

/** The edit is saved. What has been typed meanwhile stays, be it in the composer or in the session's draft. */
export function finishQueueEdit(sid: string, saved: ComposerDraft, queue: QueueEntry[]): void {
  unconfirmed.delete(store.queueEdits.get(sid) ?? '')
  endQueueEdit(sid)
  const isOpen = store.current?.id === sid
  const held = isOpen ? composerDraft() : store.drafts.get(sid)
  const unchanged = held?.text === saved.text && held.attachments === saved.attachments
  if (isOpen) {
    store.messageQueue = queueOf(queue)
    if (unchanged) emptyComposer()
    renderQueue()
  } else if (unchanged) {
    store.drafts.delete(sid)
    storeDrafts()
  }
  toast('排队消息已更新 · 原顺序保留')
}
