/** Text that the browser lays out: XHTML in a `foreignObject`, with SVG layers for what CSS cannot draw. */

import type { ThemeContext } from '../../model/color/theme'
import type { RunFormat, TextOutline } from '../../model/text/run-format'
import type { TextColumns } from '../../model/text/text-bodies'
import { imageElement } from '../images'
import { linkAttributes } from '../links'
import { hexToRgbBytes, resolvePaintColor } from '../paint/colors'
import { attr, emuPerPx, emuToPx, escapeSvgAttr, escapeSvgText, pxPerPt } from '../svg-output'
import { createCanvasMeasurer } from './canvas-measurer'
import { renderPreparedText } from './emit'
import { cssFontList, defaultCssFontList, plainCss } from './fonts'
import { layoutTextBody } from './layout'
import { buildLayoutInput, linkFormat, normalizeUnderlineKind, runHasPaintFill } from './pieces'
import type { LayoutParagraph, ParagraphData, RunData, TextEffectKind, TextRenderInput } from './records'
import { lineTurn } from './records'
import { replaceSymbols } from './symbols'

/** CSS declarations; empty and absent ones are left out. */
const css = (...declarations: (string | false | 0 | null | undefined)[]) =>
  declarations.filter(Boolean).join(';')
const px = (value: number) => `${value.toFixed(2)}px`
/**
 * `plainCss` comes last because the colour can be text from the deck and ends up in a list of
 * declarations, where a semicolon would begin another one.
 */
const cssColor = (reference: string | undefined, theme: ThemeContext | null, fallback: string) =>
  plainCss(resolvePaintColor(reference, theme, fallback))
const fontFamily = (face: string) => `font-family:${plainCss(face)}, ${defaultCssFontList}`

/** Measures and names fonts as the browser does, for SVG text that goes with XHTML. */
export function withCssFonts(input: TextRenderInput): TextRenderInput {
  // The measurer and the font names have to change together, or the SVG layers would drift away
  // from the text the browser sets. Where no canvas measurer can be had, the one of the input
  // stays. The input itself is not changed.
  return {
    ...input,
    measure: createCanvasMeasurer() ?? input.measure,
    resolveFamily: cssFontList,
    familyIsCssList: true,
  }
}

export interface XhtmlPlace {
  /** The vertical text kind of the body or cell. */
  vert: string | null
  columns?: TextColumns | null
  /** Cells cut off what does not fit. */
  clipped?: boolean
}

/**
 * Puts the text together from one `foreignObject` and up to four SVG layers. The layers are drawn
 * from the same prepared input, so they must use the browser's fonts to lie exactly on the XHTML
 * letters.
 */
export function renderXhtmlText(input: TextRenderInput, { vert, columns, clipped }: XhtmlPlace): string {
  // This copy feeds both the XHTML paragraphs and the layers, while `anchorOffset` gets the input
  // as it came.
  const layered = withCssFonts({ ...input, columns: null, effectsOnly: true })
  const vertical = verticalTextCss(vert)
  // The flex column follows the writing mode: in vertical text its main axis runs across the box,
  // so the anchor needs no case of its own there. `css` drops the entries that do not apply.
  const style = css(
    'display:flex',
    'flex-direction:column',
    `justify-content:${{ top: 'flex-start', center: 'center', bottom: 'flex-end' }[input.anchor]}`,
    'width:100%',
    'height:100%',
    'box-sizing:border-box',
    `overflow:${clipped ? 'hidden' : 'visible'}`,
    clipped && 'line-height:1.05',
    input.themeFace ? fontFamily(input.themeFace) : `font-family:${defaultCssFontList}`,
    `color:${plainCss(input.defaultColor)}`,
    input.anchorCentered && `translate:${anchorOffset(input)}`,
    input.wrap ? 'word-break:break-word' : 'white-space:nowrap',
    vertical.declarations,
    vertical.transform && `transform:${vertical.transform}`,
    cssColumns(columns),
  )
  // Insets can be larger than the box, and SVG does not allow a negative width or height.
  const place =
    attr('x', emuToPx(input.innerX)) +
    attr('y', emuToPx(input.innerY)) +
    attr('width', emuToPx(Math.max(0, input.innerW))) +
    attr('height', emuToPx(Math.max(0, input.innerH)))
  // Without its own namespace the `div` would be read as an unknown SVG element when the picture
  // is parsed as XML, and nothing would be laid out.
  const text =
    `<foreignObject${place} overflow="visible">` +
    `<div xmlns="http://www.w3.org/1999/xhtml"${attr('style', style)}>` +
    `${xhtmlParagraphs(layered).join('')}</div></foreignObject>`

  const runs = input.paraData.flatMap(paragraph => paragraph.runs)
  // Each layer draws the whole text once more for one effect, so it is left out unless at least
  // one run, or the bevel of the body, calls for it.
  const layer = (effectKind: TextEffectKind, needed: boolean) =>
    needed ? renderPreparedText({ ...layered, effectKind }) : ''
  // SVG paints in document order: the reflection lies beneath the text, and fill, bevel and inner
  // shadow cover it in that sequence.
  return (
    layer(
      'reflection',
      runs.some(run => run.fmt?.reflection),
    ) +
    text +
    layer('fill', runs.some(runHasPaintFill)) +
    layer('bevel', !!input.bevel) +
    layer(
      'innerShadow',
      runs.some(run => run.fmt?.innerShadow),
    )
  )
}

