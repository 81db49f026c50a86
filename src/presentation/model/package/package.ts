import { unzipSync, type Zippable, zipSync } from 'fflate'
import { decodeUtf8, encodeUtf8 } from '../../platform'
import { Namespaces } from './namespaces'
import {
  contentTypesEntryName,
  partExtension,
  partNameOfEntry,
  partNameToEntryName,
  relationshipsPartName,
  resolveRelationshipTarget,
  sameNameIgnoringCase,
  validatePartName,
} from './part-names'
import { parseXml } from './xml-parser'
import { serializeDocument } from './xml-serializer'
import { attrByLocalName, findChildren, makeAttr, makeElement, qname, type XmlElement } from './xml-tree'

export interface PackagePart {
  name: string
  contentType: string
  /** Never changed in place: caches are kept by the identity of this array. */
  data: Uint8Array
}

interface ContentTypes {
  defaults: { extension: string; contentType: string }[]
  overrides: { partName: string; contentType: string }[]
}

export interface Relationship {
  id: string
  type: string
  /** As written in the file; `resolveRelationshipTarget` makes a part name of an internal one. */
  target: string
  targetMode: 'Internal' | 'External'
}

interface Relationships {
  items: Relationship[]
}

/** A part's relationships, by what they are looked up by. Of equal ones the first counts. */
interface RelationshipIndex {
  items: readonly Readonly<Relationship>[]
  byId: ReadonlyMap<string, Readonly<Relationship>>
  byType: ReadonlyMap<string, Readonly<Relationship>>
  internalByType: ReadonlyMap<string, Readonly<Relationship>>
}

const relationshipsContentType = 'application/vnd.openxmlformats-package.relationships+xml'
const storedExtensions = new Set(
  'png jpg jpeg gif bmp tif tiff webp mp3 mp4 m4a m4v wav wmv mov avi webm ogg wma pdf zip gz 7z rar'.split(
    ' ',
  ),
)

/** A small archive can unpack to gigabytes; these limits leave room for every honest deck. */
const maxUnpackedSize = 512 * 1024 * 1024
const maxXmlPartSize = 32 * 1024 * 1024

/** A deck's archive in memory: its parts, their content types and their relationships. */
export class Package {
  readonly parts: PackagePart[] = []
  private readonly byName = new Map<string, PackagePart>()

  private constructor(readonly contentTypes: ContentTypes) {}

  static load(bytes: Uint8Array): Package {
    const { entries } = readZipEntries(bytes)
    const typesEntry = entries.findLast(entry => entry.name === contentTypesEntryName)
    if (!typesEntry) throw new Error(`package is missing ${contentTypesEntryName}`)
    const loaded = new Package(parseContentTypes(decodeUtf8(typesEntry.data)))
    const typeOf = contentTypeLookup(loaded.contentTypes)
    for (const { name: entryName, data } of entries) {
      if (entryName === contentTypesEntryName || entryName.endsWith('/')) continue
      const name = partNameOfEntry(entryName)
      const contentType = typeOf(name)
      if (contentType === null) {
        throw new Error(`part "${name}" has no content type registered in ${contentTypesEntryName}`)
      }
      loaded.append({ name, contentType, data })
    }
    return loaded
  }

  static empty(): Package {
    return new Package(defaultContentTypes())
  }

  private append(part: PackagePart): PackagePart {
    this.parts.push(part)
    const key = part.name.toLowerCase()
    if (!this.byName.has(key)) this.byName.set(key, part)
    return part
  }

  /** Letter case plays no part in part names. */
  getPart(name: string): PackagePart | null {
    return this.byName.get(name.toLowerCase()) ?? null
  }

  /** The part's relationships, a copy for each caller, or null when it has none. */
  getRels(partName: string): Relationships | null {
    const rels = this.indexedRels(partName)
    return rels && { items: rels.items.map(item => ({ ...item })) }
  }

  /** The same for look-ups: one record for all callers. */
  indexedRels(partName: string): RelationshipIndex | null {
    const part = this.getPart(relationshipsPartName(partName))
    return part && readRelationshipsCached(part.data)
  }

  rootRels(): Relationships | null {
    return this.getRels('/')
  }

  addPart(name: string, contentType: string, data: Uint8Array): PackagePart {
    if (this.getPart(name)) throw new Error(`part "${name}" already exists`)
    if (contentTypeOf(this.contentTypes, name) !== contentType) {
      this.contentTypes.overrides.push({ partName: name, contentType })
    }
    return this.append({ name, contentType, data })
  }

