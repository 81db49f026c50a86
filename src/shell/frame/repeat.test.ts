import { html, render } from 'lit-html'
import { assert, test } from 'vitest'
import { repeat } from './repeat'

test('rows that have gone leave nothing behind, and the others keep their elements', () => {
  const list = document.createElement('div')
  const row = (name: string) => html`<p>${name}</p>`
  const draw = (names: string) => render(html`${repeat([...names], String, row)}`, list)
  draw('abc')
  const { length } = list.childNodes
  const kept = list.children[1]
  for (const names of ['bde', 'edcb', 'b', 'xyb']) draw(names)
  assert.deepEqual([list.textContent, list.childNodes.length], ['xyb', length])
  assert.strictEqual(list.children[2], kept)
})
