/*
 * Turns the elements of a Word formula into MathML. `drawFormula` wraps what `contentOf` gives,
 * which hands each child to `drawPart`; that one chooses by local name and goes back through
 * `contentOf` for the arguments. The way down ends at the runs, whose text `tokensOf` and
 * `mathTokens` split into numbers, names and signs. The source is only read and the result is new
 * elements, so one argument may be drawn twice.
 */
import { attributeOf, childOf, switchIn } from './xml'

/**
 * Without the namespace a browser would take these for unknown HTML elements and not lay them out
 * as a formula. Strings become text nodes, so a `<` stays a sign.
 */
export function math(name: string, ...content: (Node | string)[]): Element {
  const element = document.createElementNS('http://www.w3.org/1998/Math/MathML', name)
  element.append(...content)
  return element
}

/** A formula of Word's as a browser draws it. */
export function drawFormula(formula: Element): Element {
  const drawn = math('math', ...contentOf(formula))
  if (formula.parentElement?.localName === 'oMathPara') drawn.setAttribute('display', 'block')
  return drawn
}

const contentOf = (part: Element | undefined): Element[] => Array.from(part?.children ?? []).flatMap(drawPart)

/** What has no form of its own is seen as its content, so that no sign is lost. */
function drawPart(part: Element): Element[] {
  const name = part.localName
  // Settings draw nothing themselves: the part they belong to reads them through `properties`.
  if (name.endsWith('Pr')) return []
  const properties = childOf(part, `${name}Pr`)
  // An absent argument still gives an empty `mrow`, since `mfrac`, `msubsup` and their like need a
  // fixed number of children in a fixed order.
  const row = (argument: string) => math('mrow', ...contentOf(childOf(part, argument)))
  const sign = (property: string, usual: string) => {
    const found = childOf(properties, property)
    return found ? (attributeOf(found, 'val') ?? '') : usual
  }
  switch (name) {
    case 'r':
      return tokensOf(part)
    case 'f': {
      const fraction = math('mfrac', row('num'), row('den'))
      const type = sign('type', 'bar')
      if (type === 'lin') return [row('num'), math('mo', '/'), row('den')]
      if (type === 'noBar') fraction.setAttribute('linethickness', '0')
      return [fraction]
    }
    // `mroot` takes the base before the degree. A degree that is hidden or empty leads to `msqrt`,
    // which has no place for one.
    case 'rad':
      return [
        switchIn(properties, 'degHide') || !childOf(part, 'deg')?.hasChildNodes()
          ? math('msqrt', row('e'))
          : math('mroot', row('e'), row('deg')),
      ]
    case 'sSup':
      return [math('msup', row('e'), row('sup'))]
    case 'sSub':
      return [math('msub', row('e'), row('sub'))]
    case 'sSubSup':
      return [math('msubsup', row('e'), row('sub'), row('sup'))]
    // The scripts hang on an empty base, which puts them before `e`.
    case 'sPre':
      return [math('msubsup', math('mrow'), row('sub'), row('sup')), row('e')]
    case 'nary': {
      const operator = math('mo', sign('chr', '∫'))
      // Without `limLoc` the operator decides: integral signs have their limits beside them,
      // others above and below. So `∑` gives `undOvr`, and with it `munderover`.
      const place = sign('limLoc', /[∫-∳]/.test(operator.textContent!) ? 'subSup' : 'undOvr')
      const limits = math(place === 'subSup' ? 'msubsup' : 'munderover', operator, row('sub'), row('sup'))
      return [limits, row('e')]
    }
    case 'd': {
      // `row` would give a single `e`, but there may be several here: two of them without further
      // settings become `(a|b)`.
      const items = Array.from(part.children).filter(child => child.localName === 'e')
      const between = sign('sepChr', '|')
      return [
        math(
          'mrow',
          math('mo', sign('begChr', '(')),
          ...items.flatMap((item, index) => [
            ...(index ? [math('mo', between)] : []),
            math('mrow', ...contentOf(item)),
          ]),
          math('mo', sign('endChr', ')')),
        ),
      ]
    }
    case 'm':
    case 'eqArr':
      return [math('mtable', ...contentOf(part))]
    case 'mr':
      return [math('mtr', ...contentOf(part))]
    // In a matrix this is one cell of its row; in an array of equations it is a whole row with one
    // cell.
    case 'e': {
      const holder = part.parentElement!.localName
      if (holder === 'mr') return [math('mtd', ...contentOf(part))]
      if (holder === 'eqArr') return [math('mtr', math('mtd', ...contentOf(part)))]
      return contentOf(part)
    }
    case 'limLow':
      return [math('munder', row('e'), row('lim'))]
    case 'limUpp':
      return [math('mover', row('e'), row('lim'))]
    case 'acc':
      return [accented(row('e'), spacing(sign('chr', '\u0302')))]
    case 'bar':
      return [accented(row('e'), '¯', sign('pos', 'bot') === 'bot')]
    case 'groupChr':
      return [accented(row('e'), sign('chr', '⏟'), sign('pos', 'bot') === 'bot')]
    case 'func':
      return [row('fName'), math('mo', '\u2061'), row('e')]
    // Only an explicit "off" hides the content, and `mphantom` still keeps its room.
    case 'phant':
      return [
        math(switchIn(properties, 'show') === false ? 'mphantom' : 'mrow', ...contentOf(childOf(part, 'e'))),
      ]
    case 'borderBox': {
      const box = row('e')
      box.setAttribute('style', 'border: 1px solid; padding: 2px')
      return [box]
    }
    default:
      return contentOf(part)
  }
}

