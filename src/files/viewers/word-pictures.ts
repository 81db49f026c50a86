import { convertEmfToSvg } from '../../presentation/render/paint/emf'
import { decodeDocument } from '../readers/decode'

const drawnEverywhere = /^data:image\/(png|jpeg|gif|bmp|webp|svg)/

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
