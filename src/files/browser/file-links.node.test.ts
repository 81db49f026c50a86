/*
 * Checks how the text of a link turns into a root, a temporary flag and path steps, and how a line
 * number is cut from behind a file name. Both functions work on plain strings and the tests share
 * no state, so a new case is just one more row.
 */
import { assert, test } from 'vitest'
import { resolveFileLink, withoutLine } from './file-links'

test('a link opens in its project only where it stays inside', () => {
  const app = '/srv/app'
  const cases: [href: string, project: string, root: string, path: string, temporary?: true][] = [
    ['a/../b.md#top', app, app, 'b.md'],
    ['./docs/%E4%B8%AD%20%23.md?raw', `${app}/`, app, 'docs/中 #.md'],
    ['SANDBOX:/srv/app/src\\a.ts', app, app, 'src/a.ts'],
    ['file:///srv/app/a.txt', app, app, 'a.txt'],
    ['C:\\proj\\src\\a.txt', 'c:/Proj', 'c:/Proj', 'src/a.txt'],
    ['../x', app, '/srv', 'x', true],
    ['%2E%2E/x', app, '/srv', 'x', true],
    ['/srv/app-old/a', app, '/srv/app-old', 'a', true],
    ['/srv/APP/a', app, '/srv/APP', 'a', true],
    [app, app, '/srv', 'app', true],
    ['/hosts', '', '/', 'hosts', true],
    ['/', app, '/', '', true],
    ['file:///C:/x/y.txt', app, 'C:/x', 'y.txt', true],
    ['D:\\y.txt', 'C:\\proj', 'D:/', 'y.txt', true],
  ]
  for (const [href, project, root, path, temporary = false] of cases) {
    // A link to the root itself has the path '' and expects no steps, so the empty piece that
    // split leaves is dropped.
    const parts = path.split('/').filter(Boolean)
    assert.deepEqual(resolveFileLink(href, project), { root, temporary, parts }, href)
  }
})

test('a line behind a file is no part of its name, a time of day is', () => {
  const named = ['app/[id]/page.tsx:42', './Dockerfile:3:7', 'C:\\a.ts:42-60', 'file:///srv/mesh.f90:12:30']
  assert.deepEqual(named.map(withoutLine), [
    'app/[id]/page.tsx',
    './Dockerfile',
    'C:\\a.ts',
    'file:///srv/mesh.f90',
  ])
  // In each of the first four a digit stands before the last colons, as the 6 in "T06:20:13", and
  // in "12:30.log" the number isn't at the end.
  for (const name of [
    'a-2025-12-28T06:20:13',
    'a 06:20:13+08:00',
    '日志%209:30',
    'a.log_06:20',
    '12:30.log',
  ]) {
    assert.equal(withoutLine(name), name)
  }
})

test('a link that names no file says why', () => {
  assert.throws(() => resolveFileLink('/../x', '/srv'), '文件链接无效')
  assert.throws(() => resolveFileLink('C:/../x', '/srv'), '文件链接无效')
  assert.throws(() => resolveFileLink('100%.md', '/srv'), '文件链接无效')
  assert.throws(() => resolveFileLink('a.md'), '相对路径需要当前项目目录')
})
