/*
 * Checks the thread list at its two delicate points. Further pages must leave the row being read
 * where it is, though rows are added above it and the earliest are dropped; and a late answer to
 * an older query must not replace the newer one.
 */
import { assert, test } from 'vitest'
import { madeUpThread } from '../../../practice/connector/threads/threads'
import { requestsOf, textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

const listing = 'GET /native-codex/threads'

test('the list pages without moving the reader, and shows only the answer to the last search', async () => {
  // Neighbouring threads alternate between two projects, so each further page adds rows to both
  // folders, also above the reader.
  const threads = Array.from({ length: 260 }, (_, index) =>
    madeUpThread(`t${index}`, { nativeProject: { id: `p${index % 2}`, name: `项目 ${index % 2}` } }),
  )
  const host = startHost({ sessions: [{ id: 's1' }], threads })
  const app = await openApp(host, { session: 's1', width: 1280 })
  const count = () => app.document.querySelectorAll('.thread-row').length
  const body = app.find('#modal-body')
  host.fail(listing, 503, '暂时读不到')
  await app.tap('查看全部原生会话')
  await app.sees('暂时读不到', '#native-list-error')
  await app.tap('重试')

  for (let page = 1; page <= 4; page++) {
    const last = await app.waitFor(() => app.find(`.thread-row[data-id="t${page * 50 - 1}"]`))
    const release = host.hold(listing, 1)
    body.scrollTop = body.scrollHeight
    // The failed first reading and its retry make two requests before the first further page.
    await host.received(listing, page + 2)
    const { top } = last.getBoundingClientRect()
    release()
    await app.waitFor(() => app.find(`.thread-row[data-id="t${page * 50 + 49}"]`))
    assert.closeTo(last.getBoundingClientRect().top, top, 1)
  }
  // Five pages of 50 were read, but 200 rows are kept, so t0 to t49 are gone.
  assert.equal(count(), 200)
  assert.isNull(app.document.querySelector('.thread-row[data-id="t49"]'))

  const release = host.hold(listing, 1)
  await app.tap('#native-refresh')
  await app.type('#native-search', 't2')
  // Typed before the pause for the first text is over, so "t2" is never sent; the spaces are
  // trimmed.
  await app.type('#native-search', ' t259 ')
  await app.sees('会话 t259', '#native-thread-list')
  release()
  await app.tap('#native-thread-list .tree-toggle')
  await app.tap('#native-thread-list .tree-toggle')
  assert.deepEqual(textsOf(app, '.thread-row b'), ['会话 t259'])
  const searches = requestsOf(host, listing).map(({ query }) => query.get('search'))
  assert.deepEqual(searches.slice(-2), ['', 't259'])
})
