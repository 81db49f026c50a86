import { Namespaces } from '../package/namespaces'
import {
  childElements,
  dmlChildren,
  elementText,
  findChild,
  findDmlChild,
  findDmlChildren,
  findPmlChild,
  getAttr,
  qname,
  type XmlElement,
} from '../package/xml-tree'
import { withWrittenEquations } from '../text/equations'
import { isTrue, parseIntOrNull } from '../values'
import type {
  LayoutSummary,
  ShapeHandle,
  ShapeKind,
  ShapeSnapshot,
  SlideHandle,
  SlideSummary,
} from './handles'

/** The elements of a shape tree that are shapes; all others are skipped with what they hold. */
const shapeKinds = new Map<string, { kind: ShapeKind; nonVisual: string }>([
  ['sp', { kind: 'shape', nonVisual: 'nvSpPr' }],
  ['pic', { kind: 'picture', nonVisual: 'nvPicPr' }],
  ['grpSp', { kind: 'group', nonVisual: 'nvGrpSpPr' }],
  ['graphicFrame', { kind: 'graphicFrame', nonVisual: 'nvGraphicFramePr' }],
  ['cxnSp', { kind: 'connector', nonVisual: 'nvCxnSpPr' }],
])

const shapeKindOf = (element: XmlElement) =>
  element.name.namespaceURI === Namespaces.pml ? shapeKinds.get(element.name.localName) : undefined

/** The element that holds a shape's name, links and placeholder (`p:nvSpPr` and its siblings). */
export function findNonVisual(element: XmlElement): XmlElement | null {
  const entry = shapeKindOf(element)
  return entry ? findPmlChild(element, entry.nonVisual) : null
}

/** Throws unless the element is the PresentationML element of that name. */
export function requirePml(element: XmlElement, localName: string, caller = ''): void {
  const { name } = element
  if (name.namespaceURI !== Namespaces.pml || name.localName !== localName) {
    throw new Error(`${caller}expected <p:${localName}>, got <${name.prefix}:${name.localName}>`)
  }
}

interface ShapeTree {
  shapes: ShapeSnapshot[]
  cSld: XmlElement
}

const shapeTrees = new WeakMap<XmlElement, ShapeTree>()

/**
 * The shapes of a slide, layout or master in document order, each group followed by its members. Kept by root, since
 * every placeholder asks its layout and master.
 */
export function readShapeTree(root: XmlElement, rootName: 'sld' | 'sldLayout' | 'sldMaster'): ShapeTree {
  requirePml(root, rootName)
  let found = shapeTrees.get(root)
  if (!found) {
    const cSld = findPmlChild(root, 'cSld')
    if (!cSld) throw new Error(`<p:${rootName}>: missing <p:cSld>`)
    const tree = findPmlChild(cSld, 'spTree')
    if (!tree) throw new Error('<p:cSld>: missing <p:spTree>')
    found = { shapes: collectShapes(tree, true), cSld }
    shapeTrees.set(root, found)
  }
  return found
}

function collectShapes(tree: XmlElement, withMembers: boolean, into: ShapeSnapshot[] = []): ShapeSnapshot[] {
  for (const element of memberElements(tree)) {
    const kind = shapeKindOf(element)?.kind
    if (!kind) continue
    into.push(readShapeSnapshot(element, kind))
    if (kind === 'group' && withMembers) collectShapes(element, true, into)
  }
  return into
}

/**
 * What a shape tree or a group holds. Newer content, such as an equation, comes with a fallback for programs that
 * don't know it: its shapes stand in that place. Some programs write none.
 */
export function memberElements(tree: XmlElement | null): XmlElement[] {
  return childElements(tree).flatMap(child => {
    const { localName, namespaceURI } = child.name
    if (localName !== 'AlternateContent' || namespaceURI !== Namespaces.mc) return child
    const older = memberElements(findChild(child, qname('mc', 'Fallback', Namespaces.mc)))
    return older.length ? older : memberElements(readableChoice(child))
  })
}

const readableChoices = new WeakMap<XmlElement, XmlElement>()

/** Made once: shapes are told apart by their elements. */
function readableChoice(alternatives: XmlElement): XmlElement | null {
  const choice = findChild(alternatives, qname('mc', 'Choice', Namespaces.mc))
  if (!choice) return null
  let readable = readableChoices.get(choice)
  if (!readable) readableChoices.set(choice, (readable = withWrittenEquations(choice)))
  return readable
}

