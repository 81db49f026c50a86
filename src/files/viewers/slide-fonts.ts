import {
  type MeasureFont,
  type MeasureText,
  type PresentationHandle,
  renderSlideToSvg,
  type SlideHandle,
} from '../../presentation'

// A slide needs its fonts twice: in the page, to be measured, and in its own picture, which sees none of the
// page's.

/** The families that slides name, which no phone has, and the packages that bring them. */
const packages: Record<string, string> = {
  Carlito: 'carlito',
  Caladea: 'caladea',
  'Liberation Sans': 'arimo',
  'Liberation Serif': 'tinos',
  'Liberation Mono': 'cousine',
}

const addresses = import.meta.glob<string>(
  '../../../node_modules/@fontsource/{carlito,caladea,arimo,tinos,cousine}/files/*-latin-{400,700}-*.woff2',
  { eager: true, exhaustive: true, query: '?url', import: 'default' },
)

interface Face {
  family: string
  weight: string
  style: string
}

/** The `@font-face` rule of each file that has come. */
const rules = new Map<string, string>()
const canvas = document.createElement('canvas').getContext('2d')!

/** The width alone: a font's own ascent and descent are not those that a deck was laid out with. */
export const measureText: MeasureText = (
  text,
  { family, sizePx, bold, italic, letterSpacingPx, kerning },
) => {
  canvas.font = `${italic ? 'italic' : ''} ${bold ? 'bold' : ''} ${sizePx}px "${family}"`
  canvas.letterSpacing = `${letterSpacingPx}px`
  canvas.fontKerning = kerning ? 'normal' : 'none'
  return { widthPx: canvas.measureText(text).width }
}

/** A slide as an SVG picture that carries its fonts, and its words. A font that can't be fetched is done without. */
export async function slidePicture(presentation: PresentationHandle, slide: SlideHandle) {
  const faces = new Map<string, Face>()
  const draw = () =>
    renderSlideToSvg(presentation, slide, {
      textLayout: 'svg',
      measureText(text, font) {
        if (font.family in packages) faces.set(...fileOf(font))
        return measureText(text, font)
      },
    })

  // Only drawing tells which faces a slide needs.
  let svg = draw()
  const missing = [...faces].filter(([file]) => !rules.has(file))
  if (missing.length) {
    await Promise.allSettled(missing.map(([file, face]) => loadFace(file, face)))
    svg = draw()
  }
  const style = `<style>${[...faces.keys()].map(file => rules.get(file) ?? '').join('')}</style>`
  const picture = new Blob([svg.replace(/<svg\b[^>]*>/, root => root + style)], { type: 'image/svg+xml' })
  return { picture, words: wordsOf(svg) }
}

/** The lines of a slide. Its pictures, which can be large, are not parsed for them. */
function wordsOf(svg: string): string {
  const lines = svg.match(/<text\b.*?<\/text>/gs) ?? []
  return new DOMParser().parseFromString(lines.join('\n'), 'text/html').body.textContent
}

function fileOf({ family, bold, italic }: MeasureFont): [file: string, face: Face] {
  const [name, weight, style] = [packages[family], bold ? '700' : '400', italic ? 'italic' : 'normal']
  const file = `../../../node_modules/@fontsource/${name}/files/${name}-latin-${weight}-${style}.woff2`
  return [file, { family, weight, style }]
}

async function loadFace(file: string, { family, weight, style }: Face): Promise<void> {
  const response = await fetch(addresses[file]!, { signal: AbortSignal.timeout(8_000) })
  const bytes = new Uint8Array(await response.arrayBuffer())
  document.fonts.add(await new FontFace(family, bytes, { weight, style }).load())
  const binary = Array.from(bytes, byte => String.fromCharCode(byte)).join('')
  const source = `data:font/woff2;base64,${btoa(binary)}`
  rules.set(
    file,
    `@font-face{font-family:"${family}";font-weight:${weight};font-style:${style};src:url(${source})}`,
  )
}
