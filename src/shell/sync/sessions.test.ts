/*
 * Drives the whole app against a practice host and checks what the page shows and which requests
 * went out. The tests force awkward orders of events: a reply or the device's storage is held
 * back, something else happens, and only then is it released. Waiting for a request to be received
 * before the next step is what makes each order certain.
 */
import { assert, test } from 'vitest'
import { addSession } from '../../../practice/connector/world'
import { holdDevice } from '../../../practice/device'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'

const said = (text: string) => [{ type: 'userMessage' as const, text }]

/** As the native part does it after a tap on a notification. */
const show = (app: App, sid: string) => app.window.openSession(sid)

test('however fast one switches, a conversation shows its own messages and draft', async () => {
  const host = startHost({
    sessions: [
      { id: 's1', items: said('第一个会话') },
      { id: 's2', items: said('第二个会话') },
    ],
  })
  const app = await openApp(host, { session: 's2' })
  await app.type('#input', '草稿')
  const release = host.hold('GET /sessions/s1/history')
  // Not awaited, because the history it needs is held until release().
  void show(app, 's1')
  await host.received('GET /sessions/s1/history')
  // Checked while the history is still held: the draft of s2 must leave the field as soon as s1 is
  // chosen.
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '')
  await app.tap('#nav-home')
  await app.tap('#home-all')
  await app.waitFor(() => app.find('#sidebar').matches('.open'), 'all sessions, before this one is there')
  await show(app, 's2')
  // The history of s1 arrives only now, when s2 is open again, and must not be drawn into it.
  release()
  await app.waitFor(() => app.text('#message-list').includes('第二个会话'))
  host.push('s2', 'item/completed', { item: { id: 'a1', type: 'agentMessage', text: '答复' } })
  await app.waitFor(() => app.text('#message-list').includes('答复'))

  assert.notInclude(app.text('#message-list'), '第一个会话')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '草稿')
})

test('a list that arrives late does not take a new session away', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1', width: 1280 })
  const release = host.hold('GET /sessions', 1)
  const late = show(app, 's2')
  await host.received('GET /sessions', 2)
  // Added after the first list was asked for, so that the second show is the one to bring it in.
  // refreshSessions numbers lists when they are requested and drops one that is older than the
  // last applied.
  addSession(host.world, { id: 's2', title: '新会话' })
  await show(app, 's2')
  release()
  await late
  assert.include(app.find('#projects').textContent, '新会话') // the sidebar may still be sliding in

  const releaseNext = host.hold('GET /sessions', 1)
  // Counted before the next show, so that the wait below is for its request and not for an earlier
  // one.
  const asked = host.requests.filter(({ call }) => call === 'GET /sessions').length
  addSession(host.world, { id: 's3' })
  const slow = show(app, 's3')
  await host.received('GET /sessions', asked + 1)
  await app.tap('#nav-home')
  releaseNext()
  await slow
  assert.isTrue(app.find('#home').checkVisibility(), 'nobody is pulled back from where they have gone')
})

test('a conversation outlives a backup that its host is restored from, and says when it has been deleted', async () => {
  const host = startHost({ revision: 5, sessions: [{ id: 's1', items: said('第一句') }] })
  // The device remembers revision 9 while the host stands on 5, as after a restored backup; the
  // messages must appear all the same.
  const app = await openApp(host, { session: 's1', stored: { 'history-revision:s1': 9 } })
  await app.sees('第一句', '#message-list')
  // The revision now falls under an open conversation, and the event that follows must still get
  // through.
  host.change('s1', { history_revision: 2 })
  host.push('s1', 'item/completed', { item: { id: 'a1', type: 'agentMessage', text: '答复' } })
  await app.sees('答复', '#message-list')

  host.world.sessions.delete('s1') // on another device
  await app.sees('此会话不存在或已不可用', '#connection')
  const asked = () => host.requests.filter(({ call }) => call === 'GET /sessions/s1/events').length
  const before = asked()
  await new Promise(resolve => setTimeout(resolve, 1_100)) // longer than the pause between two polls
  // An equal count means that polling has ended for the deleted session.
  assert.equal(asked(), before)
})

test('an answer counts as read once its end was on the screen, here and for the native part', async () => {
  // Eighty paragraphs, so that having the answer's start in view does not mean its end is.
  const answer = { id: 'a1', type: 'agentMessage', text: '很长的回答。\n\n'.repeat(80) }
  const host = startHost({
    sessions: [{ id: 's1', status: 'running', items: said('说明一下') }, { id: 's2' }],
  })
  const native = practiceNative(host)
  const app = await openApp(host, { native, session: 's1' })
  const unread = () => !app.find('#nav-chat-badge').hidden
  // The highest sequence number reported to the native part so far, or 0 before the first report.
  const read = () => Math.max(0, ...native.called('conversationRead').map(([, , seq]) => Number(seq)))
  await app.waitFor(() => read() === host.session('s1').seq)

  // The answer is completed while the chat is out of sight, so it has to count as unread.
  await app.tap('#nav-home')
  host.push('s1', 'item/completed', { item: answer })
  host.endTurn('s1')
  await show(app, 's2')
  await app.tap('#menu') // it asks for the lists
  await app.waitFor(unread)
  // Opening a session scrolls its messages to the bottom, which brings the end of the answer onto
  // the screen.
  await show(app, 's1')
  await app.waitFor(() => !unread())
  assert.equal(read(), host.session('s1').seq)
})

test('a session that opens slowly reads its history once, and nothing is said of the network', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '慢', items: [{ text: '第一条' }] }] })
  const app = await openApp(host)
  const banners: string[] = []
  // Collects each text the banner takes on, so that a warning which appears and vanishes again is
  // caught too.
  const banner = app.find('#connection')
  new app.window.MutationObserver(() => banners.push(banner.textContent ?? '')).observe(banner, {
    childList: true,
  })
  // selectSession reads the cache before it fetches the history, so holding the device's storage
  // keeps the session half open.
  const release = await holdDevice()
  await app.tap('#recent-sessions .row-button')
  await new Promise(resolve => setTimeout(resolve, 400)) // the poll's clock has ticked meanwhile
  release()
  await host.received('GET /sessions/s1/events')

  // A poll that had started during the hold could have fetched the history a second time.
  assert.equal(host.requests.filter(({ call }) => call === 'GET /sessions/s1/history').length, 1)
  assert.deepEqual(banners, [])

  const later = indexedDB.open('vantle-history', 3) // a later version of the app, in another tab
  // IndexedDB lets a higher version open only when the connections to the older one are closed. If
  // the app kept its own, this would never resolve and the test would time out.
  await new Promise(resolve => (later.onsuccess = resolve))
  later.result.close()
})
