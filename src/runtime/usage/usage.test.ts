/*
 * Drives the whole app against a practice host, by taps and by the text that the pages show. The
 * first test follows the context and usage pages through their number switches, a failed refresh,
 * pushed news and a late reply. The second follows settings from their form to the queued
 * commands. Within each test the steps build on one another, so their order matters.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

const claude = { id: 's1', agent: 'claude' as const, items: [{ text: '你好' }] }

test('context and usage count exactly each by its own switch, and outlast a failure and every redraw', async () => {
  const host = startHost({ sessions: [claude] })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-context')
  // About 2.4K of 272K is 0.9% used, which leaves the 99% that is asked for next.
  await app.sees('≈2.4K / ≈272.0K', '#modal')
  await app.sees('剩余 99%', '#modal')
  // Makes the context page exact. The model list opened next must still be rounded, while the
  // native state below it follows this switch and reads 272,000.
  await app.tap('.token-count')
  await app.tap('#show-native-usage')
  await app.tap('.model-usage summary')
  assert.include(app.text('.model-usage'), '≈272.0K')
  assert.match(app.text('#modal'), /费用\s+\$0\.0622\d*\s+API 用时\s+21秒\s+会话用时\s+1分14秒/)
  // The symbol before an amount depends on the locale of the machine, so `\S*` accepts whichever
  // one stands there.
  assert.match(app.text('#modal'), /5 小时\s+82\.5%.*已花费\s+\S*12\.35\s+额外用量月限额\s+\S*50\.00/s)
  assert.include(app.text('#native-runtime-state'), '272,000 Token')
  await app.tap('#usage-precision')

  host.fail('POST /sessions/s1/native-usage', 503, '原生连接繁忙')
  await app.tap('#usage-refresh')
  await app.sees('原生连接繁忙', '#usage-error')
  // The nulls stand for values the host does not know, and none may reach the page as text. A
  // reset at 1 is long past, so the page must say that it waits for news.
  const rateLimit = { status: 'rejected', utilization: null, resetsAt: 1, windows: [{ name: '每周' }] }
  const autoCompact = { enabled: true, threshold: null, source: 'moon' }
  host.push('s1', 'thread/tokenUsage/updated', { tokenUsage: { rateLimit, autoCompact } })
  await app.sees('已达限额', '#native-rate-limit .bad')
  assert.include(app.text('#native-rate-limit'), '已到重置时间，等待原生更新')
  assert.match(app.text('#native-runtime-state'), /压缩阈值\s+暂无数据\s+来源\s+moon/)
  // The pushed news has redrawn the page, yet the exact numbers and the error of the failed
  // refresh must both still be there.
  assert.include(app.text('.model-usage'), '272,000')
  assert.include(app.text('#usage-error'), '原生连接繁忙')
  assert.notMatch(app.text('#modal'), /NaN|undefined|null/)

  await app.tap('#usage-back')
  await app.sees('尚未收到上下文窗口数据', '#modal')
  assert.equal(app.text('#context-summary'), '上下文')
  assert.lengthOf(
    host.requests.filter(({ call }) => call.endsWith('/context')),
    1,
  )

  // Holds back the reply so that newer news can overtake it. Once released, the reply may fill in
  // the token count but must not turn automatic compaction on again.
  const release = host.hold('POST /sessions/s1/context')
  await app.tap('#refresh-native-context')
  await host.received('POST /sessions/s1/context', 2)
  host.push('s1', 'thread/tokenUsage/updated', { tokenUsage: { autoCompact: { enabled: false } } })
  const isOff = () => /自动压缩策略\s+状态\s+已关闭/.test(app.text('#native-runtime-state'))
  await app.waitFor(isOff)
  release()
  await app.sees('剩余 99%', '#modal')
  assert.isTrue(isOff(), 'the count is older than this news')
})

test('a setting travels as a queued command, and none is offered to a session that takes no messages', async () => {
  const host = startHost({ sessions: [claude] })
  const app = await openApp(host, { session: 's1' })
  const openSettings = async () => {
    await app.tap('#quick-context')
    await app.tap('#configure-native-runtime')
  }

  await openSettings()
  await app.tap('窗口策略：自动')
  await app.tap('自定义')
  // Lies within the range but is not whole, so it is the demand for an integer that refuses it.
  await app.type('#runtime-window', '150000.5')
  await app.tap('#runtime-window-submit')
  await app.sees('请输入 100000 至 1000000 的整数 Token', '#modal')
  await app.type('#runtime-window', '150500')
  await app.tap('#runtime-window-submit')
  await openSettings()
  await app.tap('#runtime-policy')
  await app.tap('#quick-context')
  // 150500 / 1000 to one decimal gives the 150.5K.
  await app.waitFor(() => /已关闭[\s\S]+有效窗口\s+≈150.5K/.test(app.text('#native-runtime-state')))
  assert.deepEqual(host.queuedTexts('s1'), ['/autocompact 150500', '/config autoCompact=false'])

  // A stopped session takes no messages, and since settings travel as messages, their controls
  // must be disabled.
  host.change('s1', { manually_stopped: true })
  await app.tap('#configure-native-runtime')
  await app.waitFor(() => app.find('#runtime-policy').matches(':disabled'))
  assert.isTrue(app.find('#runtime-fast-off').matches(':disabled'))
})
