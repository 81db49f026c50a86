import { html } from 'lit-html'
import { errorText } from '../../shell/errors'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { queueReceipts } from '../../shell/sync/sending/receipts'

/** Why the composer's text can no longer be saved over the queued message that it came from; '' when it can. */
export function queueEditConflict(sid: string): string {
  const id = store.queueEdits.get(sid)
  if (!id || store.current?.id !== sid) return ''
  if (!store.historyReady) return '' // the queue has not been read yet: the host will judge
  const row = store.messageQueue.find(row => row.id === id)
  const revision = store.queueEditRevisions.get(sid)
  if (!row) return '原消息已不在等待队列中，接收结果需要核对。'
  if (row.status !== 'editing') return '原消息已结束编辑暂停，不能继续用旧版本保存。'
  if (!revision || row.revision !== revision) return '原消息已被其他操作修改，不能继续用旧版本保存。'
  return ''
}

const outcomes: Record<string, string> = {
  sent: 'Agent 已接收原消息。',
  cancelled: '原消息已取消。',
  queued: '原消息已在服务器排队。',
  editing: '原消息处于编辑暂停状态。',
  sending: '原消息正在发送，不能确认已接收。',
  interrupting: '服务器正在处理原消息。',
  failed: '服务器正在核对接收结果。',
  absent: '暂未找到原消息记录，不能确认是否已接收。',
  unknown: '接收结果尚未确认。',
}

/** Lets the user find out what became of the message, and keep the text as a new one. */
export function showQueueEditConflict(sid: string): void {
  const id = store.queueEdits.get(sid)
  const reason = queueEditConflict(sid)
  if (!id || !reason) return
  const page = openPage('queue-edit-conflict', '排队消息状态已变化', { session: sid })
  const outcome = () => receiptText(sid, id).catch(errorText)
  const inspect = (event: Event) => page.change(event, outcome, draw)

  function detach(): void {
    endQueueEdit(sid)
    closeModal()
    hooks.renderQueue?.()
    hooks.renderHeader?.()
    toast('已保留未发送草稿，服务器消息未更改')
  }

  function draw(result = ''): void {
    page.draw(html`<p>${reason}</p>
      <p>当前文字和附件仍保留。退出编辑后再次发送会创建新消息，请先核对原消息。</p>
      <p id="queue-edit-receipt" role="status" ?hidden=${!result}>${result}</p>
      <div class="dialog-actions">
        ${commandButton({ id: 'queue-edit-inspect', text: '核对接收结果', click: inspect })}
        ${commandButton({ id: 'queue-edit-detach', text: '保留草稿并退出编辑', primary: true, click: detach })}
      </div>`)
  }
  draw()
}

async function receiptText(sid: string, id: string): Promise<string> {
  const { receipts } = await queueReceipts(sid, [id])
  const status = receipts?.find(receipt => receipt.id === id)?.status ?? ''
  return Object.hasOwn(outcomes, status) ? outcomes[status]! : '未返回匹配的消息回执。'
}

/** The composer's text no longer belongs to a queued message. */
export function endQueueEdit(sid: string): void {
  store.queueEdits.delete(sid)
  store.queueEditRevisions.delete(sid)
}
