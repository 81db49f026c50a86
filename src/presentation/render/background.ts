/*
 * Builds the SVG that fills the slide area behind its content. The first background that isn't
 * "inherit" decides the kind, and each kind then becomes one or more full-size rectangles, or a
 * clipped picture. The details of a gradient, pattern or image are looked up separately, in the
 * same order of slide, layout and master. Sizes stay in EMU until they are written out as pixels.
 * Everything is returned as strings, with the paint definitions of gradients and patterns kept
 * apart from the shapes that use them.
 */
import type { ThemeContext } from '../model/color/theme'
import type { LayoutHandle, SlideHandle, SlideSize } from '../model/deck/handles'
import {
  type BackgroundFill,
  getBackgroundImageAlpha,
  getBackgroundImageCrop,
  getBackgroundImageDuotone,
  getBackgroundImageFillMode,
  getBackgroundImageNaturalSize,
  getLayoutBackground,
  getLayoutBackgroundGradient,
  getLayoutBackgroundImage,
  getLayoutBackgroundPattern,
  getMasterBackground,
  getMasterBackgroundGradient,
  getMasterBackgroundImage,
  getMasterBackgroundPattern,
  getSlideBackground,
  getSlideBackgroundGradient,
  getSlideBackgroundImage,
  getSlideBackgroundPattern,
} from '../model/shape/backgrounds'
import { noInsets } from '../model/values'
import { imageElement } from './images'
import { type PaintServer, resolvePaintColor } from './paint/colors'
import { buildGradientPaint } from './paint/gradient'
import { stretchedImageBox } from './paint/image-stretch'
import { buildImageTilePaint } from './paint/image-tile'
import { buildPatternPaint } from './paint/pattern'
import { recolourFilter } from './paint/recolour'
import { nextDefId } from './render-state'
import { attr, emuToPx, imageDataUri, rectAttributes } from './svg-output'

/** What lies behind a slide. `defs` is written even where the background itself is not wanted. */
export interface SlideBackground {
  /**
   * Filled for gradients and patterns only. An image carries its definitions inside `markup`, and
   * plain colours need none.
   */
  defs: string
  markup: string
}

/** Draws the background of the slide, else of its layout, else of its master. */
export function renderBackground(
  slide: SlideHandle,
  layout: LayoutHandle | null,
  theme: ThemeContext,
  size: SlideSize,
): SlideBackground {
  const cover = (attributes: string) => coverRect(size, attributes)
  // White goes underneath, so a paint with see-through parts shows white there. A null paint
  // leaves the white rectangle alone.
  const painted = (paint: PaintServer | null): SlideBackground => ({
    defs: paint?.defs ?? '',
    markup: cover(attr('fill', '#FFFFFF')) + (paint ? cover(attr('fill', paint.fill)) : ''),
  })
  const background = findBackground(slide, layout)
  switch (background.kind) {
    case 'solid': {
      const color = attr('fill', resolvePaintColor(background.color, theme, '#FFFFFF'))
      // An undefined opacity means opaque, and one rectangle is enough. Any stated opacity, even
      // 1, takes the second path with white below the colour.
      if (background.opacity === undefined) return { defs: '', markup: cover(color) }
      const translucent = cover(color + attr('fill-opacity', background.opacity))
      return { defs: '', markup: cover(attr('fill', '#FFFFFF')) + translucent }
    }
    case 'gradient': {
      // `findBackground` tells only the kind, so the gradient itself is read here. Without a
      // layout the result is null, and `painted` then draws plain white.
      const gradient =
        getSlideBackgroundGradient(slide) ??
        (layout && (getLayoutBackgroundGradient(layout) ?? getMasterBackgroundGradient(layout)))
      return painted(gradient && buildGradientPaint(gradient, theme))
    }
    case 'pattern': {
      const pattern =
        getSlideBackgroundPattern(slide) ??
        (layout && (getLayoutBackgroundPattern(layout) ?? getMasterBackgroundPattern(layout)))
      return painted(pattern && buildPatternPaint(pattern))
    }
    case 'image': {
      const bytes =
        getSlideBackgroundImage(slide) ??
        (layout && (getLayoutBackgroundImage(layout) ?? getMasterBackgroundImage(layout)))
      // No bytes at any of the three levels leaves the white rectangle without a picture.
      const image = bytes ? renderImage(slide, imageDataUri(bytes), size) : ''
      return { defs: '', markup: cover(attr('fill', '#FFFFFF')) + image }
    }
    case 'inherit':
      // `||` rather than `??`, so an empty colour in the theme also falls back to white.
      return { defs: '', markup: cover(attr('fill', theme.theme?.light1 || '#FFFFFF')) }
  }
}

/**
 * The master is reached through the layout, so a slide without a layout keeps its own answer. The
 * result can still be "inherit" if no level states a background.
 */
function findBackground(slide: SlideHandle, layout: LayoutHandle | null): BackgroundFill {
  const own = getSlideBackground(slide)
  if (own.kind !== 'inherit' || !layout) return own
  const ofLayout = getLayoutBackground(layout)
  return ofLayout.kind === 'inherit' ? getMasterBackground(layout) : ofLayout
}

const coverRect = ({ width, height }: SlideSize, attributes: string) =>
  `<rect${attr('width', emuToPx(width))}${attr('height', emuToPx(height))}${attributes}/>`

/**
 * Tiles the picture if the mode asks for it and its natural size is known; otherwise stretches it
 * over the slide, less the insets of the stretch mode.
 */
function renderImage(slide: SlideHandle, uri: string, size: SlideSize): string {
  const box = { x: 0, y: 0, w: size.width, h: size.height }
  const mode = getBackgroundImageFillMode(slide)
  const crop = getBackgroundImageCrop(slide) ?? noInsets
  const recolour = recolourFilter({ duotone: getBackgroundImageDuotone(slide) })
  const look = attr('opacity', getBackgroundImageAlpha(slide) ?? 1) + recolour.attribute
  const naturalSize = mode?.mode === 'tile' ? getBackgroundImageNaturalSize(slide) : null
  if (mode?.mode === 'tile' && naturalSize) {
    const paint = buildImageTilePaint(uri, mode, naturalSize, box, crop)
    return paint.defs + recolour.defs + coverRect(size, attr('fill', paint.fill) + look)
  }

  const insets = mode?.mode === 'stretch' ? mode : noInsets
  // The outer clip holds the picture to the slide, the inner one to the fill box. Each needs its
  // own id, because the groups refer to them by url.
  const slideClip = nextDefId()
  const fillClip = nextDefId()
  const clips = [
    `<clipPath${attr('id', slideClip)}>${coverRect(size, '')}</clipPath>`,
    `<clipPath${attr('id', fillClip)}><rect${rectAttributes(stretchedImageBox(box, insets, noInsets))}/></clipPath>`,
  ]
  // The crop counts here but not in the box of `fillClip`. What the crop pushes out of the fill
  // box is therefore hidden by that clip.
  const place = rectAttributes(stretchedImageBox(box, insets, crop))
  const picture = imageElement(uri, look + place)
  return (
    `<defs>${clips.join('')}</defs>${recolour.defs}` +
    `<g clip-path="url(#${slideClip})"><g clip-path="url(#${fillClip})">${picture}</g></g>`
  )
}
