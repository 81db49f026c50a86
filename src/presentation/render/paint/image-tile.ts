/*
 * Builds an SVG pattern that repeats a scaled and cropped image, with one tile anchored in the box
 * by its alignment and offset. Sizes stay in EMU through the arithmetic and become pixels as the
 * markup is written. For mirrored tiles the pattern cell holds two or four copies, of which the
 * first contains the image and the others refer to it.
 */
import type { BlipFillMode } from '../../model/shape/pictures'
import { noInsets, type RectFractions } from '../../model/values'
import { imageElement } from '../images'
import { nextDefId } from '../render-state'
import { attr, emuToPx, type Rect, rectAttributes } from '../svg-output'
import type { PaintServer } from './colors'

/** Paints `box` with copies of an image. Lengths in EMU; `crop` in fractions of the image. */
export function buildImageTilePaint(
  imageUri: string,
  tile: Extract<BlipFillMode, { mode: 'tile' }>,
  naturalSize: { width: number; height: number },
  box: Rect,
  crop: RectFractions = noInsets,
): PaintServer {
  const imageWidth = naturalSize.width * tile.scaleX
  const imageHeight = naturalSize.height * tile.scaleY
  const width = imageWidth * (1 - crop.left - crop.right)
  const height = imageHeight * (1 - crop.top - crop.bottom)
  // A crop that takes away the whole image leaves nothing to repeat. The negated test catches NaN
  // as well.
  if (!(width > 0 && height > 0)) return { defs: '', fill: 'none' }

  const [across, down] = alignmentFactors(tile.alignment)
  // The factor shares out the free space: a tile of 10 px centred in a box of 100 px starts at 45.
  const x = box.x + (box.w - width) * across + tile.offsetX
  const y = box.y + (box.h - height) * down + tile.offsetY
  // Mirroring along an axis repeats only after two tiles, so the cell doubles on that axis.
  const columns = tile.flip === 'x' || tile.flip === 'xy' ? 2 : 1
  const rows = tile.flip === 'y' || tile.flip === 'xy' ? 2 : 1

  const id = nextDefId()
  const imageId = columns * rows > 1 ? nextDefId() : ''
  // The whole image is moved left and up by its cropped part, and the nested `svg` of the tile's
  // size cuts off the rest.
  const whole = { x: -imageWidth * crop.left, y: -imageHeight * crop.top, w: imageWidth, h: imageHeight }
  const image =
    `<svg${attr('width', emuToPx(width))}${attr('height', emuToPx(height))} overflow="hidden">` +
    `${imageElement(imageUri, rectAttributes(whole))}</svg>`
  let copies = `<g${imageId && attr('id', imageId)}>${image}</g>`
  for (let cell = 1; cell < columns * rows; cell++) {
    const column = cell % columns
    const row = Math.floor(cell / columns)
    // Scaling by -1 turns the copy over to the left of its origin, so it is moved by two widths to
    // cover the second one: with 10 px it fills 10 to 20. Rows work alike.
    const place = `translate(${emuToPx(column * 2 * width)} ${emuToPx(row * 2 * height)})`
    const mirror = `scale(${column ? -1 : 1} ${row ? -1 : 1})`
    copies += `<use${attr('href', `#${imageId}`)}${attr('transform', `${place} ${mirror}`)}/>`
  }
  const defs =
    `<defs><pattern${attr('id', id)} patternUnits="userSpaceOnUse"${attr('x', emuToPx(x))}` +
    `${attr('y', emuToPx(y))}${attr('width', emuToPx(width * columns))}` +
    `${attr('height', emuToPx(height * rows))}>${copies}</pattern></defs>`
  return { defs, fill: `url(#${id})` }
}

/**
 * Shares of the free space: 0 for left or top, 0.5 for the middle, 1 for right or bottom. An
 * unknown name gives 0 and 0, the top left.
 */
function alignmentFactors(alignment: string): [across: number, down: number] {
  const across = ['t', 'ctr', 'b'].includes(alignment) ? 0.5 : ['tr', 'r', 'br'].includes(alignment) ? 1 : 0
  const down = ['l', 'ctr', 'r'].includes(alignment) ? 0.5 : ['bl', 'b', 'br'].includes(alignment) ? 1 : 0
  return [across, down]
}
