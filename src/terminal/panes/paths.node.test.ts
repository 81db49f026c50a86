/*
 * Checks pasted paths against a real shell, and names against the rule for a single entry.
 */
import { execFileSync } from 'node:child_process'
import { assert, test } from 'vitest'
import { isEntryName, pastedPath } from './paths'

/**
 * Takes off the marks of a bracketed paste, which a shell run with -c would read as text.
 */
const inside = (paste: string) => paste.slice('\x1b[200~'.length, -'\x1b[201~'.length)

test('a shell reads a pasted path as one word, whatever its name holds', () => {
  for (const path of ['/a;echo b', "/it's", '/a b', '/$(id)', '/`id`', '/*', '/a\\', '/"会议"&']) {
    const word = inside(pastedPath(path, false))
    // printf repeats its pattern for each argument, so a path split in two would print two pairs
    // of brackets.
    assert.equal(execFileSync('sh', ['-c', `printf '<%s>' ${word}`], { encoding: 'utf8' }), `<${path}>`)
  }
  assert.equal(pastedPath('/会议/a-1.txt', false), '\x1b[200~/会议/a-1.txt\x1b[201~')
  // Without its escape character the end mark is plain text, and without the line break nothing
  // runs.
  assert.equal(inside(pastedPath('/a\x1b[201~\nreboot', false)), "'/a[201~reboot'")
  assert.equal(inside(pastedPath('/C:/Program Files', true)), '/C:/Program Files')
})

test('a name stands for one entry of its folder', () => {
  assert.isEmpty(['', '.', '..', 'a/b', 'a\\b', 'a\tb'].filter(isEntryName))
  assert.isTrue([' a', '...', '会议 记录'].every(isEntryName))
})
