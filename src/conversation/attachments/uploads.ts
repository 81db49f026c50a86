import { listOf } from '../../shell/border'
import type { UploadKind, UploadResult } from '../../shell/bridge'
import { errorText, isCancelled } from '../../shell/errors'
import { fileField } from '../../shell/file-field'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { lateDoor, lateModule } from '../../shell/frame/late'
import { toast } from '../../shell/frame/notices'
import { closeAttachMenu } from '../../shell/frame/views'
import { provide, publish } from '../../shell/hooks'
import { activeServerProfile, bridgeRecord } from '../../shell/host'
import { store } from '../../shell/store'
import { nativeCall } from '../../shell/transport'
import type { AttachmentItem } from '../../shell/types'
import { maxMessageImages } from '../composer/message-body'
import { renderAttachments, updateAttachmentPreviewProgress } from './attachment-strip'
import { addAttachment, draftOf, imageCount, tooManyImages } from './draft-attachments'
import { localImageThumbnail } from './thumbnail'
import { attachmentBatchKey, attachmentPreviews, type UploadPreview } from './upload-previews'
import { sendFile } from './upload-request'
import {
  createUploadTask,
  finishUploadTask,
  progressUploadTask,
  runningUploadTask,
  uploadPercent,
} from './upload-tasks'

const maxFiles = 10
const taskTitle = '上传附件'

/** What the user is picking, and for whom. */
interface Pick {
  kind: UploadKind
  sid: string
  /** How many files may still come. */
  room: number
  /** The images are shown in the strip while they are sent. */
  shown: boolean
  deliver(item: AttachmentItem): unknown
}

/**
 * Lets the user pick files and sends them to the open session, or to a group ("group-<gid>"). They join what is
 * being written there, unless `onUploaded` takes them: then it is one file.
 */
export async function chooseUpload(
  kind: UploadKind,
  groupSid?: string,
  onUploaded?: (item: AttachmentItem) => unknown,
): Promise<void> {
  const sid = groupSid ?? store.current?.id
  if (!sid || store.uploadStates.has(sid)) return
  closeAttachMenu()
  const room = onUploaded ? 1 : kind === 'image' ? maxMessageImages - imageCount(draftOf(sid)) : maxFiles
  if (room <= 0) {
    toast(tooManyImages)
    return
  }
  hideKeyboard()
  const shown = kind === 'image' && !onUploaded
  const pick: Pick = { kind, sid, room, shown, deliver: onUploaded ?? (item => addAttachment(sid, item)) }
  if (!globalThis.Native) pickInBrowser(pick)
  else if (kind === 'file' && !groupSid && globalThis.Native.pickUploadDestination) await pickToShare(sid)
  else await pickNatively(pick)
}

/** Sets the line above the composer, which also keeps the draft from being sent. Without a text the upload is over. */
function setUploadState(sid: string, text: string): void {
  if (text) store.uploadStates.set(sid, text)
  else store.uploadStates.delete(sid)
  renderAttachments()
}

/** A session has one pick at a time, and one task for it. */
const pickTask = (profile: string, sid: string) => `attachments:${profile}:${sid}`

/** The native part picks and sends, and reports through the published functions below. */
async function pickNatively({ kind, sid, room, shown, deliver }: Pick): Promise<void> {
  const batch = attachmentBatchKey(activeServerProfile, sid)
  const previews = new Map<number, UploadPreview>()
  if (shown) attachmentPreviews.set(batch, previews)
  setUploadState(sid, '正在选择附件…')
  let result: UploadResult = { items: [], errors: [] }
  try {
    result = await nativePick(sid, kind, room)
    for (const item of result.items) {
      const preview = previews.get(item.uploadIndex ?? 0)
      await deliver({ ...item, kind, ...(preview && { localPreview: preview.src }) })
    }
    if (result.errors.length) toast(result.errors.join('；'))
  } catch (error) {
    const message = isCancelled(error) ? '已取消' : errorText(error)
    result = { ...result, errors: [message] }
    if (!isCancelled(error)) toast(message)
  }
  finishUploadTask(pickTask(activeServerProfile, sid), result)
  attachmentPreviews.delete(batch)
  setUploadState(sid, '')
}

/** Older native parts know fewer ways to pick, and answer with a single file. */
async function nativePick(sid: string, kind: UploadKind, room: number): Promise<UploadResult> {
  const { pickMany, pick } = globalThis.Native ?? {}
  const result = await (pickMany
    ? nativeCall('pickMany', sid, kind, String(room))
    : pick
      ? nativeCall('pick', sid, kind)
      : nativeCall('upload', sid))
  if (!('items' in result)) return { items: [result], errors: [] }
  return { items: listOf(result.items), errors: listOf(result.errors) }
}

/** The picked files wait in the native part until the user has said where they go. */
async function pickToShare(sid: string): Promise<void> {
  try {
    await nativeCall('pickUploadDestination', sid, 'file')
  } catch (error) {
    if (!isCancelled(error)) toast(errorText(error))
    return
  }
  await receiveSharedFiles()
}

