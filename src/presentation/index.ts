export type { PresentationHandle, ShapeHandle, SlideHandle } from './model/deck/handles'
export { getSlides, loadPresentation } from './model/deck/presentation'
export { getSlideShapes } from './model/deck/shape-tree'
export {
  type BulletFormat,
  getBulletFormat,
  getEndParagraphFormat,
  getParagraphAlignment,
  getParagraphIndents,
  getParagraphLevel,
  getRunFormat,
} from './model/text/own-values'
export { getParagraph, getParagraphCount, getParagraphRuns } from './model/text/text-bodies'
export { checkUtf16Range, selectParagraphs, type TextRange } from './model/text/text-ranges'
export { type ColorToken, checkColorToken, checkTextAlign, parseColorToken } from './model/vocabularies'
export { type RenderOptions, renderSlideToSvg } from './render/slide'
export type { MeasureFont, MeasureText, TextMetrics } from './render/text/records'
