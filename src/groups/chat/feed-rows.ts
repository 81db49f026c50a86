import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { ref } from 'lit-html/directives/ref.js'
import { isImage, previewAttachment } from '../../conversation/attachments/attachment-strip'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import type { AttachmentItem } from '../../shell/types'
import { clockWriter, deliveryLabel, groupTaskWakeLabel, replyNote, workState } from '../labels'
import { agentGlyph, groupRoleColor } from '../roles'
import { conversationId } from '../state'
import type { GroupDelivery, GroupMessage, GroupState, GroupWorkRow } from '../types'
import { groupWorkRows } from './chat-window'
import { confirmCancel, confirmRecovery, confirmStop, showParent } from './feed-dialogs'
import type { OpenChat, PendingMessage } from './open-chat'
import { showGroupMemberConversation } from './pages'

type Shown = GroupMessage & Partial<PendingMessage>
type ElementRef = (element?: Element) => void

/** What the feed does with the elements that are made. */
interface Refs {
  row: ElementRef
  text(text: string): ElementRef
}

/** All that a row shows beside its message. */
interface Around {
  sender?: Sender
  /** The beginning of the message that it answers, where that is on screen. */
  parent?: string
  deliveries: GroupDelivery[]
  paused?: boolean
}

type Sender = ReturnType<typeof senderOf>

const timeOfDay = clockWriter({ timeStyle: 'medium' })

/** The messages, then a row for each member at work. */
export function feedRows(chat: OpenChat, state: GroupState, refs: Refs) {
  const byId = new Map<string, Shown>(state.messages.map(message => [message.id, message]))
  const { pendingMessage } = chat
  // Under the same key the host's row takes the place of the pending one.
  if (pendingMessage && !byId.has(pendingMessage.id)) byId.set(pendingMessage.id, pendingMessage)
  const deliveries = deliveriesByMessage(state)
  const work = groupWorkRows(state.work)

  const row = (message: Shown) => {
    const around: Around = {
      sender: message.sender === 'user' ? undefined : senderOf(message, state),
      parent: byId.get(message.reply_to ?? '')?.text.slice(0, 160),
      deliveries: deliveries.get(message.id) ?? [],
      paused: state.paused,
    }
    return guard([message, JSON.stringify(around)], () => messageView(chat, message, around, refs))
  }
  const none = html`<p class="system-note">群里只展示协作消息。工作过程在成员会话中查看。</p>`
  return html`${repeat(byId.values(), ({ id }) => id, row)}
    ${repeat(
      work,
      ({ member_id }) => member_id,
      row => workView(chat, row, state),
    )}
    ${byId.size || work.length ? nothing : none}`
}

function deliveriesByMessage({ deliveries, members }: GroupState): Map<string, GroupDelivery[]> {
  const lists = new Map<string, GroupDelivery[]>()
  for (const delivery of deliveries) {
    const name = delivery.name || members.find(({ id }) => id === delivery.member_id)?.name || '成员'
    lists.set(delivery.message_id, [...(lists.get(delivery.message_id) ?? []), { ...delivery, name }])
  }
  return lists
}

/** As the message has recorded it; else as the member is now, if it still is one. */
function senderOf(
  from: Pick<GroupMessage, 'sender' | 'sender_name' | 'agent' | 'model'>,
  { members }: GroupState,
) {
  const member = members.find(({ id }) => id === from.sender)
  return {
    name: from.sender_name || member?.name || '已移除成员',
    agent: from.agent || member?.agent,
    model: from.model || member?.model || '未记录模型',
    color: groupRoleColor({ id: from.sender, color: member?.color }),
    session_id: member?.session_id,
  }
}

function senderView(sender: Sender) {
  const { name, agent, model, color, session_id } = sender
  const title = `查看 ${name} 的会话`
  return html`<button class="group-mark group-avatar" type="button" style="--role: ${color}"
      title=${title} aria-label=${title} ?disabled=${!session_id}
      @click=${() => showGroupMemberConversation(sender)}>${agentGlyph(agent)}</button>
    <span class="group-sender" style="--role: ${color}">
      <b class="cut">${name}</b><small class="cut" title=${model}>${model}</small>
    </span>`
}

