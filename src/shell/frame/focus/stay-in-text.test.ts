/*
 * Opens the app as at a desk and then as on a phone, presses controls while the input has the
 * focus, and finds out by real typing whether one can write on. The letters that gather in the
 * input are the record: a press that loses the focus leaves them short. A last part answers a
 * question while the input is empty.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { startHost } from '../../../../practice/host'
import { openApp } from '../../../../practice/open-app'

const questions = [{ id: 'q', question: '继续吗？', options: [{ label: '先等等' }] }]
const requests = [{ method: 'item/tool/requestUserInput', payload: { requestId: 1, questions } }]

/** What one presses while one writes, and what leads back from there. */
const presses: [pressed: string, back?: string][] = [
  ['.question-choice'],
  ['#quick-queue'],
  ['.copy-message'],
  ['#session-title', '#close-modal'],
  ['#quick-model', '#management-page-back'],
  ['a[href="README.md"]', '#reader-back'],
]

test('at a desk one writes on after each press, if one has begun; on a phone no keyboard comes up by itself', async () => {
  for (const atDesk of [true, false]) {
    const host = startHost({
      sessions: [{ id: 's1', items: [{ text: '[README.md](README.md)' }], requests }],
    })
    const app = await openApp(host, {
      session: 's1',
      prepare(window) {
        const { matchMedia } = window
        // "all" matches on any screen and "not all" on none, so only the pointer's part of a query
        // is decided here.
        window.matchMedia = query =>
          matchMedia.call(window, query.replace('(pointer: fine)', atDesk ? 'all' : 'not all'))
      },
    })
    const input = app.find<HTMLTextAreaElement>('#input')
    input.focus()
    // The input is still empty, so the tick keeps the focus. Once "ab" stands there, the same
    // press gives it back.
    await app.tap('.question-choice')
    assert.isTrue(app.document.activeElement?.matches('.question-choice input'), 'Enter submits the answer')
    input.value = 'ab'
    for (const [pressed, back] of presses) {
      input.focus()
      await app.tap(pressed)
      if (back) await app.tap(back)
      if (atDesk) await userEvent.keyboard('ab')
      else assert.notEqual(app.document.activeElement, input, pressed)
    }
    // At a desk six presses and the first "ab" make seven pairs; on a phone nothing more is typed,
    // and one pair stays.
    assert.equal(input.value, 'ab'.repeat(atDesk ? presses.length + 1 : 1))

    // Emptied again, so that the choice keeps the focus and Enter goes to the question.
    input.value = ''
    await app.tap('#quick-questions')
    await app.tap('.question-choice')
    await app.waitFor(() => !app.document.querySelector('.decisions[aria-disabled]'))
    await userEvent.keyboard('{Enter}')
    await app.waitFor(() => !app.document.querySelector('.question-choice'))
    assert.equal(app.document.activeElement === input, atDesk, 'the answer leads back to the text')
    app.close()
  }
})
