/*
 * Opens the page on which the user settles a message that hasn't clearly arrived. A refused one
 * can be submitted again or taken back; for any other, the host is asked how it stands. The outbox
 * is kept per session, and `store.outboxSubmitters` holds a lock per session that keeps a
 * cancellation and a submission apart. Since entries can change during a wait, they are looked up
 * again before they are acted on.
 */
import { html, nothing } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { disclosure } from '../../shell/frame/disclosure'
import { toast } from '../../shell/frame/notices'
import { commandButton, errorLine } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { queueOf } from '../../shell/sync/replies'
import { drawDelivery, outbox, persistOutbox } from '../../shell/sync/sending/outbox'
import { reconcileTimelineOutbox } from '../../shell/sync/sending/receipts'
import { flushOutbox } from '../../shell/sync/sending/submit'
import { api } from '../../shell/transport'
import type { OutboxEntry, QueueEntry, QueueReceipt } from '../../shell/types'
import { sessionEventList } from '../session-events'
import { echoes, queuePath } from './host-queue'

/** Lets the user settle what became of a message. */
export function recoverQueuedMessage(sid: string, id: string): void {
  hooks.setComposerPanel?.(null)
  const entry = refusedEntry(sid, id)
  if (entry) showRefusal(sid, entry)
  else showDeliveryCheck(sid, id)
}

/** A message that the host has refused and never taken. */
function refusedEntry(sid: string, id: string): OutboxEntry | undefined {
  // The state 'rejected' alone isn't enough: an entry with `serverSeen` set goes to the delivery
  // check, as does one that has left the outbox.
  const entry = outbox(sid).get(id)
  return entry?.state === 'rejected' && !entry.serverSeen ? entry : undefined
}

function showRefusal(sid: string, { messageId: id, rejection }: OutboxEntry): void {
  const page = openPage('outbox-recovery', '提交被拒绝', { session: sid })

  async function retry(): Promise<void> {
    // The page may have stood open for long. If the entry is no longer refused, there is nothing
    // to retry and the page closes.
    const entry = refusedEntry(sid, id)
    if (!entry) closeModal()
    else if (store.outboxSubmitters.has(sid)) page.fail(new Error(busy))
    else {
      // With the state 'recovering' the entry no longer counts as refused, so a second retry or a
      // cancellation won't touch it.
      outbox(sid).set(id, { ...entry, state: 'recovering', rejection: '', retryAt: 0 })
      closeModal()
      // Drawing doesn't wait for the saving, but submitting does: the new state is stored before
      // the request goes out.
      const stored = persistOutbox(sid)
      drawDelivery()
      await stored
      await flushOutbox(sid)
    }
  }

  async function cancel(): Promise<void> {
    draw('cancelling')
    try {
      await cancelRejectedOutbox(sid, id)
    } finally {
      // This runs before the error reaches `page.change`. Drawing clears the error line, so any
      // later it would wipe the new message. The question stays open for another try.
      draw('asking')
    }
    toast('消息已取消')
    void flushOutbox(sid) // those that it held back
  }

  const actionsView = () => html`<div id="outbox-recovery-actions" class="dialog-actions">
    ${
      globalThis.VantleShare
        ? nothing
        : commandButton({
            id: 'outbox-cancel',
            text: '取消此消息',
            danger: true,
            click: () => draw('asking'),
          })
    }
    ${commandButton({ id: 'outbox-retry', text: '重试提交', primary: true, click: retry })}
  </div>`

  // While the cancellation runs, the message can't be kept by a press: the request is already out.
  const questionView = (cancelling: boolean) => html`<div id="outbox-cancel-confirm">
    <p>确认取消这条未提交消息？确认后继续提交后续消息。</p>
    <div class="dialog-actions">
      ${commandButton({ id: 'outbox-cancel-keep', text: '保留消息', disabled: cancelling, click: () => draw() })}
      ${commandButton({
        id: 'outbox-cancel-submit',
        text: cancelling ? '核对取消结果…' : '确认取消',
        danger: true,
        primary: true,
        click: event => page.change(event, cancel, closeModal),
      })}
    </div>
  </div>`

  // Without a step the two actions are shown; 'asking' and 'cancelling' show the question, the
  // latter with its buttons changed.
  function draw(step?: 'asking' | 'cancelling'): void {
    page.clearError()
    page.draw(html`
      <p>服务器未确认接收这条消息，已暂停自动重试。请处理下方原因后重试；后续本地消息会保留原顺序等待。</p>
      ${errorLine(rejection || '服务器拒绝接收')}
      ${step ? questionView(step === 'cancelling') : actionsView()}`)
  }
  draw()
}

const busy = '正在核对消息，请稍后重试'

