/*
 * Renames a session through the page while the practice host refuses the first save, then checks
 * the host's own record rather than what the page shows.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startHost } from '../../practice/host'
import { openApp } from '../../practice/open-app'

test('a session gets the name that was typed, and a refused one can be mended', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '旧名' }] })
  const app = await openApp(host, { session: 's1' })
  host.fail('POST /sessions/s1/rename', 400, '名称已被使用')

  await app.tap('#session-title')
  // Opening the dialog selects the old title, so these keys replace it instead of adding to it.
  await userEvent.keyboard('renamed')
  await app.tap('#rename-save')
  await app.waitFor(() => app.text('#form-error').includes('名称已被使用'))
  await app.tap('#rename-save')
  await app.waitFor(() => !app.find<HTMLDialogElement>('#modal').open)

  assert.equal(host.session('s1').state.title, 'renamed')
})
