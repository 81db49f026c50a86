import { render } from 'lit-html'
import { errorText } from '../../shell/errors'
import { $ } from '../../shell/frame/elements'
import { writeOn } from '../../shell/frame/focus/stay-in-text'
import { toast } from '../../shell/frame/notices'
import { repeat } from '../../shell/frame/repeat'
import { isSessionInView } from '../../shell/frame/views'
import { hooks, provide } from '../../shell/hooks'
import { profileKey } from '../../shell/host'
import { route } from '../../shell/route'
import { isWatching, store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { localMessage, outbox, persistOutbox } from '../../shell/sync/sending/outbox'
import { messageId } from '../../shell/text'
import { api } from '../../shell/transport'
import type { OutboxState, PendingRequest, RequestResponse, TimelineItem } from '../../shell/types'
import { editRefusedMessage } from '../messages/message-actions'
import { renderMessages } from '../messages/message-list'
import { goToEnd } from '../view-position'
import { dropAnswer, replacesFormer, subjects } from './answer-drafts'
import { approvalHtml, openRequests, responseKey } from './request-markup'

/** Requests that the user has had before them: only others open the panel by themselves. */
const seen = new Set<string>()

export function initRequestsPanel(): void {
  provide({ renderApprovals })
}

/** Draws what the agent of the open session waits for, and shows it when something new has come. */
export function renderApprovals(): void {
  const sid = store.current?.id ?? ''
  if (store.historyReady) forgetEnded(sid)
  const waiting = openRequests()
  render(
    repeat(
      waiting,
      request => responseKey(request, sid),
      request =>
        approvalHtml(request, {
          key: responseKey(request, sid),
          answer: response => void respond(request, response),
          redraw: renderApprovals,
        }),
    ),
    $('approvals'),
  )
  hooks.renderQuickTools?.()
  showWaiting(waiting.map(request => responseKey(request, sid)))
  hooks.renderActivity?.()
  hooks.fitQuestionLayout?.()
}

/** Opens the panel for a new request. Whoever has closed it is left in peace until then. */
function showWaiting(keys: string[]): void {
  if (isWatching()) {
    // The panel is hidden with the composer, and must not take the conversation's room. A seat opens it anew.
    seen.clear()
    if (store.composerPanel) hooks.setComposerPanel?.(null, false)
    return
  }
  const fresh = keys.some(key => !seen.has(key))
  if (fresh) $('quick-tools').scrollLeft = 0 // there stands the button that opens the panel
  if (!keys.length) {
    if (store.composerPanel === 'questions') hooks.setComposerPanel?.(null, false)
    return
  }
  if (!isSessionInView()) return
  for (const key of keys) seen.add(key)
  const leftOpen = store.questionPanels.get(profileKey(store.current?.id ?? ''))
  if ((fresh || leftOpen) && store.composerPanel !== 'questions') hooks.setComposerPanel?.('questions')
}

/**
 * Drops all that is noted about requests which the host lists no more. An agent that starts anew may use their ids
 * again, and such a request must show, and be answered by itself.
 */
function forgetEnded(sid: string): void {
  const listed = new Set<string>()
  for (const request of store.requests) {
    const key = responseKey(request, sid)
    listed.add(key)
    if (!replacesFormer(key, request)) continue
    attempts.delete(key)
    if (store.responding.delete(key)) seen.delete(key) // the former one has been answered
  }
  const { responding, questionDrafts, elicitationDrafts } = store
  for (const notes of [seen, attempts, subjects, responding, questionDrafts, elicitationDrafts]) {
    for (const key of notes.keys()) if (key.startsWith(`${sid}:`) && !listed.has(key)) notes.delete(key)
  }
}

/** How each request was answered last, and under which id. */
const attempts = new Map<string, { answer: string; id: string }>()

/** The host takes an answer once, however often it comes: a repeated one goes out under the same id. */
function attemptId(key: string, response: RequestResponse): string {
  const answer = JSON.stringify(response)
  const last = attempts.get(key)
  const id = last?.answer === answer ? last.id : messageId()
  attempts.set(key, { answer, id })
  return id
}

/** Sends what the user has decided about a request of the open session. Until it fails, the request is gone. */
export async function respond(request: PendingRequest, response: RequestResponse): Promise<void> {
  const sid = store.current?.id
  if (!sid) return
  const key = responseKey(request, sid)
  if (store.responding.has(key)) return
  store.responding.add(key)
  const label = response.answers ? '回答' : '操作'
  const id = attemptId(key, response)
  if (response.answers && request.payload.displayAnswer !== false) showAnswer(id, key, request, response)
  renderApprovals()
  if (!store.composerPanel) writeOn($('input'))
  toast(`${label}发送中…`)

  try {
    const { editMessage } = await sendResponse(sid, id, request, response)
    if (store.responding.has(key)) dropAnswer(key) // else another question stands there now
    settleAnswer(sid, id, 'sent')
    toast(`${label}已发送`)
    if (editMessage && store.current?.id === sid && store.appView === 'chat') {
      editRefusedMessage({ modelNotice: { retryMessage: editMessage } })
    }
  } catch (error) {
    store.responding.delete(key)
    settleAnswer(sid, id, 'failed')
    if (store.current?.id === sid) renderApprovals()
    toast(`${label}发送未确认：${errorText(error)}`)
  }
}

interface ResponseReceipt {
  /** The agent has refused a message: the user may write it anew. */
  editMessage?: Pick<TimelineItem, 'content' | 'goal'>
}

function sendResponse(
  sid: string,
  id: string,
  { payload: { requestId } }: PendingRequest,
  response: RequestResponse,
): Promise<ResponseReceipt> {
  const path = route`/sessions/${sid}/respond`
  return unlessDead(api<ResponseReceipt>(path, { requestId, ...response, message_id: id }))
}

/** Puts the answer into the conversation at once, in place of an earlier attempt. */
function showAnswer(id: string, key: string, request: PendingRequest, response: RequestResponse): void {
  const entries = outbox()
  for (const [other, { requestKey }] of entries) if (requestKey === key) entries.delete(other)
  const text = answerText(request, response)
  // It has its place: what the agent says next comes below it, even if the answer stays in doubt.
  const _order = store.cursor + 0.5
  entries.set(id, { ...localMessage(id, { text, images: [] }), answer: true, requestKey: key, _order })
  void persistOutbox()
  renderMessages()
  goToEnd()
}

/** The questions with their answers. What was typed hidden stays so. */
function answerText(
  { payload: { questions = [] } }: PendingRequest,
  { answers = {} }: RequestResponse,
): string {
  return questions
    .flatMap(({ id, question, isSecret }) => [question, ...(isSecret ? [] : (answers[id]?.answers ?? []))])
    .join('\n')
}

function settleAnswer(sid: string, id: string, state: OutboxState): void {
  const entry = store.outboxes.get(sid)?.get(id) // the host's own record may have taken its place
  if (!entry) return
  outbox(sid).set(id, { ...entry, state })
  void persistOutbox(sid)
  if (store.current?.id === sid) renderMessages()
}
