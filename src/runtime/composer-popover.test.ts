/*
 * Checks when the panel above the composer opens, closes and comes back, and how it shares a low
 * window with the conversation. Both tests open the app on a session with one open question.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../practice/host'
import { type App, openApp } from '../../practice/open-app'

const request = {
  method: 'item/tool/requestUserInput',
  payload: { requestId: 1, questions: [{ id: 'q', question: '继续吗？', options: [{ label: '继续' }] }] },
}
/**
 * The title of the visible panel, or an empty text if it is closed, so one comparison covers both.
 */
const panel = (app: App) =>
  app.find('#composer-popover').checkVisibility() ? app.text('#composer-popover-title') : ''

test('questions stay while one writes and go when one reads; the session remembers it', async () => {
  const host = startHost({
    sessions: [{ id: 's1', status: 'approval', requests: [request], queue: ['甲'] }, { id: 's2' }],
  })
  const app = await openApp(host, { session: 's1' })
  const { openSession } = app.window
  await app.waitFor(() => panel(app) === '等待处理')
  await app.sees('等待你的回答', '#activity-label')

  // The composer counts as inside for questions but as outside for the queue, so the same tap
  // closes only the latter.
  await app.tap('#input')
  assert.equal(panel(app), '等待处理')
  await app.tap('#quick-queue')
  assert.equal(panel(app), '消息队列')
  await app.tap('#input')
  assert.equal(panel(app), '')

  await app.tap('#quick-questions')
  await openSession('s2')
  assert.equal(panel(app), '')
  await openSession('s1')
  await app.waitFor(() => panel(app) === '等待处理')
  await app.tap('#composer-popover-close')
  await openSession('s2')
  await openSession('s1')
  // Waits until the question is known again; before that, a closed panel would prove nothing.
  await app.waitFor(() => app.text('#question-count') === '1')
  assert.equal(panel(app), '')

  // A focused text field and a lower window together look like a keyboard. Here the width changes
  // too, as when a device is turned, and the navigation must stay.
  app.find('#input').focus()
  const turned = new Promise(resolve => app.window.addEventListener('resize', resolve, { once: true }))
  Object.assign((app.window.frameElement as HTMLElement).style, { width: '844px', height: '600px' })
  await turned
  assert.isTrue(app.find('.bottom-nav').checkVisibility(), 'there is no keyboard')
})

test('in a low window the conversation gives way to open questions', async () => {
  // The two sides of the limit: 520 is still high enough, 519 is not.
  for (const [height, compact] of [
    [520, false],
    [519, true],
  ] as const) {
    const host = startHost({ sessions: [{ id: 's1', status: 'approval', requests: [request] }] })
    const app = await openApp(host, { session: 's1', height })
    await app.waitFor(() => panel(app) === '等待处理')
    assert.equal(app.find('#messages').checkVisibility(), !compact, `${height} px`)
    app.close()
  }
})
