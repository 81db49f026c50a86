export function base64(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += 8_192) {
    text += String.fromCharCode(...bytes.subarray(start, start + 8_192))
  }
  return btoa(text)
}

const crcTable = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1
  return value
})

export function crc32(bytes: Uint8Array): number {
  let value = ~0
  for (const byte of bytes) value = crcTable[(value ^ byte) & 0xff]! ^ (value >>> 8)
  return ~value >>> 0
}

interface NodeProcess {
  getBuiltinModule?(name: 'node:fs'): { readFileSync(file: URL): Uint8Array }
}

/** A file of this project or of its packages, by its path from the project's folder: under Node and in a test's page. */
export async function projectFile(path: string): Promise<Uint8Array> {
  const here = import.meta.url
  const address = new URL(`../../../${path}`, here)
  const files = (globalThis as { process?: NodeProcess }).process?.getBuiltinModule?.('node:fs')
  return new Uint8Array(files ? files.readFileSync(address) : await (await fetch(address)).arrayBuffer())
}
