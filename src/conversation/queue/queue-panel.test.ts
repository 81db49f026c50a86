/*
 * Drives the queue panel in an app opened against a practice host, and compares what the page
 * shows with what the host keeps. Most tests start a running session whose messages already wait,
 * then find rows and buttons by their visible text, anew each time, since the panel is redrawn in
 * between. Held calls and lost replies put typing or a second device in the middle of a request.
 * The last test needs no app: it sets the open session in the store and asks canSupplement
 * directly.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'
import { store } from '../../shell/store'
import type { QueueEntry, SessionState } from '../../shell/types'
import { canSupplement } from './queue-panel'

/** A session at work, with messages that wait. */
async function openQueue(...queue: string[]) {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', queue }] })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-queue')
  // The rows must be drawn before a test looks for a button in them.
  await app.waitFor(() => rows(app).length === queue.length, 'the queue')
  return { host, app }
}

const rows = (app: App) => [...app.document.querySelectorAll<HTMLElement>('.queued-message')]
const texts = (app: App) => rows(app).map(row => row.querySelector('.queue-text')?.textContent)
/**
 * Takes the first row whose text contains the words, so '甲' would also find '甲，改过'. Without a
 * match the test fails right here.
 */
const button = (app: App, text: string, name: string) =>
  rows(app)
    .find(row => row.textContent?.includes(text))!
    .querySelector(name)!
const input = (app: App) => app.find<HTMLTextAreaElement>('#input')

test('waiting messages can be put first, taken back, and handed to the agent at work', async () => {
  const { host, app } = await openQueue('甲', '乙', '丙')
  assert.equal(app.find('.queue-status').ariaLabel, '等待发送')

  await app.tap(button(app, '甲', '.queue-cancel'))
  await app.waitFor(() => texts(app).join() === '乙,丙')
  // The finger is still where the first one stood.
  const press = new app.window.MouseEvent('click', { bubbles: true, detail: 1 })
  // 乙 has moved from position 1 to 0, so its cancel button is a new element. The press must not
  // remove 乙; the order '丙,乙' awaited below shows that it is still there.
  button(app, '乙', '.queue-cancel').dispatchEvent(press)
  await app.tap(button(app, '丙', '.queue-top'))
  await app.waitFor(() => texts(app).join() === '丙,乙')
  await app.tap(button(app, '丙', '.queue-steer'))
  await app.waitFor(() => texts(app).join() === '乙')

  assert.include(app.text('#message-list'), '丙')
  assert.equal(app.text('#queue-count'), '1')
  // The host still lists 丙 here, but the page shows only 乙: supplement takes the row out of the
  // page's queue itself, without waiting for a new list.
  assert.deepEqual(host.queuedTexts('s1'), ['丙', '乙'])
})

test('an edited message keeps its place, also when the host saves it and its reply gets lost', async () => {
  const { host, app } = await openQueue('甲', '乙')
  await app.tap(button(app, '乙', '.queue-edit'))
  await app.waitFor(() => input(app).value === '乙')
  await app.tap('取消编辑')
  // Leaving the edit has to release the message on the host too, or it would stay held back.
  await app.waitFor(() => host.session('s1').queue.every(({ status }) => status === 'queued'))
  await app.waitFor(() => input(app).value === '')

  await app.tap(button(app, '乙', '.queue-edit'))
  await app.waitFor(() => input(app).value === '乙')
  // Holds the release call so that typing falls between its start and its end. cancelEdit compares
  // the draft before and after, and empties the composer only if both are equal; '下一句' therefore
  // stays.
  const release = host.hold(`POST /sessions/s1/queue/${host.session('s1').queue[1]!.id}/edit-cancel`)
  await app.tap('取消编辑')
  await app.type('#input', '下一句')
  release()
  await app.waitFor(() => !app.document.querySelector('.queue-editing'))
  assert.equal(input(app).value, '下一句')
  // editQueued refuses to start while the composer holds a draft, so the next edit needs it empty.
  await app.type('#input', '')

  await app.tap(button(app, '甲', '.queue-edit'))
  await app.waitFor(() => input(app).value === '甲')
  // The host saves the text but the page never hears of it. The row then shows the new text while
  // the composer still keeps it, and sending the same text again has to end the edit without a
  // second message.
  host.loseReply(`PUT /sessions/s1/queue/${host.session('s1').queue[0]!.id}`)
  await app.send('甲，改过')
  await app.waitFor(() => texts(app)[0] === '甲，改过')
  assert.equal(input(app).value, '甲，改过')
  await app.tap('#send')
  await app.waitFor(() => input(app).value === '')

  await app.tap('#quick-queue')
  await app.tap(button(app, '乙', '.queue-edit'))
  await app.waitFor(() => input(app).value === '乙')
  host.loseReply(`PUT /sessions/s1/queue/${host.session('s1').queue[1]!.id}`)
  await app.send('乙，改过')
  await app.waitFor(() => texts(app)[1] === '乙，改过')
  // After another lost reply the text differs from what the host has saved. It must replace 乙 in
  // its place, not join the queue as a third message.
  await app.send('乙，又改过')
  await app.waitFor(() => input(app).value === '')

  assert.deepEqual(host.queuedTexts('s1'), ['甲，改过', '乙，又改过'])
  assert.notExists(app.document.querySelector('.queue-editing'))
})

