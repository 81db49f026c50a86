interface DrawnNode {
  node: Node
  /** The markup that it was made from. */
  source: string
}

/** The top-level nodes of each bubble. */
const drawn = new WeakMap<Element, DrawnNode[]>()

/**
 * Puts markup into a bubble. The blocks before the first change stay as they are, with their scroll offsets,
 * drawings and selection, so that a growing text costs no more than its last block.
 */
export function drawBlocks(bubble: Element, markup: string): void {
  const before = drawn.get(bubble) ?? []
  const old = before.every(({ node }) => node.parentNode === bubble) ? before : []
  let same = 0
  let read = 0
  while (same < old.length && standsAt(markup, read, old[same]!)) read += old[same++]!.source.length

  const template = document.createElement('template')
  template.innerHTML = markup.slice(read)
  const fresh = [...template.content.childNodes].map(node => ({ node, source: sourceOf(node) }))
  // Some markup reads otherwise once it has been parsed.
  while (same < old.length && fresh[0]?.source === old[same]!.source) {
    fresh.shift()
    same++
  }
  if (same) for (const { node } of old.slice(same)) bubble.removeChild(node)
  else bubble.replaceChildren()
  bubble.append(...fresh.map(({ node }) => node))
  drawn.set(bubble, [...old.slice(0, same), ...fresh])
}

function standsAt(markup: string, start: number, { node, source }: DrawnNode): boolean {
  if (!markup.startsWith(source, start)) return false
  const end = start + source.length
  return node instanceof Element || end === markup.length || markup[end] === '<'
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
