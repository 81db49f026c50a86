/*
 * Drives the reader in a browser against a simulated host, and checks what is drawn, what has the
 * focus, what was requested and which bytes end up on the host's disk. Each test starts a host of
 * its own with a conversation that links to files, and opens them by tapping those links. Faults
 * of the host are set up just before the press that is to meet them, so the order of these lines
 * matters.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { projectRoot } from '../../../practice/connector/disk/contents'
import { openLinks } from '../../../practice/harness/linked-files'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'

/**
 * The name of the save's request, used both to make it fail and to find it among the recorded
 * ones.
 */
const saving = 'PUT /projects/p1/files'
const editor = (app: App) => app.find<HTMLTextAreaElement>('#reader-editor')
const closed = (app: App) => app.waitFor(() => app.find('#document-reader').hidden, 'the reader to close')

/** Opens the README. What is drawn late in it would move the links below from under the finger. */
async function openReadme(app: App): Promise<void> {
  await app.tap('README.md')
  await app.waitFor(() => app.find('#reader-content .katex'), 'the formula')
  await app.waitFor(() => app.find('#reader-content .md-diagram svg'), 'the diagram')
}

async function append(app: App, line: string): Promise<void> {
  await app.tap('#reader-edit')
  // The whole new text is typed, what was there included, so earlier unsaved lines stay in it.
  await app.type('#reader-editor', `${editor(app).value}${line}\n`)
}

test('a second save builds on the first, and a refused one costs no edit', async () => {
  const { host, app } = await openLinks(['scripts/start.bat'])
  const path = `${projectRoot}/scripts/start.bat`
  const onHost = async () => new TextDecoder().decode(await host.world.disk.read(path))
  await app.tap('scripts/start.bat')
  await append(app, 'rem 一')
  await app.tap('#reader-save')
  await app.sees('rem 一', '#reader-content')
  await append(app, 'rem 二')
  // The second save goes by Ctrl+S instead of the button.
  editor(app).dispatchEvent(new app.window.KeyboardEvent('keydown', { key: 's', ctrlKey: true }))
  await app.sees('rem 二', '#reader-content')
  // A textarea holds LF alone, so the CRLF after the added lines shows that the save restored the
  // file's own line ends.
  assert.match(await onHost(), /pnpm dev\r\nrem 一\r\nrem 二\r\n$/)

  // The host has saved it, and nobody hears of that until the next save, which has more to say.
  await append(app, 'rem 三')
  host.loseReply(saving)
  // The reader can't look at the host's copy either, so it has no way to find out that 三 has
  // arrived.
  host.fail('GET /projects/p1/files', 502)
  await app.tap('#reader-save')
  await app.sees('网络暂不可用', '#toast')
  await app.type('#reader-editor', `${editor(app).value}rem 四\n`)
  // The reply is lost once more, but reading the file isn't made to fail this time, and the save
  // ends well.
  host.loseReply(saving)
  await app.tap('#reader-save')
  await app.sees('rem 四', '#reader-content')
  // 三 stands there once, although it was sent twice.
  assert.match(await onHost(), /rem 二\r\nrem 三\r\nrem 四\r\n$/)

  await append(app, 'rem 五')
  // Someone else changes the file between the reader's last save and the next.
  host.world.disk.write(path, '别人的')
  await app.tap('#reader-save')
  await app.sees('文件已在主机上被修改', '#toast')
  await app.tap('#reader-settings')
  await app.tap('自动换行')
  // A changed setting draws the reader again. That must neither close the editor nor lock it while
  // it holds a refused edit.
  assert.deepInclude(editor(app), { wrap: 'soft', readOnly: false, hidden: false })
  assert.match(editor(app).value, /rem 五\n$/)
  assert.equal(await onHost(), '别人的')
})

test('a text in another encoding is not edited, and the mark before a UTF-8 text outlives a save', async () => {
  const { host, app } = await openLinks(['docs/gbk.txt', 'docs/windows.md'])
  const write = (name: string, bytes: number[]) =>
    host.world.disk.write(`${projectRoot}/${name}`, Uint8Array.from(bytes))
  // Not valid UTF-8: after 0xd5 a byte from 0x80 to 0xbf would have to follow.
  write('docs/gbk.txt', [0xd5, 0xc5, 0xc8, 0xfd])
  write('docs/windows.md', [0xef, 0xbb, 0xbf, 0x23, 0x20, 0x61]) // "# a"
  await app.tap('docs/gbk.txt')
  await app.sees('含乱码，不能编辑', '#reader-meta')
  assert.isTrue(app.find('#reader-edit').matches(':disabled'))

  await app.tap('#reader-back')
  await app.tap('docs/windows.md')
  await app.tap('切换 Markdown 渲染和源码')
  await app.sees('# a', '#reader-content')
  await app.tap('文件属性')
  await app.sees('UTF-8', '.file-properties')
  await app.tap('#close-modal')
  await app.tap('切换 Markdown 渲染和源码')
  // The mark before the "#" doesn't keep the line from being a heading.
  assert.equal(app.text('#reader-content h1'), 'a')
  await append(app, 'b')
  await app.tap('#reader-save')
  await app.sees('ab', '#reader-content')
  const saved = await host.world.disk.read(`${projectRoot}/docs/windows.md`)
  // The file had no line break at its end, so "b" joins the "a". The three bytes of the mark are
  // still in front.
  assert.deepEqual([...saved], [0xef, 0xbb, 0xbf, 0x23, 0x20, 0x61, 0x62, 0x0a])
})

