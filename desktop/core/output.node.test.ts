/*
 * Checks that output cut to its limit can still be replayed, and that a copy stays level with its
 * source.
 */
import { assert, test } from 'vitest'
import { keptOutput, Output } from './output'

test('what is dropped leaves its modes behind, and no cut falls inside a sequence or a character', () => {
  // The limit falls between the two halves of each case.
  const cases: [before: string, after: string, modes: string, begins: string][] = [
    ['\x1b[?1049h\x1b[?1000;1006hab', 'cd', '\x1b[?1049h\x1b[?1000h\x1b[?1006h', 'cd'],
    ['\x1b[?1000h\x1b[?1002l\x1b[?1000l\x1b[?1002h', 'x', '\x1b[?1000l\x1b[?1002h', 'x'],
    ['a\x1b[?10', '49hx', '\x1b[?1049h', 'x'],
    ['a\x1b[38;5', ';12mx', '', 'x'],
    ['\x1b]0;a ti', 'tle\x1b\\x', '', 'x'],
    ['a\ud83d', '\ude00x', '', 'x'],
  ]
  for (const [before, after, modes, begins] of cases) {
    const output = new Output()
    // The whole is `before.length + keptOutput` long, so the cut first falls right after `before`,
    // then moves on past a split sequence or character.
    output.append(before + after.padEnd(keptOutput, '.'))
    const piece = output.after(0)
    assert.deepEqual([piece.modes, piece.text.replaceAll('.', '')], [modes, begins], JSON.stringify(before))
    assert.equal(piece.from + piece.text.length, before.length + keptOutput)
  }
})

test('a copy takes each character once, and the modes of a gap along', () => {
  const [core, page] = [new Output(), new Output()]
  core.append('\x1b[?1hone ')
  page.take(core.after(0))
  core.append('two')
  // The page stands at 9. This piece begins at 6 with `ne two`, so `take` skips three characters.
  page.take(core.after(6)) // a push that a snapshot has overtaken
  assert.equal(page.after(0).text, '\x1b[?1hone two')

  core.append(`\x1b[?1049h${'y'.repeat(3 * keptOutput)}`)
  // The core has dropped more than the 12 characters the page has, so the page jumps the gap and
  // keeps only modes.
  page.take(core.after(page.count))
  assert.equal(page.count, core.count)
  assert.equal(page.after(12).modes, '\x1b[?1h\x1b[?1049h')
})
