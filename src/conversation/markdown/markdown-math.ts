import { type MarkedExtension, Tokenizer, type TokenizerAndRendererExtension, type Tokens } from 'marked'
import { lateModule } from '../../shell/frame/late'
import { escapeHtml } from '../../shell/text'
import { affords, type Typeset } from './formula-budget'

/** Marks our placeholders, so that an attribute written in the text itself is never taken for one. */
const secret = crypto.getRandomValues(new Uint32Array(4)).join('-')
let typeset: Typeset | undefined
const typesetter = lateModule(() => Promise.all([import('katex'), import('katex/dist/katex.min.css')]), {
  onDemand: true,
})
let loading: Promise<void> | undefined
const waiting = new Set<() => void>()

/** Calls `redraw` when the typesetter has arrived: texts with formulas look different from then on. */
export function onFormulasReady(redraw: () => void): void {
  waiting.add(redraw)
}

/** Loads the typesetter. Only pages that show a text just once need to wait for it. */
export function loadFormulas(): Promise<void> {
  loading ??= typesetter.load().then(
    ([{ default: katex }]) => {
      typeset = katex.render
      for (const redraw of waiting) redraw()
    },
    () => {
      loading = undefined // the next formula tries again
    },
  )
  return loading
}

/** Puts formulas into their places in a text that is safe already. */
export function typesetFormulas(root: ParentNode): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-formula]')) {
    const [mark, kind] = element.dataset.formula!.split(' ')
    delete element.dataset.formula
    if (mark !== secret) continue
    element.className = `math-${kind}`
    if (typeset) tryToTypeset(typeset, element, kind === 'block')
    else void loadFormulas()
  }
}

/** The TeX between the delimiters. */
function inside(source: string): string {
  const edge = /^\$(?!\$)/.test(source) ? 1 : 2
  return source.slice(edge, -edge)
}

function tryToTypeset(render: Typeset, element: HTMLElement, displayMode: boolean): void {
  const source = element.textContent
  try {
    render(inside(source), element, {
      displayMode,
      throwOnError: false,
      errorColor: 'var(--bad)',
      trust: false,
      strict: 'ignore',
      maxExpand: 1_000,
      maxSize: 20,
      output: 'htmlAndMathml',
    })
  } catch {
    element.textContent = source
  }
}

interface Formula extends Tokens.Generic {
  raw: string
  /** As written, with its delimiters. */
  source: string
  kind: 'block' | 'inline'
}

/** The source stands in its place until it is typeset. */
function placeholder(tag: 'div' | 'span', { source, kind }: Formula): string {
  const text = escapeHtml(source)
  if (!affords(inside(source), typeset)) return `<code>${text}</code>`
  return `<${tag} data-formula="${secret} ${kind}">${text}</${tag}>`
}