/** Takes back a message that the host has refused, there and here. Rejects where the outcome is unsure. */
export async function cancelRejectedOutbox(sid: string, id: string): Promise<void> {
  if (globalThis.VantleShare) throw new Error('共享会话暂不支持取消本机未提交消息')
  if (store.current?.id !== sid || !refusedEntry(sid, id)) throw new Error('消息状态已变化，请重新查看')
  if (store.outboxSubmitters.has(sid)) throw new Error(busy)
  // Each call gets a symbol of its own, so the cleanup below removes this lock and never one that
  // somebody else has set since.
  const lock = Symbol(sid)
  // No wait lies between the check for a lock and this line, so two cancellations can't both get
  // past it.
  store.outboxSubmitters.set(sid, lock)
  try {
    const path = `${queuePath(sid, id)}/cancel-unsubmitted`
    const receipt = await unlessDead(api<QueueReceipt>(path, { confirmed: true }))
    // All three must hold. A receipt with the right id and 'cancelled' but without `durable: true`
    // throws, and the entry stays in the outbox.
    if (receipt.id !== id || receipt.status !== 'cancelled' || receipt.durable !== true) {
      throw new Error('取消结果未确认，原消息仍保留，可重试取消')
    }
    // The entry may have changed during the request. It is deleted only while it is still refused,
    // and only after the host's confirmation, so that a lost reply can be followed by another try.
    if (!refusedEntry(sid, id)) throw new Error('消息状态已变化，请核对接收结果')
    outbox(sid).delete(id)
    await persistOutbox(sid)
  } finally {
    if (store.outboxSubmitters.get(sid) === lock) store.outboxSubmitters.delete(sid)
  }
  // The user may have opened another session meanwhile; then there is nothing to draw here.
  if (store.current?.id === sid) drawDelivery()
}

function showDeliveryCheck(sid: string, id: string): void {
  const page = openPage('delivery-check', '消息可能还没发出去', { session: sid })
  const paused = store.current?.manually_stopped === true
  // Read once when the page opens, so a check changes the result line but not these details. The
  // host's own error goes before the local one.
  const problem = queueRow(id)?.error || outbox(sid).get(id)?.deliveryError
  const advice = paused
    ? '消息已保留，自动恢复已暂停。恢复会话连接后继续查看，请勿重复发送。'
    : '消息已保留。重试会先查看 Agent 是否收到，不会另发一条相同消息。'
  // A failed check becomes a sentence in the result line instead of an error.
  const outcome = () => checkDelivery(sid, id).catch(() => '暂时无法检查这条消息，消息已保留。请稍后重试。')
  const check = (event: Event) => page.change(event, outcome, draw)
  const showMenu = () => hooks.sessionMenu?.(sid)
  const content = () => html`<pre tabindex="0">${problem}</pre>`

  function draw(result = ''): void {
    page.draw(html`<p>${advice}</p>
      ${problem ? disclosure({ id: 'queue-error-details', summary: '查看详情', content, open: true }) : nothing}
      <p id="queue-recheck-result" role="status" ?hidden=${!result}>${result}</p>
      <div class="dialog-actions">
        ${
          paused && !globalThis.VantleShare
            ? commandButton({ id: 'queue-session-actions', text: '会话操作', click: showMenu })
            : nothing
        }
        ${commandButton({ id: 'queue-recheck', text: '重新检查', primary: true, click: check })}
      </div>`)
  }
  draw()
}

const queueRow = (id: string) => store.messageQueue.find(row => row.id === id)

/** Asks the host again about a message of the open session, and says how it stands. Nothing is sent twice. */
async function checkDelivery(sid: string, id: string): Promise<string> {
  const entries = outbox(sid)
  const entry = entries.get(id)
  // The waiting times are set to 0 so that this check needn't wait for the next automatic attempt.
  if (entry) entries.set(id, { ...entry, retryAt: 0, timelineRetryAt: 0 })
  for (const row of sessionEventList(activeServerProfile, sid)) {
    if (row.queueId === id) row.receiptRetryAt = 0
  }
  // Asked after each of the first two waits: `store.messageQueue` belongs to the open session and
  // must not receive another one's rows. The empty result hides the result line.
  const left = () => store.current?.id !== sid
  // Receipts and the host's queue are taken in before the flush, so that it starts from what is
  // already known of the message.
  await reconcileTimelineOutbox(sid)
  if (left()) return ''
  const { queue } = await api<{ queue?: QueueEntry[] }>(route`/sessions/${sid}/queue`)
  if (left()) return ''
  // Without a list the old queue stays as it is, and the page says that the check wasn't possible.
  if (!Array.isArray(queue)) throw new Error('无法读取排队消息，请重试')
  store.messageQueue = queueOf(queue)
  drawDelivery()
  await flushOutbox(sid)
  // Looked up anew, since the flush may have replaced or removed the entry read above.
  return deliveryResult(id, outbox(sid).get(id))
}

/**
 * The host's queue has the first word, then the signs of receipt, then the local entry. With no
 * row, an entry in the state 'sent' reads as received, while one still 'recovering' reads as kept
 * and retried. With neither row, echo nor entry, the user is told to refresh the session.
 */
function deliveryResult(id: string, entry: OutboxEntry | undefined): string {
  const row = queueRow(id)
  if (row?.waiting?.message) return row.waiting.message
  if (row?.status === 'failed') return '仍未查到 Agent 是否收到，消息继续保留。'
  if (row) return '消息仍在等待发送。'
  if (echoes().has(id) || entry?.state === 'sent') return 'Agent 已收到这条消息。'
  if (entry) return '消息可能还没发出去，已保留并继续重试。'
  return '这条消息已不在队列中，请刷新会话查看记录。'
}
