/*
 * Drives the project file picker against a practice host: a refused request, a list that grows by
 * scrolling, and a query overtaken by the next. It ends with the reference in the message, set off
 * by spaces.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('a project file joins the message, and only from the list that belongs to the query', async () => {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude' }] })
  const app = await openApp(host, { session: 's1' })
  await app.type('#input', '看看')
  host.fail('POST /sessions/s1/native-files', 503, 'Claude 正在启动')
  await app.tap('#attach')
  await app.tap('#add-native-file')
  await app.sees('Claude 正在启动', '#modal')
  await app.tap('刷新文件候选')
  const rows = () => app.document.querySelectorAll('.native-file-row').length
  await app.waitFor(() => rows() === 30, 'the first rows')
  assert.notInclude(app.text('#modal'), 'Claude 正在启动')
  // Scrolling to the end adds the next 30 rows of the answer already received.
  app.find('#native-file-list').scrollTop = 9_999
  await app.waitFor(() => rows() === 60, 'the other rows')

  // Holds back the answer to 'callback' so that 'session' can be typed before it arrives.
  const release = host.hold('POST /sessions/s1/native-files')
  await app.type('#native-file-query', 'callback')
  // Typing alone disables the old rows, before a request is sent.
  assert.isTrue(app.find<HTMLButtonElement>('.native-file-insert').disabled)
  // The third request: the refused one and the refresh came before it.
  await host.received('POST /sessions/s1/native-files', 3)
  await app.type('#native-file-query', 'session')
  release()
  await app.waitFor(() => rows() === 1, 'the answer to the last query')
  await app.tap('src/auth/session.ts')

  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '看看 @src/auth/session.ts ')
})