test('leaving with changes asks, and the question stays while its save runs', async () => {
  const { host, app } = await openLinks(['src/cart/total.ts'])
  await app.tap('src/cart/total.ts')
  await app.tap('#reader-edit')
  await app.tap('#reader-back') // nothing has changed
  // This presses the edit button again: the press on back before it ended the editing without a
  // question and left the reader open.
  await append(app, '// 丢掉')
  await app.tap('#reader-back')
  await app.tap('放弃修改')
  await closed(app)

  await app.tap('src/cart/total.ts')
  await append(app, '// 留下')
  await app.tap('#reader-back')
  await app.tap('继续编辑')
  await app.tap('#reader-back')
  // The refusal is shown in the question itself, which stays for another try.
  host.fail(saving, 500, '磁盘已满')
  await app.tap('保存并退出')
  await app.sees('磁盘已满', '#form-error')

  // Keeps the save pending until `release`, so that there is time to press back in the middle of
  // it.
  const release = host.hold(saving)
  await app.tap('保存并退出')
  await app.sees('正在保存…')
  app.window.handleBack()
  assert.isTrue(app.find<HTMLDialogElement>('#modal').open)
  release()
  await closed(app)
  // The line follows directly on the original last one: the edit given up earlier has not come
  // back.
  assert.match(host.requests.findLast(({ call }) => call === saving)?.body.content, /0\)\n\/\/ 留下\n$/)
})

test('a notification opens its conversation in front of the readers, and neither it nor Escape costs an edit', async () => {
  const host = startHost({
    sessions: [
      { id: 's1', items: [{ text: '[README.md](README.md)' }] },
      { id: 's2', items: [{ text: '另一个会话' }] },
    ],
  })
  const app = await openApp(host, { session: 's1' })
  const notify = (sid = 's1') => Reflect.get(app.window, 'openSession')(sid)
  const pressEscape = () => userEvent.keyboard('{Escape}')
  const shown = () => [...app.document.querySelectorAll('.reader:not([hidden])')].map(({ id }) => id)
  await openReadme(app)
  // Escape takes away the PDF alone, a notification both readers. Escape must come first, since
  // the second round taps its link in the README that is still open.
  for (const [leave, left] of [
    [pressEscape, ['document-reader']],
    [notify, []],
  ] as const) {
    await app.tap('登录超时报告')
    await app.sees('/ 3', '#pdf-page-count')
    await leave()
    assert.deepEqual(shown(), [...left])
  }

  await app.tap('README.md')
  await append(app, '还没保存')
  await pressEscape()
  await app.tap('继续编辑')
  // The other conversation has to wait: the edit is still there, and the question is open.
  await notify('s2')
  assert.match(editor(app).value, /还没保存\n$/)
  // `dispatchEvent` gives false when a listener has called `preventDefault`, which is how a page
  // asks the browser to warn before it is closed.
  assert.isFalse(app.window.dispatchEvent(new app.window.Event('beforeunload', { cancelable: true })))
  await app.tap('放弃修改')
  await closed(app)
  // Once the edit is given up, the conversation of the notification appears without a second call.
  await app.sees('另一个会话', '#messages')
})

test('a document’s links open once, from its folder; a PDF lies over it; a file outside is read-only', async () => {
  const { host, app } = await openLinks(['README.md'])
  await openReadme(app)
  // The conversation behind the reader takes neither taps nor focus.
  assert.isTrue(app.find('#messages').inert)
  await userEvent.keyboard(' ') // reads on
  assert.isFalse(app.find('#document-reader').hidden)
  await app.tap('登录超时报告')
  await app.sees('/ 3', '#pdf-page-count')
  app.window.handleBack()
  // Back closes the topmost reader and leaves the document under it.
  assert.deepEqual([app.find('#pdf-reader').hidden, app.find('#document-reader').hidden], [true, false])

  await app.tap('部署说明')
  await app.sees('docs/部署说明.md', '#reader-meta')
  // Marks where the requests of the next tap begin.
  const before = host.requests.length
  await app.tap('项目说明')
  await app.sees('README.md', '#reader-title')
  const reads = host.requests.slice(before).filter(({ call }) => call.includes('files'))
  // One read for one tap, and of the README at the project's root, not of one in docs/.
  assert.deepEqual(
    reads.map(({ query }) => query.get('path')),
    ['README.md'],
  )

  await app.tap('部署说明')
  await app.tap('/etc/hosts')
  await app.sees('db.internal', '#reader-content')
  assert.match(app.text('#reader-meta'), /^\/etc\/hosts/)
  assert.isTrue(app.find('#reader-edit').matches(':disabled'))
  // After a chain of links one press closes the reader; it doesn't step back through the
  // documents.
  await app.tap('#reader-back')
  await closed(app)
  assert.isFalse(app.find('#messages').inert || app.find<HTMLDialogElement>('#modal').open)
})

