/*
 * Carries a text from its prepared input to finished SVG markup. The input is laid out, its paint
 * factories are turned into definitions and fill values, and the placed lines are then written
 * paragraph by paragraph. Paint has to come before the lines, because the factories need the box
 * around all the ink and the pieces must hold the resulting fills when they are written. With
 * `effectsOnly` the same path yields a layer of effects or painted text without bullets.
 */
import { imageElement } from '../images'
import { linkAttributes } from '../links'
import { attr, escapeSvgText, formatCoord, type Rect } from '../svg-output'
import { emitDecorationLines, emitHighlightRects } from './decorations'
import {
  emitBevelLayer,
  emitInnerShadowLayer,
  emitReflectionLayer,
  emitShadowGlowLayer,
} from './effect-layers'
import { layoutTextBody, lineLeft, visibleWidth } from './layout'
import { cjk, withoutTrailingSpaces } from './line-breaking'
import { buildLayoutInput } from './pieces'
import type {
  BulletPiece,
  LinePlacement,
  PaintFactory,
  TextEffectKind,
  TextPiece,
  TextRenderInput,
} from './records'
import { lineTurn } from './records'
import type { LinePosition, LineSegment, NextEffectId } from './segments'
import { effectLayerStyle, mergeLineSegments, numbers, segmentTspan, textStart } from './segments'

/** The letters of a line begin a little left of where its metrics put them. */
const nudgeX = -0.75

/** Lays a prepared text out and draws it as SVG text. Shapes and table cells share it. */
export function renderPreparedText(input: TextRenderInput): string {
  const layout = layoutTextBody(buildLayoutInput(input), input.measure)
  const { defs, placements } = buildTextPaintDefs(layout.placements)
  const { effectsOnly, effectKind, vert } = input
  const markup = defs + emitTextLines(placements, effectsOnly, effectKind, vert === 'eastAsian')
  // Layout and paint work on unturned lines. Vertical text is turned afterwards as one group about
  // the centre of the layout.
  const turn = lineTurn(vert)
  if (!turn) return markup
  const transform = `rotate(${turn} ${formatCoord(layout.cx)} ${formatCoord(layout.cy)})`
  return `<g${attr('transform', transform)}>${markup}</g>`
}

// Paint

/** Gives painted text its paint servers, which span the ink of all lines together. */
function buildTextPaintDefs(placements: LinePlacement[]): {
  defs: string
  placements: LinePlacement[]
} {
  const painted = ({ piece }: { piece: TextPiece }) => piece.fillPaint ?? piece.outlinePaint
  if (!placements.some(({ line }) => line.tokens.some(painted))) return { defs: '', placements }
  const box = inkBox(placements)
  if (!box) return { defs: '', placements }

  let defs = ''
  // Keyed by the factory itself, so pieces that share one also share its definitions, which are
  // written once.
  const paints = new Map<PaintFactory, string>()
  const paintOf = (factory: PaintFactory) => {
    let fill = paints.get(factory)
    if (fill === undefined) {
      const paint = factory(box)
      defs += paint.defs
      fill = paint.fill
      paints.set(factory, fill)
    }
    return fill
  }
  // Tokens that shared a piece go on sharing its copy, and the pieces of the layout stay
  // unchanged.
  const copies = new Map<TextPiece, TextPiece>()
  const paint = (piece: TextPiece) => {
    const { fillPaint, outlinePaint } = piece
    if (!fillPaint && !outlinePaint) return piece
    let copy = copies.get(piece)
    if (!copy) {
      copy = { ...piece }
      if (fillPaint) copy.fillHex = paintOf(fillPaint)
      if (outlinePaint) copy.outlineHex = paintOf(outlinePaint)
      copies.set(piece, copy)
    }
    return copy
  }
  const repainted = placements.map(placement => {
    const tokens = placement.line.tokens.map(token => ({ ...token, piece: paint(token.piece) }))
    return { ...placement, line: { ...placement.line, tokens } }
  })
  return { defs, placements: repainted }
}

function inkBox(placements: LinePlacement[]): Rect | null {
  // The infinite start values let the first line set all four edges. If no line has ink they
  // remain, the final test fails and the result is null. Lines from 10 to 60 and from 20 to 80
  // give x = 10 and w = 70.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { line, baselineY, dx } of placements) {
    if (!withoutTrailingSpaces(line.tokens).length) continue
    const width = visibleWidth(line)
    const x = lineLeft(line, width) + dx + nudgeX
    left = Math.min(left, x)
    right = Math.max(right, x + width)
    top = Math.min(top, baselineY - line.ascent)
    bottom = Math.max(bottom, baselineY + line.descent)
  }
  return right > left && bottom > top ? { x: left, y: top, w: right - left, h: bottom - top } : null
}

// Lines

/** Counts the texts drawn, so that the ids of their effects never meet. */
let textIdCounter = 0

