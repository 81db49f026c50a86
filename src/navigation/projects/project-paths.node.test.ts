/*
 * Checks the path rules with tables of typed input and expected result: how paths are normalized,
 * where a new project will lie, and which folders a consent covers.
 */
import { assert, test } from 'vitest'
import { liesWithin, normalizeProjectPath, projectDestination } from './project-paths'

test('paths of Windows get backslashes, others are only trimmed', () => {
  const cases: [typed: string, path: string, destination: string][] = [
    [' d:/work/x ', 'd:\\work\\x', 'd:\\work\\x\\demo'],
    ['C:\\work\\', 'C:\\work\\', 'C:\\work\\demo'],
    ['\\\\nas/share/a', '\\\\nas\\share\\a', '\\\\nas\\share\\a\\demo'],
    [' /srv/a/ ', '/srv/a/', '/srv/a/demo'],
    ['/', '/', '/demo'],
    [' ', '', ''],
  ]
  for (const [typed, path, destination] of cases) {
    assert.equal(normalizeProjectPath(typed), path)
    assert.equal(projectDestination(typed, ' demo '), destination)
  }
  // A blank name gives no destination, even with a good parent.
  assert.equal(projectDestination('/srv', ' '), '')
})

test('consent covers the confirmed folder and what lies in it, and no neighbour', () => {
  // Both sides are lower-cased and given one closing backslash before they are compared:
  // `c:\database\` doesn't begin with `c:\data\`, while `c:\data\x\` does. An empty root covers
  // nothing.
  const cases: [path: string, root: string, within: boolean][] = [
    ['c:\\data\\x', 'C:\\Data', true],
    ['c:/data/', 'C:\\Data\\', true],
    ['D:\\work', 'D:\\', true],
    ['C:\\Database', 'C:\\Data', false],
    ['C:\\', 'C:\\Data', false],
    ['\\\\nas\\share', '', false],
  ]
  for (const [path, root, within] of cases) assert.equal(liesWithin(path, root), within, `${path} in ${root}`)
})
