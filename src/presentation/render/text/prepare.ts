import { getThemeContext, type ThemeContext } from '../../model/color/theme'
import type { ShapeHandle } from '../../model/deck/handles'
import { getAdjustValues, getPresetGeometry, getShapeBounds, getShapeFlips } from '../../model/shape/shapes'
import { readRunEntries } from '../../model/text/run-format'
import {
  getAutofit,
  getParagraph,
  getParagraphCount,
  getRunClickAction,
  getRunTooltip,
} from '../../model/text/text-bodies'
import {
  type BodyProperties,
  getBodyPropertiesEffective,
  getRunFormatEffective,
  readBodyProperties,
} from '../../model/text/text-inheritance'
import { orNull } from '../../model/values'
import { getCustomGeometry } from '../geometry/custom-geometry'
import { getPresetGeometryForBox } from '../geometry/preset-geometry'
import { type RenderContext, renderTextColor } from '../render-state'
import { emuPerPx, type Rect } from '../svg-output'
import { measureLayoutHeight } from './layout'
import { computeNumberLabels } from './numbering'
import { prepareParagraphs } from './paragraphs'
import { buildLayoutInput } from './pieces'
import type { TextRenderInput, VerticalMode } from './records'
import { lineTurn } from './records'

const defaultSideInset = 91440
const defaultTopInset = 45720

/** The text of a shape, ready to be drawn as SVG text. */
interface PreparedTextBody {
  input: TextRenderInput
  body: BodyProperties
}

/**
 * Gathers the text of a shape whose rectangle is `box` (EMU) and finds the scale at which it fits. Null when
 * there is nothing to draw.
 */
export function prepareTextBody(
  shape: ShapeHandle,
  box: Rect,
  theme: ThemeContext | null,
  placeholderType: string | null,
  context: RenderContext,
): PreparedTextBody | null {
  if (shape.snapshot.kind !== 'shape') return null
  const defaultPt = defaultFontSizePt(placeholderType)
  const entries = Array.from(
    { length: getParagraphCount(shape) },
    (_, index) => orNull(() => readRunEntries(getParagraph(shape, index))) ?? [],
  )
  const paraData = prepareParagraphs(shape, entries, {
    defaultPt,
    formatOf: (index, selector) => getRunFormatEffective(shape, index, selector),
    linkOf: (index, { run }) =>
      run === null
        ? null
        : { action: getRunClickAction(shape, index, run), tooltip: getRunTooltip(shape, index, run) },
  })
  if (!paraData.some(({ runs }) => runs.some(run => run.text && run.text !== '\n'))) return null

  const body = orNull(() => getBodyPropertiesEffective(shape)) ?? {
    ...readBodyProperties([shape]),
    anchorCentered: null,
    wrap: null,
  }
  const vert = textVertMode(body.vert)
  const turned = lineTurn(vert) !== 0
  const rect = textRect(shape, box, body, turned && context.mode === 'svg', context.groupReflected)
  const { fonts } = getThemeContext(shape.slide)
  const input: TextRenderInput = {
    theme,
    paraData,
    numberLabels: computeNumberLabels(paraData),
    autoFitScale: body.autoFitParams?.fontScale ?? 1,
    lineHeightScale: 1 - (body.autoFitParams?.lnSpcReduction ?? 0),
    defaultPt,
    themeFace: (isTitle(placeholderType) ? fonts?.majorLatin : fonts?.minorLatin) ?? null,
    defaultColor: renderTextColor,
    anchor: body.anchor ?? 'top',
    anchorCentered: body.anchorCentered ?? false,
    // A shape without width still shows its text, in one line that begins or is centred there
    wrap: body.wrap !== 'none' && (turned ? rect.h : rect.w) > 0,
    innerX: rect.x,
    innerY: rect.y,
    innerW: rect.w,
    innerH: rect.h,
    measure: context.measure,
    resolveFamily: context.resolveFamily,
    vert,
    columns:
      vert === 'none' && body.columns && body.columns.count > 1
        ? { count: body.columns.count, gapPx: (body.columns.gapEmu ?? 0) / emuPerPx }
        : null,
  }
  if (input.autoFitScale === 1 && body.autoFitParams && getAutofit(shape) === 'normal') {
    input.autoFitScale = fittingScale(input, (turned ? rect.w : rect.h) / emuPerPx)
  }
  return { input, body }
}

