/**
 * What the library takes from its surroundings. It runs in a page, in a worker and in Node, so it is compiled
 * without the types of any of them.
 */
interface Platform {
  TextDecoder: new () => { decode(bytes: Uint8Array): string }
  TextEncoder: new () => { encode(text: string): Uint8Array }
  Blob?: new () => Blob
  document?: { createElement(name: 'canvas'): { getContext(kind: '2d'): CanvasText | null } }
  OffscreenCanvas?: new (width: number, height: number) => { getContext(kind: '2d'): CanvasText | null }
}

/** A file that is read later, such as the browser's own `File`. */
export interface Blob {
  arrayBuffer(): Promise<ArrayBuffer>
}

/** The part of a canvas that measures text. */
interface CanvasText {
  font: string
  letterSpacing?: string
  fontKerning?: string
  measureText(text: string): {
    width: number
    fontBoundingBoxAscent?: number
    fontBoundingBoxDescent?: number
    actualBoundingBoxAscent?: number
    actualBoundingBoxDescent?: number
  }
}

const platform = globalThis as unknown as Platform
const decoder = new platform.TextDecoder()
const encoder = new platform.TextEncoder()

/** Malformed bytes become U+FFFD; a byte-order mark at the start is dropped. */
export const decodeUtf8 = (bytes: Uint8Array) => decoder.decode(bytes)
export const encodeUtf8 = (text: string) => encoder.encode(text)

export function isBlob(value: unknown): value is Blob {
  return platform.Blob !== undefined && value instanceof platform.Blob
}

/** A canvas to measure text with, or null where there is none. */
export function createCanvasText(): CanvasText | null {
  if (platform.document) return platform.document.createElement('canvas').getContext('2d')
  return platform.OffscreenCanvas ? new platform.OffscreenCanvas(1, 1).getContext('2d') : null
}
