import type { ThemeContext } from '../../model/color/theme'
import type { ShapeHandle } from '../../model/deck/handles'
import { getTextBody3d } from '../../model/shape/shape-3d'
import { getTextRotation } from '../../model/text/text-bodies'
import { buildTextBevel } from '../paint/text-bevel'
import type { RenderContext, TextLayoutMode } from '../render-state'
import { attr, emuToPx, type Rect } from '../svg-output'
import { renderPreparedText } from './emit'
import { prepareTextBody } from './prepare'
import type { TextRenderInput } from './records'
import { renderXhtmlText, withCssFonts, type XhtmlPlace } from './xhtml'

/** Draws the text of a shape whose rectangle is `box` (EMU). Empty when there is nothing to draw. */
export function renderTextBody(
  shape: ShapeHandle,
  box: Rect,
  theme: ThemeContext | null,
  placeholderType: string | null,
  context: RenderContext,
): string {
  const prepared = prepareTextBody(shape, box, theme, placeholderType, context)
  if (!prepared) return ''
  const { body } = prepared
  const input = { ...prepared.input, bevel: buildTextBevel(getTextBody3d(shape)) }
  const markup = renderTextInMode(input, context.mode, body)
  const angle = getTextRotation(shape)
  if (!angle) return markup
  const centre = `${emuToPx(input.innerX + input.innerW / 2)} ${emuToPx(input.innerY + input.innerH / 2)}`
  return `<g${attr('transform', `rotate(${angle} ${centre})`)}>${markup}</g>`
}

/** Draws a prepared text of a shape or a cell as SVG text, or as XHTML where the render asks for that. */
export function renderTextInMode(input: TextRenderInput, mode: TextLayoutMode, place: XhtmlPlace): string {
  if (mode === 'svg') return renderPreparedText(input)
  // CSS has no tab stops
  const hasTabs = input.paraData.some(
    ({ tabStops, runs }) => tabStops?.length && runs.some(run => run.text.includes('\t')),
  )
  return hasTabs ? renderPreparedText(withCssFonts(input)) : renderXhtmlText(input, place)
}
