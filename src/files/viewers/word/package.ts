import { strFromU8, strToU8 } from 'fflate'
import { readZipEntries, zipEntries } from '../../../presentation/model/package/package'
import { chooseForms, withKnownDrawings } from './document/drawings'
import { numberParagraphs, readLists } from './document/list-numbers'
import { markNotes, markReferences } from './document/notes'
import { settleSections } from './document/sections'
import { withKnownText } from './document/text'
import type { Signs } from './signs'

export interface KnownParts {
  /** All but the parts that hold text. */
  archive: Uint8Array
  /** Those, by their names in the archive. */
  parts: Map<string, Document>
  signs: Signs
}

const holdText = new Set(['document', 'hdr', 'ftr', 'footnotes', 'endnotes'])

/**
 * The renderer unpacks whatever an archive holds, and passes over every element that it doesn't know, with the text
 * in it. It gets the parts with text in the words that it knows, and an archive that has been unpacked within limits
 * and is merely stored again, so that not even a false size lets more through.
 */
export function readParts(bytes: Uint8Array): KnownParts {
  const { entries } = readZipEntries(bytes)
  const read = new Map<string, Document>()
  for (const { name, data } of entries) {
    const part = /^word\/[^/]+\.xml$/.test(name) && parse(data)
    if (part) read.set(name, part)
  }
  const partOf = (root: string) => [...read.values()].find(part => part.documentElement.localName === root)
  const lists = readLists(partOf('numbering'), partOf('styles'))

  const signs: Signs = []
  const parts = new Map([...read].filter(([, part]) => holdText.has(part.documentElement.localName)))
  for (const part of parts.values()) {
    chooseForms(part)
    withKnownText(part, signs)
    withKnownDrawings(part)
    numberParagraphs(part, lists)
  }
  const text = partOf('document')
  const marks = text && markReferences(text, partOf('settings'), signs)
  if (marks) for (const part of parts.values()) markNotes(part, marks, signs)
  if (text) settleSections(text)

  partOf('numbering')?.documentElement.replaceChildren() // the numbers stand in the text
  const rest = entries.map(({ name, data }) => {
    const part = read.get(name)
    const written = parts.has(name)
      ? '<part><body/></part>'
      : part && new XMLSerializer().serializeToString(part)
    return { name, data: written ? strToU8(written) : data }
  })
  return { archive: zipEntries(rest, { level: 0 }), parts, signs }
}

/** Undefined for a broken one: the renderer tells whether the document needs it. */
function parse(data: Uint8Array): Document | undefined {
  const text = strFromU8(data)
  const part = new DOMParser().parseFromString(text, 'application/xml')
  if (part.querySelector('parsererror')) return undefined
  leaveOutLongValues(part, text)
  return part
}

/** The renderer's patterns take minutes for a long size or name of a font. No honest one is this long. */
function leaveOutLongValues(part: Document, text: string): void {
  const places = new Set<string>()
  for (const { index } of text.matchAll(/=\s*(?:"[^"<]{256}|'[^'<]{256})/g)) {
    const [, name] = /([\w.-]+)\s*$/.exec(text.slice(Math.max(0, index - 50), index)) ?? []
    places.add(name ? `[*|${CSS.escape(name)}]` : '*')
  }
  for (const element of places.size ? part.querySelectorAll([...places].join()) : []) {
    for (const attribute of Array.from(element.attributes)) {
      const isText = /^(style|instr|string)$/.test(attribute.localName)
      if (attribute.value.length > 255 && !isText) element.removeAttributeNode(attribute)
    }
  }
}
