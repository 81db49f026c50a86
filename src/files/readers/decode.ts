/** Characters of Base64: 12 MiB of bytes. */
const longest = 16 * 2 ** 20
/** A multiple of four, so that each slice decodes by itself. */
const sliceLength = 65_536
const slicesInAFrame = 4

/** The bytes of a document, in a buffer that holds nothing else. The screen goes on drawing meanwhile. */
export async function decodeDocument(base64: unknown, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  if (typeof base64 !== 'string' || base64.length > longest) throw new Error('文件超过 12 MB 预览上限')
  const padding = base64.endsWith('==') ? 2 : Number(base64.endsWith('='))
  const bytes = new Uint8Array(Math.floor(((base64.length - padding) * 3) / 4))
  let written = 0
  for (let slice = 0; slice * sliceLength < base64.length; slice++) {
    if (slice % slicesInAFrame === 1) await new Promise(requestAnimationFrame)
    signal.throwIfAborted()
    written += decodeInto(
      bytes.subarray(written),
      base64.slice(slice * sliceLength, (slice + 1) * sliceLength),
    )
  }
  return written < bytes.length ? bytes.slice(0, written) : bytes // white space takes room and gives nothing
}

/** Gives the number of bytes. */
function decodeInto(target: Uint8Array, slice: string): number {
  const decoded = atob(slice)
  for (let index = 0; index < decoded.length; index++) target[index] = decoded.charCodeAt(index)
  return decoded.length
}
