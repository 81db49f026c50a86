import DOMPurify from 'dompurify'
import type { Token } from 'marked'
import { Lexer, Marked, Tokenizer } from 'marked'
import { iconMarkup } from '../../shell/frame/icons'
import { escapeHtml } from '../../shell/text'
import { countFormulas } from './formula-budget'
import { mathAndCjk, onFormulasReady, typesetFormulas } from './markdown-math'
import { allowedTags, onlyAllowedTags, otherTagsAsText } from './markdown-tags'
import { bareAddress, linkLocalServices } from './service-links'

export { loadFormulas, onFormulasReady } from './markdown-math'

const keptTexts = 200
const keptLongTexts = 4
const longText = 100_000
const keptBlocks = 1_000

/** Finished markup by its text, the oldest first. */
const texts = new Map<string, string>()
/** They take seconds, and much room. */
const longTexts = new Map<string, string>()
let lastText = ''
/** Finished markup of single blocks: a growing text costs no more than its last one. */
const blocks = new Map<string, string>()

/** Markup of an agent's text that is safe to place in the page. Its links work inside an element `.bubble`. */
export function markdown(text = ''): string {
  const isLong = text.length >= longText
  const kept = isLong ? longTexts : texts
  const known = kept.get(text)
  if (known !== undefined) return known
  const markup = rendered(text)
  // A reply that grows is kept once, not at each length.
  if (text.startsWith(lastText)) for (const cache of [texts, longTexts]) cache.delete(lastText)
  lastText = text
  keep(kept, text, markup, isLong ? keptLongTexts : keptTexts)
  return markup
}

/** The first text costs as much as ten others: the parser's patterns and the sanitiser are made for it. */
export function warmUpMarkdown(): void {
  markdown('## 标题\n\n一段**文字**和 `code`。\n\n- 一项\n- [链接](a.md)')
}

function rendered(text: string): string {
  countFormulas()
  try {
    hasReferences = false
    labels = new Set(
      Array.from(text.matchAll(named), ([, words, label]) => (label || words || '').toLowerCase()),
    )
    const parts = independentBlocks(marked.lexer(text)).map(tokens => otherTagsAsText(marked.parser(tokens)))
    return finished(parts).join('')
  } catch {
    // Nested too deeply for the parser, say. It can be read all the same, and so can the messages after it.
    return `<p class="md-plain">${escapeHtml(text)}</p>`
  }
}

onFormulasReady(() => {
  texts.clear()
  longTexts.clear()
  blocks.clear()
})

/** Notes how far code, tables and diagrams are scrolled. The returned function brings them back there. */
export function preserveMarkdownScroll(root: ParentNode): () => void {
  const find = () => [...root.querySelectorAll('pre, .md-table-scroll, .md-diagram')]
  const offsets = find().map(({ scrollLeft, scrollTop }) => [scrollLeft, scrollTop] as const)
  return () => {
    if (!offsets.some(([left, top]) => left || top)) return
    find().forEach((element, index) => {
      const [left, top] = offsets[index] ?? []
      if (left !== undefined) Object.assign(element, { scrollLeft: left, scrollTop: top })
    })
  }
}

function keep(cache: Map<string, string>, key: string, markup: string, most: number): void {
  if (cache.size >= most) cache.delete(cache.keys().next().value!)
  cache.set(key, markup)
}

/** Raw markup may open an element that a later block closes: from there on all blocks stay together. */
function independentBlocks(tokens: Token[]): Token[][] {
  const raw = tokens.findIndex(token => token.type === 'html')
  if (raw < 0) return tokens.map(token => [token])
  return [...tokens.slice(0, raw).map(token => [token]), tokens.slice(raw)]
}

