import type { ClickAction } from '../../model/deck/handles'
import { detectImageFormat } from '../../model/package/image-headers'
import {
  getBulletFormat,
  getBulletStyle,
  getParagraphAlignment,
  getParagraphIndents,
  getParagraphLevel,
  getParagraphSpacing,
  getRunFormat,
} from '../../model/text/own-values'
import { alignmentNames, type ParagraphProperties } from '../../model/text/paragraph-format'
import type { RunEntry, RunFormat } from '../../model/text/run-format'
import {
  getPictureBulletBytes,
  getRunLanguages,
  hasPictureBullet,
  type TextHolder,
} from '../../model/text/text-bodies'
import { getParagraphPropertiesEffective, type RunSelector } from '../../model/text/text-inheritance'
import { orNull } from '../../model/values'
import { clickActionHref } from '../links'
import { mostOnSlide, roomOnSlide, slideNumberText } from '../render-state'
import { imageDataUri } from '../svg-output'
import type { ParagraphData, RunData } from './records'

/** What differs between the text of a shape and that of a table cell. */
interface TextSource {
  defaultPt: number
  formatOf: (paragraph: number, selector: RunSelector) => RunFormat
  /** The link of an entry, by its place among all of the paragraph's and, unless it is a field, among its runs. */
  linkOf: (
    paragraph: number,
    entry: { position: number; run: number | null },
  ) => { action: ClickAction | null; tooltip: string | null } | null
}

/**
 * Gathers the paragraphs of a shape or a table cell, of which `paragraphs` holds the entries. A link, a bullet's
 * picture or an inherited format that can't be looked up is done without: the text is still drawn. What a single text
 * holds beyond the room of a whole slide is left out.
 */
export function prepareParagraphs(
  holder: TextHolder,
  paragraphs: RunEntry[][],
  source: TextSource,
): ParagraphData[] {
  const prepared: ParagraphData[] = []
  const most = roomOnSlide.characters > 0 ? mostOnSlide.characters : 0
  let room = most
  for (const [index, entries] of paragraphs.entries()) {
    if (room <= 0) break
    room--
    const shown: RunEntry[] = []
    for (const entry of entries) {
      if (room <= 0) break
      shown.push(entry.kind === 'br' ? entry : { ...entry, text: entry.text.slice(0, room) })
      room -= entry.kind === 'br' ? 1 : 1 + entry.text.length
    }
    prepared.push(prepareParagraph(holder, index, shown, source))
  }
  roomOnSlide.characters -= most - room
  return prepared
}

function prepareParagraph(
  holder: TextHolder,
  index: number,
  entries: RunEntry[],
  { defaultPt, formatOf, linkOf }: TextSource,
): ParagraphData {
  const properties =
    orNull(() => getParagraphPropertiesEffective(holder, index)) ?? ownProperties(holder, index)
  const bulletIsPicture = hasPictureBullet(holder, index)
  const bulletImage = bulletIsPicture ? orNull(() => getPictureBulletBytes(holder, index)) : null
  // Only decimal tabs ask for them, and the platform takes its time to answer
  const hasDecimalTabs = properties.tabStops?.some(stop => stop.alignment === 'decimal')
  const languages = hasDecimalTabs ? getRunLanguages(holder, index) : []
  const counts = { r: 0, fld: 0, br: 0 }
  const runs = entries.map((entry, position): RunData => {
    const place = counts[entry.kind]++
    if (entry.kind === 'br') {
      const fmt = formatOf(index, { breakIndex: place })
      return { text: '\n', fmt, sizePt: fmt.size ?? defaultPt }
    }
    const fmt =
      entry.kind === 'r'
        ? (orNull(() => formatOf(index, place)) ?? orNull(() => getRunFormat(holder, index, place)))
        : formatOf(index, { fieldIndex: place })
    const text = entry.kind === 'fld' && entry.type === 'slidenum' ? slideNumberText : entry.text
    const run: RunData = {
      text,
      fmt,
      sizePt: fmt?.size ?? defaultPt,
      ...decimalSeparatorField(languages[position] ?? null),
    }
    const link = orNull(() => linkOf(index, { position, run: entry.kind === 'r' ? place : null }))
    const href = link?.action && clickActionHref(link.action)
    if (href) {
      run.href = href
      if (link.tooltip !== null) run.hrefTip = link.tooltip
    }
    return run
  })
  const paragraph: ParagraphData = {
    runs,
    align: properties.align ?? 'left',
    level: properties.level,
    indent: { leftEmu: properties.marL, rightEmu: properties.marR, firstLineEmu: properties.indent },
    lineSpacing: properties.lineSpacing,
    spaceBefore: properties.spaceBefore,
    spaceAfter: properties.spaceAfter,
    bulletStyle: properties.bullet,
    bulletDetail: properties.bulletDetail,
    bulletIsPicture,
    bulletImageHref: bulletImage && isShownByBrowsers(bulletImage) ? imageDataUri(bulletImage) : null,
    latinLineBreak: properties.latinLineBreak,
    tabStops: properties.tabStops,
    defaultTabSizeEmu: properties.defaultTabSizeEmu,
  }
  if (!runs.length) paragraph.emptySizePt = formatOf(index, null).size ?? defaultPt
  return paragraph
}

/** Any other picture, such as a metafile, would leave a gap where the bullet should be. */
function isShownByBrowsers(image: Uint8Array): boolean {
  const format = detectImageFormat(image)
  return format !== null && format !== 'tiff'
}

function ownProperties(holder: TextHolder, index: number): ParagraphProperties {
  const { leftEmu, rightEmu, firstLineEmu } = getParagraphIndents(holder, index)
  return {
    align: alignmentNames.get(getParagraphAlignment(holder, index)) ?? null,
    level: getParagraphLevel(holder, index),
    marL: leftEmu,
    marR: rightEmu,
    indent: firstLineEmu,
    lineSpacing: null,
    ...getParagraphSpacing(holder, index),
    rtl: null,
    bullet: getBulletStyle(holder, index),
    bulletDetail: {
      ...getBulletFormat(holder, index),
      colorFollowText: false,
      sizeFollowText: false,
      fontFollowText: false,
    },
  }
}

const decimalSeparators = new Map<string, string>()

/** The decimal separator of a language, where it is not a point. */
function decimalSeparatorField(language: string | null): { decimalSeparator?: string } {
  if (!language) return {}
  let separator = decimalSeparators.get(language)
  if (separator === undefined) {
    separator = readDecimalSeparator(language)
    decimalSeparators.set(language, separator)
  }
  return separator === '.' ? {} : { decimalSeparator: separator }
}

function readDecimalSeparator(language: string): string {
  try {
    const parts = new Intl.NumberFormat(language, { numberingSystem: 'latn' }).formatToParts(1.5)
    return parts.find(part => part.type === 'decimal')?.value ?? '.'
  } catch {
    return '.' // no language that the platform knows
  }
}
