import { plainElement } from '../signs'
import { math, mathTokens } from './formulas'
import { valueIn } from './xml'

/** `\f(`, with what may stand between the letter and the bracket: `\o\ac(`, `\s\up 9(`, `\b\lc\{\rc\}(`. */
const command = /\\([abdfilorsx])((?: ?\\[a-z]{2} ?(?:-?\d+|\\.)?){0,6}) ?\(/iy

/** Passed over: switches such as `\* MERGEFORMAT`, and all but one of several spaces. */
const skipped = /(?: ?\\\* ?(?:"[^"]*"|[^ ]+) ?|(?<= ) +)+/y

/** A part of a field's code, and how its run looks. */
export interface Piece {
  text: string
  look?: Element
}

/** What the code of a formula field (EQ) draws: `\f(1,2)` is a fraction, `\o\ac(○,印)` a sign in a ring. */
export function drawFormulaField(code: Piece[]): Element {
  const text = code.map(piece => piece.text).join('')
  const usualSize = valueIn(code[0]?.look, 'sz')
  const styles = code.flatMap(({ text, look }) => Array<string>(text.length).fill(styleOf(look, usualSize)))
  const at = /^\s*eq\s*/i.exec(text)?.[0].length ?? 0
  const [parts = []] = argumentsOf({ text: text.trimEnd().replace(/\s/g, ' '), styles, at }, false)
  return parts.length === 1 && parts[0] instanceof HTMLElement ? parts[0] : math('math', row(parts))
}

/** Of letters that are raised, lowered, or of another size than the field; all others look as the text around it. */
function styleOf(look: Element | undefined, usualSize: string | undefined): string {
  const [place, size] = [valueIn(look, 'vertAlign') ?? '', valueIn(look, 'sz')]
  if (/^su/.test(place)) return `font-size: 0.65em; vertical-align: ${place.replace('script', '')}`
  return size && size !== usualSize ? `font-size: ${Number(size) / 2}pt` : ''
}

interface Reader {
  text: string
  /** Of each character. */
  styles: string[]
  at: number
}

/** Reads up to the bracket that ends them. */
function argumentsOf(reader: Reader, inBrackets = true): Element[][] {
  const read: Element[][] = [[]]
  let plain = ''
  let style = ''
  let open = 0
  const add = (...parts: Element[]) => {
    read.at(-1)!.push(...(style && plain ? [styled(style, plain)] : mathTokens(plain)), ...parts)
    plain = ''
  }
  while (reader.at < reader.text.length) {
    skipped.lastIndex = reader.at
    reader.at += skipped.exec(reader.text)?.[0].length ?? 0
    command.lastIndex = reader.at
    const [whole, letter = '', options = ''] = command.exec(reader.text) ?? []
    if (whole) {
      reader.at += whole.length
      add(drawCommand(letter.toLowerCase(), options, argumentsOf(reader)))
      continue
    }
    if (reader.styles[reader.at] !== style) {
      add()
      style = reader.styles[reader.at] ?? ''
    }
    const character = reader.text[reader.at++] ?? ''
    if (character === '(') open++
    if (character === ')' && --open < 0 && inBrackets) break
    if (character === '\\') plain += reader.text[reader.at++] ?? ''
    else if (inBrackets && !open && /[,;]/.test(character)) {
      add()
      read.push([])
    } else plain += character
  }
  add()
  return read
}

function drawCommand(letter: string, options: string, given: Element[][]): Element {
  const items = given.map(row)
  const [first = math('mrow'), second = math('mrow'), third = math('mrow')] = items
  const all = () => math('mrow', ...items.flatMap((item, at) => (at ? [math('mo', ','), item] : [item])))
  switch (letter) {
    case 'f':
      return math('mfrac', first, second)
    case 'r':
      return given.length > 1 ? math('mroot', second, first) : math('msqrt', first)
    case 's':
      if (given.length > 1) return math('msubsup', math('mrow'), second, first)
      return shifted(options, given[0]!) ?? math('msup', math('mrow'), first)
    case 'i':
      return math('mrow', math('munderover', math('mo', signOfSum(options)), first, second), third)
    case 'b': {
      const named = (side: string) => new RegExp(`\\\\${side}c ?\\\\(.)`, 'i').exec(options)?.[1]
      const both = named('b') ?? (/\\[lr]c/i.test(options) ? '' : '(')
      const [left, right] = [named('l') ?? both, named('r') ?? closing[both] ?? both]
      return math('mrow', math('mo', left), all(), math('mo', right))
    }
    case 'a': {
      const columns = Number(/\\co ?(\d+)/i.exec(options)?.[1]) || 1
      const rows = math('mtable')
      for (let at = 0; at < given.length; at += columns) {
        rows.append(math('mtr', ...items.slice(at, at + columns).map(item => math('mtd', item))))
      }
      return rows
    }
    case 'o':
      return laidOver(options, given)
    case 'x': {
      const sides = Object.entries({ to: 'top', bo: 'bottom', le: 'left', ri: 'right' })
      const named = sides.filter(([side]) => options.toLowerCase().includes(`\\${side}`))
      const lined = all()
      const lines = (named.length ? named : sides).map(([, side]) => `border-${side}: 1px solid`)
      lined.setAttribute('style', `padding: 1px; ${lines.join('; ')}`)
      return lined
    }
    default:
      return all()
  }
}

/** `\s\up7(…)` stands 7 points above the line, `\s\do5(…)` 5 below it. */
function shifted(options: string, content: Element[]): Element | undefined {
  const [, way, points] = /\\(up|do) ?(\d*)/i.exec(options) ?? []
  if (!way) return undefined
  const sign = way.toLowerCase() === 'do' ? '-' : ''
  return styled(`vertical-align: ${sign}${points || 2}pt`, ...inText(content))
}

/**
 * All share one place of the line, as a sign and its ring do. What is above or below the others says so itself: a
 * vector's arrow, an ion's charge, the conditions of a reaction, the reading of a character.
 */
function laidOver(options: string, given: Element[][]): Element {
  const texts = given.map(parts => parts.map(part => part.textContent).join(''))
  const isEnclosed = texts.some(text => enclosures[text])
  const layers = given.map((parts, at) => {
    const layer = styled('', ...(isEnclosed ? [texts[at]!] : inText(parts)))
    layer.className = enclosures[texts[at]!] ?? ''
    return layer
  })
  const side = /\\al/i.test(options) ? 'start' : /\\ar/i.test(options) ? 'end' : 'center'
  const place = styled(isEnclosed ? '' : `place-items: baseline ${side}`, ...layers)
  place.className = 'laid-over'
  return place
}

/** These are drawn: a font's own are too small. */
const enclosures: Record<string, string> = { '○': 'ring', 〇: 'ring', '□': 'square' }

function styled(style: string, ...content: (Node | string)[]): HTMLElement {
  const part = plainElement()
  part.style.cssText = style
  part.append(...content)
  return part
}

/** Only a text of its own may hold what is no part of a formula, and only within a line can that be raised. */
const row = (parts: Element[]) =>
  math('mrow', ...parts.map(part => (part instanceof HTMLElement ? math('mtext', styled('', part)) : part)))

/** The signs of a formula would keep a distance from each other. */
const inText = (parts: Element[]) =>
  parts.map(part => {
    if (part instanceof HTMLElement) return part
    return part.childElementCount ? math('math', part) : part.textContent!
  })

const signOfSum = (options: string) => (/\\su/i.test(options) ? '∑' : /\\pr/i.test(options) ? '∏' : '∫')

const closing: Record<string, string> = { '(': ')', '[': ']', '{': '}', '<': '>' }
