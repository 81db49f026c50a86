import {
  type ColorRef,
  type ColorTransform,
  findColors,
  readColorTransforms,
  resolveColor,
} from '../color/colors'
import { getThemeContext, type ThemeContext } from '../color/theme'
import type { ShapeHandle } from '../deck/handles'
import {
  type DetectedFormat,
  detectImageFormat,
  imagePixelSize,
  readImageDensity,
} from '../package/image-headers'
import { Namespaces } from '../package/namespaces'
import { findRelationship, relatedPart } from '../package/package'
import { resolveRelationshipTarget } from '../package/part-names'
import {
  findChild,
  findDmlChild,
  findPmlChild,
  getAttr,
  getRelAttr,
  qname,
  type XmlElement,
} from '../package/xml-tree'
import {
  emuPerInch,
  parsePercent,
  type RectFractions,
  readPercentAttr,
  readTileAlignment,
  readTileFlip,
  readTileOffset,
  type TileAlignment,
  type TileFlip,
} from '../values'
import { checkColorToken } from '../vocabularies'
import { getImageFillEffective } from './fills'
import { findGraphicData } from './shapes'

/** How an image lies in its box. Offsets in EMU, the rest fractions. */
export type BlipFillMode =
  | {
      mode: 'tile'
      rotateWithShape: boolean
      offsetX: number
      offsetY: number
      scaleX: number
      scaleY: number
      alignment: TileAlignment
      flip: TileFlip
    }
  | ({ mode: 'stretch'; rotateWithShape: boolean } & RectFractions)

/** Black and white of the picture become these. */
export interface DuotoneColors {
  firstColor: string | null
  secondColor: string | null
}

/** EMU. */
export interface NaturalSize {
  width: number
  height: number
}

/** The image fill of a shape with the part that it stands in. A picture has its own; other shapes may inherit one. */
function findImageFill(shape: ShapeHandle): { fill: XmlElement | null; partName: string } {
  const { partName } = shape.slide
  if (shape.snapshot.kind === 'picture') return { fill: findPmlChild(shape.element, 'blipFill'), partName }
  return getImageFillEffective(shape) ?? { fill: null, partName }
}

const getBlipFillElement = (shape: ShapeHandle) => findImageFill(shape).fill
const getPictureBlip = (shape: ShapeHandle) => findDmlChild(getBlipFillElement(shape), 'blip')

function getImageBytes(shape: ShapeHandle): Uint8Array | null {
  const { partName } = findImageFill(shape)
  return relatedPart(shape.slide.package, partName, getRelAttr(getPictureBlip(shape), 'embed'))?.data ?? null
}

/** The image of a picture; null for every other shape. */
export function getPictureBytes(shape: ShapeHandle): Uint8Array | null {
  return shape.snapshot.kind === 'picture' ? getImageBytes(shape) : null
}

/** The image with which a shape is filled; null for a picture. */
export function getBlipFillBytes(shape: ShapeHandle): Uint8Array | null {
  return shape.snapshot.kind === 'picture' ? null : getImageBytes(shape)
}

/** The part that the image should be in, whether the deck has it or not. */
export function getPicturePartName(shape: ShapeHandle): string | null {
  const found = blipRelationship(shape, 'embed')
  if (!found || found.targetMode === 'External') return null
  return resolveRelationshipTarget(findImageFill(shape).partName, found.target)
}

/** The address of an image that lies outside the deck. */
export function getPictureLink(shape: ShapeHandle): string | null {
  const found = blipRelationship(shape, 'link')
  return found?.targetMode === 'External' ? found.target : null
}

function blipRelationship(shape: ShapeHandle, attribute: 'embed' | 'link') {
  const id = getRelAttr(getPictureBlip(shape), attribute)
  return findRelationship(shape.slide.package, findImageFill(shape).partName, id)
}

export function getPictureFormat(shape: ShapeHandle): DetectedFormat | null {
  const bytes = getImageBytes(shape)
  return bytes && detectImageFormat(bytes)
}

export function getPictureNaturalSize(shape: ShapeHandle): NaturalSize | null {
  const fill = getBlipFillElement(shape)
  const bytes = getImageBytes(shape)
  return fill && bytes && pictureSizeFromDpi(fill, bytes)
}

/** The size at which an image shows its own pixels; null for formats that we can't measure. */
export function pictureSizeFromDpi(fill: XmlElement, bytes: Uint8Array): NaturalSize | null {
  const pixels = imagePixelSize(bytes)
  if (!pixels) return null
  const stated = Number(getAttr(fill, 'dpi'))
  const density = stated > 0 ? { x: stated, y: stated } : (readImageDensity(bytes) ?? { x: 96, y: 96 })
  return {
    width: Math.round((pixels.width / density.x) * emuPerInch),
    height: Math.round((pixels.height / density.y) * emuPerInch),
  }
}

export function getPictureFillMode(shape: ShapeHandle): BlipFillMode | null {
  const fill = getBlipFillElement(shape)
  return fill && readBlipFillMode(fill)
}

