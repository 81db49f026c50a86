import {
  dmlChildren,
  findDmlChild,
  findDmlChildren,
  firstDmlChild,
  getAttr,
  type XmlElement,
} from '../package/xml-tree'
import { isTrue, parseIntOrNull, parsePercent, readPercentAttr, withoutUndefined } from '../values'

/** Part of the font size (1 = single) or points. */
export interface TextSpacing {
  kind: 'pct' | 'pts'
  value: number
}

export type TextAlign = 'left' | 'center' | 'right' | 'justify' | 'distribute'

/** "bullet" is the usual dot. Every numbered one has `autoNum`, the scheme; `startAt` is absent for 1. */
export type Bullet = 'none' | 'bullet' | { char: string } | { autoNum: string; startAt?: number }

export interface BulletDetail {
  color: string | null
  colorFollowText: boolean
  /** Part of the text's size. */
  sizePct: number | null
  sizePts: number | null
  sizeFollowText: boolean
  font: string | null
  fontFollowText: boolean
}

export interface TabStop {
  positionEmu: number
  alignment: 'left' | 'center' | 'right' | 'decimal'
}

export interface ParagraphProperties {
  align: TextAlign | null
  level: number
  /** Lengths in EMU. */
  marL: number | null
  marR: number | null
  indent: number | null
  lineSpacing: TextSpacing | null
  /** Per cent means that part of the paragraph's largest font size. */
  spaceBefore: TextSpacing | null
  spaceAfter: TextSpacing | null
  rtl: boolean | null
  bullet: Bullet | null
  bulletDetail: BulletDetail
  tabStops?: TabStop[]
  defaultTabSizeEmu?: number
  asianLineBreak?: boolean
  latinLineBreak?: boolean
  hangingPunctuation?: boolean
  fontAlignment?: 'auto' | 'top' | 'center' | 'base' | 'bottom'
}

/** What one element states; `level` and `bulletDetail` are read apart. */
export type StatedParagraphProperties = Partial<Omit<ParagraphProperties, 'level' | 'bulletDetail'>>

/** The names of the file's `algn` values. */
export const alignmentNames: ReadonlyMap<string | null, TextAlign> = new Map<string | null, TextAlign>([
  ['l', 'left'],
  ['ctr', 'center'],
  ['r', 'right'],
  ['just', 'justify'],
  ['justLow', 'justify'],
  ['dist', 'distribute'],
  ['thaiDist', 'distribute'],
])

const fontAlignments = new Map<string | null, ParagraphProperties['fontAlignment']>([
  ['auto', 'auto'],
  ['t', 'top'],
  ['ctr', 'center'],
  ['base', 'base'],
  ['b', 'bottom'],
])

const tabAlignments = new Map<string | null, TabStop['alignment']>([
  ['ctr', 'center'],
  ['r', 'right'],
  ['dec', 'decimal'],
])

const statedBooleans = new Map<string | null, boolean>([
  ['1', true],
  ['true', true],
  ['0', false],
  ['false', false],
])

/** Null when the attribute is absent or says neither. */
export const readStatedBoolean = (element: XmlElement, name: string): boolean | null =>
  statedBooleans.get(getAttr(element, name)) ?? null

/** What a paragraph's `a:pPr` or one level of a list style says by itself. */
export function readParagraphProperties(element: XmlElement): StatedParagraphProperties {
  const integer = (name: string) => parseIntOrNull(getAttr(element, name)) ?? undefined
  const stated = (name: string) => readStatedBoolean(element, name) ?? undefined
  const rtl = getAttr(element, 'rtl')
  const tabList = findDmlChild(element, 'tabLst')
  const defaultTabSize = Number.parseFloat(getAttr(element, 'defTabSz') ?? '')
  let bullet: Bullet | undefined
  for (const child of dmlChildren(element)) bullet = readBullet(child) ?? bullet
  return withoutUndefined({
    align: alignmentNames.get(getAttr(element, 'algn')),
    marL: integer('marL'),
    marR: integer('marR'),
    indent: integer('indent'),
    lineSpacing: readSpacing(element, 'lnSpc') ?? undefined,
    spaceBefore: readSpacing(element, 'spcBef') ?? undefined,
    spaceAfter: readSpacing(element, 'spcAft') ?? undefined,
    rtl: rtl === null ? undefined : isTrue(rtl),
    bullet,
    tabStops: tabList ? readTabStops(tabList) : undefined,
    defaultTabSizeEmu: Number.isFinite(defaultTabSize) ? defaultTabSize : undefined,
    asianLineBreak: stated('eaLnBrk'),
    latinLineBreak: stated('latinLnBrk'),
    hangingPunctuation: stated('hangingPunct'),
    fontAlignment: fontAlignments.get(getAttr(element, 'fontAlgn')),
  })
}

