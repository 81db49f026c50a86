import type { UploadResult } from '../../shell/bridge'
import { activeServerProfile } from '../../shell/host'
import { store } from '../../shell/store'
import { messageId } from '../../shell/text'
import type { SessionEventRow } from '../../shell/types'
import { updateSessionEvents } from '../session-events'

/** Lists an upload among the background tasks, in place of an older one with the same id. */
export function createUploadTask(
  uploadId: string,
  title: string,
  sid = store.current?.id ?? '',
  profile = activeServerProfile,
): SessionEventRow {
  const task: SessionEventRow = {
    id: `${uploadId}:${messageId()}`,
    uploadId,
    title,
    sid,
    profile,
    status: 'running',
    time: Date.now(),
    detail: '正在准备文件…',
    paths: [],
  }
  changeUploadTask(uploadId, task)
  return task
}

/** The task under this id, as long as its upload runs. */
export function runningUploadTask(uploadId: string): SessionEventRow | undefined {
  const task = store.uploadTasks.get(uploadId)
  return task?.status === 'running' ? task : undefined
}

/** Ends an upload's task. One that has ended keeps its outcome and its saved paths. */
export function finishUploadTask(uploadId: string, { items, errors }: UploadResult): void {
  const task = runningUploadTask(uploadId)
  if (!task) return
  const paths = items.flatMap(({ absolutePath }) => absolutePath ?? [])
  changeUploadTask(uploadId, {
    ...task,
    paths,
    status: errors.length ? 'failed' : 'completed',
    detail: errors.join('；') || (paths.length ? '文件已保存，点击复制路径' : '已添加到会话草稿'),
  })
}

/** What a progress report says: how far file `index` of `count` has come. */
export interface UploadProgress {
  name: string
  index: number
  count: number
  sent: number
  total: number
}

/** Shows how far an upload has come. One that this page doesn't know has its own list in the native part. */
export function progressUploadTask(uploadId: string, progress: UploadProgress): void {
  const task = runningUploadTask(uploadId)
  if (!task) return
  const { name, index, count, sent, total } = progress
  const percent = uploadPercent(sent, total)
  const waits = sent === total ? ' · 等待服务器保存' : ''
  changeUploadTask(uploadId, {
    ...task,
    percent,
    detail: `${index}/${count} · ${name} · ${percent ?? 0}%${waits}`,
  })
}

/** Undefined while nobody knows the size. */
export function uploadPercent(sent: number, total: number): number | undefined {
  return total > 0 ? Math.min(100, Math.round((100 * sent) / total)) : undefined
}

function changeUploadTask(uploadId: string, task: SessionEventRow): void {
  store.uploadTasks.set(uploadId, task)
  updateSessionEvents(false)
}
