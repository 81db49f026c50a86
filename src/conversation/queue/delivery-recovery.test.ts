/*
 * Plays through what becomes of a message whose submission goes wrong: the host refuses it, an
 * empty error reply comes back, or its fate stays in doubt. Each test arranges failures at a
 * practice host, works the app as a user would, and finally compares the texts queued there, so
 * that a lost or doubled message shows.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a refused message holds back the next ones until the user takes it back', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  host.fail('POST /sessions/s1/queue', 422, '消息过长')
  await app.send('太长的消息')
  await app.waitFor(() => app.text('#message-list').includes('提交被拒绝'))
  assert.isFalse(app.find('#activity').checkVisibility(), 'nothing is under way')
  await app.send('下一条')

  await app.tap('#quick-queue')
  await app.tap('处理')
  assert.include(app.text('#modal'), '消息过长')
  await app.tap('取消此消息')
  // Split at the slashes, this path has the message's id at index 4, which the answer below gives
  // back.
  const cancelling = `POST /sessions/s1/queue/${app.find('.delivery-details').dataset.id}/cancel-unsubmitted`
  // The receipt lacks `durable: true`, so the app must keep the message although the status says
  // cancelled.
  host.answer(cancelling, { id: cancelling.split('/')[4], status: 'cancelled' }) // it promises nothing lasting
  await app.tap('确认取消')
  await app.sees('取消结果未确认，原消息仍保留', '#form-error')
  assert.include(app.text('#message-list'), '太长的消息')
  host.loseReply(cancelling)
  await app.tap('确认取消')
  await app.waitFor(() => app.text('#form-error'))
  // After a lost reply the outcome is unsure, so the next message must still be held back.
  assert.deepEqual(host.queuedTexts('s1'), [])
  await app.tap('确认取消')
  await app.waitFor(() => host.queuedTexts('s1').length, 'the next message')

  assert.deepEqual(host.queuedTexts('s1'), ['下一条'])
  assert.notInclude(app.text('#message-list'), '太长的消息')
})

test('what a website has refused can be sent again as it is, and its login page refuses nothing', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  // The 401 comes first and must not count as a refusal; the page that opens names the 413.
  for (const status of [401, 413]) host.fail('POST /sessions/s1/queue', status, new Uint8Array())
  await app.send('继续')

  await app.tap('提交被拒绝')
  assert.include(app.text('#modal'), 'HTTP 413')
  await app.tap('重试提交')
  await app.waitFor(() => host.queuedTexts('s1').length, 'the message')

  assert.deepEqual(host.queuedTexts('s1'), ['继续'])
})

test('a check says what the host knows of a message in doubt', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1' })
  const now = app.window.performance.now()
  app.window.performance.now = () => now // the app's own next attempt never falls due
  // The first check still meets the trouble and keeps the message; the second gets it through.
  host.fail('POST /sessions/s1/queue', 503, '服务器繁忙', 2)
  await app.send('运行测试')
  await app.tap('.delivery-details')
  assert.include(app.text('#queue-error-details'), '服务器繁忙')

  await app.tap('重新检查')
  await app.waitFor(() => app.text('#queue-recheck-result').includes('已保留并继续重试'))
  await app.tap('重新检查')
  // Either wording is right: the agent may or may not have taken the message by then.
  await app.waitFor(() => /已收到|等待发送/.test(app.text('#queue-recheck-result')))

  assert.deepEqual(host.queuedTexts('s1'), ['运行测试'])
})
