/*
 * Creates sessions through the dialog while the host fails in different ways: the roles can't be
 * read, an answer has no id, a reply is held or lost, and the lists are down. It then compares the
 * request bodies and the histories that were read.
 */
import { assert, test } from 'vitest'
import { beginSession } from '../../practice/harness/server-steps'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

test('roles are a help and no condition, and a session that nobody waits for is not opened', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '旧会话' }] })
  host.world.projects = [{ id: 'p1', name: 'data-import', path: '/srv/data-import', agent: 'claude' }]
  const app = await openApp(host)
  host.fail('GET /projects/p1/claude-agents', 500, '角色列表暂不可用')

  await beginSession(app, 'Claude Code', 'data-import')
  await app.waitFor(() => app.text('#modal').includes('角色列表暂不可用'))
  await app.type('#new-title', ' 导入 ')
  host.fail('POST /sessions', 200) // an answer that names no session
  await app.tap('#create-session')
  await app.sees('创建结果未确认', '#form-error')
  // The reply is held until the dialog is closed, so the session comes into being when nobody
  // waits for it any more.
  const release = host.hold('POST /sessions')
  await app.tap('#create-session')
  await host.received('POST /sessions', 2)
  await app.tap('#close-modal')
  release()
  await beginSession(app, 'Claude Code', 'data-import')
  await app.type('#new-title', '核对')
  // The host gets this request but its answer doesn't arrive, and the session must still open.
  host.loseReply('POST /sessions')
  await app.tap('#create-session')
  await app.sees('核对', '#title')
  await app.tap('#nav-home')
  await beginSession(app, 'Claude Code', 'data-import')
  await app.tap('会话角色：原生默认角色')
  await app.tap('code-reviewer')
  host.fail('GET /sessions', 503, '列表暂不可用', 99) // it opens all the same
  await app.tap('#create-session')
  await app.waitFor(() => app.text('#subtitle').includes('code-reviewer'))

  const created = host.requests.filter(({ call }) => call === 'POST /sessions').map(({ body }) => body)
  // The first of the four requests was the one answered without a session, so the comparison
  // starts at the second.
  assert.deepEqual(created.slice(1), [
    { project_id: 'p1', title: '导入', agent: 'claude', claude_agent: '' },
    { project_id: 'p1', title: '核对', agent: 'claude', claude_agent: '' },
    { project_id: 'p1', title: 'New conversation', agent: 'claude', claude_agent: 'code-reviewer' },
  ])
  // The set holds distinct calls, so reading the same history twice counts once.
  const histories = () =>
    new Set(host.requests.map(({ call }) => call).filter(call => call.endsWith('/history')))
  await app.waitFor(() => histories().size, 'the history of the open session')
  assert.equal(histories().size, 1)
})
