/*
 * Reads the background of a slide, its layout or its master out of their XML: its kind, its
 * gradient or pattern, and the bytes and details of its picture. Each exported reader first makes
 * a Level of its handle, which joins the XML root to the part name and theme context that the
 * fills in it need. The getters named for a slide, layout or master look at that one level and
 * answer "inherit" or null where it has nothing, so their caller walks outwards itself. The
 * getBackgroundImage getters do that walk here, through findImage. Nothing is cached, so each call
 * reads the XML again.
 */
import { type ColorRef, readColorAlpha, readColorRef, resolveColor } from '../color/colors'
import { getThemeContext, type SlideThemeContext } from '../color/theme'
import type { LayoutHandle, SlideHandle } from '../deck/handles'
import { getLayoutMaster, getSlideLayout } from '../deck/layouts'
import { type Package, relatedPart } from '../package/package'
import {
  dmlChildren,
  findDmlChild,
  findPmlChild,
  firstDmlChild,
  getRelAttr,
  type XmlElement,
} from '../package/xml-tree'
import type { RectFractions } from '../values'
import {
  type GradientSpec,
  type PatternOptions,
  type PatternSpec,
  readGradientFill,
  readPatternFill,
} from './fills'
import {
  type BlipFillMode,
  type DuotoneColors,
  type NaturalSize,
  pictureSizeFromDpi,
  readAlphaModFix,
  readBlipFillMode,
  readDuotone,
  readSrcRect,
} from './pictures'
import { resolveStyleMatrixRef } from './style-matrix'

/** "inherit" lets the next level show: behind the slide its layout, behind that the master. */
export type BackgroundFill =
  | { kind: 'inherit' | 'gradient' | 'pattern' | 'image' }
  | { kind: 'solid'; color: ColorRef; opacity?: number }

/** A slide, layout or master as far as its background goes. */
interface Level {
  deck: Package
  /**
   * Relationship ids in the level's own fills are looked up among those of this part.
   */
  partName: string
  root: XmlElement
  /** That of the slide which is drawn. */
  context: SlideThemeContext
}

const levelOf = (handle: SlideHandle | LayoutHandle): Level => ({
  deck: handle.package,
  partName: handle.partName,
  root: handle.part.root,
  context: getThemeContext(handle),
})

/**
 * A copy of the layout's level with the master's part name and root. The context remains the
 * layout's, so colours on the master are resolved as the layout sees them. Null without a master,
 * which the readers below accept.
 */
function masterLevel(layout: LayoutHandle): Level | null {
  const master = getLayoutMaster(layout)
  return master && { ...levelOf(layout), partName: master.partName, root: master.root }
}

export const getSlideBackground = (slide: SlideHandle) => readBackground(levelOf(slide))
export const getLayoutBackground = (layout: LayoutHandle) => readBackground(levelOf(layout))
export const getMasterBackground = (layout: LayoutHandle) => readBackground(masterLevel(layout))

export const getSlideBackgroundGradient = (slide: SlideHandle) => readGradient(levelOf(slide))
export const getLayoutBackgroundGradient = (layout: LayoutHandle) => readGradient(levelOf(layout))
export const getMasterBackgroundGradient = (layout: LayoutHandle) => readGradient(masterLevel(layout))

export const getSlideBackgroundPattern = (slide: SlideHandle, options?: PatternOptions) =>
  readPattern(levelOf(slide), options)
export const getLayoutBackgroundPattern = (layout: LayoutHandle) => readPattern(levelOf(layout))
export const getMasterBackgroundPattern = (layout: LayoutHandle) => readPattern(masterLevel(layout))

export const getSlideBackgroundImage = (slide: SlideHandle) => readImage(levelOf(slide))
export const getLayoutBackgroundImage = (layout: LayoutHandle) => readImage(levelOf(layout))
export const getMasterBackgroundImage = (layout: LayoutHandle) => readImage(masterLevel(layout))

/**
 * A null level or a missing `cSld` falls through to null, so callers need no check of their own.
 */
const backgroundOf = (level: Level | null) => findPmlChild(findPmlChild(level?.root, 'cSld'), 'bg')

/** The fills of a background: its own, or the entry of the theme that it refers to. */
function fillsOf(level: Level | null): XmlElement[] {
  const background = backgroundOf(level)
  const own = findPmlChild(background, 'bgPr')
  // An own `bgPr` settles the matter even if it holds no fill: the reference is then not looked
  // at. Its children may include things other than fills, so callers pick by element name.
  if (own) return dmlChildren(own)
  const reference = findPmlChild(background, 'bgRef')
  const entry = reference && level && resolveStyleMatrixRef(reference, level.context.root)
  return entry ? [entry] : []
}

