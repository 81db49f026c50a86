/*
 * Checks the room rules twice: that the saved table equals what `roomRules` gives now, and that
 * Biome, run with that table, refuses and allows the right imports. For the second, a temporary
 * project gets one small source file per case, Biome lints them all in one run, and each case is
 * looked up in the output by its number.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { assert, test } from 'vitest'
import { roomRules, rooms } from './rooms'

const config = JSON.parse(readFileSync('biome.json', 'utf8'))
const table = readFileSync('biome.rooms.json', 'utf8')

test('the linter holds the rules that the list of rooms gives', () => {
  assert.deepEqual(JSON.parse(table).overrides, roomRules(), 'npm run rooms')
})

test('a room imports from those below it and from no other', () => {
  // Each room first tries the next higher one, as shell does with `../conversation/x`, and must be
  // refused. In the second list `slice(1)` shifts the index, so `rooms[index]` is the next lower
  // room.
  const cases: [room: string, source: string, allowed: boolean][] = [
    ...rooms
      .slice(0, -1)
      .map((room, index): [string, string, boolean] => [room, `../${rooms[index + 1]}/x`, false]),
    ...rooms.slice(1).map((room, index): [string, string, boolean] => [room, `../${rooms[index]}`, true]),
    ['settings', '../presentation/index', false],
    ['files/viewers', '../../presentation/index', true],
    ['files/viewers', '../../settings/theme', false],
    ['presentation', '../shell/store', false],
    ['shell', '../../practice/host', false],
    ['servers', '../../desktop/core/core', false],
    ['../desktop/core', '../../practice/host', false],
    ['../desktop/core', '../../src/shell/bridge', true],
  ]
  const folder = mkdtempSync(join(tmpdir(), 'rooms-'))
  writeFileSync(join(folder, 'biome.json'), JSON.stringify({ ...config, $schema: undefined, vcs: undefined }))
  writeFileSync(join(folder, 'biome.rooms.json'), table)
  for (const [index, [room, source]] of cases.entries()) {
    const file = join(folder, 'src', room, `case${index}.ts`)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, `import { x } from '${source}'\n\nx()\n`)
  }
  const biome = resolve('node_modules/.bin/biome')
  const { stdout, stderr } = spawnSync(biome, ['lint', '--max-diagnostics=none'], {
    cwd: folder,
    encoding: 'utf8',
  })
  rmSync(folder, { recursive: true })
  for (const [index, [room, source, allowed]] of cases.entries()) {
    // The dot after the number keeps case1 from matching case10, and `.*` stays within one line,
    // so the file and the rule must be named together.
    const refused = new RegExp(`case${index}\\.ts.*noRestrictedImports`).test(stdout + stderr)
    assert.equal(refused, !allowed, `${room} imports ${source}`)
  }
})
