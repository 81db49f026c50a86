/*
 * Checks on a real DOM that keyed rows are reused and removed without residue, and that a changed
 * key releases the old content's ref.
 */
import { html, render } from 'lit-html'
import { createRef, ref } from 'lit-html/directives/ref.js'
import { assert, test } from 'vitest'
import { keyed, repeat } from './repeat'

test('rows that have gone leave nothing behind, and the others keep their elements', () => {
  const list = document.createElement('div')
  const row = (name: string) => html`<p>${name}</p>`
  const draw = (names: string) => render(html`${repeat([...names], String, row)}`, list)
  draw('abc')
  // Both 'abc' and the final 'xyb' have three rows, so equal node counts show that the removals
  // between them left no extra nodes.
  const { length } = list.childNodes
  const kept = list.children[1]
  for (const names of ['bde', 'edcb', 'b', 'xyb']) draw(names)
  assert.deepEqual([list.textContent, list.childNodes.length], ['xyb', length])
  assert.strictEqual(list.children[2], kept)
})

test('the content of a former key is let go', () => {
  const place = document.createElement('div')
  const refs = [createRef(), createRef()]
  for (const key of refs) render(keyed(key, html`<input ${ref(key)}>`), place)
  assert.deepEqual(
    refs.map(({ value }) => value),
    [undefined, place.children[0]],
  )
})
