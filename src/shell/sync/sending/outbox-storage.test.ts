/*
 * Plays unsent messages through several tabs that share one database and one localStorage, and
 * checks what is shown and what reaches the host. The host is taken offline or made to refuse, so
 * that messages stay on the device; after tabs close, a reload lets restoreOutboxes pick up what
 * is left. Where a test waits for `waits()` to turn false, the messages rest in the database alone
 * from then on.
 */
import { assert, test } from 'vitest'
import { delayNews, holdDevice } from '../../../../practice/device'
import { startHost } from '../../../../practice/host'
import { openApp } from '../../../../practice/open-app'

const submit = 'POST /sessions/s1/queue'
/** Something is stored that the database hasn't taken yet. */
const waits = () => Object.keys(localStorage).some(key => key.startsWith('unsent:'))

test('a message that a closed tab could not send outlives what another tab stores', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  const app = await openApp(host, { session: 's1' })
  const other = await app.openTab('s1')
  host.offline = true
  await other.send('A1')
  await other.waitFor(() => !waits(), 'the database to have it')
  other.close()

  host.offline = false
  await app.send('B1')
  await app.tap('#quick-queue')
  // Storing the emptied outbox may delete only ids that this tab has held and settled, so A1 must
  // survive that write.
  await app.tap('取消排队') // this tab's outbox is empty again
  await app.waitFor(() => app.text('#queue-count') === '0')
  await app.reload()
  await app.waitFor(() => host.queuedTexts('s1').length)

  assert.deepEqual(host.queuedTexts('s1'), ['A1'])
})

test('a message that was taken back in one tab does not come back from the other', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  host.fail(submit, 400, '太长了')
  await app.send('不要了')
  await app.sees('提交被拒绝')
  const other = await app.openTab('s1')
  for (const button of ['提交被拒绝', '取消此消息', '确认取消']) await other.tap(button)
  await other.sees('消息已取消')
  other.close()

  // Sending makes this tab store its outbox, in which the cancelled message may still stand.
  // storeOutbox takes an id that the database had and now lacks as settled elsewhere, and drops it
  // instead of writing it back.
  await app.send('要这条')
  await host.received(submit, 2)
  assert.notInclude(app.text('#message-list'), '不要了')
  await app.reload('s1')
  await app.sees('要这条', '#message-list')
  assert.notInclude(app.text('#message-list'), '不要了')
})

test('a device that stores nothing is worth a warning only for words that the host does not have', async () => {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2', status: 'running', queue: ['别处写的'] }] })
  const app = await openApp(host, { session: 's1' })
  app.window.IDBDatabase.prototype.transaction = () => {
    throw new Error('closed')
  }
  await app.window.openSession('s2')
  await app.tap('#quick-queue')
  await app.sees('别处写的', '#queue')
  assert.notInclude(app.text(), '本地消息缓存暂不可用')

  // Offline, the new message exists nowhere but on this device, which can't store it.
  host.offline = true
  await app.send('这里写的')
  await app.sees('本地消息缓存暂不可用', '#toast')
})

test('what tabs leave unsent while the device is slow goes out after the next start, in its order', async () => {
  const running = ['s1', 's2', 's3'].map(id => ({ id, status: 'running' as const }))
  const host = startHost({ sessions: running })
  const former = { messageId: 'm0', body: { text: 'D1', images: [] } } // as an earlier version has left it
  // Whoever waits for the device has no patience at all.
  const hasten = (window: Window) => {
    // Taken before the replacement goes in, which would otherwise call itself. Only waits of
    // exactly 3_000 ms become 0.
    const wait = window.setTimeout.bind(window)
    const setTimeout = (work: () => void, ms: number) => wait(work, ms === 3_000 ? 0 : ms)
    Object.assign(window, { setTimeout })
  }
  const stored = { 'outbox:s3': [['m0', former]] }
  const app = await openApp(host, { session: 's1', prepare: hasten, stored })
  await app.waitFor(() => host.queuedTexts('s3').includes('D1'))
  const other = await app.openTab('s1')
  const third = await app.openTab('s2')
  delayNews(app.window)
  host.offline = true
  const release = await holdDevice()
  await app.send('B1')
  for (const text of ['A1', 'A2', 'A3']) await other.send(text)
  await third.send('C1')
  other.close()
  third.close()
  await app.send('B2')

  host.offline = false
  await app.reload('s1') // it opens, whoever holds the device
  await app.waitFor(() => host.queuedTexts('s2').length && host.queuedTexts('s1').length > 4, 'the messages')
  release()
  // The order comes from `place`, the larger of the clock and the previous place plus one: if A1
  // got 1000 and the clock still says 1000, A2 gets 1001.
  assert.deepEqual(host.queuedTexts('s1'), ['B1', 'A1', 'A2', 'A3', 'B2'])

  host.fail(submit, 503, '稍后再试', 1_000)
  await app.send('A4')
  await app.waitFor(() => !waits(), 'the database to have it')
  // A4 is in the database alone and can't be read while the device is held, so A5 is written
  // first. After the release takeUp puts the stored A4 before it.
  const releaseAgain = await holdDevice()
  await app.reload('s1')
  await app.send('A5')
  await app.tap('#quick-queue')
  await app.sees('A5', '#queue')
  releaseAgain()
  await app.waitFor(() => /A4.*A5/s.test(app.text('#queue')), 'what was written first in the first place')
})
