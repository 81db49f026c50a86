/*
 * Checks the diagrams as a reader meets them, with real layout, scrolling and observers, so it
 * needs a browser. Each test puts the output of `markdown` into the page and waits: the observers
 * that `initDiagrams` started notice the new blocks and draw them without a further call. The
 * tests share those observers and the cache of drawings.
 */
import { afterEach, assert, beforeAll, test, vi } from 'vitest'
import '../../shell/frame/look/tokens.css'
import { initDiagrams } from './diagrams'
import { markdown } from './markdown'

/** For the first drawing, Vite may have to prepare the library. */
const patience = 100_000

const diagram = '```mermaid\nflowchart TD\n  A[开始] --> B[结束]\n```'

// Once for all tests: the observers watch the body itself, which stays when `afterEach` empties
// it. A second call would add a second set.
beforeAll(initDiagrams)

afterEach(() => {
  document.documentElement.removeAttribute('data-theme')
  document.body.replaceChildren()
})

test('diagrams draw themselves, also in a new theme, and their source stays at hand', async () => {
  document.documentElement.style.colorScheme = 'light'
  // The same source twice, which shares one cached drawing, and a third that breaks off in the
  // middle of an arrow and can't be parsed.
  document.body.innerHTML = markdown(
    `${diagram}\n\n${diagram}\n\n\`\`\`mermaid\nflowchart TD\n  A --\n\`\`\``,
  )
  const views = await vi.waitUntil(() => {
    const found = [...document.querySelectorAll<HTMLElement>('.md-diagram')]
    return found.length === 3 && found
  }, patience)
  const [first, second, broken] = views as [HTMLElement, HTMLElement, HTMLElement]

  assert.include(first.textContent, '开始')
  const ids = (view: HTMLElement) => [...view.querySelectorAll('[id]')].map(element => element.id)
  assert.isNotEmpty(ids(first))
  // Both views come from the same markup. With ids in common, a reference in one could find its
  // target in the other.
  assert.isEmpty(ids(first).filter(id => ids(second).includes(id)))
  assert.include(broken.textContent, '源码仍可复制')

  const source = first.parentElement!.querySelector('pre')!
  const toggle = first.parentElement!.querySelector<HTMLElement>('.md-diagram-toggle')!
  assert.isTrue(source.hidden)
  toggle.click()
  assert.deepEqual([source.hidden, first.hidden, toggle.textContent], [false, true, '查看图表'])

  document.documentElement.style.colorScheme = 'dark'
  // This attribute is what `initDiagrams` watches. An old view is removed only when its successor
  // is put in, so its leaving the page shows that the new theme was drawn.
  document.documentElement.dataset.theme = 'dark'
  await vi.waitUntil(() => !first.isConnected && !second.isConnected, patience)
})

test('a diagram’s colours are written so that older browsers know them', async () => {
  const sources = [
    'flowchart TD\n  A -->|是| B',
    'erDiagram\n  A ||--o{ B : has',
    'gantt\n  section 发布\n  测试 :crit, done, 2026-01-01, 3d\n  上线 :active, 2d',
    'quadrantChart\n  A: [0.3, 0.6]',
  ]
  for (const source of sources) {
    document.body.innerHTML = markdown(`\`\`\`mermaid\n${source}\n\`\`\``)
    const view = await vi.waitUntil(() => document.querySelector('.md-diagram svg'), 20_000)
    // Neither colours derived with `from` nor `color-mix` may be left in the drawing. The source
    // is given as the message, to tell which kind of diagram failed.
    assert.notMatch(view.outerHTML, /\(from |color-mix/, source)
  }
})

test('a diagram is drawn before it comes into view, and moves nothing that is read', async () => {
  document.body.innerHTML = `<div style="height: 400px; overflow: auto">${markdown(diagram)}
    <p style="height: 200px"></p><p>正在读的一段</p><p style="height: 900px"></p></div>`
  const list = document.body.firstElementChild!
  const read = list.querySelector('p + p')!
  // Puts the paragraph 20 px below the upper edge of the list. The diagram, some 200 px further
  // up, is then out of view but within the margin of 300 px in which drawing begins.
  list.scrollTop = read.getBoundingClientRect().top - list.getBoundingClientRect().top - 20
  const { top } = read.getBoundingClientRect()
  const view = await vi.waitUntil(() => list.querySelector('.md-diagram svg'), patience)

  // The first check makes sure that the drawing really lies above the view, where its new height
  // could push the text. The second allows the text 1 px for rounding.
  assert.isBelow(view.getBoundingClientRect().bottom, list.getBoundingClientRect().top)
  assert.closeTo(read.getBoundingClientRect().top, top, 1)
})
