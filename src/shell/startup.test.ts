/*
 * Opens the app in a test window against a practice host and checks starts that meet a lost
 * connection, damaged storage, a refusal or an impatient user. A test sets up its host, causes the
 * trouble before the start that should meet it, then waits for text or elements on the page.
 * Nothing calls the start-up code directly, so retries, cached lists and late answers go through
 * the same paths as in use.
 */
import { assert, test } from 'vitest'
import { conversationKept, keepOnDevice } from '../../practice/device'
import { gid, groupHost } from '../../practice/harness/group-steps'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

const question = { type: 'userMessage', text: '为什么失败？' } as const

test('a start without the host shows what the device keeps, and goes on when the host is back', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '登录超时', items: [question] }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.text('#message-list').includes('为什么失败'))
  // The reload below has only the device to read from, so the conversation must be stored before
  // the host goes.
  await conversationKept(host, 's1')

  host.offline = true
  await app.reload('s1')
  await app.waitFor(() => app.text('#message-list').includes('为什么失败'))
  assert.include(app.text('#connection'), '连接')
  await app.tap('#menu')
  assert.include(app.text('#projects'), '登录超时')

  host.offline = false
  // No 'online' event is sent here: the page has to return by its own retries, which wait 1 s,
  // then 2, 4, 8 and at most 15.
  host.push('s1', 'item/completed', { item: { id: 'a1', type: 'agentMessage', text: '网络太慢' } })
  await app.waitFor(() => app.text('#message-list').includes('网络太慢'))
  await app.waitFor(() => !app.text('#connection'))
  assert.isTrue(app.find('#sidebar').matches('.open'), 'the user keeps what they have opened')
})

test('what has failed while the host was gone says so, and is read again when it is back', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '登录超时' }] })
  host.portal = true
  const app = await openApp(host)
  assert.notInclude(app.text(), '登录超时')
  host.portal = false
  await app.sees('登录超时')
  async function startOffline(...taps: string[]) {
    host.offline = true
    await app.reload()
    for (const target of taps) await app.tap(target)
  }
  const comeBack = () => {
    host.offline = false
    // Starts an unfinished navigation at once, without waiting for the retry timer.
    app.window.dispatchEvent(new Event('online'))
  }
  // Gives the element or null, so one function serves both waits: for the banner to come and to
  // go.
  const failure = () => app.document.querySelector('#group-chat-page > .banner')

  await startOffline('#nav-server')
  await app.sees('连接检测失败')
  comeBack()
  await app.sees('正常', '#server-diagnostics')

  await startOffline('#nav-chat', '#menu', '#history-menu', 'tmux 会话管理')
  await app.sees('重试', '#modal')
  comeBack()
  await app.waitFor(() => !app.text('#modal').includes('重试'))

  await startOffline('#nav-chat', '#menu', '#sidebar-groups')
  await app.waitFor(failure)
  comeBack()
  await app.waitFor(() => !failure())
})

test('damaged values on the device keep nobody from starting', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '登录超时' }] })
  const app = await openApp(host)
  app.close()
  const damaged = ['view', 'unsent:s1:m1', 'chatSize', 'request-diagnostics', 'history-revision:s1']
  for (const key of damaged) localStorage.setItem(key, '{"a":1}')
  sessionStorage.setItem('server-navigation', '{"profileId":"legacy"}')
  // A number has no `projects` array, so the start takes the lists from the host instead.
  await keepOnDevice('navigation', 5)
  await keepOnDevice('conversation:s1', { historyRevision: 9 })
  await keepOnDevice('outbox:s1', 'x')
  await keepOnDevice('details:s1', 1)

  await app.reload()
  await app.tap('#recent-sessions .words')
  await app.send('继续')
  await app.waitFor(() => host.queuedTexts('s1').length, 'the message')
})

test('a start that the host refuses is tried again when the user comes back', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '登录超时' }] })
  // A 403 counts as lasting, unlike 408, 429 or 5xx: no retry timer is set, and the page shows the
  // host's own words.
  host.fail('GET /projects', 403, '访问已被收回')
  const app = await openApp(host)
  await app.tap('会话')
  await app.waitFor(() => app.text('#connection') === '访问已被收回')

  const { setAppForeground } = app.window
  setAppForeground(false)
  setAppForeground(true)
  await app.waitFor(() => app.text('#message-list').includes('登录超时'))
})

test('a start that is tried again leaves alone what was opened over its group chat', async () => {
  const { host } = groupHost()
  const app = await openApp(host, { session: 's1' })
  await conversationKept(host, 's1') // and the lists before it
  host.fail('GET /projects', 503, '服务器繁忙')
  // Keeps the second attempt from finishing before the dialog is open.
  const release = host.hold('GET /sessions')
  await app.reload(`group-${gid}`)
  await app.sees('发布小组', '#group-chat-title')
  await app.waitFor(() => app.find('#connection').textContent, 'the first attempt to fail')
  app.find('#tool-diagnostics').click()

  release()
  await app.waitFor(() => !app.find('#connection').textContent, 'the next attempt')
  // The retry finds its target equal to `openedGroup` and returns; opening the group again would
  // close the dialog.
  assert.isTrue(app.find<HTMLDialogElement>('#modal').open)
})

test('a notification that is tapped while the app starts opens its conversation, not the last one', async () => {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2' }] })
  const release = host.hold('GET /sessions')
  const app = await openApp(host, { session: 's1' })
  // Not awaited, as the lists are still held. Once they arrive, the start sees that another
  // conversation was chosen and leaves s1 unopened.
  void app.window.openSession('s2')
  release()
  await app.sees('s2', '#title')
})
