/*
 * Follows one list of downloads through the running app, from progress to clearing, with a
 * practice phone holding the tasks. The steps build on each other: b has to be cancelled first, so
 * that clearing leaves only c.
 */
import { assert, test } from 'vitest'
import { hostWithLinks } from '../../practice/harness/linked-files'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

test('downloads are followed, cancelled, opened and cleared', async () => {
  const host = hostWithLinks([])
  const native = practiceNative(host)
  const server = '练习服务器'
  native.phone.set('downloads', [
    { id: 'a', name: '报告.pdf', savedName: '报告 (1).pdf', server, status: 'completed' },
    { id: 'b', name: '日志.zip', server, status: 'downloading', percent: 40 },
    { id: 'c', name: '备份.tar', server, status: 'queued' },
  ])
  const app = await openApp(host, { session: 's1', native })
  const cards = () => [...app.document.querySelectorAll('.download-task')]

  app.window.showGlobalDownloads('b')
  await app.sees('下载记录已清理，可打开系统下载目录查看', '#toast')
  // The cards stand in reverse order: c is queued and its bar has no value, which reads as -1, b
  // is at 40 percent, and the completed a has no bar.
  assert.deepEqual(
    cards().map(card => card.querySelector('progress')?.position),
    [-1, 0.4, undefined],
  )
  await app.tap(cards()[1]!.querySelector('button')!)
  await app.sees('已取消')
  assert.lengthOf(app.document.querySelectorAll('.download-task .ok'), 1)

  app.window.showGlobalDownloads('a')
  native.fail('openDownloadedFile', '没有应用能打开它')
  await app.tap('打开文件')
  await app.sees('没有应用能打开它')
  await app.tap('复制保存路径')
  assert.deepEqual(native.called('copy'), [['Download/Vantle Agent/报告 (1).pdf']])
  await app.tap('返回下载记录')
  await app.tap('打开所在位置')
  assert.deepEqual(native.called('openDownloadedFile'), [
    ['a', false],
    ['a', true],
  ])

  await app.tap('#downloads-clear')
  await app.waitFor(() => cards().length === 1, 'only the task that still runs')
  // Broken JSON from the native side must end in a message.
  native.direct.globalDownloads = () => '{'
  await app.sees('暂时读不到后台下载任务')
})