/** The spacing in the child of that name, or null. */
function readSpacing(element: XmlElement, name: 'lnSpc' | 'spcBef' | 'spcAft'): TextSpacing | null {
  const spacing = findDmlChild(element, name)
  const percent = findDmlChild(spacing, 'spcPct')
  const value = percent ? readPercentAttr(percent, 'val', null) : readPoints(findDmlChild(spacing, 'spcPts'))
  return value === null ? null : { kind: percent ? 'pct' : 'pts', value }
}

/** Should an element have several bullets, its first is the one that it states, though its last is drawn. */
export function readFirstBullet(element: XmlElement | null): Bullet | null {
  for (const child of dmlChildren(element)) {
    const bullet = readBullet(child)
    if (bullet) return bullet
  }
  return null
}

/** The bullet that a child of the paragraph's properties asks for; null for any other child. */
function readBullet(child: XmlElement): Bullet | null {
  switch (child.name.localName) {
    case 'buNone':
      return 'none'
    case 'buChar': {
      const char = getAttr(child, 'char')
      return char === null ? null : char === '•' ? 'bullet' : { char }
    }
    case 'buAutoNum': {
      const autoNum = getAttr(child, 'type')
      const startAt = parseIntOrNull(getAttr(child, 'startAt')) ?? 1
      if (autoNum === null) return null
      return startAt > 1 && startAt <= 32767 ? { autoNum, startAt } : { autoNum }
    }
    default:
      return null
  }
}

/** Colour, size and font of the bullet, as far as the element states them. */
export function readBulletDetail(
  element: XmlElement,
  resolve: (color: XmlElement) => string | null,
): Partial<BulletDetail> {
  const detail: Partial<BulletDetail> = {}

  const color = findDmlChild(element, 'buClr')
  if (findDmlChild(element, 'buClrTx')) Object.assign(detail, { color: null, colorFollowText: true })
  else if (color) {
    const own = firstDmlChild(color)
    Object.assign(detail, { color: own && resolve(own), colorFollowText: false })
  }

  const percent = findDmlChild(element, 'buSzPct')
  const sizePct = parsePercent(getAttr(percent, 'val'), null)
  const sizePts = percent ? null : readPoints(findDmlChild(element, 'buSzPts'))
  if (findDmlChild(element, 'buSzTx'))
    Object.assign(detail, { sizePct: null, sizePts: null, sizeFollowText: true })
  else if (sizePct !== null || sizePts !== null)
    Object.assign(detail, { sizePct, sizePts, sizeFollowText: false })

  const font = findDmlChild(element, 'buFont')
  if (findDmlChild(element, 'buFontTx')) Object.assign(detail, { font: null, fontFollowText: true })
  else if (font) Object.assign(detail, { font: getAttr(font, 'typeface'), fontFollowText: false })

  return detail
}

function readTabStops(list: XmlElement): TabStop[] {
  return findDmlChildren(list, 'tab').flatMap(tab => {
    const positionEmu = Number.parseFloat(getAttr(tab, 'pos') ?? '')
    const alignment = tabAlignments.get(getAttr(tab, 'algn')) ?? 'left'
    return Number.isFinite(positionEmu) ? [{ positionEmu, alignment }] : []
  })
}

/** Points from a `val` in hundredths. */
function readPoints(element: XmlElement | null): number | null {
  const value = parseIntOrNull(getAttr(element, 'val'))
  return value === null ? null : value / 100
}
