/** What stands in each bubble: its top-level nodes, and the markup that each was made from. */
const drawn = new WeakMap<Element, { node: Node; source: string }[]>()

/**
 * Puts markup into a bubble. The blocks before the first change stay as they are, with their scroll offsets,
 * drawings and selection, so that a growing text costs no more than its last block.
 */
export function drawBlocks(bubble: Element, markup: string): void {
  const template = document.createElement('template')
  template.innerHTML = markup
  const fresh = [...template.content.childNodes].map(node => ({ node: node as Node, source: sourceOf(node) }))
  const old = drawn.get(bubble) ?? []
  const intact = old.length > 0 && old.every(({ node }) => node.parentNode === bubble)
  let same = 0
  while (intact && same < old.length && old[same]!.source === fresh[same]?.source) same++
  if (same) for (const { node } of old.slice(same)) bubble.removeChild(node)
  else bubble.replaceChildren()
  bubble.append(...fresh.slice(same).map(({ node }) => node))
  drawn.set(bubble, [...old.slice(0, same), ...fresh.slice(same)])
}

function sourceOf(node: Node): string {
  return node instanceof Element ? node.outerHTML : (node.nodeValue ?? '')
}

/** Text that follows the last block goes on inside it, where it is one that holds text. */
export function placeTail(bubble: Element, tail: Element, onNewLine: boolean): void {
  let last = bubble.lastElementChild
  if (last?.matches('.md-block, pre')) {
    last = last.querySelector(':scope > code, :scope > pre > code')
    // Markdown ends every block of code with a line break, also one whose last line goes on.
    const code = last?.lastChild
    if (code instanceof Text) code.data = code.data.replace(/\n$/, '') + (onNewLine ? '\n' : '')
  } else if (last?.matches('ul, ol')) last = last.lastElementChild
  const end = last?.matches('p, code, li, h1, h2, h3, h4, h5, h6') ? last : bubble
  end.append(tail)
}