test('a table of contents leads to its headings, by hand and by keyboard', async () => {
  const { host, app } = await openLinks(['docs/目录.md'])
  // Anchors as different hosts write them, each with the heading it should find. Only letters and
  // digits count: "#1-常见问题faq" and "1. 常见问题（FAQ）" both come to "1常见问题faq". "#安装-1" comes to "安装1",
  // the second heading of that name. The last anchor has no heading.
  const cases: [anchor: string, heading?: string][] = [
    ['#-快速开始', '🚀 快速开始'],
    ['#%EF%B8%8F-配置', '⚙️ 配置'],
    ['#npm-run-build--测试', '`npm run build` & [测试](a.md)'],
    ['#1-常见问题faq', '1. 常见问题（FAQ）'],
    ['#%E5%AE%89%E8%A3%85', '安装'],
    ['#安装-1', '安装'],
    ['#100%'],
  ]
  const contents = cases.map(([anchor], index) => `- [第 ${index} 节](${anchor})`).join('\n')
  // The paragraphs keep the headings far apart and leave enough text below the last ones for them
  // to reach the top of the view.
  const sections = cases.map(([, heading]) => `## ${heading ?? '完'}${'\n\n一段文字'.repeat(30)}`)
  host.world.disk.write(`${projectRoot}/docs/目录.md`, [contents, ...sections].join('\n\n'))
  await app.tap('docs/目录.md')
  await app.sees('第 0 节', '#reader-content')
  const text = app.find('#reader-content')
  const headings = [...text.querySelectorAll('h2')]
  for (const [index, [anchor, heading]] of cases.entries()) {
    // Brings the contents back into view for the next tap, and gives the anchor without a heading
    // a known place to stay at.
    text.scrollTo(0, 0)
    await app.tap(`第 ${index} 节`)
    if (!heading) assert.equal(text.scrollTop, 0)
    else {
      assert.equal(app.document.activeElement, headings[index]!, anchor)
      const below = headings[index]!.getBoundingClientRect().top - text.getBoundingClientRect().top
      // 12 px is the gap that `readFrom` leaves above a heading; 1 px is allowed for rounding.
      assert.closeTo(below, 12, 1, anchor)
    }
  }

  app.find('[href="#安装-1"]').focus()
  await userEvent.keyboard('{Enter}')
  // Index 5 is the second 安装, so Enter takes the same way as a tap.
  assert.equal(app.document.activeElement, headings[5]!)
})

test('a pinch sizes the source without drawing it anew, and what is copied has no numbers', async () => {
  const { app } = await openLinks(['src/auth/session.ts', 'logs/access.log'])
  await app.tap('src/auth/session.ts')
  // Held on to until after the pinch: had the rows been made anew, this element would no longer be
  // in the document.
  const keyword = await app.waitFor(() => app.find('.hljs-keyword'))
  // Two fingers are down before one of them moves, which makes it a pinch and not a scroll.
  const [one, other] = [await app.press('#reader-content'), await app.press('.source-line')]
  await one.move(0, 200)
  await app.waitFor(
    () => Number.parseInt(app.find('#reader-content').style.fontSize, 10) > 13,
    'a larger font',
  )
  await one.lift()
  await other.lift()
  assert.isTrue(keyword.isConnected)
  // 13 is the default size. The new one is stored by the time both fingers are up.
  assert.isAbove(JSON.parse(localStorage.getItem('reader-preferences')!).size, 13)
  app.window.getSelection()!.selectAllChildren(app.find('#reader-content'))
  // The numbers are kept in an attribute of the row, so a selection doesn't take them along.
  assert.match(String(app.window.getSelection()), /^export function .*\n {2}const storage/)

  await app.tap('#reader-back')
  await app.tap('logs/access.log')
  // Both limits apply here: the host's part of the file is cut by size, and what the source view
  // shows of it by lines.
  await app.sees('仅预览前 256 KB · 仅显示前 5000 行', '#reader-meta')
  assert.lengthOf(app.document.querySelectorAll('.source-line'), 5_000)
  app.window.getSelection()!.selectAllChildren(app.find('#reader-content'))
  // The selection must also reach rows far from the view, which the browser may not have laid out
  // yet.
  await app.waitFor(() => String(app.window.getSelection()).trim().split('\n').length === 5_000, 'all lines')
})
