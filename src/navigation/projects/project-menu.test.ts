/*
 * Archives a project from its menu, checks that it leaves the tree, then shows archived projects
 * and restores it. The last check reads the host's own record, so a change in the page alone
 * wouldn't pass.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('an archived project leaves the tree at once, and can be shown and restored', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1', width: 1280 })
  await app.tap('.project-menu')
  await app.tap('归档项目')
  await app.sees('项目已归档', '#toast')
  assert.notInclude(app.text('#projects'), 'acme-web')

  await app.tap('#history-menu')
  await app.tap('显示已归档')
  await app.tap('.project-menu')
  await app.tap('恢复项目')
  await app.sees('项目已恢复', '#toast')
  assert.notInclude(app.text('#projects'), '已归档')
  assert.equal(host.world.projects[0]!.archived, 0)
})
