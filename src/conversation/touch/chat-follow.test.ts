/*
 * Real touches, key presses and host events move a conversation here, and the tests measure where
 * its list then stands. Two measures recur: the distance from the list's end, and the top of an
 * element before and after a change. The first shows whether the view follows new text, the second
 * whether what is being read stays put. New text is awaited before measuring, since it is drawn
 * some time after the host has sent it.
 */
import { assert, test } from 'vitest'
import { elementBelow } from '../../../practice/harness/targets'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'

const paragraph = '这一段说明发生了什么，以及为什么。'.repeat(12)
const items = Array.from({ length: 12 }, (_, index) => ({ text: `${index}：${paragraph}` }))

function running() {
  return startHost({ sessions: [{ id: 's1', status: 'running', items }] })
}

/**
 * Pixels still hidden below the view; 0 is the very end. Scroll positions can be fractions, hence
 * the rounding. The tests take less than 8 as the end, the same margin that the app uses.
 */
function fromEnd(app: App): number {
  const { scrollHeight, scrollTop, clientHeight } = app.find('#messages')
  return Math.round(scrollHeight - scrollTop - clientHeight)
}

test('the view goes along with an answer, unless the reader has scrolled back, and again at its end', async () => {
  const host = running()
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.text('#message-list').includes('11：') && fromEnd(app) < 8)
  // The paragraph is the same every time, so the mark tells which addition has been drawn. The
  // item `new` must have been started before.
  const grow = async (mark: string) => {
    host.push('s1', 'item/agentMessage/delta', { itemId: 'new', delta: `${mark}${paragraph}\n\n` })
    await app.waitFor(() => app.find('#message-list').textContent?.includes(`${mark}${paragraph}`), mark)
  }
  /** Drags the list; positive is towards older messages. */
  const drag = async (by: number) => {
    const finger = await app.press('#messages')
    for (let step = 0; step < 10; step++) await finger.move(0, by / 10)
    await new Promise(resolve => setTimeout(resolve, 120)) // a finger that has rested lets nothing glide on
    await finger.lift()
  }

  host.push('s1', 'item/started', { item: { id: 'new', type: 'agentMessage', text: '' } })
  await grow('甲')
  await app.waitFor(() => fromEnd(app) < 8, 'the end')

  // The finger goes down in steps of 25 px, which counts as looking back and ends the following.
  await drag(250)
  const read = elementBelow(app.document, '.message', 300)
  const { top } = read.getBoundingClientRect()
  await grow('乙')
  assert.approximately(read.getBoundingClientRect().top, top, 8)

  // Together 600 px: enough for the 250 px scrolled back and for the text that has come since.
  // Lifting the finger at the end after an upward push starts the following again.
  await drag(-300)
  await drag(-300)
  await grow('丙')
  await app.waitFor(() => fromEnd(app) < 8, 'the end again')

  // What has come behind a dialog can be reached as soon as that closes.
  await drag(50)
  await app.tap('#session-title')
  await grow('丁')
  await app.tap('#close-modal')
  await app.waitFor(() => app.find('#scroll-down').checkVisibility(), 'the way to the end')
})

test('one press leads from the beginning of a long conversation to its end, where the view goes along again', async () => {
  const turns = Array.from({ length: 40 }, (_, index) =>
    index % 2 ? { text: `${paragraph}\n\n`.repeat(12) } : { type: 'userMessage' as const, text: '继续' },
  )
  const host = startHost({ sessions: [{ id: 's1', status: 'running', items: turns }] })
  const app = await openApp(host, { session: 's1' })
  // Texts that are still to be drawn would change the list's height and shift its end, so empty
  // bubbles must be gone first.
  await app.waitFor(() => !app.document.querySelector('.bubble:empty') && fromEnd(app) < 8, 'all texts')
  // A dispatched key event scrolls nothing by itself. It tells the app that the reader wants to go
  // up, which pauses the following; the next line does the moving.
  app.find('#messages').dispatchEvent(new app.window.KeyboardEvent('keydown', { key: 'Home' }))
  app.find('#messages').scrollTop = 0

  await app.tap('#scroll-down')
  await app.waitFor(() => fromEnd(app) < 8, 'the end')
  host.push('s1', 'item/completed', { item: { id: 'new', type: 'agentMessage', text: paragraph.repeat(9) } })
  await app.waitFor(() => app.document.querySelector('[data-item="new"] .bubble > *'))
  await app.waitFor(() => fromEnd(app) < 8, 'the end of the new text')
})

