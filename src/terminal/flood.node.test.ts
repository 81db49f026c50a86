/*
 * Checks which lines `withoutFlood` cuts from each run between escape characters.
 */
import { assert, test } from 'vitest'
import { withoutFlood } from './flood'

test('of a flood the last lines stay, and every escape sequence', () => {
  // With three kept, a run of six loses 2 and 3: the first stays beside the last three.
  const cases = [
    ['1\r\n2\r\n3\r\n4', '1\r\n2\r\n3\r\n4'],
    ['1\r\n2\r\n3\r\n4\r\n5\r\n6', '1\r\n4\r\n5\r\n6'],
    ['\x1b[31m1\n2\n3\n4\n5\n6\x1b[0m$ ', '\x1b[31m1\n4\n5\n6\x1b[0m$ '],
    ['1\n2\n\x1b[1m3\n4\n\x1b[m5\n6', '1\n2\n\x1b[1m3\n4\n\x1b[m5\n6'],
    ['one long line', 'one long line'],
  ]
  for (const [output, kept] of cases) assert.equal(withoutFlood(output!, 3), kept)
})
