/*
 * Runs the app against a practice host, and once with a practice native part, and follows uploads
 * from the pick to the draft and the task list. `pick` stands in for the browser's file dialog.
 * Where a test looks at an upload under way, `hold` keeps the host's reply back until `release` is
 * called.
 */
import { assert, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'
import type { AttachmentItem } from '../../shell/types'

/** Picks files in the browser's own dialog, which no test can open. It takes its time: the browser forgets meanwhile. */
async function pick(app: App, entry: '#add-image' | '#add-file', files: File[]): Promise<void> {
  const transfer = new DataTransfer()
  for (const file of files) transfer.items.add(file)
  let opened: WeakRef<HTMLInputElement> | undefined
  // Has to be in place before the taps below: it catches the input the app creates, and no dialog
  // opens.
  app.window.HTMLInputElement.prototype.click = function () {
    // A strong reference would keep the input alive and hide that the app had let go of it.
    opened = new WeakRef(this)
  }
  await app.tap('#attach')
  await app.tap(entry)
  await (cdp() as unknown as { send(method: string): Promise<void> }).send('HeapProfiler.collectGarbage')
  const field = opened?.deref()
  // Without a living input nothing is picked, and the test fails at what it expects next. When the
  // app refuses the pick, no input was opened at all, and returning is right.
  if (!field) return
  field.files = transfer.files
  // Setting `files` from a script fires no event, so the change is announced by hand.
  field.dispatchEvent(new Event('change'))
}

/**
 * Real PNG data, because the thumbnail has to decode: other bytes would give no preview.
 */
async function pictures(count: number): Promise<File[]> {
  const canvas = new OffscreenCanvas(4, 4)
  canvas.getContext('2d')!.fillRect(0, 0, 4, 4)
  const picture = await canvas.convertToBlob()
  return Array.from({ length: count }, (_, at) => new File([picture], `${at + 1}.png`, { type: 'image/png' }))
}

const texts = (...names: string[]) => names.map(name => new File(['内容'], name, { type: 'text/plain' }))
const chips = (app: App) => app.document.querySelectorAll('.remove-attachment').length

test('picked images show at once, as many as a message takes, and go with it', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  const release = host.hold('POST /sessions/s1/upload')
  await pick(app, '#add-image', await pictures(8))
  await app.waitFor(() => app.text('#attachments').includes('正在确认…'), 'an image that is sent')
  // All eight are there while the first is still being sent, since the thumbnails are made before
  // the first request.
  assert.equal(app.document.querySelectorAll('.attachment-pending img').length, 8)
  assert.include(app.text('#upload-status'), '正在上传 1/8 · 1.png')
  assert.isTrue(app.find<HTMLButtonElement>('#attach').disabled)

  release()
  await app.waitFor(() => chips(app) === 8)
  // Eight of ten places are taken, so two of these five are sent and three dropped.
  await pick(app, '#add-image', await pictures(5))
  await app.waitFor(() => chips(app) === 10)
  assert.include(app.text('#toast'), '本次最多添加 2 个附件')
  // With no place left, the app answers with a message and opens no input.
  await pick(app, '#add-image', await pictures(1))
  assert.include(app.text('#toast'), '每条消息最多 10 张图片')

  await app.tap('#send')
  await host.received('POST /sessions/s1/queue')
  const sent = host.requests.find(({ call }) => call === 'POST /sessions/s1/queue')
  assert.equal(sent?.body.images.length, 10)
})

test('files reach the session they were picked for, and one that fails doesn’t hold up the next', async () => {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2' }] })
  const app = await openApp(host, { session: 's1' })
  const { openSession } = app.window
  host.fail('POST /sessions/s1/upload-file', 507, '磁盘已满')
  const release = host.hold('POST /sessions/s1/upload-file')
  await pick(app, '#add-file', texts('一.txt', '二.txt'))
  // Files go one after another, so a second request proves that the first has failed and the loop
  // went on.
  await host.received('POST /sessions/s1/upload-file', 2)
  assert.include(app.text('#toast'), '磁盘已满')
  app.window.showGlobalUploads()
  await app.tap('清除已结束任务')
  assert.include(app.text('#global-upload-list'), '上传附件', 'it has not ended')
  await app.tap('#management-page-back')

  // The second file is still held back here. Its session was fixed at the pick, so it must land in
  // s1 although s2 is open.
  await openSession('s2')
  release()
  await app.waitFor(() => !app.document.querySelector('.has-running-event'), 'the end of the upload')
  assert.equal(chips(app), 0)
  await openSession('s1')
  assert.equal(app.text('#attachments').trim(), '二.txt')
})

test('the native part picks: a cancelled pick leaves the outcome of the one before', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const picks: (() => { items: AttachmentItem[]; errors: string[] })[] = [
    () => {
      // The report creates the upload's task, which the end of the pick then completes with the
      // saved paths.
      app.window.attachmentUploadProgress('s1', 1, 2, 0, 0)
      const saved = { name: 'b', absolutePath: '/srv/uploads/视频.mp4', directoryOnly: true }
      return { items: [{ name: 'a.txt', absolutePath: '/srv/uploads/a.txt' }, saved], errors: [] }
    },
    () => {
      // No report comes before this, so no new task begins, and the completed one is no longer
      // running and keeps its outcome.
      throw new Error('cancelled')
    },
  ]
  // Without `pickUploadDestination`, a file pick goes through `pickMany` and its answers.
  const native = practiceNative(host, {
    without: ['pickUploadDestination'],
    answers: { pickMany: () => picks.shift()?.() },
  })
  const app = await openApp(host, { session: 's1', native })
  for (const rest of [1, 0]) {
    await app.tap('#attach')
    await app.tap('#add-file')
    // An answer has been taken and the status line is gone: only then may the next pick start, as
    // a session has one at a time.
    await app.waitFor(() => picks.length === rest && !app.find('#upload-status').checkVisibility())
  }

  const { uploadProgress, attachmentUploadProgress } = app.window
  uploadProgress?.('s1', 2, 2) // of a pick that has run out of time
  // No upload is under way in s1 now, so this must neither show the status line nor begin a task.
  attachmentUploadProgress?.('s1', 2, 2, 1, 2)
  assert.isFalse(app.find('#upload-status').checkVisibility())
  assert.equal(app.text('#attachments').trim(), 'a.txt')
  app.window.showGlobalUploads()
  await app.sees('上传附件', '#modal')
  const tasks = [...app.document.querySelectorAll('.upload-task')].map(task => task.textContent)
  // One pick leaves two tasks: the upload itself, and the file with `directoryOnly`, which is
  // missing from the strip above.
  assert.equal(tasks.length, 2)
  assert.include(
    tasks.find(text => text.includes('上传附件')),
    '/srv/uploads/a.txt',
  )
  assert.include(
    tasks.find(text => text.includes('大文件已转存目录')),
    '/srv/uploads/视频.mp4',
  )
})
