/*
 * Plays pairing from the user's side, in a browser and with a practice native part. The tests
 * follow a first pairing and its undoing, unsent work across a change of pairing, a phone, and a
 * desktop with several windows. They judge by what the page shows, by what the host received and
 * by what is left on the device.
 */
import { assert, test } from 'vitest'
import { keysOnDevice } from '../../practice/device'
import { beginSession } from '../../practice/harness/server-steps'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

test('a newcomer with the pairing code gets to an answer, and unpairing leaves nothing of it on the device', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '旧会话' }] })
  const app = await openApp(host, { paired: false })

  await app.tap('连接服务器')
  // A wrong code must leave the form open with its message, so that the next attempt goes on in
  // the same field.
  await app.type('#pair-code', '000')
  await app.tap('#pair-submit')
  await app.waitFor(() => app.text('#pair-error') === '配对码不正确')
  // The spaces check that the form trims the code before sending it.
  await app.type('#pair-code', ' 123456 ')
  await app.tap('#pair-submit')
  await app.waitFor(() => app.text('#recent-sessions').includes('旧会话'))

  await beginSession(app, 'Codex', 'acme-web')
  await app.tap('#create-session')
  await app.waitFor(() => app.find('#input').checkVisibility(), 'the composer')
  await app.send('你好')
  await app.waitFor(() => app.text('#message-list').includes('收到：你好'))

  assert.isFalse(app.find<HTMLDialogElement>('#modal').open)
  const created = host.requests.find(({ call }) => call === 'POST /sessions')
  // The title was left blank, so the default one is sent, and a Codex session carries no
  // `claude_agent` at all.
  assert.deepEqual(created?.body, { project_id: 'p1', title: 'New conversation', agent: 'codex' })

  await app.tap('#nav-server')
  await app.tap('断开配对')
  await app.sees('配对码', '#modal')
  assert.include(app.text('#server-content'), '已断开配对')
  // The keys are checked before the reload, and the reload then proves that the page can't find
  // its way back to the server.
  assert.isEmpty(await keysOnDevice())
  await app.reload()
  await app.sees('还没有连接服务器')
})

test('after a new pairing nothing goes on that was begun before it', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', queue: ['甲'] }, { id: 's2' }] })
  const app = await openApp(host, { session: 's1' })
  // From here on each IndexedDB transaction in this window throws, so the app has to manage
  // without that store.
  app.window.IDBDatabase.prototype.transaction = () => {
    throw new Error('closed')
  }
  await app.tap('#quick-queue')
  await app.tap('.queue-edit')
  await app.waitFor(() => app.find<HTMLTextAreaElement>('#input').value === '甲')
  // The host can't be reached while the message to s2 is sent, so it is still undelivered when the
  // pairing ends.
  host.offline = true
  await app.window.openSession('s2')
  await app.send('没发出去')
  await app.tap('#nav-server')
  await app.tap('断开配对')
  host.offline = false
  await app.type('#pair-code', '123456')
  await app.tap('#pair-submit')
  await app.sees('正常')
  assert.include(app.text('#server-diagnostics'), '181.4 GB / 480.0 GB')

  await app.window.openSession('s1')
  await app.send('新的')
  await app.waitFor(() => host.queuedTexts('s1').includes('新的'))
  // The edit of '甲' was begun before the unpairing and never finished, so the entry still stands
  // first, with the new message behind it.
  assert.deepEqual(host.queuedTexts('s1'), ['甲', '新的'])
  // The message that was stuck offline must not reach s2 under the new pairing.
  assert.isEmpty(host.queuedTexts('s2'))
})

test('on a phone too, a session can be begun as soon as the server is paired', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '旧会话' }] })
  // The native part starts without a pairing, so the code takes the native route and not the
  // browser's own request.
  const app = await openApp(host, { native: practiceNative(host, { paired: false }) })
  await app.tap('#recent-sessions .command')
  await app.type('#pair-code', '123456')
  await app.tap('#pair-submit')
  await app.sees('旧会话', '#recent-sessions')
  await beginSession(app, 'Codex', 'acme-web')
  await app.tap('#create-session')
  await host.received('POST /sessions')
})

test('a window pairs its own server, though another one has gone on to the next', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '旧会话' }] })
  const native = practiceNative(host, { desktop: true, paired: false, servers: [{ id: 'b' }] })
  const app = await openApp(host, { native })
  await app.tap('#recent-sessions .command')
  await app.type('#pair-code', '123456')
  // Stands for another window that switches the shared native part to 'b' while this window's form
  // is already filled in.
  app.window.Native!.profiles!('another window', 'activate', JSON.stringify({ id: 'b' }))
  await app.waitFor(() => native.profileId === 'b')
  await app.tap('#pair-submit')
  await app.sees('旧会话', '#recent-sessions')
  // The native part is back on this window's server, and one load shows that the page was not
  // reloaded on the way.
  assert.deepEqual([native.profileId, app.loads], ['phone', 1])
})
