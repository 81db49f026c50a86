/*
 * Checks what is kept on disk with real files in temporary folders: what gets written, what a
 * damaged file leads to, and who may hold a folder. Each `start` builds another core on the same
 * two folders, so it works as a restart that knows only what the disk holds. The last test calls
 * `claimData` itself and keeps the locks in its own process, where a second claim is already
 * refused.
 */
import { createHash } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { assert, expect, onTestFinished, test, vi } from 'vitest'
import { corePage } from '../../practice/harness/core-page'
import { profileOf } from '../../practice/machine/seed'
import { createCore } from '../core/core'
import { desktopApp } from './app'
import { claimData } from './data-lock'
import { nodePlatform } from './platform'

function computer() {
  const root = mkdtempSync(join(tmpdir(), 'vantle-data-'))
  const folders = { data: join(root, 'data'), key: join(root, 'key') }
  onTestFinished(() => rmSync(root, { recursive: true }))
  const start = () =>
    createCore(nodePlatform(folders), desktopApp(folders, '1', '1'), [profileOf({ id: 'practice' })])
  return { root, folders, start }
}

test('a practice server leaves only its being active, and a real secret needs the key that lies apart', async () => {
  const { root, folders, start } = computer()
  const core = start()
  const page = corePage(core)
  await page.save({ id: 'practice', name: '改过', password: 'made-up' })
  await page.call('profiles', 'activate', { id: 'practice' })
  core.block('shareToken', ['practice', 'share', 'set', 'made-up'])
  // `seal` creates the key before it encrypts for the first time, so the missing `key` folder
  // shows that nothing has been sealed so far.
  assert.sameMembers(readdirSync(root, { recursive: true, encoding: 'utf8' }), [
    'data',
    'data/active-server.json',
  ])

  const id = await page.save({ host: '127.0.0.1', password: 'hunter2' })
  core.block('shareToken', [id, 'share', 'set', 'guest-token'])
  assert.notMatch(readFileSync(join(folders.data, 'servers.json'), 'utf8'), /hunter2|guest-token|made-up/)
  assert.equal(start().block('shareToken', [id, 'share', 'get', '']).value, 'guest-token')

  // A core that has used the key keeps it in memory. Only a fresh one has to read the file, and
  // fails.
  rmSync(folders.key, { recursive: true })
  await expect(corePage(start()).call('sshConnect', id, 80, 24)).rejects.toThrow('重新填写')
})

test('a damaged file is named and never overwritten', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => told.mockRestore())
  // The first text breaks off and fails in `JSON.parse`; the other two parse, and are turned down
  // by the check of their shape. Either way the name counts as damaged, and `write` refuses it.
  for (const content of ['[{"id":', '{"servers":[]}', '[null]']) {
    const { folders, start } = computer()
    const file = join(folders.data, 'servers.json')
    mkdirSync(folders.data)
    writeFileSync(file, content)
    const page = corePage(start())
    assert.include(told.mock.lastCall?.[0], file)
    await expect(page.save({ host: 'example.org' })).rejects.toThrow(file)
    assert.lengthOf((await page.call('profiles', 'list', {})).profiles, 1)
    assert.equal(readFileSync(file, 'utf8'), content)
  }
})

test('the data belong to one process, by whatever name it has found them, and a copy of them to another', async () => {
  const { root, folders } = computer()
  const claim = (name: string, port: number) => claimData({ ...folders, data: join(root, name) }, port)
  mkdirSync(folders.data)
  chmodSync(folders.data, 0o755)
  symlinkSync(folders.data, join(root, 'link'))
  await claim('data', 101)
  for (const name of ['data', 'link']) await expect(claim(name, 102)).rejects.toThrow('端口是 101')
  await expect(claim('data/port/below a file', 102)).rejects.toThrow('VANTLE_HOME')
  cpSync(folders.data, join(root, 'copy'), { recursive: true })
  await claim('copy', 103)
  if (process.platform === 'linux') {
    // The hash has 43 characters and is padded to 107. With the zero byte in front, shown here as
    // `@`, that fills the 108 bytes Linux has for such a name.
    assert.match(readFileSync('/proc/net/unix', 'utf8'), /@[\w-]{107}\n/, 'no version of Node pads the name')
    // Only the short name is held here: the claim gets the padded one and then fails on this.
    const formerName = createHash('sha256').update(realpathSync(root)).digest('base64url')
    const formerVersion = createServer().listen(`\0${formerName}`)
    onTestFinished(() => void formerVersion.close())
    await expect(claim('.', 104)).rejects.toThrow('已在运行')
  }
  assert.equal(statSync(folders.data).mode & 0o777, 0o755, "a folder of the user's own keeps its rights")
})
