/** What `npm run slides` and the benchmark run in the browser: it draws slides as SVG text. */

import { measureText, slidePicture } from '../src/files/viewers/slide-fonts'
import {
  getSlides,
  loadPresentation,
  type PresentationHandle,
  renderSlideToSvg,
  type SlideHandle,
} from '../src/presentation'

let presentation: PresentationHandle

/** Gives the number of slides. */
export async function openDeck(base64: string): Promise<number> {
  presentation = await loadPresentation(toBytes(base64))
  return getSlides(presentation).length
}

const toBytes = (base64: string) => Uint8Array.from(atob(base64), character => character.charCodeAt(0))

const drawSlide = (slide: SlideHandle) =>
  renderSlideToSvg(presentation, slide, { textLayout: 'svg', measureText })

/** Loads the fonts before anything is timed: finding one takes longer than drawing a slide. */
export function loadFonts(): void {
  const looks = [false, true].flatMap(bold => [false, true].map(italic => ({ bold, italic })))
  for (const family of ['Carlito', 'Caladea', 'Liberation Sans', 'Liberation Serif', 'Liberation Mono']) {
    for (const look of looks) {
      measureText('Aa 中文', { family, sizePx: 24, letterSpacingPx: 0, kerning: true, ...look })
    }
  }
}

/** The milliseconds that a deck takes to open, and each of its slides to be drawn for the first time. */
export async function timeDeck(base64: string): Promise<{ open: number; slides: number[] }> {
  const bytes = toBytes(base64)
  const start = performance.now()
  presentation = await loadPresentation(bytes)
  const slides = getSlides(presentation)
  const open = performance.now() - start
  const times = slides.map(slide => {
    const before = performance.now()
    drawSlide(slide)
    return performance.now() - before
  })
  return { open, slides: times }
}

/** Shows a slide, and beside it the picture to compare it with. */
export async function showSlide(index: number, reference: string | null): Promise<void> {
  const { picture } = await slidePicture(presentation, getSlides(presentation)[index]!)
  const source = URL.createObjectURL(picture)
  const images = [source, ...(reference ? [reference] : [])].map(src => Object.assign(new Image(), { src }))
  document.body.replaceChildren(...images)
  await Promise.all(images.map(image => image.decode()))
}