test('a reader at the end sees why a run has failed, and what the next message brings', async () => {
  const host = running()
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.text('#message-list').includes('11：') && fromEnd(app) < 8)
  // The session is running, so this message waits in the queue. Its answer comes after the failed
  // turn, and the view must go along with that, too.
  await host.handle({
    method: 'POST',
    path: '/sessions/s1/queue',
    body: { id: 'm1', text: '报告', images: [] },
  })

  host.push('s1', 'error', { error: { message: '内存不足' } })
  await app.waitFor(() => app.text('#message-list').includes('内存不足'))
  await app.waitFor(() => fromEnd(app) < 8, 'the reason')
  host.endTurn('s1', 'failed')
  await app.waitFor(() => app.text('#message-list').includes('还没有把握的地方'), 'the whole answer')
  assert.include(app.text('#message-list'), '执行失败 · 已用时')
  await app.waitFor(() => fromEnd(app) < 8, 'the end of it')
})

test('the end stays in view above a keyboard, and steps that open there stay under the finger', async () => {
  const steps = Array.from({ length: 12 }, (_, step) => ({
    type: 'commandExecution' as const,
    command: `ls ${step}`,
  }))
  const host = startHost({ sessions: [{ id: 's1', items: [...items, ...steps] }] })
  const app = await openApp(host, { session: 's1' })
  const summary = await app.waitFor(() => app.document.querySelector('.process-group summary'))
  await app.waitFor(() => fromEnd(app) < 8, 'the end')

  // The app runs in a frame, and a lower frame takes room from the list as a keyboard would.
  app.window.frameElement!.setAttribute('style', 'position:fixed;inset:0;width:390px;height:500px')
  // The height is checked along with the distance, as the old layout was at its end already and
  // would pass at once.
  await app.waitFor(() => app.find('#messages').clientHeight < 450 && fromEnd(app) < 8, 'the end again')

  const { top } = summary.getBoundingClientRect()
  // Pressing a summary stops the following. Otherwise the growing list would be scrolled to its
  // new end and the summary would leave the finger.
  await app.tap(summary)
  await app.waitFor(() => fromEnd(app) > 100, 'the steps')
  assert.approximately(summary.getBoundingClientRect().top, top, 8)
})

test('a finger that pulls at the beginning of the list fetches one older page, and what is read stays', async () => {
  const many = Array.from({ length: 350 }, (_, index) => ({ text: `第 ${index} 条` }))
  const host = startHost({ sessions: [{ id: 's1', items: many }] })
  const app = await openApp(host, { session: 's1' })
  const pages = () => host.requests.filter(({ call }) => call === 'GET /sessions/s1/history').length
  // Ids count from 1, so of 350 items a first page of 100 begins with 251.
  const first = await app.waitFor(() => app.document.querySelector('[data-item="s1-251"]'), 'the whole page')
  await app.waitFor(() => !app.document.querySelector('.bubble:empty'), 'all texts')
  app.find('#messages').scrollTop = 40
  // Counted right after the jump to 40 px, which lies within the 240 px where older messages are
  // wanted. Requests made while opening the session thus stay out of the sum.
  const begun = pages()

  const finger = await app.press('#messages')
  for (let step = 0; step < 6; step++) {
    // Every move downwards near the beginning asks for older messages again; six of them must
    // still lead to a single request.
    await finger.move(0, 20)
    await new Promise(resolve => setTimeout(resolve, 60))
  }
  // Taken before the finger leaves: the older page is then put in above this message, which must
  // not be pushed down by it.
  const { top } = first.getBoundingClientRect()
  await finger.lift()
  await app.waitFor(() => first.previousElementSibling, 'the older page')

  assert.approximately(first.getBoundingClientRect().top, top, 8)
  assert.equal(pages() - begun, 1)
})

test('a finger whose text is drawn anew under it holds up the list no longer than it stays', async () => {
  const host = running()
  const app = await openApp(host, { session: 's1' })
  const paragraphs = '[data-item="s1-12"] .bubble > *'
  const finger = await app.press(paragraphs)
  const text = app.find(paragraphs)
  // A touch keeps sending its events to the element where it began. That one is now out of the
  // document, so its `touchend` no longer passes through the list.
  text.replaceWith(text.cloneNode(true))
  await finger.lift()
  // Drawing waits while a touch counts as active, so this text would not show if the end of the
  // touch had gone unnoticed.
  host.push('s1', 'item/completed', { item: { id: 'new', type: 'agentMessage', text: '好了' } })
  await app.waitFor(() => app.text('#message-list').includes('好了'))
})

test('back in the foreground, the app reads on although its last request has got no answer', async () => {
  const host = running()
  const app = await openApp(host, { session: 's1', native: practiceNative(host) })
  const { setAppForeground } = app.window
  host.delay('GET /sessions/s1/events', 60_000)
  // Polls sent before the delay was set do not count: the test needs one that is still waiting for
  // its answer.
  const { length } = host.requests
  await app.waitFor(() => host.requests.slice(length).some(({ call }) => call === 'GET /sessions/s1/events'))

  // The app acts on a change of state alone, so it must go to the background before its return can
  // start a new poll.
  setAppForeground(false)
  host.push('s1', 'item/completed', { item: { id: 'new', type: 'agentMessage', text: '好了' } })
  setAppForeground(true)

  await app.waitFor(() => app.text('#message-list').includes('好了'), 'what has happened meanwhile')
})
