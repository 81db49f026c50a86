import { strFromU8, strToU8 } from 'fflate'
import { readZipEntries, zipEntries } from '../../presentation/model/package/package'
import { chooseForms, withKnownDrawings } from './word-drawings'
import { numberParagraphs, readLists } from './word-lists'
import { markNotes, markReferences } from './word-notes'
import type { Signs } from './word-signs'
import { withKnownText } from './word-text'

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
  const parts = new Map<string, Document>()
  for (const { name, data } of entries) if (/^word\/[^/]+\.xml$/.test(name)) parts.set(name, parse(data))
  const partOf = (root: string) => [...parts.values()].find(part => part.documentElement.localName === root)
  const [text, settings, lists] = [
    partOf('document'),
    partOf('settings'),
    readLists(partOf('numbering'), partOf('styles')),
  ]

  const rest = entries.map(({ name, data }) => {
    const root = parts.get(name)?.documentElement.localName ?? ''
    if (!holdText.has(root)) parts.delete(name)
    const isRead = root === 'numbering' || holdText.has(root) // the numbers will stand in the text
    return { name, data: isRead ? strToU8('<part><body/></part>') : data }
  })

  const signs: Signs = []
  for (const part of parts.values()) {
    chooseForms(part)
    withKnownText(part, signs)
    withKnownDrawings(part)
    numberParagraphs(part, lists)
  }
  const marks = text && markReferences(text, settings, signs)
  if (marks) for (const part of parts.values()) markNotes(part, marks, signs)
  return { archive: zipEntries(rest, { level: 0 }), parts, signs }
}

function parse(data: Uint8Array): Document {
  const part = new DOMParser().parseFromString(strFromU8(data), 'application/xml')
  const error = part.querySelector('parsererror')
  if (error) throw new Error(error.textContent!)
  return part
}
