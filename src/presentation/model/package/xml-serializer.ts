/*
 * Writes a tree back as XML text. writeNode and writeElement call each other down the tree and
 * pass along the prefixes declared so far, from which missingBindings works out what an element
 * must still declare. With null in place of that map, nothing is added at any depth. Text and
 * attribute values go through escapeText, which throws on characters that XML does not allow.
 */
import { Namespaces } from './namespaces'
import type { QName, XmlDeclaration, XmlDocument, XmlElement, XmlNode } from './xml-tree'

/** Prefixes that the elements around have declared; null where an element is written without its surroundings. */
type Inherited = ReadonlyMap<string, string> | null

const defaultDeclaration: XmlDeclaration = { version: '1.0', encoding: 'UTF-8', standalone: 'yes' }

/** Writes a whole part; namespaces that a built tree has not declared are declared where they are first used. */
export function serializeDocument(
  { decl, prolog, root, epilog }: XmlDocument,
  { standaloneDeclaration = true } = {},
): string {
  // Counts as declared already, so names with the prefix "xml" get no declaration.
  const known = new Map([['xml', Namespaces.xml]])
  const nodes = [...prolog, root, ...epilog].map(node => writeNode(node, known))
  const declaration = decl ? writeDeclaration(decl) : standaloneDeclaration ? defaultXmlDeclaration() : ''
  return declaration + nodes.join('')
}

/** Writes one element as it stands in its part, with no other declarations than its own. */
export const serializeElement = (element: XmlElement) => writeElement(element, null)

export const defaultXmlDeclaration = () => writeDeclaration(defaultDeclaration)

function writeDeclaration({ version, encoding, standalone }: XmlDeclaration): string {
  const fields = [
    ` version="${escapeAttributeValue(version)}"`,
    encoding === undefined ? '' : ` encoding="${escapeAttributeValue(encoding)}"`,
    standalone ? ` standalone="${standalone}"` : '',
  ]
  return `<?xml${fields.join('')}?>`
}

const qualified = (name: QName) => (name.prefix ? `${name.prefix}:${name.localName}` : name.localName)

function writeElement(element: XmlElement, inherited: Inherited): string {
  const { name, attrs, prefixDecls, children } = element
  const declared = new Map([...prefixDecls, ...(inherited ? missingBindings(element, inherited) : [])])
  // Children get a new map only when this element declares something; otherwise they share the one
  // from outside, which must therefore stay unchanged.
  const inner = inherited && declared.size ? new Map([...inherited, ...declared]) : inherited
  const declarations = [...declared].map(
    ([prefix, uri]) => ` xmlns${prefix && `:${prefix}`}="${escapeAttributeValue(uri)}"`,
  )
  const attributes = attrs.map(attr => ` ${qualified(attr.name)}="${escapeAttributeValue(attr.value)}"`)
  const start = `<${qualified(name)}${declarations.join('')}${attributes.join('')}`
  if (!children.length) return `${start}/>`
  return `${start}>${children.map(node => writeNode(node, inner)).join('')}</${qualified(name)}>`
}

function missingBindings(element: XmlElement, inherited: NonNullable<Inherited>): Map<string, string> {
  const missing = new Map<string, string>()
  // Unprefixed attributes have no namespace and so need no declaration.
  const prefixed = element.attrs.map(attr => attr.name).filter(name => name.prefix)
  for (const name of [element.name, ...prefixed]) {
    const bound = element.prefixDecls.get(name.prefix) ?? missing.get(name.prefix)
    if (bound === undefined) {
      // A prefix unknown outside counts as "", so an unprefixed element without a namespace adds
      // nothing at the top. Under a default of "urn:a" the same element gets xmlns="", or it would
      // fall into that namespace.
      if ((inherited.get(name.prefix) ?? '') !== name.namespaceURI)
        missing.set(name.prefix, name.namespaceURI)
    } else if (bound !== name.namespaceURI) {
      const place = `prefix "${name.prefix}" on <${qualified(element.name)}>`
      throw new Error(`${place} is bound to both ${bound} and ${name.namespaceURI}`)
    }
  }
  return missing
}

function writeNode(node: XmlNode, inherited: Inherited): string {
  switch (node.kind) {
    case 'element':
      return writeElement(node, inherited)
    case 'text':
      return escapeText(node.data)
    case 'cdata':
      // The end mark cannot stand inside a section, so it is split over two: "]]>" is written as
      // "]]" closing one section and ">" opening the next.
      return `<![CDATA[${node.data.replaceAll(']]>', ']]]]><![CDATA[>')}]]>`
    case 'comment':
      return `<!--${node.data}-->`
    case 'pi':
      return `<?${node.target}${node.data && ` ${node.data}`}?>`
  }
}

function assertXmlText(text: string): void {
  // The class lists what XML 1.0 allows. With the u flag a surrogate pair counts as one character,
  // so only a lone surrogate is caught.
  const found = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/u.exec(text)
  if (!found) return
  const code = found[0].codePointAt(0)!
  const kind = code < 0x20 ? 'control characters' : 'illegal characters'
  const shown = `XML-illegal ${kind.slice(0, -1).replace('illegal ', '')} U+${code.toString(16).toUpperCase().padStart(4, '0')}`
  throw new Error(`${shown} in text; strip ${kind} before authoring`)
}

/**
 * "&" must be replaced first, or the ampersands of the other references would be escaped again.
 * "\r" is written as a reference because a parser turns a literal one into "\n".
 */
function escapeText(text: string): string {
  assertXmlText(text)
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('\r', '&#13;')
}

/**
 * Values are written in double quotes, so a single quote may stay. Literal tabs and line breaks
 * would be turned into spaces by a conforming parser.
 */
function escapeAttributeValue(text: string): string {
  return escapeText(text).replaceAll('"', '&quot;').replaceAll('\t', '&#9;').replaceAll('\n', '&#10;')
}
