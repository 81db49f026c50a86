import { getDefaultTextColor, getThemeContext, type ThemeContext } from '../model/color/theme'
import type { LayoutHandle, PresentationHandle, ShapeHandle, SlideHandle } from '../model/deck/handles'
import {
  getLayoutDecorationShapes,
  getMasterDecorationShapes,
  getSlideLayout,
  layoutHidesMasterShapes,
  slideHidesMasterShapes,
} from '../model/deck/layouts'
import { getFirstSlideNumber, getSlideIndex, getSlideSize } from '../model/deck/presentation'
import { getSlideShapes, memberElements } from '../model/deck/shape-tree'
import { renderBackground, type SlideBackground } from './background'
import { withSharedImages } from './images'
import { type RenderContext, setRenderState, type TextLayoutMode } from './render-state'
import { renderShapeWithLink } from './shape'
import { attr, defaultSlideSize, emuPerPx, emuToPx } from './svg-output'
import { substituteFontFamily } from './text/fonts'
import { estimateTextWidth } from './text/layout'
import type { MeasureText, ResolveFamily } from './text/records'

export interface RenderOptions {
  /** "svg" writes SVG text, which an `img` can show; the default is XHTML inside `foreignObject`. */
  textLayout?: TextLayoutMode
  /** Without it widths are estimated, and lines may break where the real font would not. */
  measureText?: MeasureText
  /** From the deck's typeface to the family that is written; only for SVG text. */
  resolveFamily?: ResolveFamily
  /** False leaves out the background and the shapes of layout and master. */
  background?: boolean
}

/** Draws a slide as one standalone SVG document. */
export function renderSlideToSvg(
  presentation: PresentationHandle,
  slide: SlideHandle,
  {
    textLayout = 'foreignObject',
    measureText,
    resolveFamily,
    background: hasBackground = true,
  }: RenderOptions = {},
): string {
  const size = getSlideSize(presentation) ?? defaultSlideSize
  const layout = getSlideLayout(slide)
  const theme = getThemeContext(slide)
  const number = getFirstSlideNumber(presentation) + Math.max(0, getSlideIndex(slide))
  setRenderState(getDefaultTextColor(slide) ?? '#000000', String(number))
  const context: RenderContext = {
    groupScale: { sx: 1, sy: 1 },
    groupReflected: false,
    inverseGroupTransform: '',
    mode: textLayout,
    measure: measureText ?? estimateTextWidth,
    resolveFamily: (textLayout === 'svg' && resolveFamily) || substituteFontFamily,
    ownShapes: true,
    background: { id: '', width: size.width / emuPerPx, height: size.height / emuPerPx },
  }

  const content = withSharedImages(() => {
    const background = renderBackground(slide, layout, theme, size)
    const decoration = hasBackground && layout ? renderDecoration(slide, layout, theme, context) : ''
    const shapes = topLevelShapes(getSlideShapes(slide)).map(shape =>
      renderShapeWithLink(shape, theme, context),
    )
    const placed = placeBackground(background, context.background.id, hasBackground)
    return background.defs + placed + decoration + shapes.join('')
  })
  const viewBox = attr('viewBox', `0 0 ${emuToPx(size.width)} ${emuToPx(size.height)}`)
  return `<svg xmlns="http://www.w3.org/2000/svg"${viewBox} preserveAspectRatio="xMidYMid meet">${content}</svg>`
}

/** Shapes that show the background through themselves refer to it by `id`, even where it is not drawn itself. */
function placeBackground({ markup }: SlideBackground, id: string, isShown: boolean): string {
  if (!id) return isShown ? markup : ''
  const group = `<defs><g${attr('id', id)}>${markup}</g></defs>`
  return isShown ? `${group}<use${attr('href', `#${id}`)}/>` : group
}

/** The shapes of master and layout. One that cannot be read costs the decoration, not the slide. */
function renderDecoration(
  slide: SlideHandle,
  layout: LayoutHandle,
  theme: ThemeContext,
  context: RenderContext,
): string {
  if (slideHidesMasterShapes(slide)) return ''
  try {
    const ofMaster = layoutHidesMasterShapes(layout) ? [] : getMasterDecorationShapes(layout)
    const ofLayout = getLayoutDecorationShapes(layout)
    return [...topLevelShapes(ofMaster), ...topLevelShapes(ofLayout)]
      .map(shape => renderShapeWithLink(shape, theme, { ...context, ownShapes: false }))
      .join('')
  } catch {
    return ''
  }
}

/** Leaves out the members of groups: the groups draw them. */
function topLevelShapes(shapes: ShapeHandle[]): ShapeHandle[] {
  const members = new Set(
    shapes.filter(shape => shape.snapshot.kind === 'group').flatMap(group => memberElements(group.element)),
  )
  return shapes.filter(shape => !members.has(shape.element))
}