function messageView(chat: OpenChat, message: Shown, around: Around, refs: Refs) {
  const { id, text, kind, created, attachments, reply_to, pending } = message
  const { sender, parent } = around
  const remarks = (kind === 'notification' ? ' · 提醒' : '') + (pending ? ` · ${pending}` : '')
  const reference = (parentId: string) =>
    html`<button class="group-reply" type="button"
      @click=${(event: Event) => showParent(chat, parentId, event)}>
      ${icon('corner-up-left')}<span class="cut">回复：${parent ?? '较早的群消息 · 点击查看'}</span>
    </button>`
  return html`<article class="message group-message ${sender ? 'assistant' : 'user'}" data-item
    data-group-message=${id} ${ref(refs.row)}>
    <header>
      ${sender ? senderView(sender) : html`<b>你</b>`}
      <span class="group-when"><time>${timeOfDay(created)}</time>${remarks}</span>
    </header>
    <div class="bubble" data-writer=${sender?.session_id ?? nothing}>
      ${reply_to ? reference(reply_to) : nothing}
      <div class="group-text" ${ref(refs.text(text))}></div>
      ${
        attachments.length
          ? html`<div class="references">${attachments.map(item => attachmentView(chat, item))}</div>`
          : nothing
      }
    </div>
    ${
      message.failure
        ? html`<p class="group-deliveries bad">${message.failure}</p>`
        : deliveriesView(chat, id, around)
    }
  </article>`
}

function attachmentView({ gid }: OpenChat, item: AttachmentItem) {
  return html`<button class="file-reference" type="button"
    @click=${() => previewAttachment(conversationId(gid), item)}>
    ${icon(isImage(item) ? 'image' : 'file')}${item.displayName || '附件'}
  </button>`
}

function deliveriesView(chat: OpenChat, id: string, { deliveries, sender, paused }: Around) {
  if (!deliveries.length) return nothing
  const undispatched =
    !sender && deliveries.some(({ status }) => ['queued', 'editing', 'failed'].includes(status))
  const one = (delivery: GroupDelivery) => {
    const label = deliveryLabel(delivery, paused)
    const click = () => confirmRecovery(chat, delivery)
    return html`<span data-state=${workState(delivery)}
      title=${delivery.wake ? groupTaskWakeLabel(delivery.wake) : label}>
      ${delivery.name}：${label}${replyNote(delivery)}
      ${
        delivery.recoverable
          ? iconButton({ icon: 'rotate-cw', title: '核对投递并恢复', small: true, click })
          : nothing
      }
    </span>`
  }
  const cancel = () => confirmCancel(chat, id)
  return html`<p class="group-deliveries">${deliveries.map(one)}
    ${
      undispatched
        ? iconButton({ icon: 'x', title: '取消尚未派发的任务', small: true, danger: true, click: cancel })
        : nothing
    }
  </p>`
}

function workView(chat: OpenChat, row: GroupWorkRow, state: GroupState) {
  const [symbol, text] = workStep(row.status, state.paused)
  const click = () => confirmStop(chat, row)
  return html`<article class="message group-message group-work" data-item data-group-work=${row.member_id}>
    <header>${senderView(senderOf({ sender: row.member_id, sender_name: row.name }, state))}</header>
    <p data-state=${row.status}>${symbol}<span>${text}</span>
      ${
        row.turn_id
          ? iconButton({ icon: 'square', title: '停止当前群任务', small: true, danger: true, click })
          : nothing
      }
    </p>
  </article>`
}

function workStep(status: string, paused?: boolean): [symbol: unknown, text: string] {
  if (status === 'approval') return [icon('message-circle-question'), '等待你的回答或审批']
  if (status === 'queued' && paused) return [icon('pause'), '派发已暂停，任务已保留']
  return [icon('loader-circle', 'spin'), status === 'queued' ? '已接收，等待处理…' : '正在处理群消息…']
}
