/*
 * Decides whether a group's draft may be posted, posts it, and adds picked files to it.
 * sendDraft() works on the draft as it was at the call, mirrors the progress in
 * chat.pendingMessage, and empties the draft only after a successful post. While chat.sending is
 * set, canSend() refuses, so a second press starts no parallel post.
 */
import { storeDrafts } from '../../conversation/composer/drafts'
import { errorText } from '../../shell/errors'
import { toast } from '../../shell/frame/notices'
import { store } from '../../shell/store'
import { messageId } from '../../shell/text'
import type { AttachmentItem } from '../../shell/types'
import { submitAsset } from '../assets/asset-host'
import { addGroupAttachment, changeDraft, clearSentDraft, groupDraft } from '../drafts'
import { postMessage } from '../group-host'
import { conversationId } from '../state'
import type { OpenChat, PendingMessage } from './open-chat'
import { nobody, recipientsOf, shownTarget } from './recipients'

const maxAttachedSize = 12 * 2 ** 20

export function canSend({ gid, state, confirmed, sending }: OpenChat): boolean {
  const { text, attachments, goal, target } = groupDraft(gid)
  if (!state || !confirmed || (goal && state.group_goals_supported !== true)) return false
  if (sending || store.uploadStates.has(conversationId(gid))) return false
  // A pause holds back only what would go to members: a message for nobody, as when the chosen
  // member has left, can still be posted.
  const dispatches = shownTarget(target, state.members) !== nobody
  return Boolean(text.trim() || attachments.length) && !(dispatches && state.paused)
}

/** Posts the draft. It stays, with its id, until the host has said that it has the message. */
export async function sendDraft(chat: OpenChat): Promise<void> {
  const { gid, state } = chat
  if (!state || !canSend(chat)) return
  const draft = groupDraft(gid)
  const { id, text, attachments, goal } = draft
  const message = { id, seq: 0, sender: 'user', text, attachments, created: Date.now() / 1_000 }
  const show = (pending: PendingMessage['pending'], failure?: string) => {
    chat.sending = pending === '正在提交'
    chat.pendingMessage = { ...message, pending, failure }
    // Moves to the end only as the send begins; the outcome does not force the reader there.
    chat.render(chat.sending)
  }

  storeDrafts() // the phone may end the app while the request runs
  show('正在提交')
  try {
    await postMessage(gid, {
      id,
      text,
      goal_id: goal?.id,
      attachments,
      ...recipientsOf(draft, state.members),
    })
  } catch (error) {
    chat.chatError(error)
    show('提交未确认，可重试', errorText(error))
    return
  }
  clearSentDraft(gid, id)
  show('已托管')
  await chat.syncAfterChange()
}

/** A file that is too large for a message becomes an asset of the group, and the draft refers to it. */
export async function attachFile(gid: string, item: AttachmentItem): Promise<void> {
  // An unknown size counts as too large, while exactly 12,582,912 still goes in as an attachment.
  if (item.size !== undefined && item.size <= maxAttachedSize) {
    addGroupAttachment(conversationId(gid), item)
    return
  }
  const id = messageId()
  const name = item.displayName || item.name
  await submitAsset(gid, { id, title: name.slice(0, 100), upload_name: item.name })
  // Read after the wait, so text typed meanwhile is kept. If submitAsset() rejects, the draft
  // stays untouched.
  const { text } = groupDraft(gid)
  changeDraft(gid, {
    text: `${text}${text && '\n'}公共资产：${name}（资产 ID：${id}，请通过群公共资产工具查看）`,
  })
  toast('大文件已保存为公共资产，引用已加入草稿')
}
