import { assert, test } from 'vitest'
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

  assert.deepEqual(native.called('request')[0], ['GET', '/projects', '{}'])
  assert.equal(native.called('bottomInset').length, 0)
})