  removePart(name: string): boolean {
    if (!this.byName.delete(name.toLowerCase())) return false
    const others = this.parts.filter(part => !sameNameIgnoringCase(part.name, name))
    this.parts.splice(0, Number.POSITIVE_INFINITY, ...others)
    const { overrides } = this.contentTypes
    const kept = overrides.filter(override => !sameNameIgnoringCase(override.partName, name))
    overrides.splice(0, Number.POSITIVE_INFINITY, ...kept)
    return true
  }

  setRels(partName: string, rels: Relationships): void {
    const name = relationshipsPartName(partName)
    const data = encodeUtf8(writeRelationships(rels))
    const part = this.getPart(name)
    if (part) part.data = data
    else this.addPart(name, relationshipsContentType, data)
  }

  setRootRels(rels: Relationships): void {
    this.setRels('/', rels)
  }

  save(): Uint8Array {
    return zipEntries([
      { name: contentTypesEntryName, data: encodeUtf8(writeContentTypes(this.contentTypes)) },
      ...this.parts.map(part => ({ name: partNameToEntryName(part.name), data: part.data })),
    ])
  }
}

interface ZipEntry {
  name: string
  data: Uint8Array
}

export function readZipEntries(
  bytes: Uint8Array,
  { largestXml = maxXmlPartSize } = {},
): { entries: ZipEntry[] } {
  let total = 0
  let tooLarge = ''
  // All sizes are added up before anything is unpacked.
  attempt(() =>
    unzipSync(bytes, {
      filter: ({ name, originalSize }) => {
        total += originalSize
        if (total > maxUnpackedSize) tooLarge ||= 'package is too large: its parts exceed 512 MB'
        if (originalSize > largestXml && /\.(xml|rels|vml)$/i.test(name)) {
          tooLarge ||= `part "/${name}" is too large: it exceeds 32 MB`
        }
        return false
      },
    }),
  )
  if (tooLarge) throw new Error(tooLarge)
  const files = attempt(() => unzipSync(bytes))
  return { entries: Object.entries(files).map(([name, data]) => ({ name, data })) }
}

function attempt<T>(unzip: () => T): T {
  try {
    return unzip()
  } catch (error) {
    throw new Error(`package is not a readable ZIP archive: ${(error as Error).message}`, { cause: error })
  }
}

export function zipEntries(entries: ZipEntry[], { level = 6 }: { level?: 0 | 6 } = {}): Uint8Array {
  const files: Zippable = {}
  for (const { name, data } of entries) {
    files[name] = [data, { level: storedExtensions.has(partExtension(name) ?? '') ? 0 : level }]
  }
  return zipSync(files)
}

function defaultContentTypes(): ContentTypes {
  return {
    defaults: [
      { extension: 'rels', contentType: relationshipsContentType },
      { extension: 'xml', contentType: 'application/xml' },
    ],
    overrides: [],
  }
}

export function contentTypeOf(types: ContentTypes, partName: string): string | null {
  return contentTypeLookup(types)(partName)
}

/** `contentTypeOf` for many parts: the lists are indexed once. */
function contentTypeLookup(types: ContentTypes): (partName: string) => string | null {
  const index = (pairs: [string, string][]) => new Map(pairs.reverse()) // of equal keys the first counts
  const overrides = index(types.overrides.map(item => [item.partName.toLowerCase(), item.contentType]))
  const defaults = index(types.defaults.map(item => [item.extension.toLowerCase(), item.contentType]))
  return partName => {
    const override = overrides.get(partName.toLowerCase())
    if (override !== undefined) return override
    const extension = partExtension(partName)
    return extension === null ? null : (defaults.get(extension) ?? null)
  }
}

function rootChildren(text: string, rootName: string, namespace: string): XmlElement {
  const { root } = parseXml(text)
  if (root.name.localName !== rootName || root.name.namespaceURI !== namespace) {
    throw new Error(`expected root <${rootName} xmlns="${namespace}">, got <${root.name.localName}>`)
  }
  return root
}

function parseContentTypes(text: string): ContentTypes {
  const namespace = Namespaces.contentTypes
  const root = rootChildren(text, 'Types', namespace)
  const defaults = findChildren(root, qname('', 'Default', namespace)).map(element => {
    const extension = attrByLocalName(element, 'Extension')
    const contentType = attrByLocalName(element, 'ContentType')
    if (extension === null || contentType === null) {
      throw new Error('Content_Types Default missing Extension or ContentType')
    }
    return { extension: extension.toLowerCase(), contentType }
  })
  const overrides = findChildren(root, qname('', 'Override', namespace)).map(element => {
    const partName = attrByLocalName(element, 'PartName')
    const contentType = attrByLocalName(element, 'ContentType')
    if (partName === null || contentType === null) {
      throw new Error('Content_Types Override missing PartName or ContentType')
    }
    return { partName: validatePartName(partName), contentType }
  })
  return { defaults, overrides }
}

