/** The half of `npm run slides` that runs in the browser: it draws slides as the app does. */

import {
  getSlides,
  loadPresentation,
  type MeasureText,
  type PresentationHandle,
  renderSlideToSvg,
} from '../src/presentation'

const canvas = document.createElement('canvas').getContext('2d')!

const measureText: MeasureText = (text, { family, sizePx, bold, italic, letterSpacingPx, kerning }) => {
  canvas.font = `${italic ? 'italic' : ''} ${bold ? 'bold' : ''} ${sizePx}px "${family}"`
  canvas.letterSpacing = `${letterSpacingPx}px`
  canvas.fontKerning = kerning ? 'normal' : 'none'
  return { widthPx: canvas.measureText(text).width }
}

let presentation: PresentationHandle

/** Gives the number of slides. */
export async function openDeck(base64: string): Promise<number> {
  presentation = await loadPresentation(Uint8Array.from(atob(base64), character => character.charCodeAt(0)))
  return getSlides(presentation).length
}

/** Shows a slide, and beside it the picture to compare it with. */
export async function showSlide(index: number, reference: string | null): Promise<void> {
  const svg = renderSlideToSvg(presentation, getSlides(presentation)[index]!, {
    textLayout: 'svg',
    measureText,
  })
  const source = URL.createObjectURL(new Blob([svg], { type: 'image/svg+xml' }))
  const images = [source, ...(reference ? [reference] : [])].map(src => Object.assign(new Image(), { src }))
  document.body.replaceChildren(...images)
  await Promise.all(images.map(image => image.decode()))
}
