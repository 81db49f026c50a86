interface Size {
  width: number
  height: number
}

/**
 * How a page is drawn. `shown` is in CSS pixels, `canvas` in real ones, and `ratio` leads from one to the
 * other.
 */
export interface PageScale {
  scale: number
  ratio: number
  shown: Size
  canvas: Size
}

const margins = 24
/** A phone gives up on larger canvases. */
const mostPixels = 8_000_000
const longestSide = 8_192

/** At zoom 1 a page fits the width of its area. */
export function pageScale(page: Size, areaWidth: number, zoom: number, deviceRatio: number): PageScale {
  const width = Math.min(1_200, Math.max(240, areaWidth - margins)) * zoom
  const scale = width / page.width
  const height = page.height * scale
  const ratio = Math.min(
    deviceRatio || 1,
    2,
    Math.sqrt(mostPixels / (width * height)),
    longestSide / Math.max(width, height),
  )
  const pixels = (length: number) => Math.max(1, Math.floor(length * ratio))
  return { scale, ratio, shown: { width, height }, canvas: { width: pixels(width), height: pixels(height) } }
}