export function readSlideSummary(root: XmlElement): SlideSummary {
  return { shapes: readShapeTree(root, 'sld').shapes, root }
}

export function readLayoutSummary(root: XmlElement): LayoutSummary {
  const { shapes, cSld } = readShapeTree(root, 'sldLayout')
  return { name: getAttr(cSld, 'name') ?? '', layoutType: getAttr(root, 'type'), shapes, root }
}

/** The direct members of a group. */
function readGroupChildren(group: XmlElement): ShapeSnapshot[] {
  requirePml(group, 'grpSp', 'readGroupChildren: ')
  return collectShapes(group, false)
}

function readShapeSnapshot(element: XmlElement, kind: ShapeKind): ShapeSnapshot {
  const nonVisual = findNonVisual(element)
  const properties = findPmlChild(nonVisual, 'cNvPr')
  const placeholder = findPmlChild(findPmlChild(nonVisual, 'nvPr'), 'ph')
  const idx = getAttr(placeholder, 'idx')
  const body = kind === 'shape' ? findPmlChild(element, 'txBody') : null
  return {
    kind,
    id: Number.parseInt(getAttr(properties, 'id') ?? '0', 10),
    name: getAttr(properties, 'name') ?? '',
    placeholderType: getAttr(placeholder, 'type'),
    placeholderIdx: idx === null ? null : Number.parseInt(idx, 10),
    text: body ? textBodyPlainText(body) : '',
    element,
  }
}

export function paragraphPlainText(paragraph: XmlElement): string {
  let text = ''
  for (const child of dmlChildren(paragraph)) {
    const { localName } = child.name
    if (localName === 'r' || localName === 'fld') text += elementText(findDmlChild(child, 't'))
    else if (localName === 'br') text += '\n'
  }
  return text
}

function textBodyPlainText(body: XmlElement): string {
  return findDmlChildren(body, 'p').map(paragraphPlainText).join('\n')
}

/** The transform of a shape element: groups and frames keep theirs in other places than shapes do. */
function findTransform(element: XmlElement, kind: ShapeKind): XmlElement | null {
  if (kind === 'graphicFrame') return findPmlChild(element, 'xfrm')
  return findDmlChild(findPmlChild(element, kind === 'group' ? 'grpSpPr' : 'spPr'), 'xfrm')
}

function readPair(element: XmlElement | null, first: string, second: string): [number, number] | null {
  const a = parseIntOrNull(getAttr(element, first))
  const b = parseIntOrNull(getAttr(element, second))
  return a === null || b === null ? null : [a, b]
}

export function readTransformOffset(element: XmlElement, kind: ShapeKind): { x: number; y: number } | null {
  const pair = readPair(findDmlChild(findTransform(element, kind), 'off'), 'x', 'y')
  return pair && { x: pair[0], y: pair[1] }
}

export function readTransformExtent(element: XmlElement, kind: ShapeKind): { w: number; h: number } | null {
  const pair = readPair(findDmlChild(findTransform(element, kind), 'ext'), 'cx', 'cy')
  return pair && { w: pair[0], h: pair[1] }
}

/** Degrees. */
export function readTransformRotation(element: XmlElement, kind: ShapeKind): number {
  return (parseIntOrNull(getAttr(findTransform(element, kind), 'rot')) ?? 0) / 60000
}

export interface ShapeFlips {
  horizontal: boolean
  vertical: boolean
}

export function readTransformFlips(element: XmlElement, kind: ShapeKind): ShapeFlips | null {
  const transform = findTransform(element, kind)
  if (!transform) return null
  return { horizontal: isTrue(getAttr(transform, 'flipH')), vertical: isTrue(getAttr(transform, 'flipV')) }
}

export const shapeHandle = (slide: SlideHandle, snapshot: ShapeSnapshot): ShapeHandle => ({
  slide,
  element: snapshot.element,
  snapshot,
})

export const getSlideShapes = (slide: SlideHandle) => slide.shapes
export const getShapeKind = (shape: ShapeHandle) => shape.snapshot.kind
export const getPlaceholderType = (shape: ShapeHandle) => shape.snapshot.placeholderType

/** The direct members of a group; none for any other shape. */
export function getGroupChildren(shape: ShapeHandle): ShapeHandle[] {
  if (shape.snapshot.kind !== 'group') return []
  return readGroupChildren(shape.element).map(snapshot => shapeHandle(shape.slide, snapshot))
}
