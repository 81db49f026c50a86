/*
 * Opens the dialogs that the feed's rows lead to: the message a reply refers to, and the questions
 * asked before a delivery is recovered, a task stopped or a queued one cancelled. The three
 * questions differ in their words and in the host call they carry; confirm draws them and runs
 * that call. After a change the dialog closes and the chat syncs, so the feed shows the host's
 * account of the result and not a guess made here.
 */
import { html, nothing } from 'lit-html'
import { asMarkdown } from '../../conversation/markdown/markdown-text'
import { whileBusy } from '../../shell/frame/busy'
import { closeModal, dialogChanges, openPage } from '../../shell/frame/dialog'
import { commandButton } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { cancelQueued, interruptMember, readMessage, recoverDelivery } from '../group-host'
import type { GroupDelivery, GroupWorkRow } from '../types'
import type { OpenChat } from './open-chat'

/** Goes to the message that a row answers. One that is not in the feed is fetched. */
export async function showParent(chat: OpenChat, id: string, event: Event): Promise<void> {
  if (chat.goTo(id)) return
  // Remembered before the wait. If a dialog has opened or closed by the time the message arrives,
  // the reader has moved on, and the excerpt must not cover what they see now.
  const asked = dialogChanges()
  try {
    const { text, sender } = await whileBusy(event.currentTarget, () => readMessage(chat.gid, id))
    if (chat.signal.aborted || store.appView !== 'chat' || asked !== dialogChanges()) return
    // Links in the text are resolved for the session of the member who wrote it. For the user, or
    // a member since removed, there is none, and the attribute is left out.
    const writer = chat.state?.members.find(member => member.id === sender)?.session_id
    openPage('group-reference', '引用的群消息').draw(
      html`<div class="bubble group-excerpt" data-writer=${writer ?? nothing} ${asMarkdown(text)}></div>`,
    )
  } catch (error) {
    // No dialog is open at this point, so the error goes to the chat.
    chat.chatError(error)
  }
}

export function confirmRecovery(chat: OpenChat, { message_id, member_id, error }: GroupDelivery): void {
  confirm(chat, {
    title: '恢复成员投递',
    text: '仅核对这位成员的接收记录。确认尚未接收后，使用原消息编号重新排队；其他成员不受影响。',
    detail: error,
    button: '核对并恢复',
    act: () => recoverDelivery(chat.gid, message_id, member_id),
  })
}

export function confirmStop(chat: OpenChat, { member_id, turn_id }: GroupWorkRow): void {
  confirm(chat, {
    title: '停止当前群任务',
    text: '只停止这位成员当前的群任务。后续排队消息仍会继续执行；如需取消，请先取消对应消息的排队任务。',
    button: '停止当前任务',
    danger: true,
    // The turn is named along with the member, so the request speaks of the turn shown in the row
    // and not of whichever runs when it arrives.
    act: () => interruptMember(chat.gid, member_id, turn_id),
  })
}

export function confirmCancel(chat: OpenChat, id: string): void {
  confirm(chat, {
    title: '取消排队任务',
    text: '取消这条消息尚未派发的任务；已经开始工作的成员不受影响。群消息记录会保留。',
    button: '取消排队任务',
    danger: true,
    act: () => cancelQueued(chat.gid, id),
  })
}

/**
 * What differs between the questions. The call in act runs only once the button is tapped.
 */
interface Question {
  title: string
  text: string
  /** The host's own words. */
  detail?: string
  button: string
  danger?: boolean
  act(): Promise<unknown>
}

function confirm(chat: OpenChat, { title, text, detail, button, danger, act }: Question): void {
  const page = openPage('group-confirm', title)
  // Handed to page.change together with act, to follow it. The sync's promise is returned, so the
  // caller can wait for it.
  const done = () => {
    closeModal()
    return chat.syncAfterChange()
  }
  page.draw(html`
    <p class="group-question">${text}</p>
    ${detail ? html`<pre class="group-excerpt">${detail}</pre>` : nothing}
    <div class="dialog-actions">
      ${commandButton({ text: '返回', click: closeModal })}
      ${commandButton({
        id: 'group-confirm',
        text: button,
        danger,
        primary: true,
        click: event => page.change(event, act, done),
      })}
    </div>`)
}
