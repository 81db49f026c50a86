/*
 * Converts paragraphs given in points and EMU into the px input of the line layout. Each run is
 * given one style, which is copied onto all the pieces its text is cut into: at line feeds, where
 * small capitals begin or end, and at every character in upright text. The auto-fit scale goes
 * into font sizes, indents, tab stops and paragraph spacing, while the box keeps its size. Fills
 * are passed on as functions of a box, since a gradient or picture can't be built before the text
 * has its place.
 */
import type { ThemeContext } from '../../model/color/theme'
import type { TextSpacing } from '../../model/text/paragraph-format'
import type { RunFormat, TextFill } from '../../model/text/run-format'
import { imageElement } from '../images'
import { resolvePaintColor } from '../paint/colors'
import { buildGradientPaint } from '../paint/gradient'
import { buildPatternPaint } from '../paint/pattern'
import { nextDefId } from '../render-state'
import { attr, emuPerPx, formatPx, imageDataUri, normalizeHexColor, pxPerPt } from '../svg-output'
import { buildBulletPiece } from './bullets'
import { familyOf } from './fonts'
import type {
  LayoutParagraph,
  PaintFactory,
  ParagraphData,
  RunData,
  TextLayoutInput,
  TextPiece,
  TextRenderInput,
  UnderlineKind,
} from './records'
import { underlineKinds } from './records'
import { replaceSymbols } from './symbols'

const defaultTabSizeEmu = 914400
/**
 * Used per level only where a paragraph has no left margin of its own.
 */
const levelIndentPt = 24

/** Turns prepared paragraphs into styled pieces in px, at the input's font scale. */
export function buildLayoutInput(input: TextRenderInput): TextLayoutInput {
  return {
    box: {
      x: input.innerX / emuPerPx,
      y: input.innerY / emuPerPx,
      w: input.innerW / emuPerPx,
      h: input.innerH / emuPerPx,
    },
    anchor: input.anchor,
    anchorCentered: input.anchorCentered ?? false,
    wrap: input.wrap,
    vert: input.vert,
    columns: input.columns,
    paragraphs: input.paraData.map((paragraph, index) => layoutParagraph(input, paragraph, index)),
  }
}

function layoutParagraph(input: TextRenderInput, paragraph: ParagraphData, index: number): LayoutParagraph {
  const { align, level, indent, lineSpacing } = paragraph
  const scale = input.autoFitScale
  // Sizes and spacing come in points, indents and tabs in EMU. Both factors carry the scale, so
  // the proportions hold when text shrinks.
  const ptToPx = scale * pxPerPt
  const emuToPx = scale / emuPerPx
  // Level 2 at a scale of 0.5 is indented by 2 × 24 × 0.5 = 24 pt, here in px. Level 0 and
  // negative levels get nothing.
  const levelIndent = level > 0 ? level * levelIndentPt * ptToPx : 0
  // A left margin of 0 is kept, as only null falls back to the level's indent. Line spacing in
  // percent passes unscaled because it multiplies the metrics of fonts that are already scaled.
  return {
    pieces: paragraphPieces(input, paragraph),
    align: align === 'distribute' ? 'left' : align,
    marLpx: indent.leftEmu === null ? levelIndent : indent.leftEmu * emuToPx,
    marRpx: (indent.rightEmu ?? 0) * emuToPx,
    firstIndentPx: (indent.firstLineEmu ?? 0) * emuToPx,
    // A text begins at the top of its box, whatever space its first paragraph asks for.
    spcBefPx: index ? spacingPt(paragraph.spaceBefore, paragraph, input.defaultPt) * ptToPx : 0,
    spcAftPx: spacingPt(paragraph.spaceAfter, paragraph, input.defaultPt) * ptToPx,
    lineSpacing:
      lineSpacing?.kind === 'pts' ? { kind: 'pts', value: lineSpacing.value * ptToPx } : lineSpacing,
    lineAdvanceScale: input.lineHeightScale,
    bullet: buildBulletPiece(input, paragraph, input.numberLabels[index] ?? null),
    tabStops: (paragraph.tabStops ?? []).map(({ positionEmu, alignment }) => {
      // The order of the stops must survive, as the line breaking looks them up with a binary
      // search.
      return { positionPx: positionEmu * emuToPx, alignment }
    }),
    defaultTabSizePx: (paragraph.defaultTabSizeEmu ?? defaultTabSizeEmu) * emuToPx,
    latinLineBreak: paragraph.latinLineBreak,
    fallbackSizePx: (paragraph.emptySizePt ?? input.defaultPt) * ptToPx,
  }
}

/** Space before or after a paragraph, in points. */
function spacingPt(spacing: TextSpacing | null, paragraph: ParagraphData, defaultPt: number): number {
  if (!spacing || spacing.value <= 0) return 0
  if (spacing.kind === 'pts') return spacing.value
  const sizes = paragraph.runs.map(run => run.sizePt)
  // Spacing in percent follows the largest run: 0.5 with runs of 12 and 20 pt gives 10 pt. Without
  // runs `Math.max` would return -Infinity, so the size of the empty paragraph is taken.
  return spacing.value * (sizes.length ? Math.max(...sizes) : (paragraph.emptySizePt ?? defaultPt))
}