const findFill = (level: Level | null, kind: string) =>
  fillsOf(level).find(({ name }) => name.localName === kind) ?? null

function readBackground(level: Level | null): BackgroundFill {
  if (!level) return { kind: 'inherit' }
  const fills = fillsOf(level)
  // Children with other names are passed over, and the first known fill decides the kind.
  for (const fill of fills) {
    switch (fill.name.localName) {
      case 'solidFill':
        return { kind: 'solid', ...readSolid(fill, level.context) }
      case 'gradFill':
        return { kind: 'gradient' }
      case 'pattFill':
        return { kind: 'pattern' }
      case 'blipFill':
        return { kind: 'image' }
    }
  }
  // A reference to an entry that the theme lacks still has a colour
  const reference = fills.length ? null : findPmlChild(backgroundOf(level), 'bgRef')
  const solid = readSolid(reference, level.context)
  // An empty colour means that there was nothing to read, so the next level may show. A
  // `solidFill` above stays "solid" even when its colour is empty.
  return solid.color ? { kind: 'solid', ...solid } : { kind: 'inherit' }
}

/**
 * Takes any element that holds a colour, a `solidFill` as well as a `bgRef`. The resolved colour
 * comes first, then the bare reference, then an empty string; opacity is left out where the colour
 * states none.
 */
function readSolid(fill: XmlElement | null, { theme, colorMap }: SlideThemeContext) {
  const element = firstDmlChild(fill)
  const opacity = readColorAlpha(element)
  return {
    color: resolveColor(element, theme, colorMap) ?? readColorRef(fill) ?? '',
    ...(opacity !== null && { opacity }),
  }
}

function readGradient(level: Level | null): GradientSpec | null {
  const fill = findFill(level, 'gradFill')
  return fill && level ? readGradientFill(fill, level.context) : null
}

function readPattern(level: Level | null, options?: PatternOptions): PatternSpec | null {
  const fill = findFill(level, 'pattFill')
  return fill && level ? readPatternFill(fill, level.context, options) : null
}

function readImage(level: Level | null): Uint8Array | null {
  const id = getRelAttr(findDmlChild(findFill(level, 'blipFill'), 'blip'), 'embed')
  const isOwn = findPmlChild(backgroundOf(level), 'bgPr') !== null
  // Relationship ids count only within one part. A picture in the level's own `bgPr` is looked up
  // from the level's part, one that came through `bgRef` from the theme's; the same id in the
  // other part could name another image.
  const source = isOwn ? level?.partName : level?.context.partName
  return level && source ? (relatedPart(level.deck, source, id)?.data ?? null) : null
}

/** The image of the nearest background. A background of another kind hides the images behind it. */
function findImage(slide: SlideHandle): { fill: XmlElement; level: Level } | null {
  const layout = getSlideLayout(slide)
  const levels = [levelOf(slide), layout && levelOf(layout), layout && masterLevel(layout)]
  // The search stops at the first level with a background, not the first with a picture. A slide
  // with a solid background over a layout with a picture therefore gives null.
  const level = levels.find(candidate => backgroundOf(candidate))
  const fill = level && findFill(level, 'blipFill')
  return fill ? { fill, level } : null
}

export function getBackgroundImageFillMode(slide: SlideHandle): BlipFillMode | null {
  const image = findImage(slide)
  return image && readBlipFillMode(image.fill)
}

export function getBackgroundImageCrop(slide: SlideHandle): RectFractions | null {
  return readSrcRect(findImage(slide)?.fill ?? null)
}

export function getBackgroundImageAlpha(slide: SlideHandle): number | null {
  return readAlphaModFix(findDmlChild(findImage(slide)?.fill, 'blip'))
}

/** Themes keep grey images and colour them. */
export function getBackgroundImageDuotone(slide: SlideHandle): DuotoneColors | null {
  // The slide's context serves here even where the picture comes from the layout or master.
  return readDuotone(findDmlChild(findImage(slide)?.fill, 'blip'), getThemeContext(slide))
}

export function getBackgroundImageNaturalSize(slide: SlideHandle): NaturalSize | null {
  const image = findImage(slide)
  // The bytes need the level as well as the fill, since the level tells whose relationships hold
  // the image.
  const bytes = image && readImage(image.level)
  return bytes ? pictureSizeFromDpi(image.fill, bytes) : null
}