const isTitle = (placeholderType: string | null) =>
  placeholderType === 'title' || placeholderType === 'ctrTitle'

function defaultFontSizePt(placeholderType: string | null): number {
  if (isTitle(placeholderType)) return 44
  if (placeholderType === 'subTitle') return 32
  return ['ftr', 'dt', 'sldNum'].includes(placeholderType ?? '') ? 12 : 18
}

/** How the lines of a vertical text are drawn: turned, or as letters one below the other. */
export function textVertMode(vert: string | null | undefined): VerticalMode {
  switch (vert) {
    case 'vert':
      return 'cw90'
    case 'eaVert':
    case 'mongolianVert':
      return 'eastAsian'
    case 'vert270':
      return 'cw270'
    case 'wordArtVert':
    case 'wordArtVertRtl':
      return 'upright'
    default:
      return 'none'
  }
}

/** The largest scale, in steps of 5 %, at which the text is no higher than its box. */
function fittingScale(input: TextRenderInput, availablePx: number): number {
  if (!(availablePx > 0)) return 1
  const fits = (percent: number) =>
    measureLayoutHeight(buildLayoutInput({ ...input, autoFitScale: percent / 100 }), input.measure) <=
    availablePx
  if (fits(100)) return 1
  if (!fits(30)) return 0.25 // the longest texts are not laid out fifteen times
  let percent = 95
  while (percent > 30 && !fits(percent)) percent -= 5
  return percent / 100
}

// The rectangle of the text

function textRect(
  shape: ShapeHandle,
  box: Rect,
  { margins }: BodyProperties,
  insetsTurn: boolean,
  groupReflected: boolean,
): Rect {
  const left = margins.left ?? defaultSideInset
  const right = margins.right ?? defaultSideInset
  const top = margins.top ?? defaultTopInset
  const bottom = margins.bottom ?? defaultTopInset
  if (insetsTurn) return { x: box.x + top, y: box.y + left, w: box.w - top - bottom, h: box.h - left - right }

  const part = textRectFractions(shape, box, groupReflected)
  const area = part
    ? {
        x: box.x + part.l * box.w,
        y: box.y + part.t * box.h,
        w: (part.r - part.l) * box.w,
        h: (part.b - part.t) * box.h,
      }
    : box
  const inner = { x: area.x + left, y: area.y + top, w: area.w - left - right, h: area.h - top - bottom }
  return part && (inner.w <= 0 || inner.h <= 0) ? area : inner
}

/**
 * The part of the shape's box that its geometry leaves to the text. Text is never mirrored, but its place is:
 * in an arrow that a flip turns to the left, the text stays in the shaft.
 */
function textRectFractions(
  shape: ShapeHandle,
  box: Rect,
  groupReflected: boolean,
): { l: number; t: number; r: number; b: number } | null {
  const preset = getPresetGeometry(shape)
  // A preset is worked out for the box in which a group shows it, a shape's own geometry for the shape's own size
  const size = preset ? box : getShapeBounds(shape)
  if (!size || size.w <= 0 || size.h <= 0) return null
  const geometry = preset
    ? getPresetGeometryForBox(preset, size, getAdjustValues(shape))
    : getCustomGeometry(shape)
  const rect = geometry?.textRect
  if (!rect || rect.r <= rect.l || rect.b <= rect.t) return null
  const { w, h } = size
  const flips = getShapeFlips(shape)
  const mirrored = (flips?.horizontal ?? false) !== ((flips?.vertical ?? false) !== groupReflected)
  const [l, r] = mirrored ? [w - rect.r, w - rect.l] : [rect.l, rect.r]
  return { l: l / w, t: rect.t / h, r: r / w, b: rect.b / h }
}
