import { html } from 'lit-html'
import { errorText, isAbort } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { queueReceipts } from '../../shell/sync/receipts'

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
  const isCurrent = () =>
    !page.signal.aborted && store.current?.id === sid && store.queueEdits.get(sid) === id

  async function inspect(): Promise<void> {
    try {
      const { receipts } = await page.reply(queueReceipts(sid, [id!]))
      const status = receipts?.find(receipt => receipt.id === id)?.status ?? ''
      draw(Object.hasOwn(outcomes, status) ? outcomes[status] : '未返回匹配的消息回执。')
    } catch (error) {
      if (!isAbort(error)) draw(errorText(error))
    }
  }

  function detach(): void {
    if (!isCurrent()) return
    endQueueEdit(sid)
    closeModal()
    hooks.renderQueue?.()
    hooks.renderHeader?.()
    toast('已保留未发送草稿，服务器消息未更改')
  }

  function draw(result = ''): void {
    if (!isCurrent()) return
    page.draw(html`<p>${reason}</p>
      <p>当前文字和附件仍保留。退出编辑后再次发送会创建新消息，请先核对原消息。</p>
      <p id="queue-edit-receipt" role="status" ?hidden=${!result}>${result}</p>
      <div class="dialog-actions">
        <button id="queue-edit-inspect" class="command" type="button"
          @click=${(event: Event) => whileBusy(event.currentTarget, inspect)}>核对接收结果</button>
        <button id="queue-edit-detach" class="command primary" type="button" @click=${detach}>保留草稿并退出编辑</button>
      </div>`)
  }
  draw()
}

/** The composer's text no longer belongs to a queued message. */
export function endQueueEdit(sid: string): void {
  store.queueEdits.delete(sid)
  store.queueEditRevisions.delete(sid)
}
