import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { assert, test } from 'vitest'
import { roomRules, rooms } from './rooms'

/** What the linter says of an import, as if it stood in the given file. */
function lint(file: string, source: string): Promise<string> {
  return new Promise(resolve => {
    const biome = spawn('node_modules/.bin/biome', ['lint', `--stdin-file-path=${file}`])
    let output = ''
    for (const stream of [biome.stdout, biome.stderr]) stream.on('data', text => (output += text))
    biome.on('close', () => resolve(output))
    biome.stdin.end(`import { x } from '${source}'\nx()\n`)
  })
}

test('the linter holds the rules that the list of rooms gives', () => {
  assert.deepEqual(JSON.parse(readFileSync('biome.json', 'utf8')).overrides, roomRules(), 'npm run rooms')
})

test('a room imports from those below it and from no other', async () => {
  const cases: [file: string, source: string, allowed: boolean][] = [
    ...rooms
      .slice(0, -1)
      .map((room, index): [string, string, boolean] => [room, `../${rooms[index + 1]}/x`, false]),
    ...rooms.slice(1).map((room, index): [string, string, boolean] => [room, `../${rooms[index]}`, true]),
    ['settings', '../presentation/index', false],
    ['files/viewers', '../../presentation/index', true],
    ['files/viewers', '../../settings/theme', false],
    ['presentation', '../shell/store', false],
    ['shell', '../../practice/host', false],
  ]
  const seen = await Promise.all(cases.map(([room, source]) => lint(`src/${room}/x.ts`, source)))
  for (const [index, [room, source, allowed]] of cases.entries()) {
    assert.equal(!seen[index]?.includes('noRestrictedImports'), allowed, `${room} imports ${source}`)
  }
})
