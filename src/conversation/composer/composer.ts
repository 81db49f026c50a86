import { errorText } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { $ } from '../../shell/frame/elements'
import { toast } from '../../shell/frame/notices'
import { hooks, provide } from '../../shell/hooks'
import { isClaude, isRunning, store } from '../../shell/store'
import {
  drawDelivery,
  flushOutbox,
  localMessage,
  messageContent,
  outbox,
  persistOutbox,
} from '../../shell/sync/outbox'
import { messageId } from '../../shell/text'
import { api } from '../../shell/transport'
import type { ComposerDraft, MessageBody, QueueEntry, SessionState } from '../../shell/types'
import { renderAttachments } from '../attachments/attachment-strip'
import { goToEnd } from '../messages/reply-stream'
import { queuePath } from '../queue/queue-actions'
import { queueEditConflict, showQueueEditConflict } from '../queue/queue-edit-conflict'
import { renderQueue } from '../queue/queue-panel'
import { clearChatSelection } from '../touch/text-selection'
import { initDrafts, storeDrafts } from './drafts'

export const maxMessageImages = 10
const maxInputHeight = 150
/** A session keeps this title until its first message gives it a better one. */
export const untitled = 'New conversation'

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
  if (queueEditConflict(sid)) {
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

/** What the composer holds. */
export function composerDraft(): ComposerDraft {
  const { attachments, goalInput } = store
  return { text: $<HTMLTextAreaElement>('input').value, attachments, goalInput }
}

/** Puts a draft into the composer, in place of what it holds. */
export function writeComposer({ text, attachments, goalInput }: ComposerDraft): void {
  $<HTMLTextAreaElement>('input').value = text
  store.attachments = attachments
  store.goalInput = goalInput
  resizeInput()
  renderAttachments()
}

/** Puts a text into the composer, where the user goes on with it. */
export function writeText(text: string): void {
  const input = $<HTMLTextAreaElement>('input')
  input.value = text
  resizeInput()
  hooks.renderHeader?.()
  input.focus()
}

export function emptyComposer(): void {
  writeComposer({ text: '', attachments: [], goalInput: false })
  storeDrafts() // what has been sent must not come back
}

/** Whether the composer holds something that a button must not replace. */
export function hasDraft(): boolean {
  const uploading = store.uploadStates.has(store.current?.id ?? '')
  return Boolean($<HTMLTextAreaElement>('input').value || store.attachments.length || uploading)
}

function messageBody({ text, attachments, goalInput }: ComposerDraft): MessageBody {
  const of = (kind: string) => attachments.filter(item => (item.kind ?? 'image') === kind)
  const files = of('file').map(item => item.name)
  const skills = of('skill').map(({ name, path = '' }) => ({ name, path }))
  const links = of('link').map(item => item.name)
  return {
    text: text.trim(),
    images: of('image').map(item => item.name),
    ...(!isClaude() && { web_search_mode: searchMode() }),
    ...(files.length > 0 && { files }),
    ...(skills.length > 0 && { skills }),
    ...(links.length > 0 && { links }),
    ...(goalInput && { goal: true }),
  }
}

function searchMode() {
  const share = globalThis.VantleShare
  return share && !share.capabilities.web_search ? 'auto' : (hooks.webSearchMode?.() ?? 'auto')
}

/** The same words and attachments, whatever the order of the fields and the search mode. */
export function sameMessage(one: MessageBody, other: MessageBody): boolean {
  const parts = ({ text, images = [], files = [], skills = [], links = [], goal }: MessageBody) =>
    JSON.stringify([text, images, files, skills.map(({ name, path }) => [name, path]), links, Boolean(goal)])
  return parts(one) === parts(other)
}

function sendNew(session: SessionState, body: MessageBody): void {
  const sid = session.id
  const waits = mustWait(session)
  const entry = { ...localMessage(messageId(), body), queueOnly: waits }
  outbox(sid).set(entry.messageId, entry)
  if (!waits) {
    store.pendingTurnTimes.set(sid, {
      start: Date.now() + store.serverClockOffset,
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
    await api(`/sessions/${encodeURIComponent(sid)}/rename`, { title: start })
  } catch {
    named.delete(sid)
  }
}

/** The host holds this text already, and no longer as one that is being edited. */
function isSaved(id: string, body: MessageBody): boolean {
  const row = store.messageQueue.find(row => row.id === id)
  return row !== undefined && row.status !== 'editing' && sameMessage(row.body, body)
}

async function saveQueueEdit(
  sid: string,
  id: string,
  body: MessageBody,
  draft: ComposerDraft,
): Promise<void> {
  const content = messageContent(body) // names of files are known only while they are in the composer
  const edit = { id, ...body, queue_revision: store.queueEditRevisions.get(sid) }
  store.sending.add(sid)
  hooks.renderHeader?.()
  try {
    const { queue } = await api<{ queue: QueueEntry[] }>(queuePath(sid, id), edit, 'PUT')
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
function finishQueueEdit(sid: string, saved: ComposerDraft, queue: QueueEntry[]): void {
  endQueueEdit(sid)
  const isOpen = store.current?.id === sid
  const held = isOpen ? composerDraft() : store.drafts.get(sid)
  const unchanged = held?.text === saved.text && held.attachments === saved.attachments
  if (isOpen) {
    store.messageQueue = queue
    if (unchanged) emptyComposer()
    renderQueue()
  } else if (unchanged) {
    store.drafts.delete(sid)
    storeDrafts()
  }
  toast('排队消息已更新 · 原顺序保留')
}

/** The composer's text no longer belongs to a queued message. */
export function endQueueEdit(sid: string): void {
  store.queueEdits.delete(sid)
  store.queueEditRevisions.delete(sid)
}

/** Fits the text field to its text, once both can be seen. */
export function resizeInput(): void {
  const input = $('input')
  if (!input.checkVisibility()) return
  input.style.height = 'auto'
  input.style.height = `${Math.min(input.scrollHeight, maxInputHeight)}px`
}

async function interrupt(): Promise<void> {
  const sid = store.current?.id
  if (!sid) return
  try {
    await api(`/sessions/${encodeURIComponent(sid)}/interrupt`, {})
    toast('已请求中断')
  } catch (error) {
    toast(errorText(error))
  }
}

export function initComposer(): void {
  provide({ resizeInput, renderAttachments, renderQueue })
  initDrafts()
  const input = $('input')
  input.addEventListener('input', () => {
    resizeInput()
    hooks.renderHeader?.()
  })
  addEventListener('resize', resizeInput)
  input.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    void sendMessage()
  })
  $('send').addEventListener('click', () => void sendMessage())
  $('stop').addEventListener('click', event => void whileBusy(event.currentTarget, interrupt))
  // The text field keeps the focus, and the phone its keyboard.
  input.closest('.composer')?.addEventListener('pointerdown', event => {
    if (event.target instanceof Element && event.target.closest('button')) event.preventDefault()
  })
}