function writeContentTypes(types: ContentTypes): string {
  return writeList(Namespaces.contentTypes, 'Types', [
    ...types.defaults.map(item => ({
      name: 'Default',
      attrs: { Extension: item.extension, ContentType: item.contentType },
    })),
    ...types.overrides.map(item => ({
      name: 'Override',
      attrs: { PartName: item.partName, ContentType: item.contentType },
    })),
  ])
}

function parseRelationships(text: string): Relationships {
  const namespace = Namespaces.relationships
  const root = rootChildren(text, 'Relationships', namespace)
  const items = findChildren(root, qname('', 'Relationship', namespace)).map((element): Relationship => {
    const [id, type, target] = ['Id', 'Type', 'Target'].map(name => attrByLocalName(element, name))
    if (id == null || type == null || target == null) {
      throw new Error('Relationship missing Id, Type, or Target')
    }
    const targetMode = attrByLocalName(element, 'TargetMode') ?? 'Internal'
    if (targetMode !== 'Internal' && targetMode !== 'External') {
      throw new Error(`invalid TargetMode "${targetMode}"`)
    }
    return { id, type, target, targetMode }
  })
  return { items }
}

export function writeRelationships(rels: Relationships): string {
  const items = rels.items.map(({ id, type, target, targetMode }) => ({
    name: 'Relationship',
    attrs: {
      Id: id,
      Type: type,
      Target: target,
      ...(targetMode === 'External' ? { TargetMode: targetMode } : {}),
    },
  }))
  return writeList(Namespaces.relationships, 'Relationships', items)
}

function writeList(
  namespace: string,
  rootName: string,
  items: { name: string; attrs: Record<string, string> }[],
): string {
  const root = makeElement(qname('', rootName, namespace), {
    prefixDecls: new Map([['', namespace]]),
    children: items.map(({ name, attrs }) =>
      makeElement(qname('', name, namespace), {
        attrs: Object.entries(attrs).map(([attrName, value]) => makeAttr(attrName, value)),
      }),
    ),
  })
  return serializeDocument({ kind: 'document', decl: null, prolog: [], root, epilog: [] })
}

const relationships = new WeakMap<Uint8Array, RelationshipIndex>()

function readRelationshipsCached(data: Uint8Array): RelationshipIndex {
  let indexed = relationships.get(data)
  if (!indexed) {
    indexed = indexRelationships(parseRelationships(decodeUtf8(data)).items)
    relationships.set(data, indexed)
  }
  return indexed
}

function indexRelationships(items: Relationship[]): RelationshipIndex {
  const last = items.toReversed()
  const internal = last.filter(item => item.targetMode === 'Internal')
  return {
    items,
    byId: new Map(last.map(item => [item.id, item])),
    byType: new Map(last.map(item => [item.type, item])),
    internalByType: new Map(internal.map(item => [item.type, item])),
  }
}

const roots = new WeakMap<Uint8Array, XmlElement>()

/** The root of a part's XML, parsed once. Every caller gets the same tree and must not change it. */
export function parseXmlCached(data: Uint8Array): XmlElement {
  let root = roots.get(data)
  if (!root) {
    root = parseXml(decodeUtf8(data)).root
    roots.set(data, root)
  }
  return root
}

/** The part's first relationship of a type as a part name, or null. */
export function relatedPartName(
  deck: Package,
  partName: string,
  type: string,
  { external = false }: { external?: boolean } = {},
): string | null {
  const found = deck.indexedRels(partName)?.[external ? 'byType' : 'internalByType'].get(type)
  return found ? resolveRelationshipTarget(partName, found.target) : null
}

/** What an `r:id`, `r:embed` or `r:link` of `partName` names. */
export const findRelationship = (deck: Package, partName: string, id: string | null) =>
  id === null ? undefined : deck.indexedRels(partName)?.byId.get(id)

/** The part that an `r:embed` or `r:id` of `partName` names; null when it is unknown or outside the deck. */
export function relatedPart(deck: Package, partName: string, id: string | null): PackagePart | null {
  const found = findRelationship(deck, partName, id)
  if (!found || found.targetMode === 'External') return null
  return deck.getPart(resolveRelationshipTarget(partName, found.target))
}

/** A reader of the images that a part's relationship ids name. */
export function loadRelatedBytes(deck: Package, partName: string): (id: string) => Uint8Array | null {
  return id => relatedPart(deck, partName, id)?.data ?? null
}
