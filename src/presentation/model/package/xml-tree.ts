import { Namespaces } from './namespaces'

/** Names are equal when local name and namespace are; the prefix matters only when a tree is written. */
export interface QName {
  prefix: string
  localName: string
  namespaceURI: string
}

interface XmlAttribute {
  name: QName
  value: string
}

/** Parsed trees are shared by all readers, so nobody changes one. */
export interface XmlElement {
  kind: 'element'
  name: QName
  attrs: XmlAttribute[]
  /** The element's own namespace declarations, prefix to URI; the default namespace has the prefix "". */
  prefixDecls: ReadonlyMap<string, string>
  children: XmlNode[]
}

export type XmlNode =
  | XmlElement
  | { kind: 'text' | 'cdata' | 'comment'; data: string }
  | { kind: 'pi'; target: string; data: string }

export interface XmlDeclaration {
  version: string
  encoding?: string
  standalone?: 'yes' | 'no'
}

export interface XmlDocument {
  kind: 'document'
  decl: XmlDeclaration | null
  prolog: XmlNode[]
  root: XmlElement
  epilog: XmlNode[]
}

/** The readers take a missing element like an empty one, so that a path can be followed without a test at each step. */
type MaybeElement = XmlElement | null | undefined

export function qname(prefix: string, localName: string, namespaceURI: string): QName {
  return { prefix, localName, namespaceURI }
}

/** A name of DrawingML (`a:`), PresentationML (`p:`) or the relationship attributes (`r:`). */
export const dmlName = (localName: string) => qname('a', localName, Namespaces.dml)
const relName = (localName: string) => qname('r', localName, Namespaces.officeDocRels)

function isElement(node: XmlNode): node is XmlElement {
  return node.kind === 'element'
}

function isNamed(node: XmlNode, localName: string, namespaceURI: string): node is XmlElement {
  return (
    node.kind === 'element' && node.name.localName === localName && node.name.namespaceURI === namespaceURI
  )
}

function child(element: MaybeElement, localName: string, namespaceURI: string): XmlElement | null {
  if (element) {
    for (const node of element.children) if (isNamed(node, localName, namespaceURI)) return node
  }
  return null
}

function children(element: MaybeElement, localName: string, namespaceURI: string): XmlElement[] {
  return element ? element.children.filter(node => isNamed(node, localName, namespaceURI)) : []
}

export const findChild = (element: MaybeElement, name: QName) =>
  child(element, name.localName, name.namespaceURI)
export const findChildren = (element: MaybeElement, name: QName) =>
  children(element, name.localName, name.namespaceURI)

export const findDmlChild = (element: MaybeElement, localName: string) =>
  child(element, localName, Namespaces.dml)
export const findDmlChildren = (element: MaybeElement, localName: string) =>
  children(element, localName, Namespaces.dml)
export const findPmlChild = (element: MaybeElement, localName: string) =>
  child(element, localName, Namespaces.pml)
export const findPmlChildren = (element: MaybeElement, localName: string) =>
  children(element, localName, Namespaces.pml)

export function childElements(element: MaybeElement): XmlElement[] {
  return element ? element.children.filter(isElement) : []
}

/** The child elements in the DrawingML namespace, whatever their names. */
export function dmlChildren(element: MaybeElement): XmlElement[] {
  return childElements(element).filter(node => node.name.namespaceURI === Namespaces.dml)
}

export function firstDmlChild(element: MaybeElement): XmlElement | null {
  return dmlChildren(element)[0] ?? null
}

export function findAttr(element: MaybeElement, name: QName | string): XmlAttribute | null {
  if (!element) return null
  const localName = typeof name === 'string' ? name : name.localName
  const namespaceURI = typeof name === 'string' ? '' : name.namespaceURI
  for (const attr of element.attrs) {
    if (attr.name.localName === localName && attr.name.namespaceURI === namespaceURI) return attr
  }
  return null
}

/** The attribute's value or null. A plain text is the name of an unprefixed attribute. */
export function getAttr(element: MaybeElement, name: QName | string): string | null {
  return findAttr(element, name)?.value ?? null
}

/** An attribute of the relationships namespace: `r:id`, `r:embed`, `r:link`. */
export function getRelAttr(element: MaybeElement, localName: string): string | null {
  return findAttr(element, relName(localName))?.value ?? null
}

export function attrByLocalName(element: MaybeElement, localName: string): string | null {
  return element?.attrs.find(attr => attr.name.localName === localName)?.value ?? null
}

/** All text and CDATA below the element, joined. */
export function elementText(element: MaybeElement): string {
  let text = ''
  for (const node of element?.children ?? []) {
    if (node.kind === 'element') text += elementText(node)
    else if (node.kind === 'text' || node.kind === 'cdata') text += node.data
  }
  return text
}

export function makeElement(name: QName, parts: Partial<Omit<XmlElement, 'kind' | 'name'>> = {}): XmlElement {
  const { attrs = [], prefixDecls = new Map<string, string>(), children = [] } = parts
  return { kind: 'element', name, attrs, prefixDecls, children }
}

/** A copy that may be changed: a parsed tree is shared by all who read its part. */
export function cloneElement({ name, attrs, prefixDecls, children }: XmlElement): XmlElement {
  return makeElement(name, {
    attrs: attrs.map(attr => ({ ...attr })),
    prefixDecls: new Map(prefixDecls),
    children: children.map(node => (isElement(node) ? cloneElement(node) : { ...node })),
  })
}

export function makeAttr(name: QName | string, value: string): XmlAttribute {
  return { name: typeof name === 'string' ? qname('', name, '') : name, value }
}