/** Moves the whole text into the middle of its box, whatever the alignment of its paragraphs. */
function anchorOffset(input: TextRenderInput): string {
  const { anchorShift, vert } = layoutTextBody(buildLayoutInput(input), input.measure)
  const turn = lineTurn(vert)
  // A shift of 12 gives "12px 0px" for level text, "0px 12px" at a turn of 90 and "0px -12px" at
  // the other turn. It is used with the `translate` property, which applies outside `transform`,
  // so the half turn of `vert270` neither replaces it nor flips its direction.
  return turn ? `0px ${turn === 90 ? anchorShift : -anchorShift}px` : `${anchorShift}px 0px`
}

/**
 * Unknown kinds and null give empty strings, which `css` leaves out, so such text stays level.
 */
function verticalTextCss(vert: string | null): { declarations: string; transform: string } {
  switch (vert) {
    case 'vert':
    case 'eaVert':
      return { declarations: 'writing-mode:vertical-rl', transform: '' }
    case 'mongolianVert':
      return { declarations: 'writing-mode:vertical-lr', transform: '' }
    case 'vert270':
      // Vertical lines read downwards; the half turn makes them read upwards.
      return { declarations: 'writing-mode:vertical-rl', transform: 'rotate(180deg)' }
    case 'wordArtVert':
      return { declarations: 'writing-mode:vertical-rl;text-orientation:upright', transform: '' }
    case 'wordArtVertRtl':
      return {
        declarations: 'writing-mode:vertical-rl;text-orientation:upright;direction:rtl',
        transform: '',
      }
    default:
      return { declarations: '', transform: '' }
  }
}

function cssColumns(columns: TextColumns | null | undefined): string {
  if (!columns || columns.count < 2) return ''
  return `column-count:${columns.count};column-gap:${px((columns.gapEmu ?? 0) / emuPerPx)}`
}

// Paragraphs

function xhtmlParagraphs(input: TextRenderInput): string[] {
  // Layout paragraphs are matched to the data by index, so `buildLayoutInput` has to return one
  // for each entry, in the same order.
  const { paragraphs } = buildLayoutInput(input)
  return input.paraData.map((data, index) => {
    const paragraph = paragraphs[index]!
    const content = xhtmlBullet(input, data, paragraph) + xhtmlRuns(input, data)
    const style = attr('style', paragraphCss(input, data, paragraph))
    // A `p` without content would have no height. The zero-width space gives it a line, whose size
    // `paragraphCss` takes from the fallback when there are no runs.
    return `<p${attr('data-pptx-paragraph', index)}${style}>${content || '&#8203;'}</p>`
  })
}

