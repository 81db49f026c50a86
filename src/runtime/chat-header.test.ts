/*
 * Drives the app against a practice host and checks what surrounds the conversation: the choice
 * between stop and send, the end of a turn, redraws without effect, and the subtitle without a
 * session. The host is changed behind the page's back, and the tests wait until the page shows it.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

test('while the agent works, an empty composer stops it and a written one queues', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  const app = await openApp(host, { session: 's1' })
  // Lists the buttons that can be seen, so one comparison also proves that the other is hidden;
  // both at once would give "#stop,#send".
  const offers = () =>
    ['#stop', '#send'].filter(button => app.document.querySelector(button)?.checkVisibility()).join()

  await app.waitFor(() => offers() === '#stop')
  assert.equal(app.text('#activity-label'), '正在思考')
  await app.type('#input', '再')
  assert.equal(offers(), '#send')
  assert.equal(app.find('#send').title, '加入消息队列')
  await app.type('#input', '')
  assert.equal(offers(), '#stop')

  const stop = 'POST /sessions/s1/interrupt'
  host.hold(stop, 1) // the host has ended the turn, and its answer never comes
  await app.tap('#stop')
  await app.waitFor(() => offers() === '#send')
  // A new turn must bring the stop button back, although the request that stopped the last one is
  // still unanswered.
  host.change('s1', { status: 'running', turn_id: 'next' })
  await app.waitFor(() => offers() === '#stop')

  // The title changes along with the turn, so that seeing it later proves that the page has read
  // the new record.
  host.change('s1', { status: 'running', turn_id: 'after next', title: '下一轮' })
  // Nothing is awaited since the change, so the page still asks to stop the turn "next", and the
  // newer one must go on running.
  app.find('#stop').click() // before the page can have heard of it
  await app.sees('任务已经结束或切换', '#toast')
  assert.equal(host.session('s1').state.status, 'running')
  await app.sees('下一轮', '#title')
  await app.tap('#stop')
  await app.waitFor(() => offers() === '#send')
  assert.match(app.text('#activity'), /^已中断\s+已用时 \d+秒$/)
  // The composer is empty, so the send button is back but can't be used.
  assert.isTrue(app.find<HTMLButtonElement>('#send').disabled)

  app.find('#quick-compact').click()
  await app.sees('已开始整理上下文', '#toast')
})

test('the controls believe the event that ends a turn, whatever the record still says', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.find('#stop').checkVisibility(), 'a running turn')
  const { turn_id: id } = host.session('s1').state

  host.push('s1', 'turn/completed', { turn: { id, status: 'completed' } })
  // The same turn id is what makes this record outdated; a new id would count as a new turn, as in
  // the test above.
  host.change('s1', { status: 'running', turn_id: id })
  await app.waitFor(() => !app.find('#stop').checkVisibility(), 'the end of the turn')

  assert.include(app.text('#activity'), '已完成')
  assert.equal(host.session('s1').state.status, 'running')
})

test('drawing again what has not changed writes nothing into the page', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', queue: ['甲'] }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.text('#queue-count') === '1')
  const changes: MutationRecord[] = []
  const observer = new app.window.MutationObserver(records => changes.push(...records))
  const whole = { subtree: true, childList: true, attributes: true, characterData: true }
  for (const part of ['.topbar', '.composer']) observer.observe(app.find(part), whole)

  // Waits for more than two further requests, so that redraws have had their chance before silence
  // is taken as proof.
  const before = host.requests.length
  await app.waitFor(() => host.requests.length > before + 2, 'two more rounds of the poll')

  // Compares ids and attribute names instead of a count: a failure then tells which element was
  // written.
  assert.deepEqual(
    changes.map(({ target, attributeName }) => [(target as Element).id, attributeName]),
    [],
  )
})

test('without a session the top bar names the server', async () => {
  const host = startHost({ sessions: [] })
  const app = await openApp(host, {
    native: practiceNative(host, { server: { name: '构建机' } }),
  })
  await app.tap('#nav-chat')
  await app.sees('构建机 · phone.invalid', '#subtitle')
})
