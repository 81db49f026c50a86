/*
 * Wraps one canvas text context in a function that measures strings. Calls share that context, so
 * font, kerning and letter spacing are all set again before measuring, or the settings of the
 * previous call would carry over.
 */
import { createCanvasText } from '../../platform'
import type { MeasureText } from './records'

/** Measures text as the browser draws it; null where there is no canvas. */
export function createCanvasMeasurer(): MeasureText | null {
  const canvas = createCanvasText()
  if (!canvas) return null
  return (text, { family, sizePx, bold, italic, letterSpacingPx, kerning }) => {
    canvas.font = `${italic ? 'italic' : 'normal'} ${bold ? 'bold' : 'normal'} ${sizePx}px ${family}`
    canvas.fontKerning = kerning ? 'normal' : 'none'
    canvas.letterSpacing = `${letterSpacingPx}px`
    const { width, fontBoundingBoxAscent, fontBoundingBoxDescent } = canvas.measureText(text)
    return {
      widthPx: width,
      ascentPx: fontBoundingBoxAscent,
      descentPx: fontBoundingBoxDescent,
      lineGapPx: 0,
    }
  }
}
