import { withLf } from './text-save'

/** Notes what stands at the top of the view. The returned function brings it back after a change of size. */
export function holdTopOfView(content: HTMLElement): () => void {
  if (!content.scrollTop) return () => {}
  const view = content.getBoundingClientRect()
  const { top } = view
  const block = blockAtTop(content, view)
  const before = block.getBoundingClientRect()
  const share = (top - before.top) / before.height
  return () => {
    const after = block.getBoundingClientRect()
    content.scrollTop += after.top + share * after.height - top
  }
}

/** Goes down to what fits into the view: the parts of a longer block may not all grow alike. */
function blockAtTop(parent: Element, view: DOMRect): Element {
  const block = [...parent.children].find(child => child.getBoundingClientRect().bottom > view.top)
  if (!block) return parent
  return block.getBoundingClientRect().height > view.height ? blockAtTop(block, view) : block
}

/** Moves the text alone, nothing around it. Tab goes on from there, as after a browser's own jump. */
export function readFrom(heading: HTMLElement, content: HTMLElement): void {
  content.scrollTop += heading.getBoundingClientRect().top - content.getBoundingClientRect().top - 12
  heading.tabIndex = -1
  heading.focus({ preventScroll: true })
}

/** How much of a text lies above the view, from 0 to 1. */
export const shareRead = ({ scrollTop, scrollHeight }: HTMLElement) => scrollTop / (scrollHeight || 1)

/** Fills the editor, and puts view and caret about where the reader was. */
export function startEditingAt(editor: HTMLTextAreaElement, content: string, share: number): void {
  const lines = withLf(content).split('\n')
  const caret = lines
    .slice(0, Math.ceil(share * lines.length))
    .reduce((sum, line) => sum + line.length + 1, 0)
  editor.value = content
  editor.setSelectionRange(caret, caret)
  editor.focus({ preventScroll: true })
  editor.scrollTop = share * editor.scrollHeight
}

/**
 * Where the keyboard covers the page instead of shrinking it, the reader gives way, so that the caret is
 * seen.
 */
export function stayAboveKeyboard(reader: HTMLElement, signal: AbortSignal): void {
  const viewport = globalThis.visualViewport
  if (!viewport) return
  const follow = () => {
    const below = innerHeight - viewport.height - viewport.offsetTop
    reader.style.insetBlock = viewport.scale === 1 ? `${viewport.offsetTop}px ${Math.max(0, below)}px` : ''
  }
  for (const event of ['resize', 'scroll']) viewport.addEventListener(event, follow, { signal })
  signal.addEventListener('abort', () => (reader.style.insetBlock = ''))
}
