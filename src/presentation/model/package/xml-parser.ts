/*
 * Turns XML text into a tree in one pass. The functions inside parseXml share the cursor `at` and
 * the normalised `text`; each reader expects the cursor at its construct and leaves it behind what
 * it has read, so their order of calls matters. Open elements wait on an explicit stack while
 * their children are added, and a chain of scopes resolves prefixes to namespaces. Malformed input
 * ends in fail, which throws an XmlParseError, so no partial tree is returned.
 */
import { Namespaces } from './namespaces'
import {
  type QName,
  qname,
  type XmlDeclaration,
  type XmlDocument,
  type XmlElement,
  type XmlNode,
} from './xml-tree'

/**
 * The offset counts from 0, line and column from 1. All three refer to the text after the byte
 * order mark is dropped and line ends are unified, so they can differ from positions in the raw
 * source.
 */
export class XmlParseError extends Error {
  override name = 'XmlParseError'

  constructor(
    reason: string,
    readonly offset: number,
    readonly line: number,
    readonly column: number,
  ) {
    super(`${reason} at line ${line}:${column} (offset ${offset})`)
  }
}

/** Deeper than any real part. All readers recurse over the tree and rely on this limit. */
const maxDepth = 256

/** The namespaces that an element declares, with the names that were already resolved under them. */
interface Scope {
  /**
   * Holds the declarations of one element only; those further out are reached through `outer`.
   */
  bindings: ReadonlyMap<string, string>
  outer: Scope | null
  /**
   * Elements and attributes need separate caches, because the same unprefixed name takes the
   * default namespace as an element but has no namespace as an attribute.
   */
  elements: Map<string, QName>
  attributes: Map<string, QName>
}

interface OpenElement {
  element: XmlElement
  /**
   * The name as written, prefix included, since an end tag must repeat exactly that.
   */
  tagName: string
  scope: Scope
}

/**
 * Shared by all elements without declarations, which saves a map for each of them.
 */
const noDeclarations: ReadonlyMap<string, string> = new Map()
/**
 * The sticky flag makes a pattern match only at lastIndex, so every user must set lastIndex to the
 * cursor first. Without the flag the search would run ahead and skip over malformed text.
 */
const namePattern = /[A-Za-z_:][\w:.-]*/y
/**
 * Also matches nothing at all, so lastIndex then stays at the cursor. "\r" can be left out because
 * parseXml has replaced it by then.
 */
const spacePattern = /[ \t\n]*/y
/** A well-formed attribute with the space before it. Most tags consist of these, and one match is fastest. */
const attributePattern = /[ \t\n]+([A-Za-z_:][\w:.-]*)[ \t\n]*=[ \t\n]*(?:"([^"<]*)"|'([^'<]*)')/y
const entities = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
])

