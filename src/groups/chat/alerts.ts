/*
 * Lists what a group's members are waiting for and lets the user answer in a dialog over the chat.
 * A click on an alert opens its request under a key of its own, and that key ties together the
 * drafts and the note that an answer was begun. Sending goes to the member through the host; on
 * success the drafts are dropped, the dialog closes and the chat syncs. Drafts of unfinished
 * answers outlast the dialog, up to a fixed number of requests.
 */
import { html, nothing } from 'lit-html'
import { replacesFormer, subjects } from '../../conversation/requests/answer-drafts'
import { approvalHtml } from '../../conversation/requests/request-markup'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { writeOn } from '../../shell/frame/focus/stay-in-text'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { store } from '../../shell/store'
import { requestsOf } from '../../shell/sync/replies'
import type { PendingRequest, RequestResponse } from '../../shell/types'
import { answerMember } from '../group-host'
import type { GroupAlert } from '../types'
import type { OpenChat } from './open-chat'

// What members ask of the user: listed above the feed, and answered without leaving the group.

export function alertsView(chat: OpenChat) {
  const alerts = chat.state?.alerts ?? []
  const approvals = alerts.filter(({ approval }) => approval).length
  const one = (alert: GroupAlert) =>
    html`<button type="button" @click=${() => showGroupRequest(chat, alert)}>
      ${icon('message-circle-question')}
      <span class="cut">${alert.name} · ${alert.approval ? '需要授权' : '等待回答'}</span>
      <small>在群内处理</small>
    </button>`
  const summary = html`<p>待处理 ${alerts.length} · 回答 ${alerts.length - approvals} · 授权 ${approvals}</p>`
  return html`<section id="group-alerts" ?hidden=${!alerts.length}>
    ${alerts.length ? summary : nothing}${alerts.map(one)}
  </section>`
}

function showGroupRequest(chat: OpenChat, alert: GroupAlert): void {
  // An alert may lack the details needed to answer it. Then nothing is left after the check, and
  // the user gets a notice instead of an empty dialog.
  const [request] = requestsOf([alert as PendingRequest])
  if (!request) {
    toast('请更新服务器连接服务以在群内处理请求')
    return
  }
  // Request ids may repeat between members, so group and member are part of the key. JSON keeps
  // the number 1 apart from the string "1".
  const key = `group:${chat.gid}:${alert.member_id}:${JSON.stringify(request.payload.requestId)}`
  const page = openPage('group-request', `${alert.name} · ${alert.approval ? '审批请求' : '等待回答'}`)
  replacesFormer(key, request)
  let submitting = false

  async function answer(response: RequestResponse): Promise<void> {
    // The fieldset is disabled only by the next draw, so this flag stops a second answer that
    // comes before it.
    if (submitting) return
    submitting = true
    draw()
    // The drafts go only after the host has accepted the answer; if sending fails, what was typed
    // is still there for another try.
    const send = () => answerMember(chat.gid, alert, response).then(() => dropAnswer(key))
    // The dialog closes first, since the focus is to go to the chat's text field behind it.
    await page.change(null, send, () => {
      closeModal()
      writeOn($('group-chat-page').querySelector('textarea')!)
      toast(response.answers ? '回答已发送' : '操作已发送')
      void chat.syncAfterChange()
    })
    // Reached once the attempt has ended, so the fields open again after a failure.
    submitting = false
    draw()
  }

  function draw(): void {
    const begin = () => noteAnswer(key)
    page.draw(html`
      <fieldset class="group-request" ?disabled=${submitting} @input=${begin} @change=${begin}>
        ${approvalHtml(request!, { key, answer, redraw: draw, complain: page.fail })}
      </fieldset>
      <p class="note" role="status" ?hidden=${!submitting}>正在提交…</p>`)
  }
  draw()
}

const maxAnswers = 100
/** The requests whose answer has been begun, oldest first. Those stay in memory: they may be secret. */
const begun = new Set<string>()

function noteAnswer(key: string): void {
  // Adding a known key does not move it, so age counts from the first input. The 101st request
  // begun drops the oldest, drafts included.
  const [oldest] = begun.add(key)
  if (begun.size > maxAnswers) dropAnswer(oldest!)
}

function dropAnswer(key: string): void {
  // The draft stores are emptied together with the note; a key left in one of them would no longer
  // be counted towards the limit.
  for (const kept of [begun, subjects, store.questionDrafts, store.elicitationDrafts]) kept.delete(key)
}
