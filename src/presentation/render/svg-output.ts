import { type DetectedFormat, detectImageFormat } from '../model/package/image-headers'
import { decodeUtf8 } from '../platform'

export const emuPerPx = 9525
export const pxPerPt = 96 / 72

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

/** A rectangle; EMU or px as its holder says. */
export interface Rect {
  x: number
  y: number
  w: number
  h: number
}

/** The place and size of a rectangle in EMU. */
export function rectAttributes({ x, y, w, h }: Rect): string {
  return (
    attr('x', emuToPx(x)) + attr('y', emuToPx(y)) + attr('width', emuToPx(w)) + attr('height', emuToPx(h))
  )
}

const base64Digits = Uint8Array.from(
  [...'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'],
  digit => digit.charCodeAt(0),
)

/** Works on bytes throughout: a picture has megabytes, and the platform's own function wants them as text. */
function bytesToBase64(bytes: Uint8Array): string {
  const { length } = bytes
  const text = new Uint8Array(Math.ceil(length / 3) * 4).fill(61) // "="
  for (let from = 0, to = 0; from < length; from += 3, to += 4) {
    const three = (bytes[from]! << 16) | ((bytes[from + 1] ?? 0) << 8) | (bytes[from + 2] ?? 0)
    text[to] = base64Digits[three >> 18]!
    text[to + 1] = base64Digits[(three >> 12) & 63]!
    if (from + 1 < length) text[to + 2] = base64Digits[(three >> 6) & 63]!
    if (from + 2 < length) text[to + 3] = base64Digits[three & 63]!
  }
  return decodeUtf8(text)
}

export const imageMimeByFormat: Record<DetectedFormat, string> = {
  png: 'image/png',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  tiff: 'image/tiff',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}

const dataUris = new WeakMap<Uint8Array, string>()

/** The image as a data URI, made once for each byte array. */
export function imageDataUri(bytes: Uint8Array, mime?: string): string {
  let uri = dataUris.get(bytes)
  if (!uri) {
    const type = mime ?? imageMimeByFormat[detectImageFormat(bytes) ?? 'png']
    uri = `data:${type};base64,${bytesToBase64(bytes)}`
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
