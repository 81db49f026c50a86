export { getColorMap, getSlideColorMapOverride, getThemeColors, getThemeFonts } from './model/color/theme'
export { getCustomShows } from './model/deck/click-actions'
export type { PresentationHandle, ShapeHandle, SlideHandle } from './model/deck/handles'
export { getSlides, loadPresentation, readPresentation } from './model/deck/presentation'
export { getSlideShapes } from './model/deck/shape-tree'
export { serializeDocument } from './model/package/xml-serializer'
export { cloneElement } from './model/package/xml-tree'
export { getSlideBackgroundPattern } from './model/shape/backgrounds'
export { getOwnOrStyleEffects, hasEffects } from './model/shape/effects'
export { getOwnFill, getPatternFillEffective, getShapeGradient } from './model/shape/fills'
export { getPictureDuotone } from './model/shape/pictures'
export { getPlaceholderIndex, getShapeXml, isPlaceholder, isTextBox } from './model/shape/shapes'
export { getCellParagraphs, getDeckTableStyles } from './model/table/table-styles'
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
export { inchesToEmu, roundEmu } from './model/values'
export { type ColorToken, checkColorToken, checkTextAlign, parseColorToken } from './model/vocabularies'
export { type RenderOptions, renderSlideToSvg } from './render/slide'
export type { MeasureFont, MeasureText, TextMetrics } from './render/text/records'
