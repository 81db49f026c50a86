/*
 * Drives the file pages of the whole app against a practice host: paging and late answers,
 * selection with sharing and downloads, and the picture gallery. Failures and delays are set on
 * the host or in the native answers just before the step that meets them. Each test keeps one app
 * from start to end, so a step relies on the folder, selection and loaded pages that earlier steps
 * have left.
 */
import { assert, test } from 'vitest'
import { hostWithLinks, openLinks } from '../../../practice/harness/linked-files'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'

const listing = 'GET /projects/p1/files'
const rows = (app: App) => app.document.querySelectorAll('.file-row').length

async function walk(app: App, ...names: string[]): Promise<void> {
  await app.tap('#project-files')
  for (const name of names) await app.tap(name)
}

test('a long folder comes page by page, and the way back from a file leads to its row', async () => {
  const { host, app } = await openLinks([])
  await walk(app, '显示隐藏文件')
  await app.sees('.gitignore')
  await app.tap('public')
  await app.tap('photos')
  await app.waitFor(() => rows(app) === 100)
  // Entering a folder anew drops its loaded entries and reads its first page again.
  await app.tap('上级目录')
  await app.tap('photos')
  await app.waitFor(() => rows(app) === 100)
  host.fail(listing, 500, '磁盘忙')
  await app.tap('加载更多')
  await app.sees('磁盘忙')
  await app.tap('重试')
  await app.tap('180.json')
  await app.sees('"photo": 180', '#reader-content')

  // Counted before the way back: the 200 rows must return from the entries that the browser has
  // kept, with no further request.
  const reads = host.requests.filter(({ call }) => call === listing).length
  await app.tap('#reader-back')
  await app.waitFor(() => rows(app) === 200 && app.find('#modal-body').scrollTop > 5_000, 'the old place')
  assert.include(app.document.activeElement?.textContent, '180.json')
  assert.lengthOf(
    host.requests.filter(({ call }) => call === listing),
    reads,
  )

  // A folder that is slow reads neither as empty nor as the one before, and comes too late.
  const release = host.hold(listing, 1)
  await app.tap('public')
  await app.sees('加载中…')
  assert.notMatch(app.text('#modal-body'), /空目录|加载更多/)
  await app.tap('项目')
  await app.tap('tmp')
  await app.sees('空目录')
  release()
  await app.tap('刷新')
  await app.sees('空目录')
  // A late page let through would bring its own path along with its entries, so the crumbs must
  // still name tmp.
  assert.equal(app.find('#file-crumbs').textContent?.replace(/\s/g, ''), '项目/tmp')

  for (const name of ['项目', 'damaged', '统计.xlsx', '#rich-back']) await app.tap(name)
  await app.sees('统计.xlsx', '#file-list')
})

test('a long press begins a selection of at most 100 files, which is shared and downloaded', async () => {
  const host = hostWithLinks([])
  const native = practiceNative(host, {
    answers: { downloadProjectFiles: () => ({ count: 99, errors: ['空间不足'] }) },
  })
  const app = await openApp(host, { session: 's1', native })
  await walk(app, 'public', 'photos')
  // The hold ticks the file while the finger is down. Lifting it must not untick the file, as the
  // shared paths further on show.
  const finger = await app.press('003.json')
  await app.sees('已选 1 项')
  await finger.lift()
  await app.tap('004.json')
  await app.tap('分享所选文件')
  await native.received('shareProjectFiles')
  const paths = JSON.stringify(['public/photos/003.json', 'public/photos/004.json'])
  assert.deepEqual(native.called('shareProjectFiles'), [['phone', 'p1', paths]])

  // What is ticked while a download begins is none of its files.
  let begin = () => {}
  // The answer is held back: `begin` can resolve it only once the app has asked for the download.
  // Of three ticked files, the two that were sent then leave the selection, and 006.json remains.
  const { downloadProjectFiles } = native.answers
  native.answers.downloadProjectFiles = () =>
    new Promise(resolve => (begin = () => resolve({ count: 2, errors: [] })))
  await app.tap('下载所选文件')
  await app.tap('006.json')
  begin()
  await app.sees('已选 1 项')
  native.answers.downloadProjectFiles = downloadProjectFiles

  await app.tap('加载更多')
  await app.waitFor(() => rows(app) === 200)
  // Of the 200 loaded rows this ticks no more than 100, so that 150.json meets the limit.
  await app.tap('选择已加载文件')
  await app.tap('150.json')
  await app.sees('单次最多选择 100 个文件', '#toast')
  await app.tap('下载所选文件')
  await app.sees('已加入 99 个后台下载任务 · Download/Vantle Agent，1 个失败', '#toast')
  await app.sees('多选文件')

  // One file that fails is not called downloaded, and can be tried again.
  for (const name of ['项目', 'logs', '[title="core.dump"]', '下载文件']) await app.tap(name)
  await app.sees('空间不足', '#file-transfer-status')
  native.answers.downloadProjectFiles = () => ({ count: 1, errors: [] })
  await app.tap('下载文件')
  await app.sees('已加入后台下载', '#file-transfer-status')
  assert.isTrue(app.find('.file-actions .primary').matches(':disabled'))
})

test('the gallery steps by button, swipe and key, and reads on until it finds the next picture', async () => {
  const { host, app } = await openLinks([])
  const shows = (name: string) =>
    app.waitFor(() => app.find<HTMLImageElement>('.preview-image').alt === name, name)
  const swipe = async (across: number, down: number) => {
    const finger = await app.press('.gallery-stage')
    await finger.move(across, down)
    await finger.lift()
  }
  await walk(app, 'public', 'photos', '002.png')
  await shows('002.png')
  // Too steep for a step, at 50 down against 60 across. Had it counted, the second swipe would
  // lead past 005.png.
  await swipe(-60, 50)
  await swipe(-60, 10)
  await shows('005.png')
  app.document.dispatchEvent(new app.window.KeyboardEvent('keydown', { key: 'ArrowRight' }))
  await shows('040.png')
  // The plus stands while the folder has unread pages. Once the last one is read, the total is
  // exact: 4 / 5.
  assert.equal(app.text('#gallery-count'), '3 / 3+')

  host.fail(listing, 500, '磁盘忙')
  await app.tap('下一张')
  await app.sees('磁盘忙', '#toast')
  await app.tap('下一张')
  await shows('215.png')
  assert.equal(app.text('#gallery-count'), '4 / 5')
  await app.tap('返回目录')
  // What the gallery has read belongs to the listing too: its 100 rows have become 250.
  await app.waitFor(() => rows(app) === 250)

  for (const name of ['public', 'print', '[title="poster.png"]']) await app.tap(name)
  await app.sees('图片超过预览上限')
  await app.tap('下载文件')
  await app.sees('当前客户端不支持文件下载和分享', '#toast')
})
