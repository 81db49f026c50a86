/*
 * Drives the whole sidebar in one long scenario: a started host serves one running session, one
 * other live session and one whose tmux is gone, and each step waits until the titles in the list
 * are the wanted ones in the wanted order. The steps build on each other, since folds, star,
 * filter and search text carry over from one to the next.
 */
import { assert, test } from 'vitest'
import { textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('the tree is searched, filtered and folded, and a restart keeps folds and stars', async () => {
  const host = startHost({
    sessions: [
      { id: 's1', title: '登录超时', status: 'running' },
      { id: 's2', title: '写报告' },
      { id: 's3', title: '旧会话', tmux_alive: false },
    ],
  })
  const app = await openApp(host, { session: 's2', width: 1280 })
  const titles = () => textsOf(app, '.session-row b')
  const shows = (...wanted: string[]) => app.waitFor(() => titles().join() === wanted.join(), wanted.join())
  const star = () => app.find('.session-row[data-id="s2"] ~ .favorite')
  await shows('登录超时', '写报告') // what has ended is folded away
  assert.lengthOf(app.document.querySelectorAll('.session-row[data-id="s1"] .running'), 1)

  await app.tap(star())
  await shows('写报告', '登录超时')
  const list = app.find('#sidebar-history')
  // The list is made lower than its rows so that it can hold a scroll position; the search must
  // then bring it back to the top.
  list.style.maxHeight = '90px'
  list.scrollTop = 90
  await app.type('#session-search', '登录')
  await shows('登录超时')
  await app.waitFor(() => list.scrollTop === 0, 'the first hit')
  list.style.maxHeight = ''
  await app.type('#session-search', '没有')
  await app.sees('暂无会话', '#projects')
  await app.type('#session-search', '')
  await app.tap(app.find('#session-filters [data-filter=active]'))
  await shows('登录超时')
  // The active filter finds nothing in this group, so the tap shows its effect only when the
  // filter is off again.
  await app.tap('未连接会话')
  await app.tap(app.find('#session-filters [data-filter=all]'))
  await shows('写报告', '登录超时', '旧会话')
  await app.tap('.project-title > .tree-toggle')
  await shows('旧会话')
  // With the project already folded, folding this group as well leaves no title in view.
  await app.tap('未连接会话')
  await shows()
  await app.tap(app.find('#session-filters [data-filter=active]')) // like the search, it opens what it finds
  await shows('登录超时')
  await app.tap(app.find('#session-filters [data-filter=all]'))
  await shows()
  await app.type('#session-search', '会话')
  await shows('旧会话')
  await app.type('#session-search', '登录')
  await shows('登录超时')
  await app.type('#session-search', '')
  await shows()
  await app.tap('未连接会话')
  await shows('旧会话')

  // Before the restart the project is folded and the group of ended sessions open, and both must
  // come back that way.
  await app.reload('s2')
  await shows('旧会话')
  await app.tap('.project-title > .tree-toggle')
  await shows('写报告', '登录超时', '旧会话')
  assert.equal(star().ariaPressed, 'true')
})