/** Reads one XML part. Strict about form and deaf to entity declarations: a deck may come from anywhere. */
export function parseXml(source: string): XmlDocument {
  let text = source.startsWith('\uFEFF') ? source.slice(1) : source
  // Must come before references are decoded: a literal "\r" becomes "\n", while one written as
  // &#13; survives.
  if (text.includes('\r')) text = text.replace(/\r\n?/g, '\n')
  let at = 0

  function fail(reason: string, offset = at): never {
    const before = text.slice(0, offset)
    const lineStart = before.lastIndexOf('\n') + 1
    throw new XmlParseError(reason, offset, before.split('\n').length, offset - lineStart + 1)
  }

  function skipSpace(): boolean {
    const start = at
    spacePattern.lastIndex = at
    spacePattern.test(text)
    at = spacePattern.lastIndex
    return at > start
  }

  function readName(): string {
    namePattern.lastIndex = at
    const name = namePattern.exec(text)?.[0]
    if (name === undefined) fail('expected XML name')
    at += name.length
    return name
  }

  function expect(token: string): void {
    // Compares a single character, so the token must be one character long.
    if (text[at] !== token) fail(`expected "${token}"`)
    at++
  }

  /** Moves behind `end` and gives what stood before it. */
  function readUntil(end: string, reason: string): string {
    const stop = text.indexOf(end, at)
    if (stop < 0) fail(reason)
    const found = text.slice(at, stop)
    at = stop + end.length
    return found
  }

  // `start` is the position of `raw` in the text and serves only to place errors. Decoded output
  // is not scanned again: "&amp;lt;" becomes "&lt;" and not "<".
  function decodeEntities(raw: string, start: number): string {
    let from = raw.indexOf('&')
    if (from < 0) return raw
    let decoded = raw.slice(0, from)
    while (from >= 0) {
      const end = raw.indexOf(';', from)
      if (end < 0) fail('unterminated entity reference', start + from)
      decoded += decodeReference(raw.slice(from + 1, end), start + from)
      from = raw.indexOf('&', end)
      // Copies the plain text between this reference and the next, or up to the end when none
      // follows.
      decoded += raw.slice(end + 1, from < 0 ? undefined : from)
    }
    return decoded
  }

  function decodeReference(reference: string, offset: number): string {
    const character = entities.get(reference)
    if (character !== undefined) return character
    if (!reference.startsWith('#')) fail(`unknown entity reference: &${reference};`, offset)
    const isHex = /^#x/i.test(reference)
    const code = isHex ? Number.parseInt(reference.slice(2), 16) : Number.parseInt(reference.slice(1), 10)
    if (Number.isNaN(code)) {
      fail(`invalid ${isHex ? 'hex' : 'decimal'} numeric reference: &${reference};`, offset)
    }
    return String.fromCodePoint(code)
  }

  function readDeclaration(): XmlDeclaration | null {
    // A declaration counts only at the very first character. After a space, "<?xml" reaches
    // readInstruction, which refuses that target.
    if (!text.startsWith('<?xml')) return null
    at = 5
    const inside = readUntil('?>', 'unterminated XML declaration')
    const field = (name: string) => {
      const match = new RegExp(`${name}[ \\t\\n]*=[ \\t\\n]*(?:"([^"]*)"|'([^']*)')`).exec(inside)
      return match?.[1] ?? match?.[2]
    }
    const version = field('version')
    const encoding = field('encoding')
    const standalone = field('standalone')
    if (version === undefined) fail('XML declaration missing "version"')
    if (standalone !== undefined && standalone !== 'yes' && standalone !== 'no') {
      fail(`invalid standalone value "${standalone}"`)
    }
    // Fields that were not given leave no key behind, so writing the document back adds none.
    return { version, ...(encoding !== undefined && { encoding }), ...(standalone && { standalone }) }
  }

  function readComment(): XmlNode {
    at += 4
    const data = readUntil('-->', 'unterminated comment')
    if (data.includes('--')) fail('"--" is not allowed inside an XML comment')
    return { kind: 'comment', data }
  }

  function readInstruction(): XmlNode {
    at += 2
    const content = readUntil('?>', 'unterminated processing instruction')
    const target = /^[^ \t\n]*/.exec(content)![0]
    // Compared in lower case, so "XML" is refused as a target too.
    if (target.toLowerCase() === 'xml') fail('PI target may not be "xml"')
    return { kind: 'pi', target, data: content.slice(target.length).replace(/^[ \t\n]+/, '') }
  }

  function skipDoctype(): void {
    // The first ">" may lie inside an internal subset, but then the "[" stands before it, so the
    // document is refused and its entity declarations are never read.
    const declaration = readUntil('>', 'unterminated DOCTYPE')
    if (declaration.includes('[')) fail('DOCTYPE internal subset is not supported')
  }

  /** Comments and processing instructions before or after the root. */
  function readAround({ doctype }: { doctype: boolean }): XmlNode[] {
    // White space and a DOCTYPE leave no node, so neither comes back when the tree is written.
    const nodes: XmlNode[] = []
    for (;;) {
      skipSpace()
      if (text.startsWith('<!--', at)) nodes.push(readComment())
      else if (doctype && text.startsWith('<!DOCTYPE', at)) skipDoctype()
      else if (text.startsWith('<?', at)) nodes.push(readInstruction())
      else return nodes
    }
  }

  // Resolves a name once per scope. Later uses under the same scope get the same QName object, so
  // changing one would rename every element or attribute that shares it.
  function resolve(name: string, scope: Scope, isAttribute: boolean): QName {
    const known = isAttribute ? scope.attributes : scope.elements
    let resolved = known.get(name)
    if (!resolved) {
      const colon = name.indexOf(':')
      // Without a colon the index is -1: the prefix becomes "" and the local name is the whole
      // name.
      const prefix = name.slice(0, Math.max(0, colon))
      // An unprefixed attribute has no namespace, whatever the default is. An unprefixed element
      // takes the default or, failing that, "". Only a prefix without a binding stays undefined
      // and fails.
      const namespace =
        isAttribute && !prefix ? '' : (findBinding(prefix, scope) ?? (prefix ? undefined : ''))
      if (namespace === undefined) fail(`unbound namespace prefix "${prefix}"`)
      resolved = qname(prefix, name.slice(colon + 1), namespace)
      known.set(name, resolved)
    }
    return resolved
  }

  function declaredPrefix(name: string): string {
    const prefix = name.slice('xmlns:'.length)
    // Plain "xmlns" is shorter than the slice and also gives "", which stands for the default
    // namespace; "xmlns:" with nothing behind it is an error.
    if (!prefix && name !== 'xmlns') fail('empty namespace prefix in xmlns:')
    if (prefix === 'xmlns') fail('prefix "xmlns" cannot be redeclared')
    return prefix
  }

  /** Says what is wrong where neither an attribute nor the end of the tag follows. */
  function failInTag(): never {
    // The caller has skipped space already, so the character before the cursor tells whether there
    // was any. In b="1"c="2" it is the closing quote.
    if (!/[ \t\n]/.test(text[at - 1]!)) fail('expected whitespace before next attribute')
    readName()
    skipSpace()
    expect('=')
    skipSpace()
    const quote = text[at]
    if (quote !== '"' && quote !== "'") fail('expected attribute value')
    const end = text.indexOf(quote, at + 1)
    // Had the quote been closed with no "<" before it, attributePattern would have matched, so one
    // of the two failures below must apply.
    const bracket = text.indexOf('<', at)
    if (bracket >= 0 && (end < 0 || bracket < end))
      fail('"<" is not allowed inside an attribute value', bracket)
    fail('unterminated attribute value', text.length)
  }

  /** Reads a start tag behind its "<". */
  function readStartTag(outer: Scope): OpenElement & { isEmpty: boolean } {
    const tagName = readName()
    // Names wait unresolved until the whole tag is read, because a declaration may stand behind
    // the attribute that uses its prefix.
    const values: string[] = []
    const names: string[] = []
    let prefixDecls: Map<string, string> | undefined
    for (;;) {
      const start = at
      attributePattern.lastIndex = at
      const match = attributePattern.exec(text)
      if (!match) break
      at = attributePattern.lastIndex
      const name = match[1]!
      const value = decodeEntities(match[2] ?? match[3]!, start)
      // The test of the sixth character keeps a name such as "xmlnsfoo" an ordinary attribute.
      if (name.startsWith('xmlns') && (name.length === 5 || name[5] === ':')) {
        prefixDecls ??= new Map()
        prefixDecls.set(declaredPrefix(name), value)
      } else {
        names.push(name)
        values.push(value)
      }
    }
    skipSpace()
    const isEmpty = text[at] === '/'
    if (isEmpty) at++
    else if (text[at] !== '>') failInTag()
    expect('>')
    // An element without declarations shares the scope around it, and with it the caches of
    // resolved names.
    const scope = prefixDecls ? newScope(prefixDecls, outer) : outer
    const element: XmlElement = {
      kind: 'element',
      name: resolve(tagName, scope, false),
      attrs: names.map((name, index) => ({ name: resolve(name, scope, true), value: values[index]! })),
      prefixDecls: prefixDecls ?? noDeclarations,
      children: [],
    }
    return { element, tagName, scope, isEmpty }
  }

  function readEndTag({ tagName }: OpenElement): void {
    // The quick way for an end tag without space. Testing for ">" behind the name keeps "</ab>"
    // from closing "a"; the slower way below allows space and reports a mismatch.
    if (text.startsWith(tagName, at + 2) && text[at + 2 + tagName.length] === '>') {
      at += tagName.length + 3
      return
    }
    at += 2
    const found = readName()
    if (found !== tagName) fail(`mismatched closing tag: expected </${tagName}>, got </${found}>`)
    skipSpace()
    expect('>')
  }

  function readRoot(): XmlElement {
    if (text[at] !== '<') fail('expected root element')
    at++
    // The prefix "xml" is bound from the outset, so a file may use it without declaring it.
    const first = readStartTag(newScope(new Map([['xml', Namespaces.xml]])))
    const open: OpenElement[] = first.isEmpty ? [] : [first]
    while (open.length) {
      const current = open.at(-1)!
      const { children } = current.element
      if (at >= text.length) fail(`unterminated element <${current.element.name.localName}>`)
      if (text[at] !== '<') {
        const start = at
        const end = text.indexOf('<', at)
        at = end < 0 ? text.length : end
        // A run of text up to the next "<" becomes one node, white space included. If the file
        // ends here, the next round reports the unterminated element.
        children.push({ kind: 'text', data: decodeEntities(text.slice(start, at), start) })
      } else if (text[at + 1] === '/') {
        readEndTag(current)
        open.pop()
      } else if (text.startsWith('<![CDATA[', at)) {
        at += 9
        children.push({ kind: 'cdata', data: readUntil(']]>', 'unterminated CDATA section') })
      } else if (text.startsWith('<!--', at)) {
        children.push(readComment())
      } else if (text[at + 1] === '?') {
        children.push(readInstruction())
      } else {
        at++
        const next = readStartTag(current.scope)
        children.push(next.element)
        // An empty element has no end tag to wait for, so it never goes on the stack.
        if (!next.isEmpty) open.push(next)
        // The root counts as one, so the 257th element open at once fails.
        if (open.length > maxDepth) fail('elements are nested too deeply')
      }
    }
    return first.element
  }

  const decl = readDeclaration()
  const prolog = readAround({ doctype: true })
  const root = readRoot()
  const epilog = readAround({ doctype: false })
  // readAround stops at the first thing it cannot read, so anything left over is an error.
  if (at < text.length) fail('unexpected content after root element')
  return { kind: 'document', decl, prolog, root, epilog }
}

function newScope(bindings: Scope['bindings'], outer: Scope | null = null): Scope {
  return { bindings, outer, elements: new Map(), attributes: new Map() }
}

/**
 * Walks outwards, so the nearest declaration wins. The empty string is a valid find: xmlns="" must
 * hide an outer default namespace, hence the comparison with undefined.
 */
function findBinding(prefix: string, scope: Scope): string | undefined {
  for (let around: Scope | null = scope; around; around = around.outer) {
    const namespace = around.bindings.get(prefix)
    if (namespace !== undefined) return namespace
  }
  return undefined
}