function paragraphCss(input: TextRenderInput, { runs }: ParagraphData, paragraph: LayoutParagraph): string {
  const { lineSpacing, marLpx, marRpx, firstIndentPx, spcBefPx, spcAftPx } = paragraph
  // With spacing in points the line height of the `p` alone sets the distance between lines, so
  // the `p` needs a real font size. Otherwise its size is 0 when it has runs, so that it adds no
  // height of its own and the spans decide.
  const fixedLines = lineSpacing?.kind === 'pts'
  const firstFont = runs[0]?.fmt?.font
  // Pieces without text are passed over, as their size says nothing about the letters on the line.
  const firstSize = paragraph.pieces.find(piece => piece.text)?.sizePx ?? paragraph.fallbackSizePx
  // Tabs need `pre` or `pre-wrap`, since CSS otherwise folds them into a space. Spacing and
  // margins are written only when positive, but the first indent may be negative, which makes a
  // hanging line.
  return css(
    'margin:0',
    `font-size:${fixedLines ? px(firstSize) : runs.length ? '0' : px(paragraph.fallbackSizePx)}`,
    fixedLines && firstFont && fontFamily(firstFont),
    runs.some(run => run.text.includes('\t')) &&
      `white-space:${input.wrap ? 'pre-wrap' : 'pre'};tab-size:${px(paragraph.defaultTabSizePx)}`,
    spcBefPx > 0 && `margin-top:${px(spcBefPx)}`,
    spcAftPx > 0 && `margin-bottom:${px(spcAftPx)}`,
    'padding:0',
    `text-align:${paragraph.align}`,
    lineSpacing
      ? `line-height:${fixedLines ? px(lineSpacing.value) : lineSpacing.value.toFixed(3)}`
      : !runs.length && 'line-height:1.05',
    marLpx > 0 && `padding-inline-start:${px(marLpx)}`,
    marRpx > 0 && `padding-inline-end:${px(marRpx)}`,
    firstIndentPx !== 0 && `text-indent:${px(firstIndentPx)}`,
  )
}

function xhtmlBullet(input: TextRenderInput, { runs }: ParagraphData, { bullet }: LayoutParagraph): string {
  // A paragraph without text shows no bullet. A run that holds only a break does count as text
  // here.
  if (!bullet || !runs.some(run => run.text)) return ''
  const size = px(bullet.sizePx)
  // The gap is 0.4 of the default size, not of the bullet's: 18 pt at scale 1 are 24 px and give
  // 9.60px.
  const gap = `margin-right:${px(0.4 * input.defaultPt * input.autoFitScale * pxPerPt)}`
  if (bullet.imageHref) {
    const style = css(
      `width:${size}`,
      `height:${size}`,
      'display:inline-block',
      'vertical-align:baseline',
      gap,
    )
    // Not an `img`, which could not share its data with the other bullets
    const image = imageElement(bullet.imageHref, ' width="100%" height="100%"', '', 'xMidYMid meet')
    return `<svg xmlns="http://www.w3.org/2000/svg"${attr('style', style)}>${image}</svg>`
  }
  const color = `color:${plainCss(bullet.fillHex)}`
  return span(
    css(gap, color, `font-size:${size}`, `font-family:${bullet.family}`),
    escapeSvgText(bullet.text),
  )
}

const span = (style: string, content: string) => `<span${attr('style', style)}>${content}</span>`

// Runs

function xhtmlRuns(input: TextRenderInput, { runs, lineSpacing }: ParagraphData): string {
  // Runs under fixed spacing get height 0, so a large one cannot push the lines apart. Spacing of
  // 1.5 lines becomes "1.500", and 1.05 stands in when the paragraph sets none.
  const lineHeight = !lineSpacing ? '1.05' : lineSpacing.kind === 'pts' ? '0' : lineSpacing.value.toFixed(3)
  return runs
    .map((run, index) => {
      // A break behind text only ends that line and must not add height to it. After "a", the
      // first of two breaks is such a one; the second follows a break, stands for an empty line
      // and keeps the full height. A break that opens the paragraph has no run before it and keeps
      // its height too.
      const closesLine = run.text === '\n' && /[^\n]$/.test(runs[index - 1]?.text ?? '')
      const height = closesLine ? 'line-height:0;vertical-align:top' : `line-height:${lineHeight}`
      const sizePx = run.sizePt * input.autoFitScale * pxPerPt
      const markup = xhtmlRunSpan(
        run.text,
        runFormat(run, input.theme),
        input.theme,
        sizePx,
        input.defaultColor,
        height,
      )
      if (!run.href) return markup
      const title = run.hrefTip === undefined ? '' : attr('title', run.hrefTip)
      // Browsers colour and underline links by themselves. Inheriting switches that off, and the
      // span inside brings the link colour from `runFormat`.
      return `<a${linkAttributes(run.href)}${title} style="color:inherit;text-decoration:inherit">${markup}</a>`
    })
    .join('')
}

