export { getColorMap, getSlideColorMapOverride, getThemeColors, getThemeFonts } from './model/color/theme'
export { getCustomShows } from './model/deck/click-actions'
export type { PresentationHandle, ShapeHandle, SlideHandle } from './model/deck/handles'
export { getSlides, loadPresentation } from './model/deck/presentation'
export { getSlideShapes } from './model/deck/shape-tree'
export { getOwnOrStyleEffects, hasEffects } from './model/shape/effects'
export { getOwnFill, getShapeGradient } from './model/shape/fills'
export { getPlaceholderIndex, getShapeXml, isPlaceholder, isTextBox } from './model/shape/shapes'
export { getTableFlags } from './model/table/tables'
export {
  type BulletFormat,
  type FormattedEntry,
  getAutofitParams,
  getBulletFormat,
  getEndParagraphFormat,
  getParagraphAlignment,
  getParagraphIndents,
  getParagraphLevel,
  getParagraphRuns,
  getRunFormat,
  getRunHyperlink,
  getShapeListStyle,
  getTextAnchor,
  getTextColumns,
  getTextInsets,
  getTextVert,
} from './model/text/own-values'
export { getParagraph, getParagraphCount } from './model/text/text-bodies'
export { checkUtf16Range, selectParagraphs, type TextRange } from './model/text/text-ranges'
export { type ColorToken, checkColorToken, checkTextAlign, parseColorToken } from './model/vocabularies'
export { type RenderOptions, renderSlideToSvg } from './render/slide'
export type { MeasureFont, MeasureText, TextMetrics } from './render/text/records'
