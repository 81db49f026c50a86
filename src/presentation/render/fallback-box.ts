import { attr, emuPerPx, emuToPx, escapeSvgAttr, formatPx, type Rect, rectAttributes } from './svg-output'

/** The dashed box that stands for what we can't draw. `box` is in EMU, `transform` and `text` are markup. */
export function fallbackBox(
  kind: 'chart' | 'graphicFrame' | 'image' | 'text',
  label: string,
  box: Rect,
  transform: string,
  text = '',
): string {
  const { x, y, w, h } = box
  const fill = kind === 'image' ? '#F3F4F6' : '#F9FAFB'
  return (
    `<g data-pptx-fallback="${kind}"${transform}>` +
    `<rect${rectAttributes(box)} fill="${fill}" stroke="#9CA3AF" stroke-width="1.00" stroke-dasharray="5.25,3.15"/>` +
    `${fallbackLabel(x, y, w, h, label)}${text}</g>`
  )
}

/** A label in the middle of a box given in EMU, small enough for it: what lies beside the box stays readable. */
function fallbackLabel(x: number, y: number, w: number, h: number, label: string): string {
  const text = escapeSvgAttr(label)
  const centre = attr('x', emuToPx(x + w / 2)) + attr('y', emuToPx(y + h / 2))
  const size = Math.min(17.33, w / emuPerPx / (0.6 * label.length))
  return (
    `<title>${text}</title><text${centre} text-anchor="middle" dominant-baseline="middle" ` +
    `font-family="sans-serif" font-weight="600"${attr('font-size', formatPx(size))} fill="#374151">${text}</text>`
  )
}