/** A link shows in the link colour, whatever paint its run asks for. */
function runFormat({ fmt, href }: RunData, theme: ThemeContext | null): RunFormat {
  if (!href) return fmt ?? {}
  // The paint has to go, or `xhtmlRunSpan` would take the run for painted text and make it
  // transparent.
  const { textFill: _, outline, ...rest } = linkFormat(fmt, theme)
  if (!outline) return rest
  const { fill, ...plain } = outline
  // A gradient outline counts as paint as well, so it shrinks to the colour of its first stop, or
  // to the plain outline colour if it has no stops.
  return { ...rest, outline: { ...plain, color: fill?.stops[0]?.color ?? plain.color } }
}

function xhtmlRunSpan(
  text: string,
  format: RunFormat,
  theme: ThemeContext | null,
  sizePx: number,
  defaultColor: string,
  lineHeight: string,
): string {
  // No span at all for an empty run, so that a paragraph of such runs counts as empty in
  // `xhtmlParagraphs`.
  if (!text) return ''
  // Painted text is drawn by an SVG layer and only holds its place here.
  const shown: RunFormat =
    format.textFill || format.outline?.fill
      ? {
          ...format,
          textFill: undefined,
          outline: undefined,
          shadow: undefined,
          glow: undefined,
          underline: false,
          strike: false,
          color: 'transparent',
        }
      : format
  // `spc` and `kern` count hundredths of a point. A `spc` of 100 spreads letters by 1.333px; a
  // `kern` of 1200 turns kerning on from 12 pt upwards, 0 turns it off, and undefined leaves it to
  // the browser.
  const { baseline, cap, kern, spc, strike, outline } = shown
  const shadow = textShadow(shown, theme)
  // The order matters for raised and lowered text: its second `font-size` wins only because it
  // comes later. At 24 px, a baseline of 0.3 gives a lift of 7.20px and a size of 15.60px.
  const style = css(
    `font-size:${px(sizePx)}`,
    lineHeight,
    shown.font && fontFamily(shown.font),
    shown.bold && 'font-weight:700',
    shown.italic && 'font-style:italic',
    strike &&
      strike !== 'noStrike' &&
      `text-decoration:line-through${strike === 'dblStrike' ? ' double' : ''}`,
    shown.color !== undefined && `color:${cssColor(shown.color, theme, '#000000')}`,
    spc && `letter-spacing:${((spc / 100) * pxPerPt).toFixed(3)}px`,
    baseline && `vertical-align:${px(baseline * sizePx)};font-size:${px(sizePx * 0.65)}`,
    cap === 'all' && 'text-transform:uppercase',
    cap === 'small' && 'font-variant:small-caps',
    kern !== undefined && `font-kerning:${kern > 0 && sizePx / pxPerPt >= kern / 100 ? 'normal' : 'none'}`,
    shown.highlight !== undefined && `background-color:${cssColor(shown.highlight, theme, '#FFFF00')}`,
    outline?.color !== undefined && textStroke(outline, theme),
    shadow && `text-shadow:${shadow}`,
  )
  // The colour is worked out even when the underline has none of its own, because a tiled
  // underline is a picture and cannot inherit the colour of the text.
  const underline = underlineCss(
    shown.underline,
    cssColor(shown.underlineColor ?? shown.color, theme, defaultColor),
    typeof shown.underlineColor === 'string',
  )
  return span(style, underlinedText(replaceSymbols(text, shown.font), underline, shown.underline === 'words'))
}

function textStroke({ color, widthEmu = emuPerPx }: TextOutline, theme: ThemeContext | null): string {
  const width = px(widthEmu / emuPerPx)
  // The stroke lies half inside the letters. Painting the fill after it keeps them from getting
  // thinner.
  return `-webkit-text-stroke:${width} ${cssColor(color, theme, '#000000')};paint-order:stroke fill`
}

function underlinedText(text: string, underline: string, wordsOnly: boolean): string {
  // Escaping comes first; the other way round, the `br` tags would be escaped too.
  const lines = (part: string) => escapeSvgText(part).replaceAll('\n', '<br/>')
  if (!underline) return lines(text)
  if (!wordsOnly) return span(underline, lines(text))
  // The group keeps the white space as parts: "two words" gives "two", " " and "words", and only
  // the first and last are underlined.
  const parts = text.split(/(\s+)/).filter(Boolean)
  return parts.map(part => (part.trim() ? span(underline, lines(part)) : lines(part))).join('')
}

