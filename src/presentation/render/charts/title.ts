import type { Rect } from '../svg-output'
import { type ChartFrame, margin, pointsToPx, textLook } from './frame'
import type { ChartModel } from './model'
import { drawTextLines, lineHeight, wrapText } from './text-block'

const defaultSizePt = 13

export interface TitleLayout {
  lines: string[]
  /** The height that it takes from the top of the chart, in px. */
  band: number
  draw(frame: ChartFrame): string
}

/** Wraps the title within the frame, of which it leaves at least half to the plot. */
export function layoutTitle(
  { title, titleStyle, titleOverlay }: ChartModel,
  { x, y, w, h }: Rect,
): TitleLayout {
  if (!title) return { lines: [], band: 0, draw: () => '' }
  const size = pointsToPx(titleStyle?.sizePt ?? defaultSizePt)
  const mostLines = Math.floor(h / 2 / (lineHeight * size)) - 1
  const lines = wrapText(title, w - 2 * margin, size, titleStyle?.bold ?? true, mostLines)
  return {
    lines,
    band: titleOverlay ? 0 : Math.round((lines.length + 1) * lineHeight * size),
    draw(frame) {
      const look = textLook(frame.ink, titleStyle, defaultSizePt, '#1F2937', true)
      const attributes = { 'text-anchor': 'middle', 'dominant-baseline': 'middle', ...look }
      return drawTextLines(
        frame,
        x + w / 2,
        titleOverlay ? y + 14 : y + margin + size * 0.7,
        size,
        attributes,
        lines,
      )
    },
  }
}
