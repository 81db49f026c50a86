/*
 * Fires the three drag events at the message list and the input, with a file and then with a link,
 * and checks which of them the app cancels.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('what is dropped never takes the place of the app, and a field still takes text', async () => {
  const app = await openApp(startHost({ sessions: [{ id: 's1' }] }), { session: 's1' })
  const file = new File(['内容'], '笔记.txt')
  const link = 'https://example.com/'
  const cases: [what: File | string, target: string, refused: boolean][] = [
    [file, '#messages', true],
    [file, '#input', true],
    [link, '#messages', true],
    [link, '#input', false],
  ]
  for (const [what, target, refused] of cases) {
    const dataTransfer = new DataTransfer()
    if (what instanceof File) dataTransfer.items.add(what)
    else dataTransfer.setData('text/uri-list', what)
    for (const type of ['dragenter', 'dragover', 'drop']) {
      const event = new app.window.DragEvent(type, { dataTransfer, bubbles: true, cancelable: true })
      // dispatchEvent returns false once a cancelable event has been prevented, so its negation
      // reads as "refused". A link on #input must give false here: the field takes it as text.
      assert.equal(!app.find(target).dispatchEvent(event), refused, `${type} of ${what} on ${target}`)
    }
  }
})
