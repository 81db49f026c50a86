/*
 * Runs the app against a practice host and holds links of a conversation until their menu opens.
 * It checks the titles offered for a file and for a local service, then what reaches the native
 * clipboard.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

test('a link held shows its menu and does not open; code and tables are copied as they are used', async () => {
  const text =
    '见 [文档](docs/说明.md) 与 localhost:5173。\n\n```sh\nls\n```\n\n| 甲 | 乙 |\n|--|--|\n| 1 | 2 |'
  const host = startHost({ sessions: [{ id: 's1', items: [{ type: 'userMessage', text: '?' }, { text }] }] })
  // The menu offers forwarding only if a native portForward exists, so the practice one must
  // answer it.
  const native = practiceNative(host, { answers: { portForward: () => null } })
  const app = await openApp(host, { native, session: 's1' })
  const titles = () =>
    [...app.document.querySelectorAll<HTMLElement>('.link-copy-menu button')].map(b => b.title)

  const link = await app.waitFor(() => app.document.querySelector('a[href="docs/说明.md"]'))
  const finger = await app.press(link)
  await app.waitFor(() => titles().length, 'the menu')
  await finger.lift()
  assert.deepEqual(titles(), ['复制链接', '复制整条消息', '引用回复', '关闭'])
  await app.tap('复制链接')
  assert.isEmpty(titles())

  const service = await app.press(app.find('a[href^="http://localhost"]'))
  await app.waitFor(() => titles().includes('通过服务器转发'), 'the way through the server')
  await service.lift()
  await app.tap('关闭')

  await app.tap('复制完整代码')
  await app.tap('复制表格')
  // The code loses its final line break, and table cells are joined by tabs, rows by line breaks.
  assert.deepEqual(native.called('copy'), [['docs/说明.md'], ['ls'], ['甲\t乙\n1\t2']])
})
