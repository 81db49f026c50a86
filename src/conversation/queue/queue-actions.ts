import { errorText } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { $ } from '../../shell/frame/elements'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { queueOf } from '../../shell/sync/replies'
import { outbox, persistOutbox } from '../../shell/sync/sending/outbox'
import { api } from '../../shell/transport'
import type { AttachmentItem, MessageBody, QueueEntry } from '../../shell/types'
import { emptyComposer, hasDraft, writeComposer } from '../composer/composer'
import { composerDraft } from '../composer/drafts'
import { queuePath } from './host-queue'
import { endQueueEdit, queueEditConflict, showQueueEditConflict } from './queue-edit-conflict'

/** Runs what a button of the queue stands for, in the open session. */
function act(event: Event, work: (sid: string) => Promise<void>): void {
  const sid = store.current?.id
  if (!sid) return
  whileBusy(event.currentTarget, () => work(sid)).catch(error => toast(errorText(error)))
}

/** Changes a message on the host and takes the queue as it is then. False when another session is open by now. */
async function change(sid: string, id: string, action: string, body: object = {}): Promise<boolean> {
  const path = `${queuePath(sid, id)}/${action}`
  const { queue } = await unlessDead(api<{ queue: QueueEntry[] }>(path, body))
  if (store.current?.id !== sid) return false
  store.messageQueue = queueOf(queue)
  return true
}

export function moveToTop(event: Event, row: QueueEntry): void {
  act(event, async sid => {
    if (await change(sid, row.id, 'top')) hooks.renderQueue?.()
  })
}

/** Hands a message to the agent while it works. */
export function supplement(event: Event, row: QueueEntry): void {
  act(event, async sid => {
    await api(`${queuePath(sid, row.id)}/steer`, {})
    const entry = outbox(sid).get(row.id)
    if (entry) outbox(sid).set(row.id, { ...entry, queueOnly: false })
    leaveQueue(sid, row.id)
  })
}

/** Takes a message back. The composer keeps what it holds, be it this very text. */
export function cancelQueued(event: Event, row: QueueEntry): void {
  act(event, async sid => {
    const isLast = store.messageQueue.every(({ id }) => id === row.id) // another session may be open afterwards
    await unlessDead(api(queuePath(sid, row.id), undefined, 'DELETE'))
    outbox(sid).delete(row.id)
    leaveQueue(sid, row.id)
    if (isLast) store.pendingTurnTimes.delete(sid) // no turn will come of it
  })
}

function leaveQueue(sid: string, id: string): void {
  if (store.queueEdits.get(sid) === id) endQueueEdit(sid)
  void persistOutbox(sid)
  if (store.current?.id !== sid) return
  store.messageQueue = store.messageQueue.filter(row => row.id !== id)
  hooks.renderMessages?.()
  hooks.renderQueue?.()
}

/** Brings a waiting message into the composer. The host holds it back until it is saved or released. */
export function editQueued(event: Event, row: QueueEntry): void {
  if (hasDraft()) {
    toast('请先发送或清空当前草稿')
    return
  }
  act(event, async sid => {
    const path = `${queuePath(sid, row.id)}/edit`
    const { queue } = await unlessDead(api<{ queue: QueueEntry[] }>(path, {}))
    const held = queue.find(({ id }) => id === row.id) ?? row
    const isOpen = store.current?.id === sid
    if (isOpen) store.messageQueue = queueOf(queue)
    if (!isOpen || hasDraft()) {
      // The user has gone on to something else meanwhile: nobody would edit the message, nor send it.
      if (row.status === 'queued') await change(sid, row.id, 'edit-cancel', { queue_revision: held.revision })
      if (isOpen) toast('请先发送或清空当前草稿')
      hooks.renderQueue?.()
      return
    }
    store.queueEdits.set(sid, row.id)
    store.queueEditRevisions.set(sid, held.revision)
    hooks.setWebSearchMode?.(held.body.web_search_mode ?? 'auto')
    const { text, goal } = held.body
    writeComposer({ text, attachments: attachmentsOf(held.body), goalInput: Boolean(goal) })
    hooks.renderQueue?.()
    $('input').focus()
  })
}

function attachmentsOf({ images = [], files = [], skills = [], links = [] }: MessageBody): AttachmentItem[] {
  return [
    ...images.map(name => ({ name })),
    ...files.map(name => ({ name, kind: 'file' as const })),
    ...skills.map(skill => ({ ...skill, kind: 'skill' as const, displayName: skill.name })),
    ...links.map(name => ({ name, kind: 'link' as const })),
  ]
}

/** Leaves the queued message as it was before the edit, and lets it go on. */
export function cancelEdit(event: Event): void {
  const open = store.current?.id ?? ''
  const id = store.queueEdits.get(open)
  if (!id) return
  if (queueEditConflict(open)) {
    showQueueEditConflict(open)
    return
  }
  act(event, async sid => {
    const queue_revision = store.queueEditRevisions.get(sid)
    const given = JSON.stringify(composerDraft())
    if (!(await change(sid, id, 'edit-cancel', { queue_revision }))) return
    endQueueEdit(sid)
    if (JSON.stringify(composerDraft()) === given) emptyComposer() // else somebody writes on
    hooks.renderQueue?.()
  })
}
