/*
 * Answers single questions about a shape: its names and flags, its preset geometry, its box,
 * rotation and flips, and how a group maps its members. Some answers come from the snapshot in the
 * handle, the others are looked up in the XML element at each call. Boxes pass through one reader,
 * which serves both the shape itself and the placeholders it inherits from. Nothing is changed or
 * cached here.
 */
import { readClickAction } from '../deck/click-actions'
import type { ClickAction, ShapeHandle } from '../deck/handles'
import { findPlaceholderMatch } from '../deck/layouts'
import {
  findNonVisual,
  readTransformExtent,
  readTransformFlips,
  readTransformOffset,
  readTransformRotation,
  type ShapeFlips,
} from '../deck/shape-tree'
import { defaultXmlDeclaration, serializeElement } from '../package/xml-serializer'
import {
  attrByLocalName,
  findDmlChild,
  findDmlChildren,
  findPmlChild,
  getAttr,
  type XmlElement,
} from '../package/xml-tree'
import { isTrue, parseIntOrNull } from '../values'
import { inheritedPlaceholders } from './inherited-placeholders'

export type { ShapeFlips }

/** EMU. */
export interface ShapeBounds {
  x: number
  y: number
  w: number
  h: number
}

interface GroupTransform {
  /** Where the group lies. */
  outer: ShapeBounds
  /** The part of its members' own space that is shown there. */
  inner: ShapeBounds
}

/** Values that a shape gives for the guides of its preset geometry. */
export type AdjustValues = Record<string, number>

/**
 * The element that carries the description, the title, the hidden flag and the click action.
 */
const getShapeNvProps = (shape: ShapeHandle) => findPmlChild(findNonVisual(shape.element), 'cNvPr')

/** 0 for a shape without a usable id. */
export const getShapeId = (shape: ShapeHandle) => shape.snapshot.id
export const getShapeName = (shape: ShapeHandle) => shape.snapshot.name
export const getShapeDescription = (shape: ShapeHandle) => getAttr(getShapeNvProps(shape), 'descr')
export const getShapeTitle = (shape: ShapeHandle) => getAttr(getShapeNvProps(shape), 'title')
export const isShapeHidden = (shape: ShapeHandle) => isTrue(getAttr(getShapeNvProps(shape), 'hidden'))
export const getPlaceholderIndex = (shape: ShapeHandle) => shape.snapshot.placeholderIdx
/**
 * Either one is enough, since a placeholder may give an idx without a type. The comparison with
 * null lets an idx of 0 count.
 */
export const isPlaceholder = ({ snapshot }: ShapeHandle) =>
  snapshot.placeholderType !== null || snapshot.placeholderIdx !== null
export const isTextBox = (shape: ShapeHandle) =>
  isTrue(getAttr(findPmlChild(findNonVisual(shape.element), 'cNvSpPr'), 'txBox'))
export const getShapeXml = (shape: ShapeHandle) => defaultXmlDeclaration() + serializeElement(shape.element)

/**
 * The kind is not enough, as charts and other content come in graphic frames too; the a:tbl
 * decides.
 */
export function isTableFrame({ snapshot, element }: ShapeHandle): boolean {
  return snapshot.kind === 'graphicFrame' && findDmlChild(findGraphicData(element), 'tbl') !== null
}

/** What a graphic frame holds: a table, a chart or something that we don't know. */
export function findGraphicData(frame: XmlElement): XmlElement | null {
  return findDmlChild(findDmlChild(frame, 'graphic'), 'graphicData')
}

export function getShapeClickAction(shape: ShapeHandle): ClickAction | null {
  const link = findDmlChild(getShapeNvProps(shape), 'hlinkClick')
  return link && readClickAction(shape.slide, link)
}

/** The name of the shape's preset geometry; null for a shape that brings its own. */
export function getPresetGeometry(shape: ShapeHandle): string | null {
  return attrByLocalName(findPresetGeometry(shape), 'prst')
}

function findPresetGeometry({ element }: ShapeHandle): XmlElement | null {
  return findDmlChild(findPmlChild(element, 'spPr'), 'prstGeom')
}

const constantGuide = /^val\s+(-?\d+(?:\.\d+)?)$/

/**
 * Guides that are not constant are left out, so an empty result may also mean that there were only
 * formulas. Of two guides with one name the later wins. Object.fromEntries makes even "__proto__"
 * a key of its own, which a plain assignment would not.
 */
export function getAdjustValues(shape: ShapeHandle): AdjustValues {
  const values: [string, number][] = []
  for (const guide of findDmlChildren(findDmlChild(findPresetGeometry(shape), 'avLst'), 'gd')) {
    const name = getAttr(guide, 'name')
    const constant = constantGuide.exec(getAttr(guide, 'fmla') ?? '')
    if (name !== null && constant) values.push([name, Number(constant[1])])
  }
  return Object.fromEntries(values)
}

export function getShapeBounds(shape: ShapeHandle): ShapeBounds | null {
  return readBounds(shape.snapshot)
}

function readBounds({ element, kind }: ShapeHandle['snapshot']): ShapeBounds | null {
  const offset = readTransformOffset(element, kind)
  const extent = readTransformExtent(element, kind)
  // Half a box is no box: an offset without an extent gives null, and getTransformEffective then
  // looks further.
  return offset && extent && { ...offset, ...extent }
}

/** The shape's bounds; where it has none, those of its placeholder on the layout or master. */
export function getTransformEffective(shape: ShapeHandle): ShapeBounds | null {
  const own = getShapeBounds(shape)
  if (own) return own
  // The first placeholder with a complete box wins, and those without one are passed over.
  // Position and size are never mixed from two sources.
  for (const placeholder of inheritedPlaceholders(shape, findPlaceholderMatch)) {
    const bounds = readBounds(placeholder)
    if (bounds) return bounds
  }
  return null
}

/** Degrees. */
export function getShapeRotation({ element, snapshot }: ShapeHandle): number {
  return readTransformRotation(element, snapshot.kind)
}

export function getShapeFlips({ element, snapshot }: ShapeHandle): ShapeFlips | null {
  return readTransformFlips(element, snapshot.kind)
}

/**
 * A member's x is shown at outer.x + (x - inner.x) * outer.w / inner.w. With outer x 1 and w 3,
 * inner x 5 and w 7, a member at 12 lies at 1 + 7 * 3 / 7 = 4, the right edge of the group.
 */
export function getGroupTransform(group: ShapeHandle): GroupTransform | null {
  // Only the group's own box counts here. Other kinds of shape and groups without a box give null.
  const outer = group.snapshot.kind === 'group' ? getShapeBounds(group) : null
  if (!outer) return null
  const transform = findDmlChild(findPmlChild(group.element, 'grpSpPr'), 'xfrm')
  // Each of the four numbers falls back by itself, so a lone missing y takes the outer y and
  // leaves the x as read. A 0 in the file is a value and is kept.
  const read = (child: string, name: string) => parseIntOrNull(getAttr(findDmlChild(transform, child), name))
  const inner = {
    x: read('chOff', 'x') ?? outer.x,
    y: read('chOff', 'y') ?? outer.y,
    w: read('chExt', 'cx') ?? outer.w,
    h: read('chExt', 'cy') ?? outer.h,
  }
  return { outer, inner }
}
