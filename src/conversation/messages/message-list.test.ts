/*
 * Runs the app against a practice host. Each test starts a host with one session, opens the app on
 * it, and then acts from either side: it pushes events or holds replies on the host, or taps,
 * types and scrolls in the page. Drawing follows later, so the tests wait for a condition in the
 * DOM before they assert. Where a reply is held, the hold comes before the action that asks for
 * it, so that the state in between can be measured.
 */
import { assert, test } from 'vitest'
import { elementBelow } from '../../../practice/harness/targets'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'

const question = { type: 'userMessage', text: '为什么失败？' } as const
/**
 * 17 characters twelve times make 204, so that a few dozen answers are much taller than the view
 * and there is something to scroll.
 */
const paragraph = '这一段说明发生了什么，以及为什么。'.repeat(12)

function isOpen(app: App, selector: string): boolean {
  return app.find<HTMLDetailsElement>(selector).open
}

// `toggle` stores with each choice whether the steps were completed at that moment. This is what
// lets a choice made at work lapse at the end of the turn, while a later one holds.
test('steps opened at work close with their turn; opened afterwards they stay open, also after a new start', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', items: [question] }] })
  const app = await openApp(host, { session: 's1' })
  const command = { id: 'c1', type: 'commandExecution', command: 'pnpm test' }
  host.push('s1', 'item/started', { item: command })
  await app.waitFor(() => app.text('#message-list').includes('执行过程 · 1 项'))
  // A closed group has only its summary in the DOM, so the command must be absent from the text,
  // not just hidden.
  assert.notInclude(app.text('#message-list'), 'pnpm test')

  // The group comes first: the card of the tool doesn't exist until its group is open.
  await app.tap('.process-group summary')
  await app.tap('.tool summary')
  assert.include(app.text('.tool'), '等待结果…')
  host.push('s1', 'item/commandExecution/outputDelta', { itemId: 'c1', delta: '54 个测试通过' })
  await app.waitFor(() => app.text('.tool').includes('54 个测试通过'))

  host.push('s1', 'item/completed', { item: { ...command, exitCode: 0 } })
  host.push('s1', 'item/completed', { item: { id: 'a1', type: 'agentMessage', text: '通过了' } })
  host.endTurn('s1')
  // Nobody taps here: the end of the turn alone must close the group.
  await app.waitFor(() => !isOpen(app, '.process-group'))

  await app.tap('.process-group summary')
  assert.include(app.text('.tool'), '退出 0')
  // `toggle` also writes the choices to the cache under `details:s1`, and the new start has to
  // find the last one there.
  await app.reload('s1')
  await app.waitFor(() => isOpen(app, '.process-group'))
})

test('an answer appears as it is written, without a new list, and stands as Markdown in the end', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', items: [question] }] })
  const app = await openApp(host, { session: 's1' })
  host.push('s1', 'item/started', { item: { id: 'a1', type: 'agentMessage', text: '' } })
  // This element is kept for the whole test. Bubbles that were drawn anew would leave it outside
  // the document, which the last assertion would notice.
  const bubble = await app.waitFor(() => app.document.querySelector('[data-item="a1"] .bubble'))

  // The first piece stops inside an open code fence, so the tail of the stream belongs in `code`
  // and not in a paragraph after it.
  host.push('s1', 'item/agentMessage/delta', { itemId: 'a1', delta: '原因是：\n\n```sh\npnpm ' })
  await app.waitFor(() => bubble.querySelector('code .stream-tail'), 'the text to go on inside the code')
  host.push('s1', 'item/agentMessage/delta', { itemId: 'a1', delta: 'test\n```\n\n**超时** 😀' })
  const text = '原因是：\n\n```sh\npnpm test\n```\n\n**超时** 😀'
  host.push('s1', 'item/completed', { item: { id: 'a1', type: 'agentMessage', text } })

  // Bold text may be there while the tail still is, so both conditions are needed to know that the
  // final Markdown stands.
  await app.waitFor(() => bubble.querySelector('strong') && !bubble.querySelector('.stream-tail'))
  assert.equal(bubble.querySelector('pre')?.textContent?.trim(), 'pnpm test')
  // Queries also work in a detached element, so the checks above would not notice a replaced
  // bubble.
  assert.isTrue(bubble.isConnected)
})

