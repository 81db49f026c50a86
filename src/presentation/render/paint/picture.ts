/*
 * Draws a picture, or a shape filled with an image, as SVG text. The bytes first become a data
 * URI; if that fails, a labelled box takes the picture's place. Otherwise the image is either
 * tiled as the fill of the shape's outline or stretched and, where needed, clipped to it. The same
 * outline serves the fill below the image and the line above it. The result is put together in a
 * fixed order: definitions, the drawing after its 3-D step, then the text.
 */
import type { ShapeHandle } from '../../model/deck/handles'
import type { DetectedFormat } from '../../model/package/image-headers'
import {
  getPictureAlpha,
  getPictureBiLevel,
  getPictureBrightness,
  getPictureContrast,
  getPictureCrop,
  getPictureDuotone,
  getPictureFillMode,
  getPictureLink,
  getPictureNaturalSize,
  getPicturePartName,
  isPictureGrayscale,
} from '../../model/shape/pictures'
import { getAdjustValues, getPresetGeometry, getTransformEffective } from '../../model/shape/shapes'
import { noInsets } from '../../model/values'
import { encodeUtf8 } from '../../platform'
import { fallbackBox } from '../fallback-box'
import { findCustomGeometry, readCustomGeometry } from '../geometry/custom-geometry'
import { pathToSvgData } from '../geometry/path-data'
import { getPresetGeometryForBox } from '../geometry/preset-geometry'
import { imageElement } from '../images'
import { nextDefId } from '../render-state'
import { attr, emuToPx, imageDataUri, imageMimeByFormat, type Rect, rectAttributes } from '../svg-output'
import { convertEmfToSvg } from './emf'
import { stretchedImageBox } from './image-stretch'
import { buildImageTilePaint } from './image-tile'
import { applyPicture3d } from './picture-3d'
import { recolourFilter } from './recolour'
import type { ShapePaint } from './shape-paint'

/** What a picture, or a shape filled with an image, is drawn from. Lengths in EMU. */
interface PictureInput {
  shape: ShapeHandle
  box: Rect
  /** The shape's rotation and flips: attribute text with a leading blank, or empty. */
  transform: string
  /** The shape's finished text, in a group with the transform of its own, so that no flip mirrors it. */
  text: string
  bytes: Uint8Array | null
  /**
   * Null when the bytes are of no recognised format; pictureUri then tries them as a metafile and
   * after that goes by the part's name.
   */
  format: DetectedFormat | null
  paint: ShapePaint
}

export function renderPicture(input: PictureInput): string {
  const { shape, box, transform, text, paint } = input
  const uri = pictureUri(input)
  if (!uri) return missingPicture(input)

  const crop = getPictureCrop(shape)
  const mode = getPictureFillMode(shape)
  // Without a natural size a tile can't be measured, so such a picture takes the stretch branch
  // below with no insets.
  const naturalSize = mode?.mode === 'tile' ? getPictureNaturalSize(shape) : null
  const outline = pictureOutline(shape, box)
  const recolour = recolourFilter({
    brightness: getPictureBrightness(shape),
    contrast: getPictureContrast(shape),
    isGray: isPictureGrayscale(shape),
    duotone: getPictureDuotone(shape),
    threshold: getPictureBiLevel(shape),
  })
  const alpha = getPictureAlpha(shape) ?? 1
  // Filter and opacity go on the image or its tiles alone, so the shape's own fill and outline
  // keep their colours.
  const look = recolour.attribute + (alpha === 1 ? '' : attr('opacity', alpha.toFixed(3)))

  let defs = recolour.defs
  let image: string
  if (mode?.mode === 'tile' && naturalSize) {
    const tiles = buildImageTilePaint(uri, mode, naturalSize, box, crop ?? noInsets)
    defs += tiles.defs
    // The tiles are the fill of the outline itself, so this branch needs no clip path.
    image = `<g${transform}${attr('fill', tiles.fill)}${look}>${outline.shape}</g>`
  } else {
    const insets = mode?.mode === 'stretch' ? mode : noInsets
    let clip = ''
    // A crop enlarges the image beyond the box and a negative inset does the same, so both need
    // the clip. A plain rectangle without either is drawn unclipped, which saves a definition.
    if (crop || outline.isSpecial || insets.left || insets.top || insets.right || insets.bottom) {
      const id = nextDefId()
      defs = `<defs><clipPath${attr('id', id)}>${outline.shape}</clipPath></defs>${defs}`
      clip = attr('clip-path', `url(#${id})`)
    }
    const place = rectAttributes(stretchedImageBox(box, insets, crop ?? noInsets))
    // The clip sits on the group that has the transform, so it turns and flips together with the
    // image.
    image = `<g${transform}${clip}>${imageElement(uri, place, look)}</g>`
  }

  const hasOutline = paint.stroke !== 'none' && paint.strokeWidth > 0
  const hasFill = paint.fill !== 'none'
  // The fill lies under the image and shows through its transparent parts and where insets leave
  // the box bare.
  const under = hasFill
    ? `<g${transform}${attr('fill', paint.fill)}${paint.fillAttrs}>${outline.shape}</g>`
    : ''
  const over = hasOutline
    ? `<g${transform} fill="none"${attr('stroke', paint.stroke)}${attr('stroke-width', emuToPx(paint.strokeWidth))}` +
      `${paint.strokeAttrs}>${outline.shape}</g>`
    : ''
  // Definitions of the paint are left out when neither fill nor outline is drawn, as nothing would
  // refer to them.
  const paintDefs = hasOutline || hasFill ? paint.defs : ''
  // The text is added after the 3-D step, which therefore gets the picture without it.
  return defs + paintDefs + applyPicture3d(shape, box, under + image + over) + text
}

