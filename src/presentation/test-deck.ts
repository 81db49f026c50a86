/** Makes small decks for tests: markup of slides, layout, master and theme in, a presentation out. */

import type { PresentationHandle, ShapeHandle, SlideHandle } from './model/deck/handles'
import { getSlides } from './model/deck/presentation'
import { Namespaces, RelationshipType } from './model/package/namespaces'
import { Package, type Relationship } from './model/package/package'
import { encodeUtf8 } from './platform'

/** A slide, layout or master. A text alone is its shapes. The prefixes a, p, r, c and mc are declared. */
export type TestSheet =
  | string
  | {
      shapes?: string
      /** The `p:bg` element. */
      background?: string
      /** What follows `p:cSld`, such as `p:clrMapOvr`, `p:clrMap` or `p:txStyles`. */
      after?: string
      /** Attributes of the root, such as `showMasterSp="0"`. */
      attrs?: string
      rels?: TestRels
    }

/** Relationship id to type and target. Targets that begin with neither "/" nor "../" are external. */
type TestRels = Record<string, [type: keyof typeof RelationshipType, target: string]>

export interface TestDeck {
  slides?: TestSheet[]
  layout?: TestSheet
  master?: TestSheet
  /** What `a:themeElements` holds; fields that are absent have a plain default. */
  theme?: { colors?: string; fonts?: string; formats?: string }
  /** Children of `p:presentation` after the slide list, such as `p:sldSz`. */
  presentation?: string
  /** Further parts by name: markup or bytes with the content type. */
  parts?: Record<string, [contentType: string, data: string | Uint8Array]>
}

const contentType = (name: string) =>
  `application/vnd.openxmlformats-officedocument.${name === 'theme' ? '' : 'presentationml.'}${name}+xml`

const declarations = [
  ['a', Namespaces.dml],
  ['p', Namespaces.pml],
  ['r', Namespaces.officeDocRels],
  ['c', Namespaces.chart],
  ['mc', Namespaces.mc],
  ['a14', Namespaces.a14],
  ['m', Namespaces.math],
]
  .map(([prefix, uri]) => `xmlns:${prefix}="${uri}"`)
  .join(' ')

export function testPackage({ slides = [], layout, master, theme, presentation, parts }: TestDeck): Package {
  const deck = Package.empty()
  const add = (name: string, type: string, markup: string, rels: TestRels) => {
    deck.addPart(name, type, encodeUtf8(markup))
    deck.setRels(name, { items: Object.entries(rels).map(toRelationship) })
  }
  const addSheet = (name: string, type: string, root: string, sheet: TestSheet = '', rels: TestRels = {}) => {
    const {
      shapes = '',
      background = '',
      after = '',
      attrs = '',
      rels: own = {},
    } = typeof sheet === 'string' ? { shapes: sheet } : sheet
    const tree = `<p:spTree><p:nvGrpSpPr/><p:grpSpPr/>${shapes}</p:spTree>`
    const markup = `<p:${root} ${declarations} ${attrs}><p:cSld>${background}${tree}</p:cSld>${after}</p:${root}>`
    add(name, contentType(type), markup, { ...rels, ...own })
  }

  const slideNames = slides.map((_, index) => `/ppt/slides/slide${index + 1}.xml`)
  const slideList = slideNames.map((_, index) => `<p:sldId id="${256 + index}" r:id="rIdSlide${index + 1}"/>`)
  add(
    '/ppt/presentation.xml',
    contentType('presentation.main'),
    `<p:presentation ${declarations}><p:sldMasterIdLst><p:sldMasterId id="1" r:id="rIdMaster"/></p:sldMasterIdLst>
      <p:sldIdLst>${slideList.join('')}</p:sldIdLst>${presentation ?? ''}</p:presentation>`,
    {
      rIdMaster: ['slideMaster', '/ppt/slideMasters/slideMaster1.xml'],
      ...Object.fromEntries(slideNames.map((name, index) => [`rIdSlide${index + 1}`, ['slide', name]])),
    },
  )
  add('/ppt/theme/theme1.xml', contentType('theme'), themeMarkup(theme), {})
  addSheet('/ppt/slideMasters/slideMaster1.xml', 'slideMaster', 'sldMaster', master, {
    rIdTheme: ['theme', '/ppt/theme/theme1.xml'],
  })
  addSheet('/ppt/slideLayouts/slideLayout1.xml', 'slideLayout', 'sldLayout', layout, {
    rIdMaster: ['slideMaster', '/ppt/slideMasters/slideMaster1.xml'],
  })
  slides.forEach((slide, index) => {
    const rels: TestRels = { rIdLayout: ['slideLayout', '/ppt/slideLayouts/slideLayout1.xml'] }
    addSheet(slideNames[index]!, 'slide', 'sld', slide, rels)
  })
  for (const [name, [type, data]] of Object.entries(parts ?? {})) {
    deck.addPart(name, type, typeof data === 'string' ? encodeUtf8(data) : data)
  }
  return deck
}

