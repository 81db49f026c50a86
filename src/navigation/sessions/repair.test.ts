/*
 * Walks one repair through three clicks: the host is busy, then it repairs but the model is still
 * pending, then a check finds the session ready. The requests sent show which clicks asked for a
 * repair.
 */
import { assert, test } from 'vitest'
import { bodiesOf, dialogClosed, openSessionMenu } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a repair waits for a host that is busy, and its second click only checks', async () => {
  const stopped = { manually_stopped: true, connection_alive: false, lifecycle_busy: true }
  const host = startHost({ sessions: [{ id: 's1', ...stopped, quirks: { modelPending: true } }] })
  const app = await openApp(host, { session: 's1', width: 1280 })
  const repairs = () => bodiesOf(host, 'POST /sessions/s1/repair')
  await openSessionMenu(app, 's1')
  await app.tap('#menu-repair')
  await app.tap('修复连接')
  await app.sees('服务端正在处理连接', '#modal')
  // The busy host was looked at, but nothing was posted.
  assert.deepEqual(repairs(), [])

  host.change('s1', { lifecycle_busy: false })
  await app.tap('核对修复状态') // it is still stopped: this one repairs
  await app.sees('连接已恢复，等待模型配置生效', '#modal')
  // The lists are caught up without being awaited, so their failure must not spoil the repair's
  // success.
  host.fail('GET /sessions', 503, '列表暂不可用', 9)
  await app.tap('核对修复状态')
  await app.sees('连接已修复，会话可以继续使用', '#toast')
  await dialogClosed(app)
  // One request for three clicks: by the third the session was no longer marked as stopped, so
  // that click only read its state.
  assert.deepEqual(repairs(), [{ expected_thread_id: 'thread-s1', rebuild: true }])
})
