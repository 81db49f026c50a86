import './pdf/browser-gaps'
import {
  GlobalWorkerOptions,
  getDocument,
  PasswordResponses,
  type PDFPageProxy,
  type RenderTask,
} from 'pdfjs-dist/legacy/build/pdf.mjs'
import { pageScale } from './pdf/page-scale'
import worker from './pdf/pdf.worker?worker&url'

export interface PdfDocument {
  pageCount: number
  /** Puts a page in the place of the one that is shown. A later call takes over, and this one gives false. */
  show(number: number, zoom: number): Promise<boolean>
}

/** The file is protected: `unlock` takes a password. After a wrong one the question comes again. */
type AskPassword = (unlock: (password: string) => void, wasWrong: boolean) => void

/** Opens a PDF whose pages will stand in `area`. The signal ends its worker and gives its canvas back. */
export async function openPdf(
  bytes: Uint8Array,
  area: HTMLElement,
  askPassword: AskPassword,
  signal: AbortSignal,
): Promise<PdfDocument> {
  GlobalWorkerOptions.workerSrc = worker
  const folders = new URL(import.meta.env.DEV ? '/pdf/' : './pdf/', import.meta.url).href
  const loading = getDocument({
    data: bytes,
    enableXfa: false,
    cMapUrl: `${folders}cmaps/`,
    cMapPacked: true,
    standardFontDataUrl: `${folders}standard_fonts/`,
    wasmUrl: `${folders}wasm/`,
    iccUrl: `${folders}iccs/`,
  })
  loading.onPassword = (unlock: (password: string) => void, reason: number) =>
    askPassword(unlock, reason === PasswordResponses.INCORRECT_PASSWORD)

  let version = 0
  let rendering: RenderTask | undefined
  let shownNumber = 0
  signal.addEventListener('abort', () => {
    version++
    rendering?.cancel()
    loading.destroy().catch(() => {}) // nobody is left to tell
    replaceCanvas(area)
  })
  const pdf = await loading.promise

  async function show(number: number, zoom: number): Promise<boolean> {
    const own = ++version
    rendering?.cancel()
    try {
      const page = await pdf.getPage(number)
      if (own !== version) return false
      const size = pageScale(page.getViewport({ scale: 1 }), area.clientWidth, zoom, devicePixelRatio)
      const canvas = Object.assign(document.createElement('canvas'), size.canvas)
      Object.assign(canvas, { role: 'group', ariaLabel: `第 ${number} 页` })
      Object.assign(canvas.style, { width: `${size.shown.width}px`, height: `${size.shown.height}px` })
      const keepPlace = holdPlace(area)
      replaceCanvas(area, canvas)
      keepPlace()
      if (number !== shownNumber) area.scrollTop = 0
      shownNumber = number

      rendering = page.render({
        canvas,
        viewport: page.getViewport({ scale: size.scale }),
        transform: size.ratio === 1 ? undefined : [size.ratio, 0, 0, size.ratio, 0, 0],
      })
      await rendering.promise
      if (own === version) void addText(canvas, page).finally(() => own === version && page.cleanup())
    } catch (error) {
      if (own !== version) return false
      if (number !== shownNumber) replaceCanvas(area) // another page must not stand under this number
      throw error
    }
    return own === version
  }

  return { pageCount: pdf.numPages, show }
}

/** What a page says stands inside its canvas, for screen readers. Nobody waits for it, or misses it in a scan. */
async function addText(canvas: HTMLCanvasElement, page: PDFPageProxy): Promise<void> {
  const content = await page.getTextContent().catch(() => null)
  const words = content?.items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
  canvas.textContent = words?.join('') ?? ''
}

/** A canvas that is merely dropped keeps its memory for a long time. */
function replaceCanvas(area: HTMLElement, ...next: HTMLCanvasElement[]): void {
  for (const canvas of area.querySelectorAll('canvas')) Object.assign(canvas, { width: 0, height: 0 })
  area.replaceChildren(...next)
}

/** What is at the top of the view, in the middle, stays there while the page changes its size. */
function holdPlace(area: HTMLElement): () => void {
  const across = (area.scrollLeft + area.clientWidth / 2) / area.scrollWidth
  const down = area.scrollTop / area.scrollHeight
  return () => area.scrollTo(across * area.scrollWidth - area.clientWidth / 2, down * area.scrollHeight)
}