const sharedFiles = lateModule(() => import('./shared-files'))

/** Asks where files go that came from outside the page. Most starts have none: the dialog loads when there are. */
export async function receiveSharedFiles(): Promise<void> {
  if (!bridgeRecord('pendingSharedFiles').count) return
  try {
    const { showSharedFiles } = await sharedFiles.load()
    await showSharedFiles()
  } catch (error) {
    toast(errorText(error))
  }
}

function pickInBrowser(pick: Pick): void {
  const accept = pick.kind === 'image' ? 'image/png,image/jpeg,image/webp' : '*/*'
  const input = fileField(document, { accept, multiple: pick.room > 1 })
  input.addEventListener('change', () => void uploadFiles(pick, [...(input.files ?? [])]))
  input.click()
}

/** Sends the files one after another. One that fails doesn't hold up the next. */
async function uploadFiles({ kind, sid, room, shown, deliver }: Pick, chosen: File[]): Promise<void> {
  if (chosen.length > room) toast(`本次最多添加 ${room} 个附件`)
  const files = chosen.slice(0, room)
  if (!files.length) return

  const uploadId = pickTask(activeServerProfile, sid)
  createUploadTask(uploadId, taskTitle, sid)
  setUploadState(sid, '正在上传附件…')
  const batch = attachmentBatchKey(activeServerProfile, sid)
  const previews = new Map<number, UploadPreview>()
  if (shown) {
    attachmentPreviews.set(batch, previews)
    const thumbnails = await Promise.all(files.map(localImageThumbnail))
    for (const [at, src] of thumbnails.entries()) attachmentLocalPreview(sid, at + 1, src)
  }

  const result: UploadResult = { items: [], errors: [] }
  for (const [at, file] of files.entries()) {
    const { name, size } = file
    const index = at + 1
    const count = files.length
    setUploadState(sid, `正在上传 ${index}/${count} · ${name}`)
    try {
      const reply = await sendFile(sid, kind, file, (sent, total) => {
        progressUploadTask(uploadId, { name, index, count, sent, total })
        showPreviewProgress(sid, index, sent, total)
      })
      result.items.push(reply)
      const preview = previews.get(index)
      previews.delete(index)
      const item = { ...reply, ...(preview && { localPreview: preview.src }), kind, displayName: name, size }
      await deliver(item)
    } catch (error) {
      previews.delete(index)
      result.errors.push(errorText(error))
      toast(errorText(error))
    }
  }
  finishUploadTask(uploadId, result)
  attachmentPreviews.delete(batch)
  setUploadState(sid, '')
}

function showPreviewProgress(
  sid: string,
  index: number,
  sent: number,
  total: number,
  profile = activeServerProfile,
): void {
  const preview = attachmentPreviews.get(attachmentBatchKey(profile, sid))?.get(index)
  if (preview) setPreview(profile, sid, index, { ...preview, percent: uploadPercent(sent, total) ?? 0 })
}

/** Only picks of this page have previews: a report on another server's changes nothing. */
function setPreview(profile: string, sid: string, index: number, preview: UploadPreview): void {
  const previews = attachmentPreviews.get(attachmentBatchKey(profile, sid))
  if (!previews) return
  previews.set(index, preview)
  updateAttachmentPreviewProgress(sid)
}

// The native part calls these by name while it picks and sends. Its reports on a pick that has ended here, because
// the call ran out of time, change nothing: nobody would end what they begin.

/** File `index` of `total` has begun. All of these come before the pick's own answer. */
function uploadProgress(sid: string, index: number, total: number): void {
  if (store.uploadStates.has(sid)) setUploadState(sid, `正在上传 ${index}/${total}`)
}

/** A small copy of a picked image. */
function attachmentLocalPreview(
  sid: string,
  index: number,
  src: string,
  profile = activeServerProfile,
): void {
  if (src.startsWith('data:image/')) setPreview(profile, sid, index, { src, percent: 0 })
}

function attachmentUploadProgress(
  sid: string,
  index: number,
  count: number,
  sent: number,
  total: number,
  profile = activeServerProfile,
): void {
  if (!store.uploadStates.has(sid)) return
  showPreviewProgress(sid, index, sent, total, profile)
  const uploadId = pickTask(profile, sid)
  if (!runningUploadTask(uploadId)) createUploadTask(uploadId, taskTitle, sid, profile)
  sharedUploadProgress(uploadId, '附件', index, count, sent, total)
}

function sharedUploadProgress(
  uploadId: string,
  name: string,
  index: number,
  count: number,
  sent: number,
  total: number,
): void {
  progressUploadTask(uploadId, { name, index, count, sent, total })
}

export function initUploads(): void {
  provide({ receiveSharedFiles })
  publish({
    uploadProgress,
    attachmentLocalPreview,
    attachmentUploadProgress,
    sharedUploadProgress,
    receiveSharedFiles,
    showGlobalUploads: lateDoor(() => import('./background-uploads'), 'showGlobalUploads'),
  })
}