const blockMath: TokenizerAndRendererExtension = {
  name: 'blockMath',
  level: 'block',
  start(text) {
    // Only this paragraph can end here: searching all of the rest for each one takes seconds in a long text.
    const line = /\n(?: {0,3}(?:\\\[|\$\$)|[ \t]*\n)/.exec(text)
    return line?.[0].trim() ? line.index + 1 : undefined
  },
  tokenizer(text) {
    const [raw, source] = /^ {0,3}(\\\[[\s\S]+?\\\]|\$\$[\s\S]+?\$\$)[ \t]*(?:\n|$)/.exec(text) ?? []
    return raw ? ({ type: 'blockMath', raw, source: source!, kind: 'block' } satisfies Formula) : undefined
  },
  renderer: token => placeholder('div', token as Formula),
}

const inlineMath: TokenizerAndRendererExtension = {
  name: 'inlineMath',
  level: 'inline',
  // Plain text ends at each backslash and asterisk anyway: looking beyond takes seconds where there are many.
  start: text => /[\\$*]/.exec(text)?.index,
  tokenizer(text) {
    const display = /^(?:\\\[[\s\S]+?\\\]|\$\$[\s\S]+?\$\$)/.exec(text)?.[0]
    // Between single dollars stands no space at the edges, and no digit follows: $5 and $6 are prices. The second
    // one may be that of a `$VARIABLE`.
    const inline = /^(?:\\\([\s\S]+?\\\)|\$(?!\s)(?:\\.|[^\\$\n`])+(?<!\s)\$(?!\d))/.exec(text)?.[0]
    const raw = display ?? inline
    return raw
      ? ({ type: 'inlineMath', raw, source: raw, kind: display ? 'block' : 'inline' } satisfies Formula)
      : undefined
  },
  renderer: token => placeholder('span', token as Formula),
}

/** Letters of Chinese, Japanese and Korean. */
const letters = String.raw`\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af`
/** Their punctuation, and the quotes and dashes that they share with others. */
const signs = String.raw`\u2014-\u2026\u3001-\u303f\uff00-\uffef`
const opensBesideCjk = new RegExp(String.raw`^(?:[${letters}${signs}]\*\*|[^*]\*\*+[${letters}${signs}])`)
/** Marks in pairs, of which the second ends an emphasis, also behind a sign: `**首先，**我们`. */
const pair = String.raw`(\*\*+[^*]*?)([${signs}]?)(\*\*+)`
const pairs = new RegExp(pair, 'g')
/** An odd mark among them is most likely one with no letter up to the next: `f(**kwargs)，**注意**`. */
const pairsBesideOdd = new RegExp(String.raw`\*\*[^*${letters}]*[${signs}](?=\*\*)|${pair}`, 'g')
const closesBesideCjk = new RegExp(
  String.raw`(?<![_*])(?:[：”’）》】」』〉](?=\*\*)|[^\s*_~${signs}](?=\*\*+[${letters}${signs}]))`,
  'g',
)

// The marks in `*.log`, `*_test.go`, `src/**/*.ts`, `__init__.py` and `__main__`, but not those around `*.log*`.
const inNames =
  /(?<![*a-zA-Z\d])\*(?=(?:_\w+)?\.\w+(?!\w|\*(?!\*)))|(?<![*\w])\*\*(?=\/\*(?!\*))|(?<=\/)\*\*(?=\/)|(?<!\w)__[a-z\d]+(?:_[a-z\d]+)*__(?!\w)/g
/** `/tmp/*`, but not the end of `*build/*`. */
const allOfFolder = /(?<![\w./*-])([\w./-]*\/)\*(?![\w*])/g
/** In one paragraph. Some cost the parser a look through all that follows. */
const mostNames = 100

/**
 * Formulas in TeX, and emphasis in Chinese text. Where `**` has punctuation on its inner side, the standard rules need
 * a space or punctuation on the outer one, too: `**原因：**React` and `有**80%**的` would keep their asterisks. So any
 * Chinese character beside `**` counts as what the rules need there.
 */
export const mathAndCjk: MarkedExtension = {
  extensions: [blockMath, inlineMath],
  hooks: {
    /** The parser looks in this for the end of an emphasis: after a letter, `**` may always be one. */
    emStrongMask(text) {
      let names = 0
      const masked = text
        .replace(inNames, marks => (++names > mostNames ? marks : '+'.repeat(marks.length)))
        .replace(allOfFolder, '$1+')
      const isOdd = (masked.match(/\*\*+/g)?.length ?? 0) % 2
      return masked
        .replace(isOdd ? pairsBesideOdd : pairs, (all, words, sign, end) => (sign ? `${words}a${end}` : all))
        .replace(closesBesideCjk, 'a')
    },
  },
  tokenizer: {
    emStrong(text, masked, before = '') {
      if (masked.at(-text.length) !== text[0]) return undefined // in a name
      const opens = opensBesideCjk.test(before + text.slice(0, 4))
      return Tokenizer.prototype.emStrong.call(this, text, masked, opens ? ' ' : before)
    },
  },
}
