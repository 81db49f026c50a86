import { math, mathTokens } from './word-formulas'

/** `\f(`, with what may stand between the letter and the bracket: `\o\ac(`, `\s\up 9(`, `\b\lc\{\rc\}(`. */
const command = /\\([abdfilorsx])((?: ?\\[a-z]{2} ?(?:-?\d+|\\.)?){0,6}) ?\(/iy

/** What the code of an equation field draws: `\f(1,2)` is a fraction, `\o\ac(○,印)` a sign in a ring. */
export function drawEquation(code: string): Element {
  const text = code.replace(/\s+/g, ' ').replace(/\\\* ?(?:"[^"]*"|[^ ]+) ?/g, '')
  const [parts = []] = argumentsOf({ text: text.trim(), at: 0 }, false)
  return parts.length === 1 && parts[0] instanceof HTMLElement ? parts[0] : math('math', row(parts))
}

interface Reader {
  text: string
  at: number
}

/** Reads up to the bracket that ends them. */
function argumentsOf(reader: Reader, inBrackets = true): Element[][] {
  const read: Element[][] = [[]]
  let plain = ''
  let open = 0
  const add = (...parts: Element[]) => {
    read.at(-1)!.push(...mathTokens(plain), ...parts)
    plain = ''
  }
  while (reader.at < reader.text.length) {
    command.lastIndex = reader.at
    const [whole, letter = '', options = ''] = command.exec(reader.text) ?? []
    if (whole) {
      reader.at += whole.length
      add(drawCommand(letter.toLowerCase(), options, argumentsOf(reader)))
      continue
    }
    const character = reader.text[reader.at++]!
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
      return math(/\\do/i.test(options) ? 'msub' : 'msup', math('mrow'), first)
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
      return laidOver(given)
    default:
      return all()
  }
}

/** A raised text over another one tells how that is read. All others share one place, as a sign and its ring do. */
function laidOver(given: Element[][]): HTMLElement {
  const texts = given.map(parts => parts.map(part => part.textContent).join(''))
  if (given[0]?.[0]?.localName === 'msup') return ruby(texts[1] ?? '', texts[0]!)
  const place = document.createElement('span')
  place.className = 'laid-over'
  place.append(
    ...texts.map(text => {
      const layer = document.createElement('span')
      layer.className = enclosures[text] ?? ''
      layer.textContent = text
      return layer
    }),
  )
  return place
}

/** These are drawn: a font's own are too small. */
const enclosures: Record<string, string> = { '○': 'ring', 〇: 'ring', '□': 'square' }

export function ruby(text: string, reading: string): HTMLElement {
  const whole = document.createElement('ruby')
  const above = document.createElement('rt')
  above.textContent = reading
  whole.append(text, above)
  return whole
}

/** Only a text of its own may hold what is no part of a formula. */
const row = (parts: Element[]) =>
  math('mrow', ...parts.map(part => (part instanceof HTMLElement ? math('mtext', part) : part)))

const signOfSum = (options: string) => (/\\su/i.test(options) ? '∑' : /\\pr/i.test(options) ? '∏' : '∫')

const closing: Record<string, string> = { '(': ')', '[': ']', '{': '}', '<': '>' }
