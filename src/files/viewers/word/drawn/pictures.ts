import { convertEmfToSvg } from '../../../../presentation/render/paint/emf'
import { decodeDocument } from '../../../readers/decode'

const drawnEverywhere = /^data:image\/(png|jpeg|gif|bmp|webp|svg)/

/** Lets a picture wider than the page shrink as a whole. The renderer fixes its size, and that of the box around it. */
export function fitPictures(body: HTMLElement): void {
  for (const { style, parentElement } of body.querySelectorAll('img')) {
    const [width, height] = [Number.parseFloat(style.width), Number.parseFloat(style.height)]
    if (!width || !height) continue
    Object.assign(style, { maxWidth: '100%', height: 'auto', aspectRatio: `${width} / ${height}` })
    // Without lines of its own the box ends where its picture does.
    Object.assign(parentElement!.style, { maxWidth: '100%', height: 'auto', lineHeight: '0' })
    placeCropped(style)
  }
}

/** The renderer enlarges what is left of a cropped picture about its middle, and so out of its box. */
function placeCropped(style: CSSStyleDeclaration): void {
  const [top = 0, right = 0, bottom = 0, left = 0] = (style.clipPath.match(/[\d.]+/g) ?? []).map(Number)
  if (!style.transform.startsWith('scale')) return
  const origin = (before: number, after: number) => `${(100 * before) / (before + after || 1)}%`
  style.transformOrigin = `${origin(left, 100 - right)} ${origin(top, 100 - bottom)}`
}

/**
 * Documents hold metafiles, which no browser draws, and pictures that lie elsewhere. A metafile of plain shapes
 * is redrawn; for the others a note keeps the place.
 */
export async function mendPictures(body: HTMLElement, signal: AbortSignal): Promise<void> {
  for (const picture of body.querySelectorAll('img')) {
    if (drawnEverywhere.test(picture.src)) continue
    if (picture.src.startsWith('data:') && (await redraw(picture, signal))) continue
    const note = document.createElement('span')
    note.className = 'missing-picture'
    note.style.cssText = picture.style.cssText
    note.textContent = '图片无法预览'
    picture.replaceWith(note)
  }
}

/** False for a picture that stays unreadable. One under a wrong type may be readable as it is. */
async function redraw(picture: HTMLImageElement, signal: AbortSignal): Promise<boolean> {
  try {
    await picture.decode()
    return true
  } catch {
    const bytes = await decodeDocument(picture.src.split(',')[1], signal).catch(() => undefined)
    const svg = bytes && convertEmfToSvg(bytes)
    if (svg) picture.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
    return Boolean(svg)
  }
}
