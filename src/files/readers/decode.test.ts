/*
 * Checks that `decodeDocument` gives back exactly the bytes encoded, keeps its limit and heeds an
 * abort.
 */
import { assert, expect, test } from 'vitest'
import { base64 } from '../../../practice/connector/disk/bytes'
import { decodeDocument } from './decode'

const { signal } = new AbortController()

test('the buffer holds the file and nothing else', async () => {
  // 0 to 3 bytes meet each kind of padding; 300,001 make 400,004 characters, hence seven slices
  // and two waits for a frame.
  for (const length of [0, 1, 2, 3, 300_001]) {
    const bytes = Uint8Array.from({ length }, (_, index) => 255 - (index % 251))
    const decoded = await decodeDocument(base64(bytes), signal)
    assert.equal(base64(new Uint8Array(decoded.buffer)), base64(bytes))
  }
})

test('12 MB are taken and no more, and a document that closes meanwhile is not finished', async () => {
  const most = 'A'.repeat(16 * 2 ** 20)
  await expect(decodeDocument(`${most}A`, signal)).rejects.toThrow('文件超过 12 MB 预览上限')

  const closing = new AbortController()
  // The first slice is decoded at once, so the abort falls into the wait before the second.
  const decoding = decodeDocument(most, closing.signal)
  closing.abort()
  await expect(decoding).rejects.toHaveProperty('name', 'AbortError')
})