/** Writes placed lines, one group for each paragraph. With `effectsOnly` just one layer of their effects. */
function emitTextLines(
  placements: LinePlacement[],
  effectsOnly = false,
  effectKind: TextEffectKind = 'all',
  eastAsian = false,
): string {
  const text = textIdCounter++
  let ids = 0
  // The last number runs on across kinds and lines: text 3 may have `text-glow-3-0` and then
  // `text-bevel-3-1`.
  const nextId: NextEffectId = kind => `text-${kind}-${text}-${ids++}`
  let markup = ''
  let paragraph: number | null = null
  for (const placement of placements) {
    const { line, baselineY, dx } = placement
    // Groups follow changes of `paraIndex`, so the lines of a paragraph have to come one after
    // another to share a group.
    if (line.paraIndex !== paragraph) {
      if (paragraph !== null) markup += '</g>'
      paragraph = line.paraIndex
      markup += `<g${attr('data-pptx-paragraph', paragraph)}>`
    }
    if (line.bullet && !effectsOnly)
      markup += bulletMarkup(line.bullet.b, line.bullet.x + dx + nudgeX, baselineY)
    markup += emitTextLine(placement, nextId, effectsOnly, effectKind, eastAsian)
  }
  return paragraph === null ? markup : `${markup}</g>`
}

function bulletMarkup(bullet: BulletPiece, x: number, baselineY: number): string {
  const { sizePx, imageHref } = bullet
  if (imageHref) {
    // The picture gets a square as high as the bullet's size, standing on the baseline, and is
    // fitted into it without distortion.
    const place = numbers({ x, y: baselineY - sizePx, width: sizePx, height: sizePx })
    return imageElement(imageHref, place, '', 'xMidYMid meet')
  }
  const style = attr('font-family', bullet.cssFamily ?? bullet.family) + attr('fill', bullet.fillHex)
  const place = numbers({ x, y: baselineY, 'font-size': sizePx })
  return `<text${place}${style} xml:space="preserve">${escapeSvgText(bullet.text)}</text>`
}

function emitTextLine(
  { line, baselineY, dx }: LinePlacement,
  nextId: NextEffectId,
  effectsOnly: boolean,
  effectKind: TextEffectKind,
  eastAsian: boolean,
): string {
  // Trailing spaces and breaks go before merging, so they get neither highlight nor underline. A
  // line with nothing else yields no markup, though its bullet is written by the caller.
  const segments = mergeLineSegments(withoutTrailingSpaces(line.tokens).filter(token => !token.isBreak))
  if (!segments.length) return ''
  const position: LinePosition = { anchor: line.textAnchor, x: line.anchorX + dx + nudgeX, baselineY }
  if (eastAsian && segments.some(segment => cjk.test(segment.text))) {
    // The middle of the line, as a height above the baseline: an ascent of 16 and a descent of 4
    // give 6.
    position.upright = (line.ascent - line.descent) / 2
  }
  if (effectsOnly && effectKind === 'fill') return paintedTextLayer(segments, position, nextId)

  const asked = (kind: TextEffectKind) => effectKind === kind || effectKind === 'all'
  const reflection = asked('reflection') ? emitReflectionLayer(segments, position, line.descent, nextId) : ''
  // Shadow and glow have no kind of their own here, so they are drawn just for 'all'.
  const shadow = effectKind === 'all' ? emitShadowGlowLayer(segments, position, nextId) : ''
  const innerShadow = asked('innerShadow') ? emitInnerShadowLayer(segments, position, nextId) : ''
  const bevel = asked('bevel') ? emitBevelLayer(segments, position, nextId) : ''
  if (effectsOnly) return shadow + reflection + bevel + innerShadow
  // SVG paints in document order. Highlights, shadows and reflections must precede the text to lie
  // behind it, while bevels, inner shadows and decoration lines must follow it to stay visible.
  return (
    emitHighlightRects(segments, position) +
    shadow +
    reflection +
    `${textStart(position)}${segments.map(segment => linkedTspan(segment, position)).join('')}</text>` +
    bevel +
    innerShadow +
    emitDecorationLines(segments, position)
  )
}

function linkedTspan(segment: LineSegment, position: LinePosition): string {
  const { href, hrefTip } = segment.piece
  const tspan = segmentTspan(segment, position)
  if (!href) return tspan
  // An empty tip still writes a title; just an undefined one leaves it out.
  const title = hrefTip === undefined ? '' : `<title>${escapeSvgText(hrefTip)}</title>`
  return `<a${linkAttributes(href)}>${title}${tspan}</a>`
}

/** Only the text with a paint of its own, the rest just holds its place. */
function paintedTextLayer(segments: LineSegment[], position: LinePosition, nextId: NextEffectId): string {
  if (!segments.some(segment => segment.piece.fillPaint)) return ''
  // Segments without a paint stay in the line, so the painted ones land exactly where the full
  // drawing has them.
  const shown = segments.map(segment =>
    segment.piece.fillPaint ? segment : { ...segment, piece: effectLayerStyle(segment.piece) },
  )
  return (
    emitShadowGlowLayer(shown, position, nextId) +
    textStart(position, ' aria-hidden="true" pointer-events="none"') +
    shown.map(segment => segmentTspan(segment, position)).join('') +
    '</text>' +
    emitDecorationLines(shown, position)
  )
}
