/*
 * Reads the 3D settings of a shape's own properties or of its text body into plain values. Both
 * entry points pick an element and hand it to one reader, which looks for a:scene3d and a:sp3d
 * among its children and leaves the details to small helpers. These answer undefined for what is
 * absent or not in the vocabularies, so a missing key stands for a setting that was not usable.
 * Nothing is taken from a layout, master or theme, and no state is kept between calls.
 */
import { type ColorTransform, readColorTransforms } from '../color/colors'
import type { ShapeHandle } from '../deck/handles'
import { dmlChildren, findDmlChild, findPmlChild, getAttr, type XmlElement } from '../package/xml-tree'
import { parseIntOrNull, withoutUndefined } from '../values'
import {
  bevelPresets,
  cameraPresets,
  lightRigDirections,
  lightRigTypes,
  materialPresets,
} from '../vocabularies'

/**
 * Whole or not at all: readRotation gives no object unless all three angles can be read.
 */
interface Rotation3d {
  latitudeDeg: number
  longitudeDeg: number
  revolutionDeg: number
}

interface Scene3d {
  /** The name of a preset. */
  camera: string
  cameraRotation?: Rotation3d
  fieldOfViewDeg?: number
  lightRig: { type: string; direction: string; rotation?: Rotation3d }
}

/**
 * An element without usable attributes still gives a Bevel, only with no settings in it. No
 * element gives undefined.
 */
interface Bevel {
  preset?: string
  widthEmu?: number
  heightEmu?: number
}

/** Colours are #RRGGBB or the bare name of a theme slot. */
export interface Shape3d {
  scene?: Scene3d
  bevelTop?: Bevel
  bevelBottom?: Bevel
  /**
   * Lengths stay in the whole EMU of the file, and only angles are converted.
   */
  extrusionHeightEmu?: number
  extrusionColor?: string
  extrusionColorTransforms?: ColorTransform[]
  contourWidthEmu?: number
  contourColor?: string
  contourColorTransforms?: ColorTransform[]
  distanceFromGroundEmu?: number
  material?: string
}

export function getShape3d(shape: ShapeHandle): Shape3d | null {
  return readShape3d(findPmlChild(shape.element, 'spPr'))
}

export function getTextBody3d(shape: ShapeHandle): Shape3d | null {
  return readShape3d(findDmlChild(findPmlChild(shape.element, 'txBody'), 'bodyPr'))
}

/** The 3D settings among the children of a `p:spPr` or `a:bodyPr`; null when it has none. */
export function readShape3d(element: XmlElement | null): Shape3d | null {
  const sceneElement = findDmlChild(element, 'scene3d')
  const solid = findDmlChild(element, 'sp3d')
  // One of the two is enough, so `solid` may be null below and the lookups in it have to accept
  // that. An empty a:sp3d gives an object without settings rather than null.
  if (!sceneElement && !solid) return null
  const extrusion = readColor(findDmlChild(solid, 'extrusionClr'))
  const contour = readColor(findDmlChild(solid, 'contourClr'))
  return withoutUndefined({
    scene: readScene3d(sceneElement),
    bevelTop: readBevel(findDmlChild(solid, 'bevelT')),
    bevelBottom: readBevel(findDmlChild(solid, 'bevelB')),
    extrusionHeightEmu: length(solid, 'extrusionH'),
    extrusionColor: extrusion?.color,
    extrusionColorTransforms: extrusion?.transforms,
    contourWidthEmu: length(solid, 'contourW'),
    contourColor: contour?.color,
    contourColorTransforms: contour?.transforms,
    distanceFromGroundEmu: length(solid, 'z'),
    material: known(materialPresets, solid, 'prstMaterial'),
  })
}

/** A scene needs a known camera, light and direction of the light. */
function readScene3d(scene: XmlElement | null): Scene3d | undefined {
  const cameraElement = findDmlChild(scene, 'camera')
  const light = findDmlChild(scene, 'lightRig')
  const camera = known(cameraPresets, cameraElement, 'prst')
  const type = known(lightRigTypes, light, 'rig')
  const direction = known(lightRigDirections, light, 'dir')
  // Optional parts can't save a scene: with an unknown light direction, a valid camera and its
  // rotation are dropped too.
  if (!camera || !type || !direction) return undefined
  return withoutUndefined({
    camera,
    cameraRotation: readRotation(cameraElement),
    fieldOfViewDeg: angle(cameraElement, 'fov'),
    lightRig: withoutUndefined({ type, direction, rotation: readRotation(light) }),
  })
}

function readRotation(element: XmlElement | null): Rotation3d | undefined {
  const rotation = findDmlChild(element, 'rot')
  const [latitudeDeg, longitudeDeg, revolutionDeg] = ['lat', 'lon', 'rev'].map(name => angle(rotation, name))
  // Compared with undefined because 0 is a valid angle. A rotation with lat and lon but no rev is
  // dropped and not completed with 0.
  if (latitudeDeg === undefined || longitudeDeg === undefined || revolutionDeg === undefined) return undefined
  return { latitudeDeg, longitudeDeg, revolutionDeg }
}

function readBevel(bevel: XmlElement | null): Bevel | undefined {
  if (!bevel) return undefined
  return withoutUndefined({
    preset: known(bevelPresets, bevel, 'prst'),
    widthEmu: length(bevel, 'w'),
    heightEmu: length(bevel, 'h'),
  })
}

/**
 * The first RGB or scheme colour with a value wins, and other kinds of colour are passed over.
 * "ff8800" becomes "#FF8800", while "accent1" stays as it is. The transforms are left out when
 * there are none.
 */
function readColor(element: XmlElement | null): { color: string; transforms?: ColorTransform[] } | undefined {
  for (const child of dmlChildren(element)) {
    const value = getAttr(child, 'val')
    const { localName } = child.name
    if (!value || (localName !== 'srgbClr' && localName !== 'schemeClr')) continue
    const transforms = readColorTransforms(child)
    const color = localName === 'srgbClr' ? `#${value.toUpperCase()}` : value
    return transforms.length ? { color, transforms } : { color }
  }
  return undefined
}

/**
 * Turns null into undefined, the sign of absence that withoutUndefined and the callers here work
 * with. A length of 0 is kept.
 */
const length = (element: XmlElement | null, name: string) =>
  parseIntOrNull(getAttr(element, name)) ?? undefined

/**
 * The file counts in 60000ths of a degree: 5400000 gives 90. The result is not rounded.
 */
function angle(element: XmlElement | null, name: string): number | undefined {
  const value = length(element, name)
  return value === undefined ? undefined : value / 60000
}

/**
 * An exact comparison, case included; an unknown word is treated like a missing attribute.
 */
function known(words: ReadonlySet<string>, element: XmlElement | null, name: string): string | undefined {
  const text = getAttr(element, name)
  return text !== null && words.has(text) ? text : undefined
}
