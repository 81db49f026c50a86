export type { PresentationHandle, SlideHandle } from './model/deck/handles'
export { getSlides, loadPresentation } from './model/deck/presentation'
export { type RenderOptions, renderSlideToSvg } from './render/slide'
export type { MeasureFont, MeasureText, TextMetrics } from './render/text/records'
