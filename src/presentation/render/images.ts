import { nextDefId } from './render-state'
import { attr } from './svg-output'

/** The values of `preserveAspectRatio`: stretched over its place, or whole inside it. */
type ImageFit = 'none' | 'xMidYMid meet'

/** While a slide is drawn: the ids that stand for its images, by their data URIs. */
let slideImages: Record<ImageFit, Map<string, string>> | null = null

const reference = /<use([^>]*?) href="#([^"]+)"([^>]*)\/>/g

/** Draws an image. `place` and `look` are attribute texts with a leading blank. */
export function imageElement(uri: string, place: string, look = '', fit: ImageFit = 'none'): string {
  const ids = slideImages?.[fit]
  if (!ids) return wholeImage(uri, place, look, fit)
  if (!ids.has(uri)) ids.set(uri, nextDefId())
  return `<use${place} href="#${ids.get(uri)}"${look}/>`
}

/**
 * Gives what `draw` makes, with the data of each image in it once. An image that is shown once stands in its place;
 * one that is shown more often becomes a symbol.
 */
export function withSharedImages(draw: () => string): string {
  const images = { none: new Map<string, string>(), 'xMidYMid meet': new Map<string, string>() }
  let markup: string
  slideImages = images
  try {
    markup = draw()
  } finally {
    slideImages = null
  }

  const byId = new Map<string, { uri: string; fit: string; uses: number }>()
  for (const [fit, ids] of Object.entries(images)) {
    for (const [uri, id] of ids) byId.set(id, { uri, fit, uses: 0 })
  }
  if (!byId.size) return markup
  // Counted in the finished markup: effects repeat pieces of it, and some pieces are dropped
  for (const [, , id] of markup.matchAll(reference)) {
    const image = byId.get(id!)
    if (image) image.uses++
  }
  let symbols = ''
  for (const [id, { uri, fit, uses }] of byId) {
    if (uses < 2) continue
    const image = wholeImage(uri, ' width="100%" height="100%"', '', fit)
    symbols += `<symbol${attr('id', id)} overflow="visible">${image}</symbol>`
  }
  const placed = markup.replace(reference, (use, place: string, id: string, look: string) => {
    const image = byId.get(id)
    return image?.uses === 1 ? wholeImage(image.uri, place, look, image.fit) : use
  })
  return symbols ? `<defs>${symbols}</defs>${placed}` : placed
}

function wholeImage(uri: string, place: string, look: string, fit: string): string {
  return `<image${place}${attr('href', uri)}${attr('preserveAspectRatio', fit)}${look}/>`
}