test('an edit that comes too late keeps its text, and overwrites nothing', async () => {
  const { host, app } = await openQueue('甲')
  const { id } = host.session('s1').queue[0]!

  await app.tap(button(app, '甲', '.queue-edit'))
  await app.waitFor(() => input(app).value === '甲')
  // The row stays 'editing' but gets another revision than the one this page noted, which
  // queueEditConflict reports as a conflict.
  await host.handle({ method: 'POST', path: `/sessions/s1/queue/${id}/edit`, body: {} }) // another device
  await app.waitFor(() => app.text('.queue-editing').includes('编辑状态已变化'))
  // Sending must not save now. It leads to the conflict page, whose two buttons are tapped next.
  await app.send('甲，改过')
  await app.tap('核对接收结果')
  await app.waitFor(() => app.text('#queue-edit-receipt') === '原消息处于编辑暂停状态。')
  await app.tap('保留草稿并退出编辑')

  assert.equal(input(app).value, '甲，改过')
  assert.deepEqual(host.queuedTexts('s1'), ['甲'])
})

test('words typed while a message is fetched for editing stay, and the message goes on waiting', async () => {
  const { host, app } = await openQueue('甲')
  const { id } = host.session('s1').queue[0]!
  // With the reply held, the draft typed below exists before editQueued can write the message into
  // the composer. It then gives the message back with edit-cancel.
  const release = host.hold(`POST /sessions/s1/queue/${id}/edit`)

  await app.tap(button(app, '甲', '.queue-edit'))
  await host.received(`POST /sessions/s1/queue/${id}/edit`)
  await app.type('#input', '新的想法')
  release()
  await host.received(`POST /sessions/s1/queue/${id}/edit-cancel`)
  await app.waitFor(() => host.session('s1').queue[0]?.status === 'queued')

  assert.equal(input(app).value, '新的想法')
})

test('an edited message brings its attachments along, and takes them back', async () => {
  const { host, app } = await openQueue('甲')
  const message = {
    text: '看这些',
    images: ['a.png', 'b.png'],
    files: ['run.log'],
    skills: [{ name: 'sql-review', path: '/skills/sql-review' }],
    links: ['https://example.com/'],
    goal: true,
  }
  await host.handle({ method: 'POST', path: '/sessions/s1/queue', body: { id: 'm1', ...message } })

  await app.waitFor(() => rows(app).length === 2)
  await app.tap(button(app, '看这些', '.queue-edit'))
  // Two images, one file, one skill and one link make five.
  await app.waitFor(() => app.document.querySelectorAll('.attachment').length === 5)
  // Attachments are listed with images first, so index 1 is b.png and only a.png is left in the
  // saved body.
  await app.tap(app.document.querySelectorAll('.remove-attachment')[1]!)
  // Each tap finds the search button by the label it shows at that moment. The message brought no
  // mode, so it starts at 'auto', and two taps end at 'off'.
  for (const words of ['智能联网', '优先联网']) await app.tap(words)
  await app.tap('#send')
  await host.received('PUT /sessions/s1/queue/m1')

  const { body } = host.requests.findLast(({ call }) => call === 'PUT /sessions/s1/queue/m1')!
  const saved = { ...message, images: ['a.png'], web_search_mode: 'off' }
  // The revision is the one that came with the edit, sent along so that the host can tell an
  // outdated save.
  assert.deepEqual(body, { id: 'm1', ...saved, queue_revision: 2 })
})

test('only some messages can join the work of an agent', () => {
  // The row is spread last, so a case that brings its own body ignores the text argument.
  const can = (session: Partial<SessionState>, row: Partial<QueueEntry>, text = '继续') => {
    store.current = { id: 's1', status: 'running', ...session } as SessionState
    return canSupplement({ id: 'm1', status: 'queued', body: { text, images: [] }, ...row })
  }
  assert.isTrue(can({}, {}, '/review'))
  assert.isTrue(can({ agent: 'claude' }, {}))
  assert.isFalse(can({ status: 'idle' }, {}))
  assert.isFalse(can({}, { status: 'editing' }))
  assert.isFalse(can({}, { channel: 'group-inbox' }))
  assert.isFalse(can({ agent: 'claude' }, {}, '  /review'), 'a command is no addition')
  assert.isFalse(can({ agent: 'claude' }, { body: { text: '全部通过', images: [], goal: true } }))
})
