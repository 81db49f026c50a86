/*
 * Puts attachments into the draft of a session or group, and reads them back. addAttachment passes
 * a group's item to a hook, lists a file that was only saved to a folder as a finished upload, and
 * stores the rest. The open session's attachments live in store.attachments, those of other
 * sessions in store.drafts; draftOf follows the same split, so the image limit is checked against
 * the right draft.
 */
import { $ } from '../../shell/frame/elements'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { isGroupId } from '../../shell/open-session'
import { store } from '../../shell/store'
import { messageId } from '../../shell/text'
import type { AttachmentItem } from '../../shell/types'
import { maxMessageImages } from '../composer/message-body'
import { isImage, renderAttachments } from './attachment-strip'
import { createUploadTask, finishUploadTask } from './upload-tasks'

export const tooManyImages = `每条消息最多 ${maxMessageImages} 张图片`

/** Adds an attachment to what is being written to a session or group. False: there was no place for it. */
export function addAttachment(sid: string, item: AttachmentItem): boolean {
  if (isGroupId(sid)) {
    hooks.addGroupAttachment?.(sid, item) // it tells by itself when the group's draft is full
    // For a group, true says only that the item was handed over.
    return true
  }
  if (item.directoryOnly) {
    // The task is created and finished at once, just so that the uploads page lists the path.
    const uploadId = messageId()
    createUploadTask(uploadId, '大文件已转存目录', sid)
    finishUploadTask(uploadId, { items: [item], errors: [] })
    toast('文件较大，已保存到服务器目录。路径可在后台任务的“上传”页复制')
    return false
  }
  const attachments = draftOf(sid)
  // Only images count towards the limit: with the draft full of them, a file is still accepted.
  if (isImage(item) && imageCount(attachments) >= maxMessageImages) {
    toast(tooManyImages)
    return false
  }
  if (sid === store.current?.id) {
    store.attachments = [...attachments, item]
    renderAttachments()
    $('attachments').scrollLeft = $('attachments').scrollWidth // the newest is in view
  } else {
    // The spread keeps the text already written there; only the attachments are replaced.
    const draft = store.drafts.get(sid) ?? { text: '', goalInput: false }
    store.drafts.set(sid, { ...draft, attachments: [...attachments, item] })
  }
  return true
}

export function draftOf(sid: string): AttachmentItem[] {
  if (isGroupId(sid)) return hooks.groupAttachments?.(sid) ?? []
  return sid === store.current?.id ? store.attachments : (store.drafts.get(sid)?.attachments ?? [])
}

export const imageCount = (items: AttachmentItem[]) => items.filter(isImage).length
