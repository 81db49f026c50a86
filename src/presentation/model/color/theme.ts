import { isLayoutHandle, type LayoutHandle, type PresentationHandle, type SlideHandle } from '../deck/handles'
import { getFirstSlideMasterPartName } from '../deck/presentation'
import { RelationshipType } from '../package/namespaces'
import { type Package, type PackagePart, parseXmlCached, relatedPartName } from '../package/package'
import { findDmlChild, findPmlChild, firstDmlChild, getAttr, type XmlElement } from '../package/xml-tree'
import { type ColorMap, defaultColorMap, resolveColor, resolveSchemeColor, type ThemeColors } from './colors'

const themeContentType = 'application/vnd.openxmlformats-officedocument.theme+xml'

export type { ColorMap, ThemeColors }

/** With what the colours of a slide are resolved. */
export interface ThemeContext {
  theme: ThemeColors | null
  colorMap: ColorMap | null
}

export interface ThemeFonts {
  majorLatin: string | null
  majorEastAsian: string | null
  majorComplexScript: string | null
  minorLatin: string | null
  minorEastAsian: string | null
  minorComplexScript: string | null
}

/** The look of one slide: its master's theme under its own colour map. */
export interface SlideThemeContext extends ThemeContext {
  colorMap: ColorMap
  fonts: ThemeFonts | null
  /** The theme part's root, for its format scheme, and its name, for the images in that scheme. */
  root: XmlElement | null
  partName: string | null
}

const contexts = new WeakMap<SlideHandle | LayoutHandle, SlideThemeContext>()

/**
 * Everything drawn on a slide takes colours and fonts from this one record: its own shapes, tables and charts, and
 * the decoration of its layout and master too.
 */
export function getThemeContext(handle: SlideHandle | LayoutHandle): SlideThemeContext {
  const slide = handle.shownOn ?? handle
  let found = contexts.get(slide)
  if (!found) {
    const part = getThemePart(slide.package, getMasterPartName(slide))
    const root = part && parseXmlCached(part.data)
    found = {
      theme: colorsOfTheme(root),
      colorMap: readColorMap(slide),
      fonts: readThemeFonts(root) ?? getThemeFonts(slide),
      root,
      partName: part?.name ?? null,
    }
    contexts.set(slide, found)
  }
  return found
}

export const getColorMap = (handle: SlideHandle | LayoutHandle) => getThemeContext(handle).colorMap
export const getSlideColorMapOverride = (slide: SlideHandle) => readOverride(slide.part.root)

/** Of the deck as a whole, which has the theme of its first master. A slide under another master has its own. */
export const getThemeColors = (presentation: PresentationHandle) => colorsOfTheme(deckTheme(presentation))
export const getThemeFonts = (presentation: PresentationHandle) => readThemeFonts(deckTheme(presentation))

function deckTheme(presentation: PresentationHandle): XmlElement | null {
  const part = getRenderingThemePart(presentation.package)
  return part && parseXmlCached(part.data)
}

/** The colour of text that states none. */
export function getDefaultTextColor(handle: SlideHandle | LayoutHandle): string | null {
  const { theme, colorMap } = getThemeContext(handle)
  if (!theme) return null
  const bodyStyle = findPmlChild(findPmlChild(getMasterRoot(handle), 'txStyles'), 'bodyStyle')
  const runDefaults = findDmlChild(findDmlChild(bodyStyle, 'lvl1pPr'), 'defRPr')
  const color = firstDmlChild(findDmlChild(runDefaults, 'solidFill'))
  return resolveColor(color, theme, colorMap) ?? resolveSchemeColor('tx1', theme, colorMap)
}

function getLayoutPartName(handle: SlideHandle | LayoutHandle): string | null {
  const slide = handle.shownOn && !isLayoutHandle(handle) ? handle.shownOn : handle
  if (isLayoutHandle(slide)) return slide.partName
  return relatedPartName(slide.package, slide.partName, RelationshipType.slideLayout)
}

function getMasterPartName(handle: SlideHandle | LayoutHandle): string | null {
  const layout = getLayoutPartName(handle)
  return layout && relatedPartName(handle.package, layout, RelationshipType.slideMaster)
}

function getMasterRoot(handle: SlideHandle | LayoutHandle): XmlElement | null {
  return rootOf(handle.package, getMasterPartName(handle))
}

