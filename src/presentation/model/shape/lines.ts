import { type ColorRef, readColorAlpha, readColorRef, resolveColor } from '../color/colors'
import { getThemeContext } from '../color/theme'
import type { ShapeHandle } from '../deck/handles'
import {
  dmlChildren,
  dmlName,
  findAttr,
  findDmlChild,
  findPmlChild,
  firstDmlChild,
  getAttr,
  makeElement,
  type XmlElement,
} from '../package/xml-tree'
import { parseIntOrNull } from '../values'
import { type LineSketchStyle, readLineSketchStyle } from '../vocabularies'
import { type GradientSpec, readGradientFill } from './fills'
import { inheritedPlaceholders } from './inherited-placeholders'
import { getStyleLineRef } from './style-matrix'

/** "inherit" means that nobody has set a line. */
export type LineStyle =
  | { kind: 'none' | 'inherit' }
  | { kind: 'solid'; color: ColorRef; widthEmu?: number }
  | { kind: 'gradient'; widthEmu?: number }

const endSizes = ['sm', 'med', 'lg'] as const
const lineCaps = ['rnd', 'sq', 'flat'] as const
const lineCompounds = ['sng', 'dbl', 'thickThin', 'thinThick', 'tri'] as const
const lineJoins = ['round', 'bevel', 'miter'] as const

type LineEndSize = (typeof endSizes)[number]
type LineCap = (typeof lineCaps)[number]
type LineCompound = (typeof lineCompounds)[number]
type LineJoin = (typeof lineJoins)[number]

interface LineEnd {
  /** As the file has it: "none", "triangle", "stealth", "diamond", "oval" or "arrow". */
  type: string
  width?: LineEndSize
  length?: LineEndSize
}

/** The text when it is one of `words`, else null. */
const oneOf = <T extends string>(words: readonly T[], text: string | null) =>
  words.find(word => word === text) ?? null

export function getLineEffective(shape: ShapeHandle): LineStyle {
  const line = findLine(shape)
  return (line && readLineStyle(line)) ?? { kind: 'inherit' }
}

/** #RRGGBB of a solid line, or null. */
export function getLineColor(shape: ShapeHandle): string | null {
  const { theme, colorMap } = getThemeContext(shape.slide)
  return resolveColor(solidColorElement(shape), theme, colorMap)
}

export function getLineOpacity(shape: ShapeHandle): number | null {
  return readColorAlpha(solidColorElement(shape))
}

function solidColorElement(shape: ShapeHandle): XmlElement | null {
  return firstDmlChild(findDmlChild(findLine(shape), 'solidFill'))
}

export function getLineGradient(shape: ShapeHandle): GradientSpec | null {
  return readGradientFill(findDmlChild(findLine(shape), 'gradFill'), getThemeContext(shape.slide))
}

export function getLineCap(shape: ShapeHandle): LineCap | null {
  return oneOf(lineCaps, getAttr(findLine(shape), 'cap'))
}

export function getLineCompound(shape: ShapeHandle): LineCompound | null {
  return oneOf(lineCompounds, getAttr(findLine(shape), 'cmpd'))
}

export function getLineJoin(shape: ShapeHandle): LineJoin | null {
  const line = findLine(shape)
  return lineJoins.find(name => findDmlChild(line, name)) ?? null
}

/** The name of a preset dash, or null. */
export function getLineDash(shape: ShapeHandle): string | null {
  return getAttr(findDmlChild(findLine(shape), 'prstDash'), 'val')
}

export function getLineEnds(shape: ShapeHandle, end: 'head' | 'tail'): LineEnd | null {
  const element = findDmlChild(findLine(shape), `${end}End`)
  const type = getAttr(element, 'type')
  if (!type) return null
  const width = oneOf(endSizes, getAttr(element, 'w'))
  const length = oneOf(endSizes, getAttr(element, 'len'))
  return { type, ...(width && { width }), ...(length && { length }) }
}

/** The hand-drawn look that the shape's own line asks for. */
export function getLineSketchStyle(shape: ShapeHandle): LineSketchStyle | null {
  return readLineSketchStyle(ownLine(shape.element))
}

const ownLine = (element: XmlElement) => findDmlChild(findPmlChild(element, 'spPr'), 'ln')

const foundLines = new WeakMap<XmlElement, XmlElement | null>()

/** The `a:ln` with which a shape is drawn. Kept by shape: each detail of a line asks for it. */
function findLine(shape: ShapeHandle): XmlElement | null {
  let line = foundLines.get(shape.element)
  if (line === undefined) {
    line = searchLine(shape)
    foundLines.set(shape.element, line)
  }
  return line
}

function searchLine(shape: ShapeHandle): XmlElement | null {
  const line = resolveShapeLine(shape)
  if (line && readLineStyle(line)) return line
  for (const { element } of inheritedPlaceholders(shape)) {
    const inherited = ownLine(element)
    const style = inherited && readLineStyle(inherited)
    if (style && !(style.kind === 'solid' && !style.color)) {
      return line ? overlayLine(withoutFill(line), inherited) : inherited
    }
  }
  return line
}

/** A fill that we don't draw gives way to an inherited one. */
function withoutFill(line: XmlElement): XmlElement {
  return { ...line, children: dmlChildren(line).filter(child => lineChildSlot(child) !== 'fill') }
}

/** The shape's own line laid over that of its style. */
function resolveShapeLine(shape: ShapeHandle): XmlElement | null {
  const own = ownLine(shape.element)
  const entry = getStyleLineRef(shape)
  const styled =
    entry?.name.localName === 'noFill' ? makeElement(dmlName('ln'), { children: [entry] }) : entry
  return own && styled ? overlayLine(own, styled) : (own ?? styled)
}

/** The nearer line with what it leaves open taken from the farther one. */
function overlayLine(nearer: XmlElement, farther: XmlElement): XmlElement {
  const slots = new Set(dmlChildren(nearer).map(lineChildSlot))
  return {
    ...nearer,
    attrs: [...nearer.attrs, ...farther.attrs.filter(attr => !findAttr(nearer, attr.name))],
    children: [...nearer.children, ...dmlChildren(farther).filter(child => !slots.has(lineChildSlot(child)))],
  }
}

/** Children of one slot replace each other: a line has one fill and one join. */
function lineChildSlot({ name: { localName } }: XmlElement): string {
  if (localName.endsWith('Fill')) return 'fill'
  return lineJoins.some(join => join === localName) ? 'join' : localName
}

/** Null for a line that names none of the fills that we draw. */
function readLineStyle(line: XmlElement): LineStyle | null {
  const width = parseIntOrNull(getAttr(line, 'w'))
  const widthEmu = width === null ? {} : { widthEmu: width }
  for (const child of dmlChildren(line)) {
    switch (child.name.localName) {
      case 'noFill':
        return { kind: 'none' }
      case 'solidFill':
        return { kind: 'solid', color: readColorRef(child) ?? '', ...widthEmu }
      case 'gradFill':
        return { kind: 'gradient', ...widthEmu }
    }
  }
  return null
}
