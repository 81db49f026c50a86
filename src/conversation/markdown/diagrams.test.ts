import { afterEach, assert, test, vi } from 'vitest'
import { initDiagrams } from './diagrams'
import { markdown } from './markdown'

afterEach(() => {
  document.documentElement.removeAttribute('data-theme')
  document.body.replaceChildren()
})

test('diagrams draw themselves, also in a new theme, and their source stays at hand', async () => {
  document.documentElement.style.colorScheme = 'light'
  initDiagrams()
  const diagram = '```mermaid\nflowchart TD\n  A[开始] --> B[结束]\n```'
  document.body.innerHTML = markdown(
    `${diagram}\n\n${diagram}\n\n\`\`\`mermaid\nflowchart TD\n  A --\n\`\`\``,
  )
  const views = await vi.waitUntil(() => {
    const found = [...document.querySelectorAll<HTMLElement>('.md-diagram')]
    return found.length === 3 && found
  }, 20_000)
  const [first, second, broken] = views as [HTMLElement, HTMLElement, HTMLElement]

  assert.include(first.textContent, '开始')
  const ids = (view: HTMLElement) => [...view.querySelectorAll('[id]')].map(element => element.id)
  assert.isNotEmpty(ids(first))
  assert.isEmpty(ids(first).filter(id => ids(second).includes(id)))
  assert.include(broken.textContent, '源码仍可复制')

  const source = first.parentElement!.querySelector('pre')!
  const toggle = first.parentElement!.querySelector<HTMLElement>('.md-diagram-toggle')!
  assert.isTrue(source.hidden)
  toggle.click()
  assert.deepEqual([source.hidden, first.hidden, toggle.textContent], [false, true, '查看图表'])

  document.documentElement.style.colorScheme = 'dark'
  document.documentElement.dataset.theme = 'dark'
  await vi.waitUntil(() => !first.isConnected && !second.isConnected, 20_000)
})
