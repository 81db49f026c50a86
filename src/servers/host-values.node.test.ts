/*
 * Checks `binarySize` at its edges: 1023 stays in bytes, a huge size stays in TiB, and negative or
 * non-numeric values give "0 B".
 */
import { assert, test } from 'vitest'
import { binarySize } from './host-values'

test('a size reads in the largest unit that fits, and what is no size reads as none', () => {
  const cases: [value: unknown, text: string][] = [
    [0, '0 B'],
    [1_023, '1023 B'],
    [1_536, '1.5 KiB'],
    [1_024 ** 5, '1024.0 TiB'],
    [-5, '0 B'],
    [undefined, '0 B'],
    ['many', '0 B'],
  ]
  for (const [value, text] of cases) assert.equal(binarySize(value), text)
})
