import { getThemeContext, type ThemeContext } from '../model/color/theme'
import type { CellHandle } from '../model/deck/handles'
import { type CellParagraph, getCellRunFormatEffective } from '../model/table/table-styles'
import { getCellAnchor, getCellMargins, getCellText3d, getCellTextVert } from '../model/table/tables'
import { buildTextBevel } from './paint/text-bevel'
import { type RenderContext, renderTextColor } from './render-state'
import { emuPerPx, type Rect } from './svg-output'
import { computeNumberLabels } from './text/numbering'
import { prepareParagraphs } from './text/paragraphs'
import { textVertMode } from './text/prepare'
import type { TextRenderInput } from './text/records'
import { renderTextInMode } from './text/text-body'

const defaultSizePt = 18

/** Draws the text of a table cell whose place is `box` (px). Empty when there is nothing to draw. */
export function renderCellText(
  cell: CellHandle,
  paragraphs: CellParagraph[],
  box: Rect,
  theme: ThemeContext | null,
  context: RenderContext,
): string {
  const hasText = paragraphs.some(({ elements }) =>
    elements.some(item => item.kind !== 'br' && item.text.trim()),
  )
  if (!hasText) return ''
  const margins = getCellMargins(cell)
  const left = margins.left ?? 91440
  const top = margins.top ?? 45720
  const innerW = box.w * emuPerPx - left - (margins.right ?? 91440)
  const innerH = box.h * emuPerPx - top - (margins.bottom ?? 45720)
  if (innerW <= 0 || innerH <= 0) return ''

  const entries = paragraphs.map(paragraph => paragraph.elements)
  const runs = entries.map(items => items.filter(item => item.kind === 'r'))
  const paraData = prepareParagraphs(cell, entries, {
    defaultPt: defaultSizePt,
    formatOf: (index, selector) => getCellRunFormatEffective(cell, index, selector),
    linkOf: (index, run) => {
      const { clickAction = null, tooltip = null } = runs[index]?.[run] ?? {}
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
    innerX: box.x * emuPerPx + left,
    innerY: box.y * emuPerPx + top,
    innerW,
    innerH,
    measure: context.measure,
    resolveFamily: context.resolveFamily,
    vert: textVertMode(vert),
    columns: null,
    bevel: buildTextBevel(getCellText3d(cell)),
  }
  return renderTextInMode(input, context.mode, { vert, clipped: true })
}
