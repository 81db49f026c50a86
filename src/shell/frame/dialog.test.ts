/*
 * Drives the whole app against a practice host and checks how things are left: by the back button,
 * by Escape, by a reload and by a notification. Each test starts its own host and app, then
 * follows one person's steps, so the order of its lines matters: every step relies on the place
 * where the one before has ended. What is checked is the state of the page itself, such as open
 * dialogs, focus and scroll offsets.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openSessionMenu } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'

const goBack = (app: App) => app.window.handleBack()

test('the back button leaves one thing at a time, the topmost first', async () => {
  const projects = [{ id: 'p1', name: 'acme-web', path: '/srv/acme-web', agent: 'claude' as const }]
  const host = startHost({ projects, sessions: [{ id: 's1', status: 'running', queue: ['下一步'] }] })
  const app = await openApp(host, { session: 's1' })
  // Leaves the chat for home, from where each round below sets out.
  goBack(app)
  // The keys stand in the order in which closeTopmost tries them, with the view last, so
  // standing() lists the topmost first.
  const open: Record<string, () => boolean> = {
    picker: () => app.find<HTMLDialogElement>('#option-picker').open,
    dialog: () => app.find<HTMLDialogElement>('#modal').open,
    queue: () => !app.find('#composer-popover').hidden,
    sidebar: () => app.find('#sidebar').matches('.open'),
    attaching: () => !app.find('#attach-menu').hidden,
    chat: () => app.find('#app').dataset.view === 'chat',
  }
  const standing = () => Object.keys(open).filter(name => open[name]!())
  const leaveAll = (expected: string[]) => {
    // For picker and dialog, the first round sees both and the second only the dialog. After that
    // nothing may stand.
    for (const [at] of expected.entries()) {
      assert.deepEqual(standing(), expected.slice(at))
      assert.isTrue(goBack(app))
    }
    assert.deepEqual(standing(), [])
  }

  for (const [button, opened] of [
    ['#quick-queue', 'queue'],
    ['#attach', 'attaching'],
    ['#menu', 'sidebar'],
  ] as const) {
    await app.tap('#nav-chat')
    await app.tap(button)
    leaveAll([opened, 'chat'])
  }
  await app.tap('新建会话')
  await app.tap('#modal .select-trigger')
  leaveAll(['picker', 'dialog'])
  assert.isFalse(goBack(app), 'there is nothing left to leave')
})

test('Escape goes the same way, and out of a field before it leaves the view', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1' }] }), { session: 's1' })
  // Looks from the top down: a dialog above the open drawer is told by its own view, not as the
  // sidebar.
  const place = () => {
    const { open, dataset } = app.find<HTMLDialogElement>('#modal')
    if (open) return dataset.view
    if (app.find('#sidebar').matches('.open')) return 'sidebar'
    return app.document.activeElement?.id === 'input' ? 'input' : app.find('#app').dataset.view
  }
  async function escapeThrough(...places: string[]) {
    for (const expected of places) {
      await userEvent.keyboard('{Escape}')
      assert.equal(place(), expected)
    }
  }

  await app.tap('#menu')
  await openSessionMenu(app, 's1')
  // The key says Escape, but code 229 marks it as the input method's, so the menu must stay. It
  // has to bubble, as the listener is on the window.
  const ofInputMethod = { key: 'Escape', keyCode: 229, bubbles: true } // as Safari tells it
  app.document.activeElement!.dispatchEvent(new app.window.KeyboardEvent('keydown', ofInputMethod))
  assert.equal(place(), 'session-menu')
  await escapeThrough('sidebar', 'chat')
  await app.tap('#chat-prompts')
  await app.tap('#prompt-new')
  await escapeThrough('prompt-library', 'chat')
  await app.type('#input', '还没写完')
  // The first Escape only leaves the field, the second goes home, and the third finds nothing to
  // leave.
  await escapeThrough('chat', 'home', 'home')
})

test('a reload asks first while a page holds something typed', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1' }] }), { session: 's1' })
  // dispatchEvent gives false when a listener has prevented the default, which is how a page asks
  // the browser to hold a reload.
  const mayLeave = () => app.window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await app.tap('#chat-prompts')
  await app.tap('编辑指令')
  app.find('#prompt-text').focus()
  await userEvent.keyboard('ab')
  assert.isFalse(mayLeave())
  await userEvent.keyboard('{Backspace}{Backspace}')
  assert.isTrue(mayLeave(), 'what was typed has been taken back')
  await userEvent.keyboard('{Escape}')
  await app.tap('#prompt-new')
  await app.type('#modal textarea', '先复现，再修')
  assert.isFalse(mayLeave())

  // So does the way back. A second press stays, as one who only wanted out of the field would expect.
  const asks = () => app.find<HTMLDialogElement>('#unsaved').open
  // The dialog comes before the rule about fields, so this press brings up the question although
  // the field has the focus. The next one closes the question alone.
  await userEvent.keyboard('{Escape}')
  assert.isTrue(asks())
  await userEvent.keyboard('{Escape}')
  assert.isFalse(asks())
  assert.equal(app.document.activeElement?.id, 'prompt-text')
  goBack(app)
  await app.tap('放弃修改')
  await app.sees('快捷指令', '#modal-title')
  assert.isFalse(asks())
  assert.isTrue(mayLeave())

  await app.tap('#prompt-new')
  await app.type('#modal textarea', '先复现，再修')
  goBack(app)
  void app.window.openSession('s1') // a press on a notification while the question stands
  await app.tap('放弃修改')
  // The notification's way must win over the way back, which would have left the dialog open with
  // the list of prompts.
  await app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open, 'the conversation')
})

test('the drawer takes the focus from its button, and gives it back', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1' }] }), { session: 's1' })
  const button = app.find('#menu')
  // A click from code moves no focus, so the button must have it beforehand to get it back later.
  button.focus()
  button.click()
  await app.waitFor(() => app.document.activeElement?.id === 'sidebar', 'the focus in the drawer')
  goBack(app)
  assert.strictEqual(app.document.activeElement, button)

  button.click()
  // The drawer's left edge reaches 0 once it has come in fully. Only then is something in it
  // pressed.
  await app.waitFor(() => app.find('#sidebar').getBoundingClientRect().left === 0, 'the drawer')
  await openSessionMenu(app, 's1')
  // This session is open already, so no change of session closes the menu: the notification itself
  // must do it.
  void app.window.openSession('s1') // a tap on a notification
  await app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open, 'the conversation')
})

test('a full page comes back where it was left', async () => {
  const rows = Array.from({ length: 60 }, (_, at) => ({
    id: `${at}`,
    title: `记录 ${at}`,
    status: 'failed',
    time: at,
  }))
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host)
  const events = rows.map(row => ({ ...row, detail: '', sid: 's1', profile: 'legacy', paths: [] }))
  // Stored before the reload, so that the app finds the events when it starts anew.
  localStorage.setItem('session-events:legacy:s1', JSON.stringify(events))
  await app.reload('s1')

  await app.tap('#session-events')
  const body = app.find('#modal-body')
  // The key works although the title has the focus: its listener scrolls the body.
  await userEvent.keyboard('{PageDown}')
  const { scrollTop } = body
  // Without a real offset here, the last comparison would also hold for a page that merely opens
  // at its top.
  assert.isAbove(scrollTop, body.clientHeight / 2)
  await app.tap('#management-page-back')
  assert.equal(app.document.activeElement?.id, 'session-events')
  await app.tap('#session-events')
  assert.equal(body.scrollTop, scrollTop)
})
