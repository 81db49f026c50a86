/*
 * Walks the app with real keys and checks where the focus lands when something covers the page,
 * when a focused control goes, and when a dialog deletes the row that opened it. pressOn sets the
 * start of a step and sends its keys; the assertions then read the active element. The steps of a
 * test build on each other, since an open panel or an answered request carries over to the next.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startHost } from '../../../../practice/host'
import { type App, openApp } from '../../../../practice/open-app'
import type { PendingRequest } from '../../types'

const focused = (app: App) => app.document.activeElement!

/**
 * The focus is set anew at each try until the element really holds it, as a hidden control takes
 * none. Only then do the keys go out, so they cannot reach whatever had the focus before.
 */
async function pressOn(app: App, selector: string, keys: string): Promise<void> {
  await app.waitFor(() => {
    app.find(selector).focus()
    return focused(app).matches(selector)
  }, `the focus on ${selector}`)
  await userEvent.keyboard(keys)
}

function approval(requestId: number, command: string): PendingRequest {
  return { method: 'item/commandExecution/requestApproval', payload: { requestId, command } }
}

test('Tab passes over what the waiting panel and the drawer cover, and an answer leaves no button under Enter', async () => {
  const requests = [approval(1, 'pnpm test'), approval(2, 'rm -r dist')]
  const host = startHost({ sessions: [{ id: 's1', items: [{ text: '旧的回答' }], requests }] })
  const app = await openApp(host, { session: 's1' })
  await app.sees('rm -r dist', '#approvals')
  await pressOn(app, '#project-files', '{Tab}')
  assert.equal(focused(app).id, 'composer-popover-close')

  await app.document.fonts.ready // buttons that move ignore presses for a moment
  await app.waitFor(() => !app.document.querySelector('.decisions[aria-disabled]'))
  await pressOn(app, '.decisions .primary', '{Enter}')
  await app.waitFor(() => !app.text('#approvals').includes('pnpm test') && focused(app).closest('#approvals'))
  // The second request keeps the panel open. If one of its buttons had the focus now, another
  // Enter could answer "rm -r dist" unread.
  assert.isFalse(focused(app).matches('button'))

  await pressOn(app, '#composer-popover-close', '{Enter}')
  await app.waitFor(() => focused(app) !== app.document.body && !focused(app).closest('#composer-popover'))
  await userEvent.keyboard('{Tab}')
  assert.equal(focused(app).id, 'quick-questions', 'what lies below the panel')
  // The same start as above, but with the panel closed Tab now reaches the messages.
  await pressOn(app, '#project-files', '{Tab}')
  assert.exists(focused(app).closest('#messages'))

  await pressOn(app, '#input', '{Tab}{Shift>}{Tab}{/Shift}')
  assert.equal(focused(app).id, 'input')
  // Both ways out must leave the focus on the body: Escape leaves a field on purpose, and from the
  // last control Tab leads to the browser's own bars. Neither counts as a focus that was lost.
  const waysOut = { '#input': '{Escape}', '#nav-server': '{Tab}' }
  for (const [from, keys] of Object.entries(waysOut)) {
    await pressOn(app, from, keys)
    await new Promise(requestAnimationFrame) // by then a focus that was lost would have been found again
    await new Promise(requestAnimationFrame)
    assert.equal(focused(app), app.document.body, from)
  }

  await pressOn(app, '#menu', '{Enter}')
  await app.waitFor(() => focused(app).id === 'sidebar')
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  assert.isNull(focused(app).closest('#app > :not(#sidebar)'))
})

test('when a dialog has removed the row that opened it, its neighbour has the focus, and the menu key renames that', async () => {
  const projects = [
    { id: 'p1', name: 'doomed', path: '/srv/doomed' },
    { id: 'p2', name: 'kept', path: '/srv/kept' },
  ]
  const sessions = [{ id: 's1' }, { id: 's2', project_id: 'p2' }]
  const app = await openApp(startHost({ projects, sessions }), { session: 's2', width: 1280 })
  // Keys have to open the dialog: a lost focus is recovered only if Tab was used and no real
  // pointer since.
  await pressOn(app, '.project:has([data-project="p1"]) .project-new', '{Tab}{Enter}')
  await pressOn(app, '#modal .danger', '{Enter}')
  await app.sees('确认删除')
  assert.equal(focused(app).id, 'modal-title')
  await pressOn(app, '#modal .danger.primary', '{Enter}')
  await app.waitFor(() => focused(app).matches('.project'), 'the focus on a project')
  assert.include(focused(app).textContent, 'kept')

  await userEvent.keyboard('{Tab}')
  // A context menu without a pointer before it stands for the menu key. pressByMenuKey makes a
  // right button's press of it, whose pointerup follows in a timeout, so the rename field has to
  // be waited for.
  focused(app).dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  await app.waitFor(() => app.find<HTMLInputElement>('#rename-name').value === 'kept')
})
