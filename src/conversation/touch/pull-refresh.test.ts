/*
 * Pulls the list of sessions in the open drawer by several distances and reads the indicator
 * before and after the finger is lifted.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('the list of sessions is refreshed when it is pulled far enough and let go', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#menu')
  const indicator = app.find('.sidebar-pull-indicator')
  await app.waitFor(() => app.find('#sidebar').getBoundingClientRect().left === 0, 'the drawer')
  // 100 never reaches the 128 that arms the refresh. 130 does, but going back to 80 falls below 90
  // and disarms it, while going back to 100 keeps it.
  const cases: [reach: number, back: number, refreshes: boolean][] = [
    [100, 0, false],
    [130, -50, false],
    [130, -30, true],
  ]
  for (const [reach, back, refreshes] of cases) {
    const finger = await app.press('#sidebar-history')
    await finger.move(0, 20)
    await finger.move(0, reach - 20)
    assert.equal(indicator.textContent, reach < 128 ? '下拉刷新' : '松手刷新')
    await finger.move(0, back)
    // The answer is held back so that the loading text can be seen.
    const release = host.hold('GET /sessions')
    await finger.lift()
    assert.equal(indicator.textContent, refreshes ? '正在刷新…' : '', `${reach}, ${back}`)
    release()
    await app.waitFor(() => indicator.textContent === '')
  }
})
