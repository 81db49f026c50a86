import { errorText, turnChanged } from '../../shell/errors'
import { isComposing } from '../../shell/frame/composing'
import { $ } from '../../shell/frame/elements'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { pause } from '../../shell/pause'
import { route } from '../../shell/route'
import { hostNow, isRunning, store } from '../../shell/store'
import { drawDelivery, localMessage, outbox, persistOutbox } from '../../shell/sync/sending/outbox'
import { flushOutbox } from '../../shell/sync/sending/submit'
import { messageId } from '../../shell/text'
import { api } from '../../shell/transport'
import type { MessageBody, QueueEntry, SessionState } from '../../shell/types'
import { queueEditConflict, showQueueEditConflict } from '../queue/queue-edit-conflict'
import { clearChatSelection } from '../touch/text-selection'
import { goToEnd } from '../view-position'
import { emptyComposer } from './composer'
import { composerDraft } from './drafts'
import { maxMessageImages, messageBody } from './message-body'
import { finishQueueEdit, isSaved, isSavedSoFar, saveQueueEdit } from './queue-edit'

/** A session keeps this title until its first message gives it a better one. */
export const untitled = 'New conversation'

export function initSend(): void {
  $('input').addEventListener('keydown', event => {
    if (event.key !== 'Enter' || isComposing(event) || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    void sendMessage()
  })
  $('send').addEventListener('click', () => void sendMessage())
  $('stop').addEventListener('click', () => void interrupt())
}

/** Sends what the composer holds, or saves it over the queued message that it edits. */
export async function sendMessage(): Promise<void> {
  const session = store.current
  if (!session || store.sending.has(session.id) || session.manually_stopped) return
  if (session.status === 'archived' || session.status === 'deleting') return
  const { id: sid } = session
  const draft = composerDraft()
  const body = messageBody(draft)
  if (!body.text && !draft.attachments.length) return
  const obstacle = whyNotYet(sid, body)
  if (obstacle) {
    toast(obstacle)
    return
  }
  const edited = store.queueEdits.get(sid)
  if (edited && isSaved(edited, body)) {
    // The reply to an earlier attempt got lost: the host has this very text.
    finishQueueEdit(sid, draft, store.messageQueue)
    return
  }
  if (queueEditConflict(sid) && !(edited && isSavedSoFar(edited))) {
    showQueueEditConflict(sid)
    return
  }

  clearChatSelection()
  if (edited) await saveQueueEdit(sid, edited, body, draft)
  else sendNew(session, body)
}

function whyNotYet(sid: string, { text, images, goal }: MessageBody): string {
  if (store.uploadStates.has(sid)) return '请等待附件上传完成'
  if (images.length > maxMessageImages) return `每条消息最多 ${maxMessageImages} 张图片`
  return goal && !text ? '请输入持续目标' : ''
}

function sendNew(session: SessionState, body: MessageBody): void {
  const sid = session.id
  const waits = mustWait(session)
  const entry = { ...localMessage(messageId(), body), queueOnly: waits }
  outbox(sid).set(entry.messageId, entry)
  if (!waits) {
    store.pendingTurnTimes.set(sid, {
      start: hostNow(),
      end: null,
      previousTurnId: store.turnTimes.get(sid)?.turnId,
      after: store.cursor,
    })
  }
  // Stored before it travels: the phone may end the app while the request runs.
  const stored = persistOutbox(sid)
  emptyComposer()
  drawDelivery()
  goToEnd() // whoever writes wants to see the answer
  stored.then(() => flushOutbox(sid)).catch(() => {})
  void nameSession(sid, body.text)
}

/** The agent takes the message only after something else: until then it stands in the queue panel. */
function mustWait({ id, status }: SessionState): boolean {
  const unconfirmed = [...outbox(id).values()].some(
    entry => !entry.answer && !entry.serverSeen && entry.state !== 'sent',
  )
  const ahead: QueueEntry['status'][] = ['queued', 'editing', 'sending', 'interrupting']
  const queued = store.messageQueue.some(row => ahead.includes(row.status))
  return isRunning(status) || unconfirmed || queued
}

/** Sessions that have got their name here: the list says so only later. */
const named = new Set<string>()

/** Calls a session after the first words that were written to it. */
async function nameSession(sid: string, text: string): Promise<void> {
  const { title } = store.sessions.find(session => session.id === sid) ?? {}
  if (!text || title !== untitled || named.has(sid)) return
  named.add(sid)
  try {
    const start = text.slice(0, 48).replace(/[\uD800-\uDBFF]$/, '') // no half characters
    await api(route`/sessions/${sid}/rename`, { title: start })
  } catch {
    named.delete(sid)
  }
}

/** The turn that the host has just been asked to end. A second press might reach the next one. */
let stopping = ''
const openTurn = () => `${store.current?.id} ${store.current?.turn_id}`
/** What was asked so long ago, in ms, may never arrive: the person can ask again. */
const stopPause = 5_000

export const isStopping = () => stopping === openTurn()

async function interrupt(): Promise<void> {
  const { current } = store
  if (!current) return
  const turn = openTurn()
  stopping = turn
  hooks.renderHeader?.()
  const asked = interruptTurn(current).then(
    () => toast('已请求中断'),
    error => toast(errorText(error)),
  )
  await Promise.race([asked, pause(stopPause)])
  if (stopping === turn) stopping = ''
  hooks.renderHeader?.()
}

/** Ends the turn that a session's record names, and never the next one: the request may arrive late. */
export async function interruptTurn({ id, turn_id }: SessionState): Promise<void> {
  try {
    await api(route`/sessions/${id}/interrupt`, { expectedTurnId: turn_id })
  } catch (error) {
    throw errorText(error) === turnChanged ? new Error('任务已经结束或切换', { cause: error }) : error
  }
}
