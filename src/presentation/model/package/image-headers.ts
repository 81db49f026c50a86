import { decodeUtf8 } from '../../platform'

/** Dots per inch. */
interface ImageDensity {
  x: number
  y: number
}

interface PixelSize {
  width: number
  height: number
}

export type DetectedFormat = 'png' | 'jpeg' | 'gif' | 'bmp' | 'tiff' | 'webp' | 'svg'

function startsWithBytes(bytes: Uint8Array, prefix: ArrayLike<number>): boolean {
  return bytes.length >= prefix.length && Array.from(prefix).every((byte, index) => bytes[index] === byte)
}

const readUint16BE = (bytes: Uint8Array, offset: number) => (bytes[offset]! << 8) | bytes[offset + 1]!
const readUint32BE = (bytes: Uint8Array, offset: number) =>
  readUint16BE(bytes, offset) * 65536 + readUint16BE(bytes, offset + 2)

const ascii = (bytes: Uint8Array, start: number, end: number) =>
  String.fromCharCode(...bytes.subarray(start, end))

const signatures: [format: DetectedFormat, start: number[]][] = [
  ['png', [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]],
  ['jpeg', [0xff, 0xd8, 0xff]],
  ['gif', [0x47, 0x49, 0x46, 0x38]],
  ['bmp', [0x42, 0x4d]],
  ['tiff', [0x49, 0x49, 0x2a, 0x00]],
  ['tiff', [0x4d, 0x4d, 0x00, 0x2a]],
]

export function detectImageFormat(bytes: Uint8Array): DetectedFormat | null {
  const known = signatures.find(([, start]) => startsWithBytes(bytes, start))
  if (known) return known[0]
  if (ascii(bytes, 0, 4) === 'RIFF' && ascii(bytes, 8, 12) === 'WEBP') return 'webp'
  return /<svg[\s>]/.test(decodeUtf8(bytes.subarray(0, 1024))) ? 'svg' : null
}

/** The density that a PNG or JPEG states for itself, or null. */
export function readImageDensity(bytes: Uint8Array): ImageDensity | null {
  const format = detectImageFormat(bytes)
  return format === 'png' ? pngDensity(bytes) : format === 'jpeg' ? jpegDensity(bytes) : null
}

const usable = (x: number, y: number): ImageDensity | null => (x > 0 && y > 0 ? { x, y } : null)

function pngDensity(bytes: Uint8Array): ImageDensity | null {
  for (let at = 8; at + 12 <= bytes.length; ) {
    const length = readUint32BE(bytes, at)
    const type = ascii(bytes, at + 4, at + 8)
    const data = at + 8
    if (data + length + 4 > bytes.length || type === 'IDAT' || type === 'IEND') return null
    if (type === 'pHYs' && length === 9 && bytes[data + 8] === 1) {
      return usable(readUint32BE(bytes, data) * 0.0254, readUint32BE(bytes, data + 4) * 0.0254)
    }
    at = data + length + 4
  }
  return null
}

/** Markers that stand alone, without a length: fill, TEM, restart marks and the start of the image. */
const isBareMarker = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)

function jpegDensity(bytes: Uint8Array): ImageDensity | null {
  for (let at = 2; at + 4 <= bytes.length && bytes[at] === 0xff; ) {
    const marker = bytes[at + 1]!
    if (marker === 0xda || marker === 0xd9) return null
    if (marker === 0xff || isBareMarker(marker)) {
      at += marker === 0xff ? 1 : 2
      continue
    }
    const length = readUint16BE(bytes, at + 2)
    if (length < 2 || at + 2 + length > bytes.length) return null
    if (marker === 0xe0 && length >= 16 && ascii(bytes, at + 4, at + 9) === 'JFIF\0') {
      const factor = bytes[at + 11] === 1 ? 1 : bytes[at + 11] === 2 ? 2.54 : 0
      const density = usable(readUint16BE(bytes, at + 12) * factor, readUint16BE(bytes, at + 14) * factor)
      if (density) return density
    }
    at += 2 + length
  }
  return null
}

/** The size of a PNG or JPEG; other formats are not measured. */
export function imagePixelSize(bytes: Uint8Array): PixelSize | null {
  const format = detectImageFormat(bytes)
  return format === 'png' ? pngPixelSize(bytes) : format === 'jpeg' ? jpegPixelSize(bytes) : null
}

const sized = (width: number, height: number): PixelSize | null =>
  width && height ? { width, height } : null

function pngPixelSize(bytes: Uint8Array): PixelSize | null {
  return bytes.length < 24 ? null : sized(readUint32BE(bytes, 16), readUint32BE(bytes, 20))
}

function jpegPixelSize(bytes: Uint8Array): PixelSize | null {
  for (let at = 2; at + 9 < bytes.length; ) {
    const marker = bytes[at + 1]!
    if (bytes[at] !== 0xff) {
      at++
    } else if (marker === 0xff || marker === 0xd9 || isBareMarker(marker)) {
      at += 2
    } else {
      const length = readUint16BE(bytes, at + 2)
      if (length < 2) return null
      const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
      if (isFrame) return sized(readUint16BE(bytes, at + 7), readUint16BE(bytes, at + 5))
      at += 2 + length
    }
  }
  return null
}
