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
  await app.type('#pair-code', '000')
  await app.tap('#pair-submit')
  await app.waitFor(() => app.text('#pair-error') === '配对码不正确')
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
  assert.deepEqual(created?.body, { project_id: 'p1', title: 'New conversation', agent: 'codex' })

  await app.tap('#nav-server')
  await app.tap('断开配对')
  await app.sees('配对码', '#modal')
  assert.include(app.text('#server-content'), '已断开配对')
  assert.isEmpty(await keysOnDevice())
  await app.reload()
  await app.sees('还没有连接服务器')
})

test('on a phone too, a session can be begun as soon as the server is paired', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '旧会话' }] })
  const app = await openApp(host, { native: practiceNative(host, { paired: false }) })
  await app.tap('#recent-sessions .command')
  await app.type('#pair-code', '123456')
  await app.tap('#pair-submit')
  await app.sees('旧会话', '#recent-sessions')
  await beginSession(app, 'Codex', 'acme-web')
  await app.tap('#create-session')
  await host.received('POST /sessions')
})
