/*
 * Lets two tabs of a native app, which share one storage, change different drafts and favorites in
 * turn, and reloads the first tab to see what was kept.
 */
import { assert, test } from 'vitest'
import type { Frame } from '../../../practice/harness/frame'
import { gid, groupHost } from '../../../practice/harness/group-steps'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

const typed = (tab: Frame, field = '#input') => tab.find<HTMLTextAreaElement>(field).value
const star = (id: string) => `.recent [data-id="${id}"] + .end .favorite`

test('of two tabs each stores what it has changed: nothing is lost, and what was sent stays sent', async () => {
  const { host } = groupHost()
  const app = await openApp(host, { native: practiceNative(host), session: 's1' })
  await app.type('#input', '写到一半')
  await app.reload('s1')
  const other = await app.openTab('s1')
  assert.equal(typed(other), '写到一半')
  // The other tab still holds '写到一半' for s1, exactly as it read it. When it stores its drafts
  // later, that text counts as unchanged, so the storage decides, and there s1 is gone.
  await app.send('写完了')

  await other.window.openSession('s2')
  await other.type('#input', '另一件事')
  await other.window.openSession(`group-${gid}`)
  await other.type('#group-text', '群里的话')
  await other.tap('#nav-home')
  await other.tap(star('s2'))
  other.close()
  await app.tap('#nav-home')
  // This tab stores its star after the other tab has stored one for s2, and both must remain.
  await app.tap(star('s1'))

  await app.reload('s1')
  assert.equal(typed(app), '')
  await app.window.openSession('s2')
  assert.equal(typed(app), '另一件事')
  await app.window.openSession(`group-${gid}`)
  await app.waitFor(() => typed(app, '#group-text') === '群里的话')
  await app.tap('#nav-home')
  await app.waitFor(() => app.document.querySelectorAll('.recent .favorite.selected').length === 2)
})