export function readBlipFillMode(fill: XmlElement): BlipFillMode {
  const turns = getAttr(fill, 'rotWithShape')?.trim()
  const rotateWithShape = turns !== '0' && turns !== 'false'
  const tile = findDmlChild(fill, 'tile')
  if (tile) {
    return {
      mode: 'tile',
      rotateWithShape,
      offsetX: readTileOffset(tile, 'tx'),
      offsetY: readTileOffset(tile, 'ty'),
      scaleX: readPercentAttr(tile, 'sx', 1),
      scaleY: readPercentAttr(tile, 'sy', 1),
      alignment: readTileAlignment(getAttr(tile, 'algn')),
      flip: readTileFlip(getAttr(tile, 'flip')),
    }
  }
  const rect = findDmlChild(findDmlChild(fill, 'stretch'), 'fillRect')
  return { mode: 'stretch', rotateWithShape, ...readSides(rect) }
}

function readSides(rect: XmlElement | null): RectFractions {
  return {
    left: readPercentAttr(rect, 'l', 0),
    top: readPercentAttr(rect, 't', 0),
    right: readPercentAttr(rect, 'r', 0),
    bottom: readPercentAttr(rect, 'b', 0),
  }
}

/** What is cut off each side of the image, in fractions of it. */
export function getPictureCrop(shape: ShapeHandle): RectFractions | null {
  return readSrcRect(getBlipFillElement(shape))
}

export function readSrcRect(fill: XmlElement | null): RectFractions | null {
  const rect = findDmlChild(fill, 'srcRect')
  return rect && readSides(rect)
}

export function getPictureAlpha(shape: ShapeHandle): number | null {
  return readAlphaModFix(getPictureBlip(shape))
}

export function readAlphaModFix(blip: XmlElement | null): number | null {
  const alpha = findDmlChild(blip, 'alphaModFix')
  return alpha && parsePercent(getAttr(alpha, 'amt') ?? '100%', null)
}

/** From −1 to 1. */
export function getPictureBrightness(shape: ShapeHandle): number | null {
  return readPercentAttr(findDmlChild(getPictureBlip(shape), 'lum'), 'bright', null)
}

/** From −1 to 1. */
export function getPictureContrast(shape: ShapeHandle): number | null {
  return readPercentAttr(findDmlChild(getPictureBlip(shape), 'lum'), 'contrast', null)
}

export function isPictureGrayscale(shape: ShapeHandle): boolean {
  return findDmlChild(getPictureBlip(shape), 'grayscl') !== null
}

/** The brightness in per cent above which a black and white picture is white. */
export function getPictureBiLevel(shape: ShapeHandle): number | null {
  const threshold = readPercentAttr(findDmlChild(getPictureBlip(shape), 'biLevel'), 'thresh', null)
  return threshold === null ? null : threshold * 100
}

/** The two colours as the file names them, so that they follow a change of theme. */
interface DuotoneRefs {
  kind: 'duotone'
  colors: (ColorRef | { color: ColorRef; colorTransforms: ColorTransform[] })[]
}

export function getPictureDuotone(shape: ShapeHandle): DuotoneColors | null
export function getPictureDuotone(shape: ShapeHandle, options: { resolveColors: false }): DuotoneRefs | null
export function getPictureDuotone(shape: ShapeHandle, { resolveColors = true } = {}) {
  const blip = getPictureBlip(shape)
  return resolveColors ? readDuotone(blip, getThemeContext(shape.slide)) : readDuotoneRefs(blip)
}

function readDuotoneRefs(blip: XmlElement | null): DuotoneRefs | null {
  const duotone = findDmlChild(blip, 'duotone')
  const colors = (duotone ? findColors(duotone) : []).flatMap(element => {
    const prefix = { schemeClr: 'scheme:', srgbClr: '#' }[element.name.localName]
    const written = prefix && checkColorToken(prefix + getAttr(element, 'val'))
    const color = written || checkColorToken(resolveColor({ ...element, children: [] }) ?? '')
    if (!color) return []
    const colorTransforms = readColorTransforms(element)
    return [colorTransforms.length ? { color, colorTransforms } : color]
  })
  return colors.length < 2 ? null : { kind: 'duotone', colors: colors.slice(0, 2) }
}

export function readDuotone(
  blip: XmlElement | null,
  { theme, colorMap }: ThemeContext,
): DuotoneColors | null {
  const duotone = findDmlChild(blip, 'duotone')
  if (!duotone) return null
  const [first, second] = findColors(duotone)
  return {
    firstColor: resolveColor(first, theme, colorMap),
    secondColor: resolveColor(second, theme, colorMap),
  }
}

/** The part of the chart that a graphic frame names; null for every other shape. */
export function getFrameChartPart({
  slide,
  element,
  snapshot,
}: ShapeHandle): { partName: string; rId: string } | null {
  if (snapshot.kind !== 'graphicFrame') return null
  const chart = findChild(findGraphicData(element), qname('c', 'chart', Namespaces.chart))
  const found = findRelationship(slide.package, slide.partName, getRelAttr(chart, 'id'))
  return found ? { partName: resolveRelationshipTarget(slide.partName, found.target), rId: found.id } : null
}
