/*
 * Runs the app with a browser made older by `makeOlder`, against a host with one long session, and
 * uses it as a reader would. It taps a link of an unsupported kind, scrolls back through the
 * messages twice while older ones are added above, then returns to the end and opens a PDF from
 * the last message.
 */
import { assert, test } from 'vitest'
import { makeOlder } from '../../practice/harness/older-browser'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'
import '../files/viewers/pdf' // Vite has it ready when the reader asks: it waits 15 s

test('in the oldest supported browsers a conversation opens and is read back, and a PDF is drawn', async () => {
  const answer = '这一段说明发生了什么，以及为什么。\n\n'.repeat(12)
  // Indices 0 to 109; the message with the links follows as 110.
  const items = Array.from({ length: 110 }, (_, index) => ({ text: `${index}：${answer}` }))
  const links = '[邮件](mailto:a@example.com)\n\n[报告](docs/登录超时报告.pdf)'
  const host = startHost({ sessions: [{ id: 's1', items: [...items, { text: links }] }] })
  const app = await openApp(host, { session: 's1', prepare: makeOlder })
  await app.tap('邮件')
  const notice = app.find('#toast')
  assert.equal(notice.textContent, '暂不支持此链接类型')

  const view = app.find('#messages')
  const painted = () => new Promise(resolve => app.window.requestAnimationFrame(() => setTimeout(resolve)))
  const row = (index: number) => app.document.querySelector(`[data-item="s1-${index}"]`)
  for (const [first, older] of [
    [100, 99],
    [12, 11],
  ] as const) {
    const read = await app.waitFor(() => row(first))
    read.scrollIntoView()
    await app.waitFor(() => !app.document.querySelector('.bubble:empty'), 'all texts')
    // Texts that were filled in above may have moved the row since the first call.
    read.scrollIntoView()
    const { top } = read.getBoundingClientRect()
    // Near the top less than 200 px may be left: with 120 the step is 120, so the expected shift
    // stays reachable.
    const step = Math.min(200, view.scrollTop)
    view.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -200, bubbles: true }))
    view.scrollTop -= step
    await app.waitFor(() => row(older), 'what stands before it')
    for (let frame = 0; frame < 3; frame++) await painted()
    // Scrolling up by the step moves the row down by as much, say from 40 to 240; rows added above
    // must not add to that.
    assert.closeTo(read.getBoundingClientRect().top, top + step, 2)
  }

  view.scrollTop = view.scrollHeight
  await app.tap('报告')
  await app.waitFor(() => !app.text('#pdf-status') && app.find('[aria-label="第 1 页"]'))
  await app.waitFor(() => notice.hidden, 'the notice to go')
})
