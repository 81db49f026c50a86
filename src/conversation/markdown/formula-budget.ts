// What typesetting costs grows with the symbols that it sets, and the page stands still meanwhile.

export type Typeset = typeof import('katex')['default']['render']

const mostFormulas = 200
const longestFormula = 12_000
/** For one text: more than two hundred ordinary formulas have. */
const mostSymbols = 6_000
/** What the macros of one formula may unfold to. */
const mostUnfolded = 2_000

let formulas = 0
let symbols = 0

/** A new text begins: it has a budget of its own. */
export function countFormulas(): void {
  formulas = 0
  symbols = 0
}

/** Takes a formula from the budget of its text. False: it is beyond, and shows as its source. */
export function affords(tex: string, typeset?: Typeset): boolean {
  if (++formulas > mostFormulas || tex.length > longestFormula || manyColumns.test(tex)) return false
  const written = tex.match(/\\[a-z]+|[^\s{}]/gi)?.length ?? 0
  if (symbols + written > mostSymbols) return false
  const unfolded = typeset && definesMacros.test(tex) ? unfoldedSymbols(tex, typeset) : 0
  symbols += written + Math.min(unfolded, mostUnfolded)
  return unfolded <= mostUnfolded
}

const definesMacros = /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)(?![a-z])/i
/** The typesetter makes as many columns as it is told. */
const manyColumns = /\{alignat\*?\}\s*\{\s*\d{3}|\{alignedat\}\s*\{\s*\d{3}/

/**
 * The typesetter limits how often macros unfold, but not to how much. A trial run counts that: a macro of ours
 * comes first, and is handed the part that unfolds the others.
 */
function unfoldedSymbols(tex: string, typeset: Typeset): number {
  let count = 0
  const meter = (context: object) => {
    const expander = context as { pushTokens(tokens: unknown[]): void }
    const push = expander.pushTokens.bind(expander)
    expander.pushTokens = tokens => {
      count += tokens.length
      if (count > mostUnfolded) throw new RangeError('unfolds too far')
      push(tokens)
    }
    return ''
  }
  try {
    const options = { displayMode: true, strict: 'ignore' as const, macros: { '\\meter': meter } }
    typeset(`\\meter ${tex}`, document.createElement('span'), options)
  } catch {
    // Too far, or a slip in the formula, which it shows itself.
  }
  return count
}