function textShadow({ glow, shadow }: RunFormat, theme: ThemeContext | null): string {
  const shadows: string[] = []
  if (glow?.color) {
    const color = toRgba(cssColor(glow.color, theme, '#FFFF00'), glow.opacity)
    // A glow is a shadow without offset. It goes first in the list, so CSS paints it above the
    // real shadow.
    shadows.push(`0 0 ${px(glow.radiusEmu / emuPerPx)} ${color}`)
  }
  if (shadow) {
    const angle = (shadow.angleDeg * Math.PI) / 180
    const distance = shadow.distEmu / emuPerPx
    const color = toRgba(cssColor(shadow.color, theme, '#000000'), shadow.opacity)
    // In CSS y grows downwards, so angles run clockwise: 90 degrees at a distance of 4 px give
    // "0.00px 4.00px".
    const offset = `${px(Math.cos(angle) * distance)} ${px(Math.sin(angle) * distance)}`
    shadows.push(`${offset} ${px(shadow.blurEmu / emuPerPx)} ${color}`)
  }
  return shadows.join(',')
}

function toRgba(color: string, opacity: number | undefined): string {
  // Only a colour of six hex digits can take an opacity; others, such as `transparent`, pass
  // through unchanged. "#FF0000" at 0.5 becomes "rgba(255,0,0,0.500)", and a negative opacity
  // counts as 0.
  if (opacity === undefined || opacity >= 1 || !/^#[\da-f]{6}$/i.test(color)) return color
  return `rgba(${hexToRgbBytes(color).join(',')},${Math.max(0, opacity).toFixed(3)})`
}

// Underlines

const dashTiles = new Map<string, { width: number; dashes: string }>([
  ['dotted', { width: 3, dashes: '1 2' }],
  ['dash', { width: 6, dashes: '4 2' }],
  ['dashLong', { width: 11, dashes: '8 3' }],
  ['dotDash', { width: 10, dashes: '5 2 1 2' }],
  ['dotDotDash', { width: 13, dashes: '5 2 1 2 1 2' }],
])

/**
 * Lines that CSS can draw become a text decoration, and the rest a repeated picture. A kind that
 * matches none of the cases ends as a plain underline.
 */
function underlineCss(underline: RunFormat['underline'], color: string, ownColor: boolean): string {
  const kind = normalizeUnderlineKind({ underline })
  if (kind === 'none') return ''
  const heavy = /heavy$/i.test(kind)
  const line = (name: string) => {
    const thickness = heavy && 'text-decoration-thickness:0.1em'
    const look = name && `text-decoration-style:${name}`
    // Without a colour of its own the line is left to follow the text, as CSS does by default.
    return css('text-decoration:underline', look, ownColor && `text-decoration-color:${color}`, thickness)
  }
  if (kind === 'dbl') return line('double')
  if (kind === 'wavy' || kind === 'wavyHeavy') return line('wavy')
  // "dashLongHeavy" finds the tile of "dashLong" and differs only in its stroke of 2. The dashes
  // of each tile add up to its width, here 8 + 3 = 11, so the pattern runs on across the seams.
  const tile = dashTiles.get(kind.replace(/Heavy$/, ''))
  if (kind === 'wavyDbl') {
    // Two waves, 3 units apart. Each ends at the height where it began, so neighbouring tiles
    // join.
    return tiledUnderline(8, '<path d="M0 1 Q2 -1 4 1 T8 1 M0 4 Q2 2 4 4 T8 4"/>', color, 1)
  }
  if (!tile) return line('')
  const path = `<path d="M0 3 H${tile.width}"${attr('stroke-dasharray', tile.dashes)}/>`
  return tiledUnderline(tile.width, path, color, heavy ? 2 : 1)
}

/** CSS knows no such line, so a small picture is repeated under the text. */
function tiledUnderline(width: number, path: string, color: string, thickness: number): string {
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="6" viewBox="0 0 ${width} 6">` +
    `<g fill="none" stroke="${escapeSvgAttr(color)}" stroke-width="${thickness}">${path}</g></svg>`
  // `encodeURIComponent` leaves single quotes alone, and one of them would end the quoted `url`
  // below.
  const uri = encodeURIComponent(svg).replaceAll("'", '%27')
  // Both sides of the tile are divided by 20, so it keeps its shape and grows with the font: 6
  // units of height are 0.3em. With `clone`, each line of a wrapped run carries the picture along
  // its own lower edge.
  return css(
    'text-decoration:none',
    `background-image:url('data:image/svg+xml,${uri}')`,
    'background-repeat:repeat-x',
    `background-size:${width / 20}em 0.3em`,
    'background-position:0 100%',
    'box-decoration-break:clone',
    '-webkit-box-decoration-break:clone',
  )
}
