import DOMPurify from 'dompurify'
import { fromEnd } from '../../shell/frame/elements'
import { lateModule } from '../../shell/frame/late'
import { isDark } from '../../shell/host'
import { atRest, holdElement } from '../../shell/sync/reading-place'
import { diagramColours } from './diagram-colours'

const nearView = '300px'
const keptDrawings = 32
const longestSource = 16_000
/** Shrunk further, its text could not be read: a wider drawing scrolls sideways. */
const smallestScale = 0.7

const renderer = lateModule(() => import('mermaid'), { onDemand: true })
/** Finished drawings by theme and source, the oldest first, with the id that all their ids begin with. */
const drawings = new Map<string, { svg: string; id: string }>()
/** What is drawn, or being drawn, for each block. */
const keys = new WeakMap<Element, string>()
let sequence = 0
let last = Promise.resolve()

/** Draws the Mermaid blocks of all texts, wherever they appear, as they come near the visible area. */
export function initDiagrams(): void {
  const scan = (root: Element) => {
    for (const code of root.querySelectorAll('code.language-mermaid')) {
      // A source that is still arriving can only fail.
      if (keys.get(code) === keyOf(code) || code.querySelector('.stream-tail')) continue
      const block = code.closest('.md-block')
      if (block) nearObserver(scrollerOf(block)).observe(block)
    }
  }
  const scanPage = () => scan(document.body)
  // Only what has changed is looked at: in a long conversation the whole page takes a good part of a frame.
  new MutationObserver(changes => {
    for (const { target, addedNodes } of changes) {
      const source = (target as Element).closest('pre')
      for (const node of source ? [source] : addedNodes) if (node instanceof Element) scan(node)
    }
  }).observe(document.body, { childList: true, subtree: true })
  new MutationObserver(scanPage).observe(document.documentElement, { attributeFilter: ['data-theme'] })
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', scanPage)
  scanPage()
}

/** A margin reaches only beyond the edges of the observer's own root: each box that scrolls has an observer. */
const observers = new WeakMap<Element, IntersectionObserver>()

function nearObserver(root: Element): IntersectionObserver {
  const known = observers.get(root)
  if (known) return known
  const near = new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) {
        if (!isIntersecting) continue
        near.unobserve(target)
        const code = target.querySelector('code.language-mermaid')
        if (code) last = last.then(() => draw(code)) // one at a time
      }
    },
    { root, rootMargin: nearView },
  )
  observers.set(root, near)
  return near
}

/** The box that scrolls an element: the conversation, a dialog, a reader. */
function scrollerOf(element: Element): HTMLElement {
  let box = element.parentElement
  while (box && !/auto|scroll/.test(getComputedStyle(box).overflowY)) box = box.parentElement
  return box ?? document.documentElement
}

function keyOf(code: Element): string {
  return `${isDark() ? 'dark' : 'default'}\n${code.textContent.trim()}`
}

async function draw(code: Element): Promise<void> {
  const key = keyOf(code)
  const source = code.closest('pre')
  const block = source?.closest('.md-block')
  if (!code.isConnected || keys.get(code) === key || !source || !block) return
  keys.set(code, key)
  const view = document.createElement('div')
  view.className = 'md-diagram'
  view.tabIndex = 0
  let isDrawn = true
  try {
    const { svg, id } = await drawing(key)
    view.role = 'img'
    view.ariaLabel = '流程图'
    view.dataset.rendered = 'true'
    // The same drawing may stand on the page twice: its arrowheads are found by their ids.
    view.innerHTML = svg.replaceAll(id, `vantle-instance-${++sequence}`)
    const picture = view.querySelector('svg')!
    picture.style.minWidth = `${picture.viewBox.baseVal.width * smallestScale}px`
  } catch (error) {
    isDrawn = false
    view.classList.add('system-note')
    view.textContent =
      error instanceof NotTried ? error.message : '流程图暂未渲染，请检查 Mermaid 语法；源码仍可复制。'
  }
  const show = () => {
    if (!code.isConnected || keys.get(code) !== key || keyOf(code) !== key) return
    for (const old of block.querySelectorAll('.md-diagram, .md-diagram-toggle')) old.remove()
    source.before(view)
    source.hidden = isDrawn
    if (isDrawn) block.querySelector('.md-block-tools')?.prepend(toggle(view, source))
  }
  void changeHeight(block, show) // the next drawing need not wait for it
}

/**
 * A drawing is seldom as high as its source. What is read stays where it is: the end of the list, or what lies below
 * a block that begins above the view. Else it is what lies above, so that a document stays at its beginning.
 */
async function changeHeight(block: Element, change: () => void): Promise<void> {
  const list = scrollerOf(block)
  const isAtEnd = () => list.scrollTop > 0 && fromEnd(list) < 2
  /** It would push what is read, and the browser would let it. */
  const pushes = () => {
    const { top, bottom } = block.getBoundingClientRect()
    const edge = list.getBoundingClientRect().top
    const isHeld = bottom <= edge && CSS.supports('overflow-anchor', 'auto')
    return top < edge && !isHeld
  }
  if (!isAtEnd() && pushes()) await atRest(list) // on an iPhone it would end the reader's fling
  const keepPlace = isAtEnd() || pushes() ? holdElement(list, block, 1) : undefined
  change()
  keepPlace?.()
}

function toggle(view: HTMLElement, source: HTMLElement): HTMLButtonElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.className = 'command small md-diagram-toggle'
  button.textContent = '查看源码'
  button.onclick = () => {
    source.hidden = !source.hidden
    view.hidden = !source.hidden
    button.textContent = view.hidden ? '查看图表' : '查看源码'
  }
  return button
}

/** The source was never parsed, so its syntax is not to blame. */
class NotTried extends Error {}

async function drawing(key: string): Promise<{ svg: string; id: string }> {
  const known = drawings.get(key)
  if (known) return known
  const source = key.slice(key.indexOf('\n') + 1)
  // A source brings no settings of its own: they could undo ours.
  if (source.length > longestSource || /%%\s*\{|^---[ \t]*(?:\n|$)/.test(source))
    throw new NotTried('图表过长或含自定义配置，请查看源码')
  const { default: mermaid } = await renderer.load().catch(() => {
    throw new NotTried('流程图组件加载失败')
  })
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    theme: 'base',
    themeVariables: diagramColours(),
    maxTextSize: longestSource,
    maxEdges: 250,
    suppressErrorRendering: true,
    sequence: { useMaxWidth: true },
  })
  const id = `vantle-diagram-${++sequence}-`
  const { svg } = await mermaid.render(id, source)
  const safe = DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ['foreignObject', 'script', 'image', 'a', 'animate', 'set'],
  })
  if (drawings.size >= keptDrawings) drawings.delete(drawings.keys().next().value!)
  const result = { svg: safe, id }
  drawings.set(key, result)
  return result
}
