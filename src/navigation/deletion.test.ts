/*
 * Deletes projects and sessions through the app and checks that neither the page nor the device
 * keeps anything of them. The tests cover unsent words in a deleted project, an old list that
 * arrives after a deletion, and deletions whose replies are lost. For this the practice host
 * refuses, holds back or loses chosen replies. What is shown and stored is then compared with the
 * requests that the host received.
 */
import { assert, expect, test } from 'vitest'
import { conversationKept, holdDevice, keysOnDevice } from '../../practice/device'
import { dialogClosed, openSessionMenu, requestsOf, textsOf } from '../../practice/harness/navigation-steps'
import { tapAt } from '../../practice/harness/touches'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

test('nothing of a deleted project is left after a reload, not even what was unsent', async () => {
  const host = startHost({
    projects: [
      { id: 'p1', name: 'acme-web', path: '/srv/apps/acme-web' },
      { id: 'p2', name: 'billing', path: '/srv/apps/billing' },
    ],
    sessions: [
      { id: 'doomed', items: [{ text: '旧的回答' }] },
      { id: 'kept', project_id: 'p2' },
    ],
  })
  const app = await openApp(host, { session: 'doomed', width: 1280 })
  // The conversation must be on the device first, or the later search for its traces would prove
  // nothing.
  await conversationKept(host, 'doomed')
  // The host goes on refusing, so the message stays queued as unsent and has to be cleared with
  // the rest.
  host.fail('POST /sessions/doomed/queue', 503, '稍后再试', 99)
  await app.send('没发出去的话')
  await host.received('POST /sessions/doomed/queue')
  await app.type('#input', '没写完的话')
  await app.tap('#quick-web-search')
  // Stars the session, which leaves one more trace to be removed.
  await app.tap('.session-row[data-id="doomed"] ~ .favorite')

  await app.tap('.project-menu')
  await app.tap('删除项目')
  await app.sees('acme-web', '#modal .facts b')
  // A refused deletion must leave the device as it was; the draft that is still in the input shows
  // this.
  host.fail('DELETE /projects/p1', 409, '项目正在使用')
  await app.tap('确认删除')
  await app.sees('项目正在使用', '#form-error')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '没写完的话')
  await app.tap('确认删除')
  await dialogClosed(app)
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '')
  assert.notInclude(app.text('#app'), 'doomed')

  // The database is cleared in the background.
  await expect.poll(async () => String(await keysOnDevice()), { timeout: 40_000 }).not.toContain('doomed')
  // Counted before the reload. The same number afterwards shows that the new page did not send the
  // deleted session's message again.
  const submissions = requestsOf(host, 'POST /sessions/doomed/queue').length
  await app.reload('kept')
  // Searches both web storages as well as the device's keys, leaving out entries whose key
  // mentions diagnostics.
  const stored = Object.entries({ ...localStorage, ...sessionStorage }).filter(
    ([key]) => !/diagnostics/.test(key),
  )
  const kept = [...stored, ...(await keysOnDevice())].map(String)
  assert.deepEqual(
    kept.filter(entry => /doomed|没发出去|没写完/.test(entry)),
    [],
  )
  assert.lengthOf(requestsOf(host, 'POST /sessions/doomed/queue'), submissions)
})

test('a hurried second tap deletes nothing, and a list that crosses a deletion does not bring the session back', async () => {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2' }] })
  const native = practiceNative(host)
  const app = await openApp(host, { native, session: 's1', stored: { reduceMotion: true } })
  // This list is asked for before the deletion and answered after it, so it still names `s2`.
  const releaseOld = host.hold('GET /sessions', 1)
  await app.tap('#menu') // it asks for the lists
  await openSessionMenu(app, 's2')
  app.window.addEventListener('animationstart', event => {
    const appeared = event.target as Element
    if (appeared.matches('.primary')) appeared.getAnimations()[0]!.pause() // nobody has read the question yet
  })
  await app.tap('删除会话')
  const confirm = await app.waitFor(() => app.find('.danger.primary'))
  assert.equal(app.text('#modal .facts'), 's2')
  const { right, top } = confirm.getBoundingClientRect()
  // With the button's animation paused, a tap on its corner must not reach the host.
  await tapAt(app.window, right - 8, top + 8) // too far from the first for a double tap
  assert.isEmpty(requestsOf(host, 'DELETE /sessions/s2'))
  const guard = confirm.getAnimations()[0]!
  assert.equal(guard.effect!.getComputedTiming().duration, 700, 'also where motion is reduced')
  // Ends the guard at once instead of waiting 700 ms; from here on the button takes the tap.
  guard.finish()
  await app.tap('确认删除')
  await dialogClosed(app)

  const asked = requestsOf(host, 'GET /sessions').length
  host.hold('GET /sessions') // no newer list covers up what the old one does
  releaseOld()
  // Waits for the request that follows the old list. As its reply is held, the rows checked next
  // are what the old list left.
  await host.received('GET /sessions', asked + 1)
  assert.deepEqual(textsOf(app, '.session-row b'), ['s1'])
  assert.deepInclude(native.called('conversationRead'), ['phone', 's2', Number.MAX_SAFE_INTEGER])
})

test('a deletion whose reply was lost ends at the next try, and a reload does not cut its clean-up off', async () => {
  const host = startHost({
    sessions: [{ id: 'doomed', items: [{ text: '旧的回答' }] }, { id: 'gone' }, { id: 'kept' }],
  })
  const app = await openApp(host, { session: 'doomed', width: 1280 })
  await conversationKept(host, 'doomed')
  await openSessionMenu(app, 'gone')
  await app.tap('删除会话')
  // The session goes, but the app sees a failure. The lists read next must drop its row although
  // the question is still open.
  host.loseReply('DELETE /sessions/gone')
  await app.tap('确认删除')
  await app.waitFor(() => app.text('#form-error'), 'the failure')
  host.push('doomed', 'session/configured') // upon which the lists are read
  await app.waitFor(() => !textsOf(app, '.session-row b').includes('gone'))
  await app.tap('取消')
  await dialogClosed(app)

  await openSessionMenu(app, 'doomed')
  await app.tap('删除会话')
  // A 404 alone does not prove a deletion: while the lists still name the session, the error has
  // to be shown.
  host.fail('DELETE /sessions/doomed', 404, '没有这个接口') // from an older connector, which still lists it
  await app.tap('确认删除')
  await app.sees('没有这个接口', '#form-error')
  // This second try loses its reply, so the third finds the session already gone and must still
  // end as a success.
  host.loseReply('DELETE /sessions/doomed')
  await app.tap('确认删除')
  await host.received('DELETE /sessions/doomed', 2)

  // Holds the device so that the clean-up is still pending when the page is reloaded.
  const releaseDevice = await holdDevice()
  await app.tap('确认删除')
  await app.sees('会话已删除', '#toast')
  const restarted = app.reload('kept')
  // The toast vanishes with the old page. Releasing the device only now leaves the clean-up to be
  // finished after the reload has begun.
  await app.waitFor(() => !app.text('#toast').includes('会话已删除'), 'the new page')
  releaseDevice()
  await restarted
  await expect.poll(async () => String(await keysOnDevice()), { timeout: 40_000 }).not.toContain('doomed')
})
