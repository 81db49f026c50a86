import { getThemeContext, type ThemeContext } from '../model/color/theme'
import type { CellHandle } from '../model/deck/handles'
import { getCellParagraphs, getCellRunFormatEffective } from '../model/table/table-styles'
import { getCellAnchor, getCellMargins, getCellText3d, getCellTextVert } from '../model/table/tables'
import { buildTextBevel } from './paint/text-bevel'
import { type RenderContext, renderTextColor } from './render-state'
import { emuPerPx } from './svg-output'
import { layoutTextBody } from './text/layout'
import { computeNumberLabels } from './text/numbering'
import { prepareParagraphs } from './text/paragraphs'
import { buildLayoutInput } from './text/pieces'
import { textVertMode } from './text/prepare'
import { lineTurn, type MeasureText, type TextMetrics, type TextRenderInput } from './text/records'
import { renderTextInMode } from './text/text-body'

const defaultSizePt = 18

/** Px. */
const shortestTurnedLine = 12
const longestTurnedLine = 720

/** The text of a cell at its width, before the height of its row is known. Lengths in px. */
export interface CellText {
  /** How high the cell must be to hold its text, given that it is `least` high anyway. */
  neededHeight(least: number): number
  /** Empty when there is nothing to draw. */
  draw(top: number, height: number): string
}

/** Gathers the text of a cell that begins at `x` and is `width` px wide. */
export function prepareCellText(
  cell: CellHandle,
  x: number,
  width: number,
  theme: ThemeContext | null,
  context: RenderContext,
): CellText {
  const paragraphs = getCellParagraphs(cell)
  const hasText = paragraphs.some(({ elements }) =>
    elements.some(item => item.kind !== 'br' && item.text.trim()),
  )
  const margins = getCellMargins(cell)
  const left = margins.left ?? 91440
  const above = margins.top ?? 45720
  const aboveAndBelow = above + (margins.bottom ?? 45720)
  const innerW = width * emuPerPx - left - (margins.right ?? 91440)
  if (innerW <= 0) return { neededHeight: () => 0, draw: () => '' }

  const entries = paragraphs.map(paragraph => paragraph.elements)
  const paraData = prepareParagraphs(cell, entries, {
    defaultPt: defaultSizePt,
    formatOf: (index, selector) => getCellRunFormatEffective(cell, index, selector),
    linkOf: (index, { position }) => {
      const { clickAction = null, tooltip = null } = entries[index]![position]!
      return { action: clickAction, tooltip }
    },
  })
  const vert = getCellTextVert(cell)
  const input: TextRenderInput = {
    theme,
    paraData,
    numberLabels: computeNumberLabels(paraData),
    autoFitScale: 1,
    lineHeightScale: 1,
    defaultPt: defaultSizePt,
    themeFace: getThemeContext(cell.table.slide).fonts?.minorLatin ?? null,
    defaultColor: renderTextColor,
    anchor: getCellAnchor(cell) ?? 'top',
    wrap: true,
    innerX: x * emuPerPx + left,
    innerY: 0,
    innerW,
    innerH: 0,
    measure: context.measure,
    resolveFamily: context.resolveFamily,
    vert: textVertMode(vert),
    columns: null,
    bevel: buildTextBevel(getCellText3d(cell)),
  }
  return {
    neededHeight(least) {
      const marginsPx = aboveAndBelow / emuPerPx
      return marginsPx + textHeight(input, least - marginsPx)
    },
    draw(top, height) {
      const place = { innerY: top * emuPerPx + above, innerH: height * emuPerPx - aboveAndBelow }
      if (!hasText || place.innerH <= 0) return ''
      return renderTextInMode({ ...input, ...place }, context.mode, { vert, clipped: true })
    },
  }
}

/** Px. Empty paragraphs count: they keep an empty row open, and they move the text of a centred cell. */
function textHeight(input: TextRenderInput, least: number): number {
  const layout = buildLayoutInput(input)
  const depthAt = (h: number) =>
    layoutTextBody({ ...layout, box: { ...layout.box, h } }, input.measure).requiredH
  if (!lineTurn(input.vert)) return depthAt(least)

  // Turned lines run along the height: it grows until they fit side by side, or are as few as they can be
  const room = Math.max(layout.box.w, depthAt(longestTurnedLine))
  let height = Math.max(least, shortestTurnedLine)
  while (height < longestTurnedLine && depthAt(height) > room) height *= 1.15
  return height
}

/** Measures each word of a table once, although every cell is laid out twice and many repeat their words. */
export function rememberingMeasure(measure: MeasureText): MeasureText {
  const known = new Map<string, TextMetrics>()
  return (text, font) => {
    const { family, sizePx, bold, italic, letterSpacingPx, kerning } = font
    const key = `${sizePx} ${bold} ${italic} ${letterSpacingPx} ${kerning} ${family}\n${text}`
    let metrics = known.get(key)
    if (!metrics) known.set(key, (metrics = measure(text, font)))
    return metrics
  }
}