function accented(base: Element, accent: string, below = false): Element {
  const drawn = math(below ? 'munder' : 'mover', base, math('mo', accent))
  drawn.setAttribute(below ? 'accentunder' : 'accent', 'true')
  return drawn
}

/** Word names an accent by the character that joins the one before it; alone that one has no place to stand. */
const accents = new Map(
  Object.entries({
    '\u0300': '`',
    '\u0301': '´',
    '\u0302': '^',
    '\u0303': '~',
    '\u0304': '¯',
    '\u0305': '¯',
    '\u0306': '˘',
    '\u0307': '˙',
    '\u0308': '¨',
    '\u030C': 'ˇ',
    '\u20D6': '←',
    '\u20D7': '→',
    '\u20E1': '↔',
    '\u20DB': '⋯',
  }),
)
const spacing = (accent: string) => accents.get(accent) ?? accent

/** Letters of other scripts than these stand in words. */
const token = /\d+(?:[.,]\d+)*|[A-Za-z\u0370-\u03FF]|[^\P{L}A-Za-z\u0370-\u03FF]+|\s+|./gu

function tokensOf(run: Element): Element[] {
  // A run can have two `rPr`, one for text and one for formulas. What it holds tells which is
  // meant.
  const look = Array.from(run.children).find(child => childOf(child, 'nor') || childOf(child, 'sty'))
  let text = ''
  for (const child of run.children) if (child.localName === 't') text += child.textContent
  const array = run.parentElement?.parentElement
  if (array?.localName === 'eqArr') {
    text = text.replaceAll('&', '') // aligned at these
    if (switchIn(childOf(array, 'eqArrPr'), 'maxDist')) text = text.replaceAll('#', '\u2003') // before its number
  }
  // MathML trims and collapses plain spaces, so they become no-break ones.
  if (switchIn(look, 'nor')) return [math('mtext', text.replaceAll(' ', '\u00A0'))]
  // An `mi` of several letters is drawn upright: `sin` stays one name instead of three slanted
  // variables.
  if (attributeOf(childOf(look, 'sty'), 'val') === 'p' && /^[A-Za-z]{2,}$/.test(text))
    return [math('mi', text)]
  return mathTokens(text)
}

/** A plain text in a formula. */
export function mathTokens(text: string): Element[] {
  // `2,5x+ab` becomes the number `2,5`, the names `x`, `a` and `b`, and the sign `+` between them.
  // The last choice of `token` takes any single character that the others leave, so none is
  // dropped.
  return Array.from(text.matchAll(token), ([part]) => {
    if (/^\d/.test(part)) return math('mn', part)
    if (/^[A-Za-z\u0370-\u03FF]$/.test(part)) return math('mi', part)
    if (/^[\p{L}\s]/u.test(part)) return math('mtext', part.replace(/\s/g, '\u00A0'))
    return math('mo', part)
  })
}
