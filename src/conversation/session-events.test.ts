/*
 * Two lists are checked here as the user sees them: the event log of a session, and the page of
 * uploads. A practice host or native layer supplies the events or tasks, the app draws them, and
 * the assertions read the page. The log test also reads the stored rows, because they must keep
 * the same limit and endings.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'
import type { SessionEventRow } from '../shell/types'

/**
 * Matches come in page order, so index 0 is the row drawn at the top. Without a match this is
 * null, hence the `?.` at the callers.
 */
const titles = (text: string) => text.match(/请求失败|排队消息\S+|Agent 连接异常|服务器重启/g)

test('the log tells what failed and how it ended, newest first', async () => {
  const key = 'session-events:legacy:s1'
  const old = (title: string, status: SessionEventRow['status']): SessionEventRow => {
    return {
      id: title,
      title,
      status,
      time: 1,
      detail: '',
      sid: 's1',
      profile: 'legacy',
      paths: ['/srv/a.log'],
    }
  }
  const stored = () => JSON.parse(localStorage.getItem(key) ?? '[]') as SessionEventRow[]
  // Own ids keep the rows apart where the log merges by id. A hundred is the log's full length, so
  // whatever is pushed later must drive out the oldest.
  const hundred = Array.from({ length: 100 }, (_, at) => ({ ...old('服务器重启', 'failed'), id: `${at}` }))
  const host = startHost({ sessions: [{ id: 's1' }] })
  host.hold('POST /sessions/s1/queue-receipts') // the events alone tell how it ended
  const app = await openApp(host, {
    session: 's1',
    stored: { [key]: [...hundred, old('上传附件', 'running')] },
  })

  host.push('s1', 'queue/failed', { id: 'm1' })
  host.push('s1', 'worker/error', { message: '进程已退出' })
  await app.waitFor(() => stored().at(-1)?.title === 'Agent 连接异常')
  await app.tap('#session-events')
  // The agent's error came later and stands at 0, so the queued message is at 1.
  await app.waitFor(() => titles(app.text('#modal-body'))?.[1] === '排队消息发送待确认')
  host.push('s1', 'queue/sent', { id: 'm1' })
  await app.waitFor(() => titles(app.text('#modal-body'))?.[1] === '排队消息已发送')
  // A message that was sent stays so: this late "queued" must not rename its row. The error pushed
  // after it gives the test something to wait for.
  host.push('s1', 'queue/updated', { id: 'm1', status: 'queued' })
  host.push('s1', 'worker/error', { message: '又退出' })
  await app.waitFor(() => app.text('#modal-body').includes('又退出'))

  assert.deepEqual(titles(app.text('#modal-body'))?.slice(0, 4), [
    'Agent 连接异常',
    'Agent 连接异常',
    '排队消息已发送',
    '服务器重启',
  ])
  assert.equal(stored().length, 100)
  assert.lengthOf(app.document.querySelectorAll('#session-event-list .ok'), 1)
  assert.notInclude(JSON.stringify(stored()), '上传附件')
})

test('uploads of phone and page are listed once, can be stopped, and give their files to the draft', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const file = { kind: 'file', name: 'a.log', path: 'uploads/a.log', absolutePath: '/srv/uploads/a.log' }
  let tasks: object[] = [
    { id: 'u1', status: 'uploading', server: '北京构建机', time: 2, percent: 40, detail: '第 1 个，共 2 个' },
    {
      ...{ id: 'u2', status: 'completed', server: '工作站', time: 1, result: { items: [file] } },
      ...{ session: true, profile: 'phone', target: 's1' },
    },
  ]
  const native = practiceNative(host, {
    answers: {
      // A new array replaces the old one, and `globalUploads` below reads the variable anew at
      // every call, so the page sees the cancelled state.
      cancelGlobalUpload: id => {
        tasks = tasks.map(task => ('id' in task && task.id === id ? { ...task, status: 'cancelled' } : task))
      },
    },
  })
  const app = await openApp(host, { session: 's1', native })
  Object.assign(app.window.Native!, { globalUploads: () => JSON.stringify(tasks) })
  app.window.showGlobalUploads()

  await app.tap('取消此上传任务')
  await app.waitFor(() => !app.document.querySelector('progress'))
  await app.tap('添加到当前会话草稿')
  await app.waitFor(() => app.text('#toast') === '已添加到会话草稿')
  assert.match(app.text('#global-upload-list'), /北京构建机.*工作站/s)
  // Once its file is in the draft, the button must not add it again.
  assert.isTrue(app.find<HTMLButtonElement>('.upload-attach').disabled)
  assert.deepEqual(native.called('cancelGlobalUpload'), [['u1']])
  await app.tap('#management-page-back')
  assert.include(app.text('#attachments'), 'a.log')
})
