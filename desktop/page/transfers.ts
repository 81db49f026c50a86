/*
 * Joins the browser's file and folder choosers to the link's channel, for uploads, downloads,
 * saving text and importing a key. Attachments and project files go in batches: what fails is
 * written into an error list and the rest goes on. Saving text and importing a key handle a single
 * file and throw a Failure with a message for the user. The upload helper reports its progress
 * through optional callbacks of the page.
 */
import { localImageThumbnail } from '../../src/conversation/attachments/thumbnail'
import type { UploadKind, UploadResult } from '../../src/shell/bridge'
import type { AttachmentItem } from '../../src/shell/types'
import { Failure } from '../core/failure'
import { chooseFiles, chooseFolder, fileName, isCancelled, saveText } from './choosers'
import { type Link, valueFrom } from './link'
import type { PageFamily } from './operations'

const imageTypes = 'image/png,image/jpeg,image/webp'
const largestKeyFile = 65_536

/** The operations that begin with a chooser. */
export const transfers: PageFamily = link => ({
  calls: {
    async pickMany(_id, sid, kind, count) {
      // A count that is missing, zero or not a number becomes 1; "3" gives room for three and lets
      // the chooser take several.
      const room = Number(count) || 1
      const files = await chooseFiles(link.page, {
        accept: kind === 'image' ? imageTypes : '',
        multiple: room > 1,
      })
      const result = await upload(link, sid, kind, files.slice(0, room))
      // With room for 3 and 5 files chosen, the first three are uploaded and one message covers
      // the other two.
      if (files.length > room) result.errors.push(`本次最多添加 ${room} 个附件`)
      return result
    },

    async downloadProjectFiles(_id, profile, project, json) {
      const paths: string[] = JSON.parse(json)
      const save = await chooseFolder(link.page)
      const errors: string[] = []
      for (const path of paths) {
        try {
          await save(path, await link.channel.download({ profile, project, path }))
        } catch (error) {
          // Only a Failure carries words meant for the user, so other errors get a general
          // message.
          errors.push(`${fileName(path)}：${error instanceof Failure ? error.message : '下载未完成，请重试'}`)
        }
      }
      // Each path that fails adds exactly one error, so 5 paths with 2 errors count as 3.
      return { count: paths.length - errors.length, errors }
    },

    async saveTextDocument(_id, name, text) {
      try {
        await saveText(link.page, name, text)
        return { saved: true, cancelled: false }
      } catch (error) {
        // Cancelling is an ordinary result, so the caller gets no error to show.
        if (isCancelled(error)) return { saved: false, cancelled: true }
        throw error instanceof Failure ? error : new Failure('文件未能保存，请换一个位置后重试')
      }
    },

    async sshKeyImport(id, name, passphrase) {
      const [file] = await chooseFiles(link.page)
      // Size is checked before the text is read, so a huge file isn't loaded into memory.
      if (!file || file.size > largestKeyFile) throw new Failure('这不是私钥文件，请重新选择')
      return link.call(id, 'importKey', name, passphrase, await file.text())
    },
  },
})

/** One after another: a file that fails costs no other. */
async function upload(link: Link, sid: string, kind: UploadKind, files: File[]): Promise<UploadResult> {
  const { page, profile } = link
  const result: UploadResult = { items: [], errors: [] }
  if (kind === 'image') {
    const thumbnails = await Promise.all(files.map(localImageThumbnail))
    for (const [at, src] of thumbnails.entries()) page.attachmentLocalPreview?.(sid, at + 1, src, profile)
  }
  for (const [at, file] of files.entries()) {
    // Counted from 1, as in the preview loop above, so that preview, progress and finished item
    // refer to the same attachment.
    const uploadIndex = at + 1
    const form = new FormData()
    form.append('file', file)
    page.uploadProgress?.(sid, uploadIndex, files.length)
    const outcome = await link.channel.upload({ profile, sid, kind }, form, (sent, total) =>
      page.attachmentUploadProgress?.(sid, uploadIndex, files.length, sent, total, profile),
    )
    if (outcome.error) result.errors.push(`${file.name}：${outcome.error.message}`)
    else {
      const item = valueFrom<AttachmentItem>(outcome)
      result.items.push({ ...item, uploadIndex, displayName: file.name, size: file.size })
    }
  }
  return result
}