function toRelationship([id, [type, target]]: [string, TestRels[string]]): Relationship {
  const targetMode = /^(\.\.)?\//.test(target) ? 'Internal' : 'External'
  return { id, type: RelationshipType[type], target, targetMode }
}

/** The deck after a round through its archive, as a user would open it. */
export function openTestDeck(deck: TestDeck): PresentationHandle {
  return { package: Package.load(testPackage(deck).save()) }
}

/** A deck of one slide with these shapes. */
export function openTestSlide(
  slide: TestSheet,
  rest: Omit<TestDeck, 'slides'> = {},
): { presentation: PresentationHandle; slide: SlideHandle; shapes: ShapeHandle[] } {
  const presentation = openTestDeck({ ...rest, slides: [slide] })
  const opened = getSlides(presentation)[0]!
  return { presentation, slide: opened, shapes: opened.shapes }
}

/** A `p:sp` with a name, a box in px, its further `p:spPr` children and its text body. */
export function testShape({
  id = 2,
  name = 'Shape',
  placeholder = '',
  box = [0, 0, 96, 96],
  properties = '<a:prstGeom prst="rect"/>',
  text = '',
  after = '',
}: {
  id?: number
  name?: string
  /** Attributes of a `p:ph`. */
  placeholder?: string
  box?: [x: number, y: number, width: number, height: number] | null
  properties?: string
  /** A plain text, or the children of the `p:txBody`. */
  text?: string
  /** What follows `p:spPr`, such as a `p:style`. */
  after?: string
} = {}): string {
  const [x = 0, y = 0, cx = 0, cy = 0] = box?.map(px => px * 9525) ?? []
  const transform = box && `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm>`
  const body = text.startsWith('<') ? text : `<a:bodyPr/><a:p><a:r><a:t>${text}</a:t></a:r></a:p>`
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr/>
    <p:nvPr>${placeholder && `<p:ph ${placeholder}/>`}</p:nvPr></p:nvSpPr>
    <p:spPr>${transform ?? ''}${properties}</p:spPr>${after}${text && `<p:txBody>${body}</p:txBody>`}</p:sp>`
}

/** Black and white are written as PowerPoint writes them. */
const systemColors = `<a:dk1><a:sysClr val="windowText" lastClr="000000"/></a:dk1>
  <a:lt1><a:sysClr val="window" lastClr="FFFFFF"/></a:lt1>`
const ownColors = Object.entries({
  dk2: '44546A',
  lt2: 'E7E6E6',
  accent1: '4472C4',
  accent2: 'ED7D31',
  accent3: 'A5A5A5',
  accent4: 'FFC000',
  accent5: '5B9BD5',
  accent6: '70AD47',
  hlink: '0563C1',
  folHlink: '954F72',
})
  .map(([slot, color]) => `<a:${slot}><a:srgbClr val="${color}"/></a:${slot}>`)
  .join('')

const solid = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'
const defaultFonts = `
  <a:majorFont><a:latin typeface="Calibri Light"/><a:ea typeface=""/><a:cs typeface=""/></a:majorFont>
  <a:minorFont><a:latin typeface="Calibri"/><a:ea typeface=""/><a:cs typeface=""/></a:minorFont>`
const defaultFormats = `
  <a:fillStyleLst>${solid.repeat(3)}</a:fillStyleLst>
  <a:lnStyleLst>${[6350, 12700, 19050].map(width => `<a:ln w="${width}">${solid}</a:ln>`).join('')}</a:lnStyleLst>
  <a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst>
  <a:bgFillStyleLst>${solid.repeat(3)}</a:bgFillStyleLst>`

function themeMarkup({
  colors = systemColors + ownColors,
  fonts = defaultFonts,
  formats = defaultFormats,
}: TestDeck['theme'] = {}): string {
  return `<a:theme ${declarations}><a:themeElements><a:clrScheme name="Test">${colors}</a:clrScheme>
    <a:fontScheme name="Test">${fonts}</a:fontScheme><a:fmtScheme name="Test">${formats}</a:fmtScheme>
    </a:themeElements></a:theme>`
}