function rootOf(deck: Package, partName: string | null): XmlElement | null {
  const part = partName === null ? null : deck.getPart(partName)
  return part && parseXmlCached(part.data)
}

function readOverride(root: XmlElement | null): ColorMap | null {
  return readMapAttributes(findDmlChild(findPmlChild(root, 'clrMapOvr'), 'overrideClrMapping'))
}

export function readMapAttributes(element: XmlElement | null): ColorMap | null {
  const attrs = element?.attrs.filter(attr => !attr.name.namespaceURI) ?? []
  return attrs.length ? new Map(attrs.map(attr => [attr.name.localName, attr.value])) : null
}

/**
 * A slide that asks for the mapping of its master gets that of its layout: every slide asks for it, and a layout
 * with a dark background needs its light text.
 */
function readColorMap(handle: SlideHandle | LayoutHandle): ColorMap {
  const override = isLayoutHandle(handle) ? null : readOverride(handle.part.root)
  if (override) return new Map([...defaultColorMap, ...override])
  return new Map([
    ...defaultColorMap,
    ...(readMapAttributes(findPmlChild(getMasterRoot(handle), 'clrMap')) ?? []),
    ...(readOverride(rootOf(handle.package, getLayoutPartName(handle))) ?? []),
  ])
}

/** The theme that a part is related to, or null. */
function findRelatedTheme(deck: Package, partName: string): PackagePart | null {
  const target = relatedPartName(deck, partName, RelationshipType.theme)
  const part = target === null ? null : deck.getPart(target)
  return part?.contentType === themeContentType ? part : null
}

function getRenderingThemePart(deck: Package): PackagePart | null {
  const master = getFirstSlideMasterPartName(deck)
  const ofMaster = master === null ? null : findRelatedTheme(deck, master)
  return (
    ofMaster ??
    findRelatedTheme(deck, '/ppt/presentation.xml') ??
    deck.parts
      .filter(part => part.contentType === themeContentType)
      .sort((a, b) => a.name.localeCompare(b.name))[0] ??
    null
  )
}

/** The theme of a part, else that of the whole presentation. */
function getThemePart(deck: Package, partName: string | null): PackagePart | null {
  return (partName ? findRelatedTheme(deck, partName) : null) ?? getRenderingThemePart(deck)
}

function colorsOfTheme(root: XmlElement | null): ThemeColors | null {
  const scheme = findDmlChild(findDmlChild(root, 'themeElements'), 'clrScheme')
  if (!scheme) return null
  const slot = (name: string) => readThemeColorSlot(scheme, name)
  return {
    name: getAttr(scheme, 'name') ?? '',
    dark1: slot('dk1'),
    light1: slot('lt1'),
    dark2: slot('dk2'),
    light2: slot('lt2'),
    accent1: slot('accent1'),
    accent2: slot('accent2'),
    accent3: slot('accent3'),
    accent4: slot('accent4'),
    accent5: slot('accent5'),
    accent6: slot('accent6'),
    hyperlink: slot('hlink'),
    followedHyperlink: slot('folHlink'),
  }
}

function readThemeColorSlot(scheme: XmlElement, slot: string): string {
  const color = findDmlChild(scheme, slot)
  const value =
    getAttr(findDmlChild(color, 'srgbClr'), 'val') || getAttr(findDmlChild(color, 'sysClr'), 'lastClr')
  return value ? `#${value.toUpperCase()}` : ''
}

function readThemeFonts(root: XmlElement | null): ThemeFonts | null {
  const scheme = findDmlChild(findDmlChild(root, 'themeElements'), 'fontScheme')
  if (!scheme) return null
  const major = findDmlChild(scheme, 'majorFont')
  const minor = findDmlChild(scheme, 'minorFont')
  return {
    majorLatin: readTypeface(major, 'latin'),
    majorEastAsian: readTypeface(major, 'ea'),
    majorComplexScript: readTypeface(major, 'cs'),
    minorLatin: readTypeface(minor, 'latin'),
    minorEastAsian: readTypeface(minor, 'ea'),
    minorComplexScript: readTypeface(minor, 'cs'),
  }
}

function readTypeface(fonts: XmlElement | null, script: 'latin' | 'ea' | 'cs'): string | null {
  return getAttr(findDmlChild(fonts, script), 'typeface') || null
}
