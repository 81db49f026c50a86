import { binaryToBase64 } from '../platform'

const emuPerPx = 9525
export const pxPerEmu = 1 / emuPerPx

export const defaultSlideSize = { width: 12192000, height: 6858000 }

/** Lengths of the output have two decimals. */
export const formatPx = (px: number) => px.toFixed(2)
export const emuToPx = (emu: number) => formatPx(emu / emuPerPx)

/** The shorter form of the text engine: at most two decimals. */
export const formatCoord = (px: number) => String(Math.round(px * 100) / 100)

const plain = /^[\t\n\r !#-%(-;=?-~]*$/
const notXml = /[^\t\n\r\u{20}-\u{D7FF}\u{E000}-\u{FFFD}\u{10000}-\u{10FFFF}]/gu

/** Escapes text content. One character that XML forbids would make the whole picture unreadable, so these go. */
export function escapeSvgText(value: string): string {
  if (plain.test(value)) return value
  return value
    .replace(notXml, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}

export function escapeSvgAttr(value: string): string {
  return escapeSvgText(value).replaceAll("'", '&apos;')
}

/** One attribute with the blank before it. Every attribute value is written by this function. */
export function attr(name: string, value: string | number): string {
  return ` ${name}="${typeof value === 'number' ? value : escapeSvgAttr(value)}"`
}

export function bytesToBase64(bytes: Uint8Array): string {
  let binary = ''
  for (let start = 0; start < bytes.length; start += 32768) {
    binary += String.fromCharCode(...bytes.subarray(start, start + 32768))
  }
  return binaryToBase64(binary)
}

export type ImageFormat = 'png' | 'jpeg' | 'gif' | 'bmp' | 'tiff' | 'webp' | 'svg'

export const imageMimeByFormat: Record<ImageFormat, string> = {
  png: 'image/png',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  tiff: 'image/tiff',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

const signatures: [format: ImageFormat, start: string][] = [
  ['png', '\x89PNG'],
  ['jpeg', '\xff\xd8\xff'],
  ['gif', 'GIF'],
  ['bmp', 'BM'],
]

/** The format of an image that browsers can show, or nothing. */
export function sniffImageFormat(bytes: Uint8Array): ImageFormat | undefined {
  if (bytes.length < 4) return undefined
  const head = String.fromCharCode(...bytes.subarray(0, 12))
  if (head.startsWith('RIFF') && head.endsWith('WEBP')) return 'webp'
  return signatures.find(([, start]) => head.startsWith(start))?.[0]
}

const dataUris = new WeakMap<Uint8Array, string>()

/** The image as a data URI, made once for each byte array. */
export function imageDataUri(
  bytes: Uint8Array,
  mime = imageMimeByFormat[sniffImageFormat(bytes) ?? 'png'],
): string {
  let uri = dataUris.get(bytes)
  if (!uri) {
    uri = `data:${mime};base64,${bytesToBase64(bytes)}`
    dataUris.set(bytes, uri)
  }
  return uri
}

/** Colours come with or without "#", and sometimes with an alpha byte in front. */
export function normalizeHexColor(color: string): string {
  if (/^[\da-f]{6}$/i.test(color)) return `#${color}`
  if (/^[\da-f]{8}$/i.test(color)) return `#${color.slice(2)}`
  return color
}

/** The preset dashes as dash arrays in units of the line's width. */
export const presetDashArrays: ReadonlyMap<string, readonly number[]> = new Map([
  ['dot', [1, 3]],
  ['dash', [4, 3]],
  ['lgDash', [8, 3]],
  ['dashDot', [4, 3, 1, 3]],
  ['lgDashDot', [8, 3, 1, 3]],
  ['lgDashDotDot', [8, 3, 1, 3, 1, 3]],
  ['sysDash', [3, 1]],
  ['sysDot', [1, 1]],
  ['sysDashDot', [3, 1, 1, 1]],
  ['sysDashDotDot', [3, 1, 1, 1, 1, 1]],
])
