/*
 * Checks the sidebar's block of native threads in the running app: how many are counted and shown,
 * when the host is asked again, and what survives a failed search or a reload. The second test
 * follows the way from an outdated connector to its setup page.
 */
import { assert, test } from 'vitest'
import { madeUpThread } from '../../../practice/connector/threads/threads'
import { moduleOf } from '../../../practice/harness/modules'
import { requestsOf, textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'
import type * as Threads from './native-threads'

test('the tree shows the threads that no session has, and keeps them when a later search brings none', async () => {
  const shop = { id: 'shop', name: '商城', position: 1 }
  const host = startHost({
    projects: [{ id: 'p1', name: 'handbook', path: '/home/deploy/handbook', agent: 'claude' }],
    sessions: [{ id: 's1', agent: 'claude', thread_id: 'taken' }],
    threads: [
      madeUpThread('taken'),
      madeUpThread('loose'),
      ...Array.from({ length: 45 }, (_, index) => madeUpThread(`t${index}`, { nativeProject: shop })),
    ],
  })
  const app = await openApp(host, { session: 's1', width: 1280 })
  // The module as the app has loaded it, so the calls below work on the same store as the sidebar.
  const threads = await moduleOf<typeof Threads>(app, '/src/navigation/threads/native-threads.ts')
  const rows = () => textsOf(app, '.native-thread b')
  // Of the 47 threads 40 are kept. The one that session s1 has taken is among them, which leaves
  // 39, and the plus tells that the host has more.
  await app.sees('39+', '.native-records > .tree-heading')
  // The shop has position 1, and threads without a project come after it.
  assert.deepEqual(textsOf(app, '.native-project-group .tree-toggle > span'), ['商城', '未分类'])
  assert.lengthOf(rows(), 12)
  await app.type('#session-search', 'LOOSE')
  await app.waitFor(() => rows().join() === '会话 loose', 'the one that is searched for')
  // The block belongs to the filter "all", so the whole Codex group goes with it here.
  await app.tap('#session-filters [data-filter=active]')
  assert.notInclude(app.text('#projects'), 'Codex')
  await app.tap('#session-filters [data-filter=all]')

  // A good result is fresh for a minute, an unfinished one is due by itself, also without a drawer.
  await threads.refreshNativeRecent()
  assert.lengthOf(requestsOf(host, 'GET /native-codex/recent'), 1)
  host.world.outdated = true
  // An empty, unfinished result keeps the old threads but is due again after two seconds. That
  // next search meets the outdated host and brings the notice.
  threads.updateNativeRecent('legacy', { data: [], loading: true })
  assert.include(app.text('.native-records'), '正在读取')
  await app.sees('请更新此服务器的连接服务以自动发现原生会话', '.native-records')
  assert.deepEqual(rows(), ['会话 loose'])

  // The failed search was not put into the cache, so the reload still finds the last good threads.
  await app.reload('s1')
  await app.sees('会话 loose', '.native-records')
})

test('a connector that is too old to find threads leads to its update', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  host.world.outdated = true
  // The update is offered only where the native shell can set up a server, hence the practice one.
  const app = await openApp(host, { native: practiceNative(host), session: 's1' })
  await app.tap('#menu')
  await app.tap('更新连接服务')
  await app.waitFor(() => app.find('#setup-back'))
  assert.isFalse(app.find('#sidebar').classList.contains('open'))
  await app.sees('连接', '#server-page .segmented [aria-pressed="true"]')
})
