/*
 * Works out the outline that a shape carries in its own XML, with every guide name resolved to a
 * number. The entry point finds the element, reads the shape's size and keeps the outcome for the
 * next caller. The reading itself fills one guide map, which the text rectangle and all path
 * commands then look up, so the guide lists have to be read before them. A GeometryError from any
 * of these steps gives up the whole outline, not just the part that failed.
 */
import type { ShapeHandle } from '../../model/deck/handles'
import { readTransformExtent } from '../../model/deck/shape-tree'
import {
  dmlChildren,
  findDmlChild,
  findDmlChildren,
  findPmlChild,
  getAttr,
  type XmlElement,
} from '../../model/package/xml-tree'
import { parseIntOrNull } from '../../model/values'
import { builtinGuides, evaluateGuide, GeometryError, resolveGuideOperand } from './guides'
import {
  type Geometry,
  type GeometryPath,
  type GuideMap,
  type PathCommand,
  type PathFillMode,
  type Point,
  pathFillModes,
  type TextRect,
} from './records'

/** The outline is drawn and also asked for the place of the text; parsed trees never change. */
const geometries = new WeakMap<XmlElement, Geometry | null>()

/**
 * The outline that a shape or connector brings along, worked out for its own size. Null when it has none,
 * has no size of its own or cannot be worked out.
 */
export function getCustomGeometry(shape: ShapeHandle): Geometry | null {
  const element = findCustomGeometry(shape)
  const { kind } = shape.snapshot
  if (!element || (kind !== 'shape' && kind !== 'connector')) return null
  let geometry = geometries.get(element)
  // Undefined means not yet tried. Null is a stored outcome too, so an outline that failed is not
  // worked out again.
  if (geometry === undefined) {
    const extent = readTransformExtent(shape.element, kind)
    // A shape without an extent stores null here and never reaches the reader.
    geometry = extent && readCustomGeometry(element, extent.w, extent.h)
    geometries.set(element, geometry)
  }
  return geometry
}

/** The `a:custGeom` of a shape, drawable or not. */
export function findCustomGeometry(shape: ShapeHandle): XmlElement | null {
  return findDmlChild(findPmlChild(shape.element, 'spPr'), 'custGeom')
}

export function readCustomGeometry(custGeom: XmlElement, w: number, h: number): Geometry | null {
  try {
    // The order matters: formulas in `avLst` can use the built-in guides, and those in `gdLst` can
    // use both.
    const guides = builtinGuides(w, h)
    readGuideList(findDmlChild(custGeom, 'avLst'), guides)
    readGuideList(findDmlChild(custGeom, 'gdLst'), guides)
    return {
      textRect: readGeometryTextRect(findDmlChild(custGeom, 'rect'), guides),
      // a path without a size of its own counts in the shape's, also where a group shows the shape larger
      paths: findDmlChildren(findDmlChild(custGeom, 'pathLst'), 'path')
        .map(path => readGeometryPath(path, guides))
        .map(path => ({ ...path, w: path.w ?? w, h: path.h ?? h })),
    }
  } catch (error) {
    // Other errors are passed on, so that a programming mistake does not look like a shape without
    // an outline.
    if (error instanceof GeometryError) return null
    throw error
  }
}

function readGuideList(list: XmlElement | null, guides: GuideMap): void {
  for (const guide of findDmlChildren(list, 'gd')) {
    const name = getAttr(guide, 'name')
    const formula = getAttr(guide, 'fmla')
    // Evaluated at once, so a formula sees only guides set before it, and a repeated name takes
    // its later value from here on. An entry that lacks its name or formula is skipped.
    if (name !== null && formula !== null) guides.set(name, evaluateGuide(formula, guides))
  }
}

function readGeometryTextRect(rect: XmlElement | null, guides: GuideMap): TextRect | null {
  if (!rect) return null
  const side = (name: string) => resolveGuideOperand(getAttr(rect, name) ?? '0', guides)
  const [l, t, r, b] = [side('l'), side('t'), side('r'), side('b')]
  // A rectangle without area counts as none: l = 10 and r = 10 gives null, as does a left-out `r`
  // with l = 0.
  return r > l && b > t ? { l, t, r, b } : null
}

function readGeometryPath(path: XmlElement, guides: GuideMap): GeometryPath {
  const fill = getAttr(path, 'fill') ?? 'norm'
  // Only an explicit "0" or "false" turns the stroke off; a path without the attribute is stroked.
  const stroke = getAttr(path, 'stroke')
  // A missing `w` or `h` stays null here, and readCustomGeometry puts the shape's size in its
  // place. Commands that readCommand doesn't know drop out of the list.
  return {
    w: parseIntOrNull(getAttr(path, 'w')),
    h: parseIntOrNull(getAttr(path, 'h')),
    fill: isPathFillMode(fill) ? fill : 'norm',
    stroke: stroke !== '0' && stroke !== 'false',
    commands: dmlChildren(path).flatMap(command => readCommand(command, guides) ?? []),
  }
}

/**
 * An unknown command is left out and the rest of the path stays, whereas a known one without its
 * points throws and costs the whole outline. A missing attribute counts as 0.
 */
function readCommand(command: XmlElement, guides: GuideMap): PathCommand | null {
  const value = (name: string) => resolveGuideOperand(getAttr(command, name) ?? '0', guides)
  switch (command.name.localName) {
    case 'moveTo':
      return { kind: 'moveTo', pt: readCommandPoint(command, guides) }
    case 'lnTo':
      return { kind: 'lnTo', pt: readCommandPoint(command, guides) }
    case 'arcTo':
      return { kind: 'arcTo', wR: value('wR'), hR: value('hR'), stAng: value('stAng'), swAng: value('swAng') }
    case 'quadBezTo': {
      // Exactly two points come back or an error is thrown, which is what the assertions below
      // rely on.
      const [control, end] = readCommandPoints(command, 2, guides)
      return { kind: 'quadBezTo', pts: [control!, end!] }
    }
    case 'cubicBezTo': {
      const [first, second, end] = readCommandPoints(command, 3, guides)
      return { kind: 'cubicBezTo', pts: [first!, second!, end!] }
    }
    case 'close':
      return { kind: 'close' }
    default:
      return null
  }
}

function readCommandPoint(command: XmlElement, guides: GuideMap): Point {
  const point = findDmlChild(command, 'pt')
  if (!point) throw new GeometryError(`<a:${command.name.localName}> missing <a:pt>`)
  return readGuidePoint(point, guides)
}

function readCommandPoints(command: XmlElement, count: number, guides: GuideMap): Point[] {
  const points = findDmlChildren(command, 'pt')
  // Too few points is an error; surplus ones are ignored.
  if (points.length < count) throw new GeometryError(`<a:${command.name.localName}> needs ${count} points`)
  return points.slice(0, count).map(point => readGuidePoint(point, guides))
}

/**
 * Each coordinate may be a number or the name of a guide, so the guide map must be complete by
 * now.
 */
function readGuidePoint(point: XmlElement, guides: GuideMap): Point {
  return {
    x: resolveGuideOperand(getAttr(point, 'x') ?? '0', guides),
    y: resolveGuideOperand(getAttr(point, 'y') ?? '0', guides),
  }
}

function isPathFillMode(text: string): text is PathFillMode {
  return pathFillModes.some(mode => mode === text)
}