// In Markdown a lone `-` under a line of text underlines it as a heading. While an answer is being
// written, that dash is more likely the start of a list item whose text is still to come.
test('a list that begins makes no heading of the line above it', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running', items: [question] }] })
  const app = await openApp(host, { session: 's1' })
  host.push('s1', 'item/started', { item: { id: 'a1', type: 'agentMessage', text: '' } })
  const bubble = await app.waitFor(() => app.document.querySelector('[data-item="a1"] .bubble'))
  const texts = (selector: string) => [...bubble.querySelectorAll(selector)].map(part => part.textContent)

  let text = ''
  // Each piece stops right after a dash, and the number says how many `li` must be there then. The
  // second dash is indented, so it tests the same inside an item.
  for (const [delta, items] of [
    ['改动总结\n====\n\n要点：\n-', 1],
    [' 第一项\n  -', 2],
  ] as const) {
    text += delta
    host.push('s1', 'item/agentMessage/delta', { itemId: 'a1', delta })
    await app.waitFor(() => bubble.querySelectorAll('li').length === items, `${items} items`)
    // The line over `====` is a real heading and must remain the only one: neither `要点：` nor `第一项`
    // may join it.
    assert.deepEqual(texts('h1, h2'), ['改动总结'])
  }
  host.push('s1', 'item/completed', { item: { id: 'a1', type: 'agentMessage', text: `${text} 其二` } })
  await app.waitFor(() => !bubble.querySelector('.stream-tail'))
  assert.deepEqual(texts('li li'), ['其二'])
})

test('in code, a tree’s lines are as wide as letters, and the end of a long command can be read', async () => {
  // Both inline codes have four characters, so their widths are equal only if the lines of the
  // tree are as wide as the letters.
  const text = '`├──│` `abcd`\n\n```sh\nfind . -name "*.log" -mtime +7 -print0 | xargs -0 rm -f\n```'
  const host = startHost({ sessions: [{ id: 's1', items: [{ text }] }] })
  const app = await openApp(host, { session: 's1' })
  const command = await app.waitFor(() => app.document.querySelector('.bubble pre'))
  const [tree, letters] = app.document.querySelectorAll('.bubble p code')
  const width = (element?: Element) => element!.getBoundingClientRect().width
  await app.waitFor(() => Math.abs(width(tree) - width(letters)) < 0.1, 'the font that has the lines')

  // The browser limits this to the largest possible offset, so the command stands at its very end.
  command.scrollLeft = command.scrollWidth
  // Measured after scrolling: if the code ended further right than the button begins, the button
  // would cover its last characters.
  const end = command.querySelector('code')!.getBoundingClientRect().right
  assert.isAtMost(end, app.find('.md-copy').getBoundingClientRect().left)
})

test('older messages come in above what is read, and the reader keeps their place', async () => {
  const items = Array.from({ length: 240 }, (_, index) =>
    index % 2 ? { text: `答${index}：${paragraph}` } : { ...question, text: `问${index}` },
  )
  const host = startHost({ sessions: [{ id: 's1', items }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.text('#message-list').includes('答239'))
  const view = app.find('#messages')
  assert.closeTo(view.scrollHeight - view.scrollTop - view.clientHeight, 0, 2)

  // Held before the scroll, so that the older page can't come in until the place of `first` is
  // known.
  const release = host.hold('GET /sessions/s1/history')
  view.scrollTop = 100
  // A dispatched wheel event scrolls nothing by itself. It only tells the listeners that the
  // reader has moved, and the line before sets the position.
  view.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -100 }))
  const first = await app.waitFor(() => app.document.querySelector('[data-item="s1-142"] .bubble > *'))
  const { top } = first.getBoundingClientRect()
  release()
  await app.waitFor(() => app.document.querySelector('[data-item="s1-100"]'), 'the older page')
  // The first callback still runs before its frame is painted. The second comes after it, when the
  // layout with the older page has been done.
  await new Promise(resolve =>
    app.window.requestAnimationFrame(() => app.window.requestAnimationFrame(resolve)),
  )
  assert.closeTo(first.getBoundingClientRect().top, top, 40)
})