const mimeTypes = new Map<string, string>([
  ...Object.entries(imageMimeByFormat),
  ['jpg', 'image/jpeg'],
  ['avif', 'image/avif'],
  ['heic', 'image/heic'],
  ['heif', 'image/heif'],
])

function mimeTypeFromPartName(partName: string | null): string | null {
  // Takes what follows the last dot, so "1.JPG" gives "jpg"; a null name or one without a dot ends
  // in null.
  const extension = /\.([^.]*)$/.exec(partName ?? '')?.[1]
  return mimeTypes.get(extension?.toLowerCase() ?? '') ?? null
}

/** Metafiles as images that a browser shows; null for those that we can't draw. */
const drawnMetafiles = new WeakMap<Uint8Array, Uint8Array | null>()

/**
 * Tries the detected format, then a conversion from a metafile, then the extension of the part's
 * name. Null makes renderPicture draw the fallback box.
 */
function pictureUri({ shape, bytes, format }: PictureInput): string | null {
  if (!bytes || format === 'tiff') return null // most browsers would leave a gap for a TIFF
  if (format) return imageDataUri(bytes, imageMimeByFormat[format])
  let drawn = drawnMetafiles.get(bytes)
  // Undefined means not tried yet, while null records a failed conversion, so the same array isn't
  // converted again on the next drawing.
  if (drawn === undefined) {
    const svg = convertEmfToSvg(bytes)
    drawn = svg === null ? null : encodeUtf8(svg)
    drawnMetafiles.set(bytes, drawn)
  }
  if (drawn) return imageDataUri(drawn, imageMimeByFormat.svg)
  const mime = mimeTypeFromPartName(getPicturePartName(shape))
  // A TIFF known just by its name is refused like a detected one.
  return mime && mime !== imageMimeByFormat.tiff ? imageDataUri(bytes, mime) : null
}

/** The shape that an image fills, for clips, fills and outlines alike. */
function pictureOutline(shape: ShapeHandle, box: Rect): { shape: string; isSpecial: boolean } {
  const preset = getPresetGeometry(shape)
  const custom = preset === null ? findCustomGeometry(shape) : null
  // It counts in the shape's own size, also where a group shows the shape larger
  const own = getTransformEffective(shape) ?? box
  // A custom geometry is computed in the shape's own size and scaled to the box by pathToSvgData
  // below, whereas a preset is computed for the box at once. A "rect" preset needs no path and
  // falls through to the plain rectangle.
  const geometry = custom
    ? readCustomGeometry(custom, own.w, own.h)
    : preset && preset !== 'rect'
      ? getPresetGeometryForBox(
          preset,
          { w: Math.round(box.w), h: Math.round(box.h) },
          getAdjustValues(shape),
        )
      : null
  // Paths that take no fill enclose no part of the image. If no path data is left, the box itself
  // is the outline.
  const data = (geometry?.paths ?? [])
    .filter(path => path.fill !== 'none')
    .map(path => pathToSvgData(path, box.x, box.y, box.w, box.h))
    .filter(Boolean)
    .join(' ')
  if (data) {
    return { shape: `<path${attr('d', data)} clip-rule="evenodd" fill-rule="evenodd"/>`, isSpecial: true }
  }
  return { shape: `<rect${rectAttributes(box)}/>`, isSpecial: false }
}

/** A dashed box in place of a picture that can't be shown, saying why. */
function missingPicture({ shape, box, transform, text, bytes, format }: PictureInput): string {
  const link = bytes ? null : getPictureLink(shape)
  // A link of up to 48 characters stays whole; one of 60 is cut to 45 and an ellipsis.
  const shortLink = link && link.length > 48 ? `${link.slice(0, 45)}…` : link
  const label = bytes
    ? `picture (${format ?? 'unknown'}, ${bytes.length} B)`
    : shortLink
      ? `picture (link: ${shortLink})`
      : 'picture (no bytes)'
  return fallbackBox('image', label, box, transform) + text
}