// Pieces

function paragraphPieces(input: TextRenderInput, paragraph: ParagraphData): TextPiece[] {
  const pieces: TextPiece[] = []
  for (const run of paragraph.runs) {
    // A run that is just a line feed keeps its font and size, because an empty line takes its
    // height from its break.
    if (run.text === '\n') {
      pieces.push({
        ...breakPiece,
        family: familyOf(input, run.fmt?.font).family,
        sizePx: run.sizePt * input.autoFitScale * pxPerPt,
        bold: run.fmt?.bold ?? false,
        italic: run.fmt?.italic ?? false,
      })
    } else {
      addRunPieces(pieces, styledPiece(input, run), run, input.vert === 'upright')
    }
  }
  return pieces
}

/**
 * Pushed as the same object many times, so no piece may be changed after it is added. Its size of
 * 0 tells the layout to ignore it when it looks for the height of an empty line.
 */
const breakPiece: TextPiece = {
  text: '',
  family: '',
  sizePx: 0,
  bold: false,
  italic: false,
  letterSpacingPx: 0,
  fillHex: '#000000',
  underline: 'none',
  strike: false,
  baseline: 0,
  href: null,
  isBreak: true,
}

function addRunPieces(pieces: TextPiece[], style: TextPiece, run: RunData, stacked: boolean): void {
  const cap = run.fmt?.cap
  // Symbols are replaced first, while the text is still as the run holds it; upper case could turn
  // a character into another one.
  replaceSymbols(run.text, run.fmt?.font)
    .split('\n')
    .forEach((segment, index) => {
      // Breaks go between segments only: "a\nb" becomes a, break, b.
      if (index) pieces.push(breakPiece)
      const parts: { text: string; smallCaps?: boolean }[] =
        cap === 'small'
          ? splitSmallCaps(segment)
          : [{ text: cap === 'all' ? segment.toUpperCase() : segment }]
      for (const part of parts) {
        if (!stacked) {
          pieces.push({ ...style, ...part })
          continue
        }
        for (const text of splitGraphemes(part.text)) {
          // Looks at the last piece of the whole paragraph, so that the first character of a run
          // also goes below the run before it. After a break no second one is added, which would
          // leave an empty line.
          const last = pieces.at(-1)
          if (last && !last.isBreak) pieces.push(breakPiece)
          pieces.push({ ...style, ...part, text })
        }
      }
    })
}

/** The style of a run, as a piece without its text. */
function styledPiece(input: TextRenderInput, run: RunData): TextPiece {
  const { theme, bevel } = input
  // The link's colour and underline are put in before anything is resolved, so all that follows
  // reads the same format.
  const format: RunFormat = run.href ? linkFormat(run.fmt, theme) : (run.fmt ?? {})
  const sizePx = run.sizePt * input.autoFitScale * pxPerPt
  const fillHex =
    format.color === undefined ? input.defaultColor : resolvePaintColor(format.color, theme, '#000000')
  // Kerning is on if the run says nothing and off at 0; otherwise the value is the smallest size
  // in hundredths of a point. The scaled size is compared: with 1200, a 20 pt run at a scale of
  // 0.5 is 10 pt and isn't kerned.
  const piece: TextPiece = {
    text: '',
    ...familyOf(input, format.font),
    sizePx,
    bold: format.bold ?? false,
    italic: format.italic ?? false,
    letterSpacingPx: ((format.spc ?? 0) / 100) * pxPerPt,
    kerning: format.kern === undefined || (format.kern > 0 && sizePx / pxPerPt >= format.kern / 100),
    fillHex,
    underline: normalizeUnderlineKind(format),
    strike: strikeKind(format),
    baseline: format.baseline ?? 0,
    href: run.href ?? null,
  }
  if (run.hrefTip !== undefined) piece.hrefTip = run.hrefTip
  if (run.decimalSeparator) piece.decimalSeparator = run.decimalSeparator
  if (bevel) piece.bevel = bevel
  // A run with only a painted outline also gets a factory, which then returns its plain colour.
  if (runHasPaintFill(run)) {
    piece.fillPaint = format.textFill
      ? textFillPaint(format.textFill, theme, fillHex)
      : () => ({ defs: '', fill: fillHex })
  }
  if (format.underlineColor) piece.underlineHex = resolvePaintColor(format.underlineColor, theme, fillHex)
  if (format.highlight !== undefined) {
    piece.highlightHex = resolvePaintColor(format.highlight, theme, '#FFFF00')
  }
  addOutline(piece, format, theme, !run.href)
  addEffects(piece, format, theme)
  return piece
}

/** A link is always seen as one: in the theme's link colour, and underlined unless its run says how. */
export function linkFormat(format: RunFormat | null, theme: ThemeContext | null): RunFormat {
  const color = theme?.theme ? normalizeHexColor(theme.theme.hyperlink) : '#0563C1'
  // Only a missing underline becomes true. An explicit "none" is kept, and the link is then drawn
  // without a line.
  return { ...format, color, underline: format?.underline ?? true }
}