/** What `[x]: y` can lead to. Else it is something to read: "[注意]: 请先备份", "[ERROR]: timeout". */
const linkTarget = /^(?:#?$|[!-~]*[/#]|.*\.[a-z]\w*$)/i
const named = /(?:\[([^[\]]+))?\]\[([^[\]]*)\]/g
/** The labels that links name, as in `[…][x]` and `[x][]`. Those can lead to anything. */
let labels = new Set<string>()
/** The text has such a link, or a plain `[x]`. */
let hasReferences = false

/** Code and formulas, whose bars part no cells. */
const whole = /(?<!`)(`+)[^`]+\1(?!`)|\$(?!\s)[^$`]+(?<!\s)\$(?![\w{])/g
const cellsOf = (row: string) => row.replace(/^\s*\||(?<!\\)\|\s*$/g, '').split(/(?<!\\)\|/).length

/** "README.md:12" and "Dockerfile:3" would pass for addresses with a scheme. */
const fileWithLine = /^(?:[A-Z]\w*|[A-Za-z][\w-]*\.[\w.-]+):\d[\d:-]*$/

const marked = new Marked({ gfm: true, breaks: true }, mathAndCjk, {
  tokenizer: {
    ...onlyAllowedTags,
    del(text, ...context) {
      // A single tilde stands between two numbers: 3~5.
      return text.startsWith('~~') ? Tokenizer.prototype.del.call(this, text, ...context) : undefined
    },
    url(text) {
      const address = bareAddress.exec(text)?.[0].replace(/[([{]+$/, '') // "localhost:3000(需登录)"
      return Tokenizer.prototype.url.call(this, address ?? text)
    },
    def(text) {
      const line = Tokenizer.prototype.def.call(this, text)
      if (!line || line.tag.startsWith('^')) return undefined // a footnote
      return labels.has(line.tag) || linkTarget.test(line.href) ? line : undefined
    },
    reflink(text, links) {
      const link = Tokenizer.prototype.reflink.call(this, text, links)
      hasReferences ||= link?.type === 'link' || link?.type === 'image'
      return link
    },
    table(text) {
      const table = Tokenizer.prototype.table.call(this, text)
      // Only a row with too many cells can have been parted in the wrong place.
      const joined = table?.raw.replace(/.+/g, row =>
        cellsOf(row) > table.header.length
          ? row.replace(whole, part => part.replace(/(?<!\\)\|/g, '\\|'))
          : row,
      )
      if (!table || !joined || joined === table.raw) return table
      return { ...table, rows: Tokenizer.prototype.table.call(this, joined)!.rows }
    },
  },
  renderer: {
    // Addresses stay as they were written: many are paths on the server.
    link({ href, title, tokens, raw }) {
      // Not meant as a link, and nothing could open it: react@19.0.0, <host:port>.
      if (!raw.startsWith('[') && !/^(?:https?|file|sandbox):\//i.test(href)) return escapeHtml(raw)
      const path = /\]\(<?([a-z]:\\[^\s<>)]*)/i.exec(raw)?.[1] ?? href.replace(fileWithLine, './$&')
      const hint = title ? ` title="${attribute(title)}"` : ''
      const target = raw.startsWith('[') ? attribute(path) : escapeHtml(path) // a bare address is as it reads
      return `<a href="${target}"${hint}>${this.parser.parseInline(tokens)}</a>`
    },
    image({ href, title, text }) {
      return `<img src="${attribute(href)}" alt="${attribute(text)}" title="${attribute(title ?? '')}">`
    },
    listitem({ task, checked, tokens }) {
      const state = task ? ` class="task-${checked ? 'done' : 'open'}"` : ''
      return `<li${state}>${this.parser.parse(tokens)}</li>\n`
    },
    /** Where no link leads to any target, this line isn't one: "[Preview]: https://…". "[//]: # (…)" is a comment. */
    def({ raw, href }) {
      if (hasReferences || /^#?$/.test(href)) return ''
      return `<p>${this.parser.parseInline(Lexer.lexInline(raw.trim(), this.options))}</p>\n`
    },
    checkbox: () => '',
  },
})

/** The value of an attribute, in which an entity such as `&amp;` stands for its character. */
function attribute(text: string): string {
  return escapeHtml(text).replace(/&amp;(?=#?\w+;)/g, '&')
}

/** The markup of each block as it may stand in the page. */
function finished(parts: string[]): string[] {
  const fresh = parts.filter(part => !blocks.has(part))
  const made = new Map(safe(fresh).map((box, index) => [fresh[index]!, complete(box)]))
  const result = parts.map(part => blocks.get(part) ?? made.get(part)!)
  // The last block is still growing while a reply streams in: it is kept with the whole text only.
  made.delete(parts.at(-1)!)
  for (const [part, markup] of made) keep(blocks, part, markup, keptBlocks)
  return result
}

/** Each reads from the side on which its own language begins. A list is one, with its marks. */
const directed = ':not(li) > :is(p, h1, h2, h3, h4, h5, h6, ul, ol), td, th'

function complete(box: Element): string {
  typesetFormulas(box)
  linkLocalServices(box)
  for (const block of box.querySelectorAll(directed))
    if (!block.hasAttribute('dir')) block.setAttribute('dir', 'auto')
  for (const block of box.querySelectorAll('pre, table')) wrap(block)
  return box.innerHTML
}

/**
 * What a text may hold: words and their order, no parts of an app. Ids, names, labels and classes are missing on
 * purpose, so that nothing in a message looks, acts or is found like a part of ours.
 */
const rules = {
  IN_PLACE: true,
  ALLOWED_TAGS: [...allowedTags, '#text'],
  ALLOWED_ATTR:
    'align class colspan data-formula dir href lang open reversed rowspan start title value'.split(' '),
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  // Paths on the server open in the file reader: relative, absolute, "file:", "sandbox:" and "C:\".
  ALLOWED_URI_REGEXP:
    /^(?:(?:https?|ftps?|mailto|tel|callto|sms|cid|xmpp|matrix|file|sandbox):|[a-z]:[\\/]|[^a-z]|[a-z+.-]+(?:[^a-z+.\-:]|$))/i,
}
const ourClasses = /^(?:language-\S+|task-(?:open|done)|md-image-link)$/

/** Each part in an element of its own, which nothing written in it can close. */
function safe(parts: string[]): Element[] {
  const inert = document.createElement('template').content.ownerDocument // in which nothing loads or runs
  const root = inert.createElement('div')
  for (const part of parts) root.appendChild(inert.createElement('div')).innerHTML = part
  for (const image of root.querySelectorAll('img')) image.replaceWith(imageLink(image))
  sanitise(root)
  for (const element of root.querySelectorAll('[class]')) {
    if (!ourClasses.test(element.className)) element.removeAttribute('class')
  }
  return [...root.children]
}

/** One of our own, so that it can keep its rules: reading them takes longer than cleaning a paragraph. */
let sanitiser: typeof DOMPurify | undefined

function sanitise(root: Element): void {
  if (!sanitiser) {
    sanitiser = DOMPurify()
    sanitiser.setConfig(rules)
  }
  sanitiser.sanitize(root)
}

/** Images become links: a message loads nothing by itself. One that is the face of a link gives that its words. */
function imageLink(image: HTMLImageElement): HTMLAnchorElement | string {
  const words = image.alt || image.title || '图片'
  if (image.closest('a[href]')) return words
  const link = document.createElement('a')
  link.className = 'md-image-link'
  link.setAttribute('href', image.getAttribute('src') ?? '')
  link.textContent = `查看图片：${words}`
  return link
}

/** Gives code and tables a button that copies them, and tables a box to scroll in. */
function wrap(block: Element): void {
  const isTable = block.localName === 'table'
  const title = isTable ? '复制表格' : '复制完整代码'
  const section = document.createElement('section')
  section.className = 'md-block'
  section.innerHTML =
    `<div class="md-block-tools"><button type="button" class="icon small md-copy" title="${title}" ` +
    `aria-label="${title}">${iconMarkup('copy')}</button></div>`
  block.replaceWith(section)
  const box = isTable ? document.createElement('div') : section
  box.append(block)
  // Not every browser lets the keyboard reach what scrolls by itself.
  const scroller = isTable ? box : block
  scroller.setAttribute('tabindex', '0')
  if (!isTable) return
  box.className = 'md-table-scroll'
  section.append(box)
}
