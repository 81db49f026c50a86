/*
 * Starts the whole app in a frame over a practice host and checks which view it shows after taps,
 * a reload and a restart. openApp empties the storage first and throws while another page's iframe
 * is still in the document, so the tests can't run side by side.
 */
import { assert, test } from 'vitest'
import { openFrame } from './harness/frame'
import { startHost } from './host'
import { practiceNative } from './native'
import { openApp } from './open-app'

test('a finger reaches the buttons of the app, and a reload finds what the device has kept', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1' }] }), { session: 's1' })
  assert.equal(app.find('#app').dataset.view, 'chat')

  await app.tap('服务器')
  await app.waitFor(() => app.find('#app').dataset.view === 'server')
  await app.reload()

  assert.equal(app.find('#app').dataset.view, 'server')
})

test('the app lives in the native part as well, and in an older one', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const native = practiceNative(host, { without: ['requestForProfile', 'bottomInset', 'conversationReads'] })
  await openApp(host, { native, session: 's1' })

  // With requestForProfile left out, the page has to ask for its projects through the older
  // request.
  assert.deepInclude(native.called('request'), ['GET', '/projects', '{}'])
  assert.equal(native.called('bottomInset').length, 0)
})

test('the app may load itself anew, and a second page beside it gets its own touches', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1' }] }), { session: 's1' })
  const html = '<details><summary>更多</summary>另一个页面</details>'
  const other = await openFrame({ html, path: '/elsewhere/', surround() {} })
  await app.tap('服务器')
  const before = app.document

  await app.restartsAfter(() => app.window.location.reload())
  await other.tap('更多')

  // The view alone would read 'server' without a restart too; a different document object shows
  // that the page was loaded anew.
  assert.isTrue(app.document !== before)
  assert.equal(app.find('#app').dataset.view, 'server')
  assert.include(other.text(), '另一个页面')
  assert.equal(other.window.location.pathname, '/elsewhere/')
})
