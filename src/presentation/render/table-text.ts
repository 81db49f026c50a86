import { getThemeContext, type ThemeContext } from '../model/color/theme'
import type { CellHandle, PresentationHandle } from '../model/deck/handles'
import { type CellParagraph, getCellRunFormatEffective } from '../model/table/table-styles'
import { getCellAnchor, getCellMargins, getCellText3d, getCellTextVert } from '../model/table/tables'
import { getPictureBulletBytes, getRunLanguages, hasPictureBullet } from '../model/text/text-bodies'
import { getParagraphPropertiesEffective } from '../model/text/text-inheritance'
import { clickActionHref } from './links'
import { buildTextBevel } from './paint/text-bevel'
import { type RenderContext, renderTextColor } from './render-state'
import { imageDataUri } from './svg-output'
import { computeNumberLabels } from './text/numbering'
import { decimalSeparatorField, textVertMode } from './text/prepare'
import type { ParagraphData, Rect, RunData, TextRenderInput } from './text/records'
import { renderTextInMode } from './text/text-body'

const defaultSizePt = 18

/** Draws the text of a table cell whose place is `box` (px). Empty when there is nothing to draw. */
export function renderCellText(
  cell: CellHandle,
  paragraphs: CellParagraph[],
  box: Rect,
  presentation: PresentationHandle,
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
  const innerW = box.w * 9525 - left - (margins.right ?? 91440)
  const innerH = box.h * 9525 - top - (margins.bottom ?? 45720)
  if (innerW <= 0 || innerH <= 0) return ''

  const paraData = buildCellParagraphs(paragraphs, cell, presentation)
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
    innerX: box.x * 9525 + left,
    innerY: box.y * 9525 + top,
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

export function buildCellParagraphs(
  paragraphs: CellParagraph[],
  cell: CellHandle,
  presentation: PresentationHandle,
): ParagraphData[] {
  return paragraphs.map(({ elements }, index) => {
    const properties = getParagraphPropertiesEffective(presentation, cell, index)
    const bulletIsPicture = hasPictureBullet(cell, index)
    const bulletImage = bulletIsPicture ? getPictureBulletBytes(cell, index) : null
    const languages = getRunLanguages(cell, index)
    const counts = { r: 0, fld: 0, br: 0 }
    const runs = elements.map((item, position): RunData => {
      const place = counts[item.kind]++
      const selector =
        item.kind === 'r' ? place : item.kind === 'fld' ? { fieldIndex: place } : { breakIndex: place }
      const fmt = getCellRunFormatEffective(presentation, cell, index, selector)
      const sizePt = fmt.size ?? defaultSizePt
      if (item.kind === 'br') return { text: '\n', fmt, sizePt }
      const href = item.clickAction && clickActionHref(presentation, item.clickAction)
      return {
        text: item.text,
        fmt,
        sizePt,
        ...decimalSeparatorField(languages[position] ?? null),
        ...(href && { href }),
        ...(href && item.tooltip && { hrefTip: item.tooltip }),
      }
    })
    return {
      runs,
      ...(!runs.length && {
        emptySizePt: getCellRunFormatEffective(presentation, cell, index, null).size ?? defaultSizePt,
      }),
      align: properties.align ?? 'left',
      level: properties.level,
      indent: { leftEmu: properties.marL, rightEmu: properties.marR, firstLineEmu: properties.indent },
      lineSpacing: properties.lineSpacing,
      spaceBefore: properties.spaceBefore,
      spaceAfter: properties.spaceAfter,
      bulletStyle: properties.bullet,
      bulletDetail: properties.bulletDetail,
      bulletIsPicture,
      bulletImageHref: bulletImage && imageDataUri(bulletImage),
      latinLineBreak: properties.latinLineBreak,
      tabStops: properties.tabStops,
      defaultTabSizeEmu: properties.defaultTabSizeEmu,
    }
  })
}