test('a rewritten history takes the place of the old one under the eyes of the reader', async () => {
  const items = Array.from({ length: 40 }, (_, index) => ({ text: `答${index}：${paragraph}` }))
  const host = startHost({ sessions: [{ id: 's1', items }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => app.text('#message-list').includes('答39'))
  // A bubble that gets its text later grows and moves what is below it, which would spoil the
  // comparison of places.
  await app.waitFor(() => !app.find('#message-list').querySelector('.bubble:empty'), 'all texts')
  const view = app.find('#messages')
  view.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -100 }))
  // This is far beyond the 100 pixels within which the list follows its end, so drawing has to
  // hold the reading place.
  view.scrollTop -= 2_000
  const read = elementBelow(app.document, '.message', 400)
  // Relative to the scrolling element, so that a shift of that element itself doesn't count.
  const place = () => read.getBoundingClientRect().top - view.getBoundingClientRect().top
  const before = place()

  const release = host.hold('GET /sessions/s1/history')
  host.rewind('s1', 's1-39')
  // Requests made up to here, such as those of the opening, don't count: the rewind has to cause a
  // new one.
  const asked = host.requests.length
  await app.waitFor(() => host.requests.slice(asked).some(({ call }) => call === 'GET /sessions/s1/history'))
  assert.include(app.text('#message-list'), '答39')
  release()
  await app.waitFor(() => !app.find('#message-list').textContent?.includes('答39'))

  // `read` must still be the same element in the page: a detached one measures 0 and would give
  // another place.
  assert.closeTo(place(), before, 2)
})

test('what was attached in Claude Code itself is read from there', async () => {
  const asked = {
    type: 'userMessage' as const,
    text: '看这些',
    content: [{ type: 'nativeAttachment' as const }],
  }
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude', items: [asked] }] })
  const app = await openApp(host, { session: 's1' })
  await app.tap('1 个 Claude 原生附件')
  await app.tap('图片 1')
  // `naturalWidth` is 0 until the image has loaded, so this waits for the picture and not just for
  // its element.
  await app.waitFor(() => app.find<HTMLImageElement>('.preview-image').naturalWidth)
  await app.tap('#close-modal')
  await app.tap('文档 2')
  await app.sees('login-timeout.csv', '#reader-title')
})

test('a draft is never lost by a button of a message', async () => {
  const host = startHost({ sessions: [{ id: 's1', items: [question, { text: '网络太慢。\n请重试。' }] }] })
  const app = await openApp(host, { session: 's1' })
  const input = app.find<HTMLTextAreaElement>('#input')
  await app.tap('.quote-message')
  assert.equal(input.value, '> 网络太慢。\n> 请重试。\n\n')

  await app.type('#input', '我的草稿')
  await app.tap('.edit-message')
  assert.equal(input.value, '我的草稿')
  await app.tap('.quote-message')
  // A quote is added after the draft, with an empty line between them, instead of taking its
  // place.
  assert.equal(input.value, '我的草稿\n\n> 网络太慢。\n> 请重试。\n\n')

  // Typing replaces the whole field. A single space doesn't count as a draft, so editing may now
  // overwrite it.
  await app.type('#input', ' ')
  await app.tap('.edit-message')
  assert.equal(input.value, '为什么失败？')
})
