/*
 * Rewrites one XML part in place, so that its text stands in elements that the renderer reads.
 * Deleted content goes first, so that no sign is made for a formula or ruby in it. Formulas and
 * ruby are then drawn as elements of their own: each drawing is pushed to the shared `signs`, and
 * a `sym` that carries its index takes its place. Field results, unwrapping and single characters
 * follow, and page breaks come last, when the runs have their final content.
 */
import { replaceSymbols } from '../../../../presentation/render/text/symbols'
import { pageSign, type Signs, signFor } from '../signs'
import { showResults } from './fields'
import { drawFormula } from './formulas'
import { attributeOf, childOf, switchIn, unwrap, wordElement, wordText } from './xml'

/** What the renderer reads, and where. All else it passes over, with the text in it. */
const holders = 'body, hdr, ftr, footnote, endnote, txbxContent, p, hyperlink, tbl, tr, tc'
/**
 * A paragraph, row or cell keeps these as direct children; any other wrapper in it gives way to
 * its content.
 */
const known = new Set(
  'p pPr r hyperlink bookmarkStart tbl tblPr tblGrid tr trPr tblPrEx tc tcPr sectPr altChunk'.split(' '),
)

/** Puts a part's text into the words that the renderer knows. */
export function withKnownText(part: Document, signs: Signs): void {
  leaveOutDeleted(part)
  for (const formula of part.querySelectorAll('oMath')) {
    // The list is fixed before the loop. Replacing an outer formula detaches those nested in it,
    // which must not be drawn again.
    if (formula.isConnected) formula.replaceWith(formulaRun(part, formula, signs))
  }
  for (const guide of part.querySelectorAll('ruby')) {
    const [text, reading] = ['rubyBase', 'rt'].map(name => childOf(guide, name)?.textContent ?? '')
    guide.replaceWith(signFor(part, ruby(text!, reading!), signs))
  }
  showResults(part, signs)
  for (const holder of part.querySelectorAll(holders)) unwrapUnknown(holder)
  replaceCharacters(part, signs)
  moveBreaks(part)
}

/** A deleted paragraph's end joins what is left of it to the next one. */
function leaveOutDeleted(part: Document): void {
  for (const row of part.querySelectorAll('tr:has(> trPr > del)')) row.remove()
  // In an `rPr` the same names mark a deleted paragraph end, not deleted content, so those are
  // left for the loop below.
  for (const deleted of part.querySelectorAll(':not(rPr) > :is(del, moveFrom)')) deleted.remove()
  // Last to first, so that content need not move twice: where A and B lose their ends before C, B
  // goes into C, then A goes in ahead of it.
  for (const end of Array.from(part.querySelectorAll('pPr > rPr > del, pPr > rPr > moveFrom')).reverse()) {
    const paragraph = end.closest('p')!
    const next = paragraph.nextElementSibling
    const properties = childOf(paragraph, 'pPr')!
    // Without a paragraph right after it there is nothing to join, and one with a `sectPr` must
    // stay because it ends a section.
    if (next?.localName !== 'p' || childOf(properties, 'sectPr')) continue
    properties.remove()
    if (!childOf(next, 'pPr')) next.prepend(wordElement(part, 'pPr'))
    // The next paragraph keeps its own properties, which must stay first; the joined text goes
    // between them and its own text.
    next.firstElementChild!.after(paragraph)
    unwrap(paragraph)
  }
}

/** In a run, the formula has the size of the text around it. */
function formulaRun(part: Document, formula: Element, signs: Signs): Element {
  const size = formula.querySelector('sz')?.cloneNode()
  return wordElement(
    part,
    'r',
    wordElement(part, 'rPr', ...(size ? [size] : [])),
    signFor(part, drawFormula(formula), signs),
  )
}

function ruby(text: string, reading: string): HTMLElement {
  const whole = document.createElement('ruby')
  const above = document.createElement('rt')
  above.textContent = reading
  whole.append(text, above)
  return whole
}

function unwrapUnknown(holder: Element): void {
  // A link keeps nothing but runs.
  const isUnknown = ({ localName }: Element) =>
    holder.localName === 'hyperlink' ? localName !== 'r' : !known.has(localName)
  for (let child = holder.firstElementChild; child; ) {
    // Taken before `child` is unwrapped and so removed. What comes out of it was already tested by
    // `unwrap` and needs no second visit.
    const next: Element | null = child.nextElementSibling
    if (isUnknown(child)) unwrap(child, isUnknown)
    child = next
  }
}

/** The renderer would leave the number of a paragraph that begins with a page break on the page before. */
function moveBreaks(part: Document): void {
  for (const paragraph of part.querySelectorAll('body > * + p')) {
    const pieces = paragraph.querySelectorAll('r > :not(rPr, lastRenderedPageBreak)')
    // A paragraph that holds only the break keeps it. The selector above also passes over the
    // first element of the body.
    if (pieces.length < 2 || !isPageBreak(pieces[0]!)) continue
    pieces[0]!.remove()
    const properties = childOf(paragraph, 'pPr') ?? wordElement(part, 'pPr')
    properties.append(wordElement(part, 'pageBreakBefore'))
    paragraph.prepend(properties)
  }
}

const isPageBreak = (piece: Element) => piece.localName === 'br' && attributeOf(piece, 'type') === 'page'

/**
 * The keys are both the selector and the lookup by `localName`, so an entry added here needs no
 * other change.
 */
const replacements: Record<string, (part: Document, signs: Signs) => Element> = {
  noBreakHyphen: part => wordText(part, '\u2011'),
  softHyphen: part => wordText(part, '\u00AD'),
  cr: part => wordElement(part, 'br'),
  ptab: part => wordElement(part, 'tab'),
  pgNum: (part, signs) => signFor(part, pageSign('page-number'), signs),
}

function replaceCharacters(part: Document, signs: Signs): void {
  for (const character of part.querySelectorAll(Object.keys(replacements).join())) {
    if (character.parentElement!.localName !== 'r') continue
    character.replaceWith(replacements[character.localName]!(part, signs))
  }
  for (const sign of part.querySelectorAll('sym')) {
    const character = String.fromCharCode(Number.parseInt(attributeOf(sign, 'char') ?? '', 16))
    const known = replaceSymbols(character, attributeOf(sign, 'font'))
    // A character still in the private use area keeps its `sym`, and with it its font. The signs
    // from `signFor` use E000 and depend on this, as `placeSigns` finds them by font name.
    if (!/[\uE000-\uF8FF]/.test(known)) sign.replaceWith(wordText(part, known))
  }
  for (const text of part.querySelectorAll('r > t')) {
    const first = text.parentElement!.firstElementChild!
    const look = first.localName === 'rPr' ? first : undefined
    const seen = replaceSymbols(text.textContent!, attributeOf(childOf(look, 'rFonts'), 'ascii'))
    if (seen !== text.textContent) text.textContent = seen
    // The renderer knows how to hide a text, but not how to show what a style hides.
    if (switchIn(look, 'vanish') === false) childOf(look, 'rStyle')?.remove()
  }
}
