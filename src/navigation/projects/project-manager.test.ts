/*
 * Drives the project manager through the opened app against a practice host. One test leaves a
 * long, searched and scrolled list and comes back to it; the other connects a project whose folder
 * needs consent and follows it into a new session. Both check the requests the host received as
 * well as what the page shows.
 */
import { assert, test } from 'vitest'
import { type HostThread, madeUpThread } from '../../../practice/connector/threads/threads'
import { bodiesOf, requestsOf, textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

async function openManager(threads: HostThread[]) {
  const host = startHost({ sessions: [], threads })
  const app = await openApp(host)
  await app.tap('#home-projects')
  await app.choose('#home-session-agent', 'Codex')
  await app.tap('#home-session-next')
  return { host, app }
}

test("the way back from a project's threads finds search, paging and place as they were", async () => {
  const { host, app } = await openManager(
    Array.from({ length: 89 }, (_, index) => madeUpThread(`try-${index}`)),
  )
  const rows = () => textsOf(app, '.agent-project').length
  // The first read brings 60 entries, though 40 rows are drawn at a time. The capitals typed next
  // must still match lower-case names.
  await app.sees('60 个项目', '#manager-count')
  await app.type('#manager-search', 'TRY-')
  assert.equal(rows(), 40)
  const body = app.find('#modal-body')
  // This takes several scrolls: one raises the limit from 40 to 80, one reads the second page, and
  // another raises the limit to 120, enough for the 89 matches.
  await app.waitFor(() => {
    body.scrollTop = body.scrollHeight
    return rows() === 89
  })
  // The count covers the rows held, including one that the search leaves out.
  assert.equal(app.text('#manager-count'), '90 个项目')

  await app.tap('[data-id="cwd:/srv/apps/try-50"] .manager-threads')
  await app.sees('会话 try-50', '#native-thread-list')
  assert.lengthOf(textsOf(app, '.thread-row'), 1)
  await app.tap('#management-page-back')
  await app.sees('项目管理', '#modal-title')
  const { top, bottom } = app.find('[data-id="cwd:/srv/apps/try-50"]').getBoundingClientRect()
  assert.isTrue(top > 0 && bottom < 900, 'the row is in view again')
  assert.deepEqual([app.find<HTMLInputElement>('#manager-search').value, rows()], ['TRY-', 89])
  // Two reads for two pages: the way back asked for nothing again.
  assert.lengthOf(requestsOf(host, 'GET /agent-projects'), 2)
})

test('a session in an unknown project connects it first, with consent where the host asks for it', async () => {
  const nativeProject = { id: 'own', name: 'crm' }
  const { host, app } = await openManager([
    madeUpThread('t1', { cwd: '/mnt/crm', outside: true, nativeProject }),
    madeUpThread('t2', { cwd: '/srv/apps/crm', nativeProject }),
  ])
  await app.tap('#manager-add-project')
  await app.type('#project-name', 'demo')
  await app.type('#project-path', '/srv/apps')
  assert.isTrue(app.find<HTMLSelectElement>('#project-agent').disabled)
  await app.tap('#create-project')
  await app.sees('/srv/apps/demo', '#manager-projects')
  assert.isTrue(bodiesOf(host, 'POST /projects')[0].sync_native)

  await app.tap('[data-id="own"] .manager-new')
  await app.tap('#manager-connect')
  await app.sees('不在允许的项目根目录内', '#form-error')
  // Moving to another folder and back clears the error, and leaves the tick to be given anew.
  for (const root of ['/srv/apps/crm', '/mnt/crm']) await app.choose('#manager-session-root', root)
  assert.equal(app.text('#form-error'), '')
  await app.tap('允许使用此项目目录')
  await app.tap('#manager-connect')
  await app.tap('#create-session')
  await host.received('POST /sessions')
  const asked = { agent: 'codex', project_id: 'own', root: '/mnt/crm', thread_id: 't1' }
  // Same folder and thread both times; the second request differs by its `confirmed_cwd`.
  assert.deepEqual(bodiesOf(host, 'POST /agent-projects/connect'), [
    { ...asked, confirmed_cwd: '' },
    { ...asked, confirmed_cwd: '/mnt/crm' },
  ])
  assert.equal(bodiesOf(host, 'POST /sessions')[0].native_project_id, 'own')
})
