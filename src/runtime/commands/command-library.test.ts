/*
 * Walks through the library of a Claude session in one go: the tabs, a search, a reload that
 * fails, one that is held and one that is forced, and at last a command taken into the composer.
 * Each step builds on the state that the last one left.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a held reload waits for leave, and a command is found by its alias and put before the draft', async () => {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude' }] })
  const app = await openApp(host, { session: 's1' })
  await app.type('#input', '到预发布')
  await app.tap('#attach')
  await app.tap('#add-skill')
  await app.sees('/fix-issue', '#claude-command-list') // the last row
  // With the last row in place no later batch can still bring this one, so its absence counts.
  assert.notInclude(app.text('#claude-command-list'), '/compact')
  await app.tap('子代理')
  await app.sees('reviewer', '#claude-command-list')
  assert.notInclude(app.text('#claude-command-list'), '/')

  // Spaces and capitals must not matter. The query outlives the change of tab below, where it
  // leaves the row whose alias it is.
  await app.type('#claude-command-search', ' SHIP ')
  await app.sees('暂无匹配项', '#modal')
  host.fail('POST /sessions/s1/commands', 500, '插件目录读不到')
  await app.tap('刷新代理与插件')
  await app.sees('插件目录读不到', '#claude-catalog-error')
  await app.tap('刷新代理与插件')
  await app.sees('刷新已暂停', '#claude-catalog-reload')
  await app.tap('全部')
  await app.tap('#claude-catalog-force')
  await app.waitFor(() => !app.text('#modal').includes('刷新已暂停'))
  assert.deepEqual(host.requests.findLast(({ call }) => call.endsWith('/commands'))?.body, {
    refresh: true,
    scope: 'agents',
    force: true,
  })

  await app.tap('.catalog-row')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '/deploy 到预发布')
  assert.equal(app.document.activeElement?.id, 'input')
})