/** Whether the text is painted with more than a colour. Links never are. */
export function runHasPaintFill({ fmt, href }: RunData): boolean {
  return !href && !!(fmt?.textFill || fmt?.outline?.fill)
}

function addOutline(piece: TextPiece, format: RunFormat, theme: ThemeContext | null, painted: boolean): void {
  const { outline } = format
  if (!outline) return
  // A link loses a gradient outline but keeps one in a plain colour.
  const gradient = painted ? outline.fill : undefined
  if (outline.color === undefined && !gradient) return
  // An outline without a width is 1 px wide.
  piece.outlineWidthPx = (outline.widthEmu ?? emuPerPx) / emuPerPx
  if (gradient) {
    const first = gradient.stops[0]
    // The first stop serves as the plain colour beside the gradient. A gradient without stops is
    // passed on as an undefined colour.
    piece.outlineHex = first?.resolvedColor ?? resolvePaintColor(first?.color, theme, '#000000')
    piece.outlinePaint = box => buildGradientPaint(gradient, theme, '', box)
  } else {
    piece.outlineHex = resolvePaintColor(outline.color, theme, '#000000')
  }
}

function addEffects(piece: TextPiece, format: RunFormat, theme: ThemeContext | null): void {
  const { shadow, innerShadow, glow, reflection } = format
  // The effect is copied with its colour resolved, so the run's own format stays unchanged and
  // drawing needs no theme for it.
  if (shadow) piece.shadow = { ...shadow, color: resolvePaintColor(shadow.color, theme, '#000000') }
  if (innerShadow) {
    piece.innerShadow = { ...innerShadow, color: resolvePaintColor(innerShadow.color, theme, '#000000') }
  }
  if (glow) piece.glow = { ...glow, color: resolvePaintColor(glow.color, theme, '#FFFF00') }
  if (reflection) piece.reflection = reflection
}

export function normalizeUnderlineKind({ underline }: RunFormat): UnderlineKind {
  if (!underline || underline === 'none') return 'none'
  // True, or a name that isn't in the list, becomes a single line.
  return underlineKinds.find(kind => kind === underline) ?? 'sng'
}

function strikeKind({ strike }: RunFormat): TextPiece['strike'] {
  if (!strike || strike === 'noStrike') return false
  return strike === 'dblStrike' ? 'double' : true
}

// Letters

let segmenter: Intl.Segmenter | undefined

/** What a reader calls characters: an emoji or a letter with its accents is one. */
function splitGraphemes(text: string): string[] {
  // Made at the first use and then shared by all later calls.
  segmenter ??= new Intl.Segmenter()
  return Array.from(segmenter.segment(text), part => part.segment)
}

/** Capitals, with the parts that were lower case marked to be drawn smaller. */
function splitSmallCaps(text: string): { text: string; smallCaps?: boolean }[] {
  const parts: { text: string; smallCaps?: boolean }[] = []
  for (const grapheme of splitGraphemes(text)) {
    const upper = grapheme.toUpperCase()
    // Digits, spaces and signs have no upper case and stay at full size. "Hello 2" gives H, a
    // small ELLO, and " 2".
    const small = grapheme.toLowerCase() === grapheme && upper !== grapheme
    const last = parts.at(-1)
    // `smallCaps` is left out rather than false, hence the double negation. Joining equal
    // neighbours keeps the number of pieces low.
    if (last && !!last.smallCaps === small) last.text += upper
    else parts.push(small ? { text: upper, smallCaps: true } : { text: upper })
  }
  return parts
}

// Paint

function textFillPaint(fill: TextFill, theme: ThemeContext | null, fallback: string): PaintFactory {
  switch (fill.kind) {
    case 'none':
      return () => ({ defs: '', fill: 'none' })
    case 'image': {
      const { bytes } = fill
      // Without the picture's bytes the text falls back to its plain colour.
      return bytes ? box => picturePaint(bytes, box) : () => ({ defs: '', fill: fallback })
    }
    case 'pattern': {
      const { preset } = fill
      const foreground = resolvePaintColor(fill.foreground, theme, '#000000')
      const background = resolvePaintColor(fill.background, theme, '#FFFFFF')
      return () => buildPatternPaint({ preset, foreground, background })
    }
    case 'gradient':
      return box => buildGradientPaint(fill, theme, '', box)
  }
}

/** One copy of the picture over the whole text. */
function picturePaint(bytes: Uint8Array, { x, y, w, h }: Parameters<PaintFactory>[0]) {
  // The fill refers to the pattern by this id, so each call asks for a new one. The tile has the
  // position and size of the box in user space, and one tile therefore covers it.
  const id = nextDefId()
  const size = attr('width', formatPx(w)) + attr('height', formatPx(h))
  const defs =
    `<defs><pattern${attr('id', id)} patternUnits="userSpaceOnUse"${attr('x', formatPx(x))}` +
    `${attr('y', formatPx(y))}${size}>${imageElement(imageDataUri(bytes), size)}</pattern></defs>`
  return { defs, fill: `url(#${id})` }
}
