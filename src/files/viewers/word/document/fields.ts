import { replaceSymbols } from '../../../../presentation/render/text/symbols'
import { pageSign, type Signs, signFor } from '../signs'
import { drawFormulaField, type Piece } from './formula-fields'
import { attributeOf, childOf, switchIn, valueIn, wordElement, wordText } from './xml'

interface Field {
  code: Piece[]
  /** What a field of a form holds. */
  form?: Element
  /** How many pieces of text were seen before the code, or before the result. */
  from: number
  hasResult: boolean
}

/**
 * Leaves of each field what is seen: its result, or what Word works out itself. The renderer would leave out all
 * that shares a run with a field's marks, and show what stands in a code.
 */
export function showResults(part: Document, signs: Signs): void {
  markSimpleFields(part)
  const open: Field[] = []
  const seen: Element[] = []
  const isHeader = /^(hdr|ftr)$/.test(part.documentElement.localName)
  for (const piece of part.querySelectorAll('r > :not(rPr)')) {
    const field = open.at(-1)
    if (piece.localName === 'instrText') {
      if (field && !field.hasResult)
        field.code.push({ text: piece.textContent!, look: childOf(piece.parentElement, 'rPr') })
      takeOut(piece)
    } else if (piece.localName === 'fldChar') {
      const type = attributeOf(piece, 'fldCharType')
      if (type === 'begin') {
        open.push({ code: [], form: childOf(piece, 'ffData'), from: seen.length, hasResult: false })
      } else if (field) {
        // Only now: a field that never ends hides nothing.
        if (!field.hasResult) for (const code of seen.splice(field.from)) takeOut(code)
        field.hasResult = true
        if (type === 'end') {
          open.pop()
          // What a header says of its page is stored once, for all pages.
          if (isHeader && pageField.test(textOf(field)))
            for (const old of seen.splice(field.from)) takeOut(old)
          const isEmpty = seen.length - field.from < 2 && !seen[field.from]?.textContent
          const result = isEmpty ? workedOut(field, part, signs) : undefined
          if (result) {
            piece.before(result)
            seen.push(result)
          }
        }
      }
      takeOut(piece)
    } else seen.push(piece)
  }
}

const textOf = (field: Field) => field.code.map(piece => piece.text).join('')
const pageField = /^\s*(PAGE|NUMPAGES|SECTIONPAGES)\b/i

/** With the run that held nothing else: a table of contents has thousands. */
function takeOut(piece: Element): void {
  const run = piece.parentElement
  piece.remove()
  if (run && (!run.lastElementChild || run.lastElementChild.localName === 'rPr')) run.remove()
}

/** Puts the short form of a field into the long one. */
function markSimpleFields(part: Document): void {
  for (const field of part.querySelectorAll('fldSimple')) {
    const mark = (type: string) => {
      const created = wordElement(part, 'fldChar')
      created.setAttributeNS(created.namespaceURI, 'w:fldCharType', type)
      return created
    }
    const code = wordElement(part, 'instrText', attributeOf(field, 'instr') ?? '')
    field.prepend(wordElement(part, 'r', mark('begin'), code, mark('separate')))
    field.append(wordElement(part, 'r', mark('end')))
  }
}

function workedOut(field: Field, part: Document, signs: Signs): Element | undefined {
  const [, name = '', rest = ''] = /^\s*(\w+)(.*)/s.exec(textOf(field)) ?? []
  switch (name.toUpperCase()) {
    case 'PAGE':
      return signFor(part, pageSign('page-number'), signs)
    case 'NUMPAGES':
    case 'SECTIONPAGES':
      return signFor(part, pageSign('page-count'), signs)
    case 'EQ':
      return signFor(part, drawFormulaField(field.code), signs)
    case 'FORMCHECKBOX': {
      const box = childOf(field.form, 'checkBox')
      return wordText(part, (switchIn(box, 'checked') ?? switchIn(box, 'default')) ? '☒' : '☐')
    }
    case 'FORMDROPDOWN': {
      const list = childOf(field.form, 'ddList')
      const entries = Array.from(list?.children ?? []).filter(child => child.localName === 'listEntry')
      const chosen = Number(valueIn(list, 'result') ?? valueIn(list, 'default') ?? 0)
      return wordText(part, attributeOf(entries[chosen], 'val') ?? '')
    }
    case 'MACROBUTTON':
    case 'GOTOBUTTON':
      return wordText(part, rest.trim().replace(/^\S+\s*/, ''))
    case 'SYMBOL': {
      const character = String.fromCharCode(Number(/\S+/.exec(rest)?.[0]))
      return wordText(part, replaceSymbols(character, /\\f\s*"?([^"\\]*)/.exec(rest)?.[1]))
    }
    default:
      return undefined
  }
}
