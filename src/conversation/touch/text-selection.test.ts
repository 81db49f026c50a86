/*
 * Selects text in a conversation by resting a finger on it, then works with the handles and the
 * actions that appear. The app runs against a practice host, and the browser's own selection is
 * read to see what is chosen. The last test calls the word search directly, without an app.
 */
import { assert, test } from 'vitest'
import { elementBelow } from '../../../practice/harness/targets'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'
import { wordAt } from './text-selection'

/**
 * Bold text, inline code and a link share one paragraph, so a selection can run across several
 * elements.
 */
const text = [
  '先看 **retry_count2** 的 `limit`，再看[日志](logs/app.log)。',
  '```\nconst a = 1\nconst b = 2\n```',
  '最后一段在这里。',
].join('\n\n')

test('a finger that rests on a word selects it, drags its ends and quotes it, while new text waits', async () => {
  const host = startHost({
    sessions: [{ id: 's1', status: 'running', items: [{ type: 'userMessage', text: '为什么？' }, { text }] }],
  })
  const app = await openApp(host, { session: 's1' })
  const chosen = () => String(app.document.getSelection())
  const name = await app.waitFor(() => app.document.querySelector('.bubble strong'))

  const finger = await app.press(name)
  await finger.move(2, 2) // a finger is never quite still
  await app.waitFor(() => chosen() === 'retry_count2', 'the word')
  await finger.lift()

  // A new message arrives while text is selected. It must stay out of the list until the selection
  // has been quoted, as the checks below show.
  host.push('s1', 'item/started', { item: { id: 'new', type: 'agentMessage', text: '' } })
  host.push('s1', 'item/agentMessage/delta', { itemId: 'new', delta: '还有一句' })
  const handle = await app.press('[data-side=end].selection-handle')
  const code = app.find('.bubble :not(pre) > code').getBoundingClientRect()
  // Both right edges are measured, so the handle travels exactly from the end of the name to the
  // end of the code.
  await handle.move(code.right - name.getBoundingClientRect().right, 0)
  await handle.lift()
  assert.equal(chosen(), 'retry_count2 的 limit')
  const start = await app.press('[data-side=start].selection-handle')
  // Dragged beyond the end, the start must neither swap sides nor empty the selection.
  await start.move(300, 0) // past the other end
  await start.lift()
  assert.equal(chosen(), 'retry_count2 的 limit')
  assert.notInclude(app.text('#message-list'), '还有一句')

  await app.type('#input', '请解释')
  await app.tap('引用选中文本')
  // The quote goes below what was already typed, set off by blank lines.
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '请解释\n\n> retry_count2 的 limit\n\n')
  await app.waitFor(() => app.text('#message-list').includes('还有一句'), 'the text that has waited')
})

test('a touch beside the selection only ends it', async () => {
  const host = startHost({ sessions: [{ id: 's1', items: [{ text }] }] })
  const app = await openApp(host, { session: 's1' })
  const finger = await app.press(await app.waitFor(() => app.document.querySelector('.bubble strong')))
  await app.waitFor(() => app.document.querySelector('#chat-selection-actions'))
  await finger.lift()
  let clicks = 0
  app.document.addEventListener('click', () => clicks++)

  // The tap lands on a link, which would otherwise open. Neither this nor any other click may
  // arrive while the selection ends.
  await app.tap(app.find('.bubble a'))

  assert.equal(app.document.querySelectorAll('.selection-handle, #chat-selection-actions').length, 0)
  assert.equal(clicks, 0)
})

test('an end that is held at the edge scrolls on and takes the text with it', async () => {
  const long = Array.from({ length: 60 }, (_, line) => `第 ${line} 行`).join('\n\n')
  const app = await openApp(startHost({ sessions: [{ id: 's1', items: [{ text: long }] }] }), {
    session: 's1',
  })
  const view = app.find('#messages')
  await app.waitFor(() => view.scrollTop > 500, 'the end')
  view.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -100 })) // else the app may still go to the end
  view.scrollTop = 300
  const word = elementBelow(app.document, '.bubble p', 400)
  const finger = await app.press(word)
  const handle = await app.waitFor(() => app.document.querySelector('[data-side=end].selection-handle'))
  await finger.lift()

  const held = await app.press(handle)
  // The handle is brought to the lower edge of the view and then held without moving.
  await held.move(0, view.getBoundingClientRect().bottom - handle.getBoundingClientRect().top)
  // Measured once the handle is at the edge, so any growth after this comes from scrolling.
  const { length } = String(app.document.getSelection())
  // From 300, the list must move more than 60 px under a finger at rest.
  await app.waitFor(() => view.scrollTop > 360, 'the list to scroll')
  await held.lift()

  assert.isAbove(String(app.document.getSelection()).length, length)
})

test('a word is the letters, digits and underlines around a character', () => {
  // An offset on a space or comma takes that character along with the letters touching it: 3 in
  // "one two" gives both words. An offset at the very end still finds the word before it.
  const cases: [text: string, offset: number, word: string][] = [
    ['let retry_count2 = 1', 8, 'retry_count2'],
    ['先看日志，再说', 1, '先看日志'],
    ['one two', 3, 'one two'],
    ['好的👍🏽。', 3, '好的👍'],
    ['a, b', 1, 'a,'],
    ['end', 3, 'end'],
  ]
  for (const [text, offset, word] of cases) assert.equal(text.slice(...wordAt(text, offset)), word, text)
})
