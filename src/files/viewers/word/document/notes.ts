import { type Signs, signFor } from '../signs'
import { formatNumber } from './number-formats'
import { attributeOf, childOf } from './xml'

const kinds = [
  ['footnote', 'decimal'],
  ['endnote', 'lowerRoman'],
] as const

/** The mark of each note, by its kind and id. */
export type NoteMarks = Map<string, string>

/** Numbers the notes as Word does: the renderer begins anew on each page, and knows no other format. */
export function markReferences(text: Document, settings: Document | undefined, signs: Signs): NoteMarks {
  const marks: NoteMarks = new Map()
  for (const [kind, usual] of kinds) {
    const rule = (name: string) => {
      const [own, general] = [text, settings].map(part => part?.querySelector(`${kind}Pr > ${name}`))
      return attributeOf(own ?? general, 'val')
    }
    const first = Number(rule('numStart') ?? 1)
    const [restart, format = usual] = [rule('numRestart'), rule('numFmt')]
    let number = first
    for (const place of text.querySelectorAll(`${kind}Reference, sectPr, lastRenderedPageBreak`)) {
      if (place.localName !== `${kind}Reference`) {
        if (restart === 'eachPage' || (restart === 'eachSect' && place.localName === 'sectPr')) number = first
        continue
      }
      const mark = ownMark(place) ?? formatNumber(number++, format)
      marks.set(`${kind} ${attributeOf(place, 'id')}`, mark)
      place.before(signFor(text, markOf(mark), signs))
      childOf(childOf(place.parentElement, 'rPr'), 'vertAlign')?.remove() // with it the renderer draws a run twice
    }
  }
  return marks
}

/** A mark that the author chose stands behind the reference, in the same run. */
function ownMark(reference: Element): string | undefined {
  if (!/^(1|true|on)$/.test(attributeOf(reference, 'customMarkFollows') ?? '')) return undefined
  let mark = ''
  while (reference.nextElementSibling) {
    mark += reference.nextElementSibling.textContent
    reference.nextElementSibling.remove()
  }
  return mark
}

/** Puts the mark of each note before its text. */
export function markNotes(part: Document, marks: NoteMarks, signs: Signs): void {
  for (const [kind] of kinds) {
    for (const note of part.querySelectorAll(kind)) {
      const mark = marks.get(`${kind} ${attributeOf(note, 'id')}`) ?? ''
      for (const place of note.querySelectorAll(`${kind}Ref`)) {
        childOf(childOf(place.parentElement, 'rPr'), 'vertAlign')?.remove()
        place.replaceWith(signFor(part, markOf(mark, 'own-mark'), signs))
      }
    }
  }
}

function markOf(text: string, name = 'note-mark'): Element {
  const mark = document.createElement('sup')
  mark.className = name
  mark.textContent = text
  return mark
}
