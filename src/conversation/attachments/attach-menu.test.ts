/*
 * Adds a link and a skill through the attach menu and checks the message that reaches the host,
 * with a wrong address and a failed skill list on the way.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a link and a skill go with the message', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#attach')
  await app.tap('#add-link')
  // The first has no scheme and the second has one that is neither http nor https.
  for (const wrong of ['example.com', 'ftp://example.com/']) {
    await app.type('#link-url', wrong)
    await app.tap('#save-link')
    assert.include(app.text('#modal-body'), '请输入 HTTP 或 HTTPS 链接', wrong)
  }
  await app.type('#link-url', ' https://example.com:8443/a ')
  await app.tap('#save-link')
  // The chip shows the bare host name. The body below carries the whole address, port included,
  // without the spaces around it.
  assert.equal(app.text('#attachments').trim(), 'example.com')

  host.fail('POST /sessions/s1/skills', 503, '代理正在启动')
  await app.tap('#attach')
  await app.tap('#add-skill')
  await app.tap('重试')
  await app.waitFor(() => app.text('#modal-body').includes('release-notes'))
  assert.notInclude(app.text('#modal-body'), 'old-release') // it is switched off
  await app.tap('release-notes')
  await app.tap('#send')
  await host.received('POST /sessions/s1/queue')

  const { body } = host.requests.find(({ call }) => call === 'POST /sessions/s1/queue') ?? {}
  assert.deepEqual(body.links, ['https://example.com:8443/a'])
  assert.deepEqual(body.skills, [
    { name: 'release-notes', path: '/srv/apps/acme-web/.agents/skills/release-notes/SKILL.md' },
  ])
})
