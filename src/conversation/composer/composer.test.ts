/*
 * Checks that messages, edits and drafts survive lost replies, a dead network, reloads and a
 * change of session. Each test opens the app against a practice host, disturbs chosen requests,
 * and then compares the host's queue with what the page shows. The order matters: a request must
 * be held or delayed before the step that triggers it.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a message whose receipt is lost is shown at once and reaches the agent once', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  host.loseReply('POST /sessions/s1/queue') // the host has the message, and the phone doesn't know it
  // While the events are held, the host can't report the message, so the row checked below has to
  // come from the app's own record.
  const release = host.hold('GET /sessions/s1/events')

  await app.send('运行测试')
  assert.include(app.text('#message-list'), '运行测试')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '')
  // The second request is the app's repetition after the lost reply. The host must still list the
  // text once.
  await host.received('POST /sessions/s1/queue', 2)
  release()
  await app.waitFor(() => app.document.querySelector('.message.assistant'), 'the answer')

  assert.deepEqual(host.queuedTexts('s1'), ['运行测试'])
  assert.equal(app.document.querySelectorAll('.message.user').length, 1)
  assert.notInclude(app.text('#message-list'), '消息可能还没发出去')
})

test('requests that died with the network hold up nothing once it is back', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  const polls = host.requests.filter(({ call }) => call === 'GET /sessions/s1/events').length
  host.delay('GET /sessions/s1/events', 60_000)
  // Waiting for one poll more than were counted makes sure that a slow one is under way before
  // anything is sent.
  await host.received('GET /sessions/s1/events', polls + 1)
  host.delay('POST /sessions/s1/queue', 60_000)
  await app.send('运行测试')
  await app.send('再看日志')
  await host.received('POST /sessions/s1/queue')

  // The slow requests are still open at this point, and both answers have to arrive without
  // waiting for them.
  app.window.dispatchEvent(new Event('online'))
  await app.waitFor(() => app.document.querySelectorAll('.message.assistant').length === 2, 'both answers')

  assert.deepEqual(host.queuedTexts('s1'), ['运行测试', '再看日志'])
  assert.equal(app.document.querySelectorAll('.message.user').length, 2)
})

test('in a tunnel the app says that it waits, and goes on by itself behind it', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  // With the wall clock an hour back, a wait measured by it would come out negative. Time passes
  // for the app through `performance.now` below.
  app.window.Date.now = () => Date.now() - 3_600_000 // the phone corrects its clock
  // Each call wraps the clock that the former one left, so the jumps add up: 10,000 and then
  // 50,000 put it 60,000 ahead.
  const pass = (ms: number) => {
    const { performance } = app.window
    const now = performance.now.bind(performance)
    performance.now = () => now() + ms
  }
  const polls = host.requests.filter(({ call }) => call === 'GET /sessions/s1/events').length
  host.delay('GET /sessions/s1/events', 60_000)
  await host.received('GET /sessions/s1/events', polls + 1)
  host.delay('POST /sessions/s1/queue', 60_000)
  await app.send('运行测试')
  await host.received('POST /sessions/s1/queue')

  pass(10_000)
  await app.waitFor(() => app.text('#connection').includes('网络较慢'))
  pass(50_000)
  await app.waitFor(() => app.document.querySelector('.message.assistant'), 'the answer')
  await app.waitFor(() => app.find('#connection').hidden)
  assert.deepEqual(host.queuedTexts('s1'), ['运行测试'])
})

test('a message that was written without a network goes out after the app has been started again', async () => {
  // This title makes the first message name the session too, so a rename is also tried without a
  // network.
  const host = startHost({ sessions: [{ id: 's1', title: 'New conversation' }] })
  const app = await openApp(host, { session: 's1' })
  host.offline = true
  await app.send('先看日志')
  await app.send('再修复')
  // The first message waits for nothing and isn't marked for the queue. The second finds the first
  // unconfirmed, so it alone is counted.
  await app.waitFor(() => app.text('#queue-count') === '1')
  await app.type('#input', '最后发布')
  // Clicked without waiting for any result, so that the reload comes while the message is just
  // being stored.
  app.find('#send').click()

  host.offline = false
  await app.reload('s1') // in the same moment
  await app.waitFor(() => host.queuedTexts('s1').length === 3, 'all messages on the host')

  assert.deepEqual(host.queuedTexts('s1'), ['先看日志', '再修复', '最后发布'])
})

test('an edited message that is saved while another session is open leaves no copy behind', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', queue: ['甲'] }, { id: 's2' }] })
  const app = await openApp(host, { session: 's1' })
  const { openSession } = app.window
  const input = () => app.find<HTMLTextAreaElement>('#input').value
  await app.tap('#quick-queue')
  await app.tap('.queue-edit')
  await app.waitFor(() => input() === '甲')
  // Holding the reply keeps the save unfinished while the other session is opened and typed in.
  const release = host.hold(`PUT /sessions/s1/queue/${host.session('s1').queue[0]?.id}`)
  await app.send('甲，改过')

  await openSession('s2')
  await app.type('#input', '另一件事')
  // Sending is blocked by session id, so the save in s1 leaves s2 free.
  assert.isFalse(app.find<HTMLButtonElement>('#send').disabled, 'the other session waits for nothing')
  release()
  await app.waitFor(() => app.text('#toast').includes('排队消息已更新'))
  // s1 wasn't open when the reply came, so its stored draft had to be removed, not the composer's
  // text.
  await openSession('s1')
  assert.equal(input(), '')
  await openSession('s2')
  assert.equal(input(), '另一件事')
})

test('a draft outlives the page, and still belongs to the queued message that it edits', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', queue: ['甲'] }] })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-queue')
  await app.tap('.queue-edit')
  await app.waitFor(() => app.find<HTMLTextAreaElement>('#input').value === '甲')
  await app.type('#input', '甲，写到一半')

  await app.reload('s1')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '甲，写到一半')
  await app.tap('#send')
  await app.waitFor(() => host.queuedTexts('s1')[0] === '甲，写到一半')

  // Had the reload lost the link to the queued message, the text would have been sent as a second
  // one.
  assert.equal(host.queuedTexts('s1').length, 1)
})
