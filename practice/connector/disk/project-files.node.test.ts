/*
 * Sends requests through a practice host's `handle` and checks the replies, then reads the files
 * below /srv straight from such a host's disk.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../host'

test('no path leads out of its project, and a save of an old revision changes nothing', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const ask = (method: string, path: string, body?: object) => host.handle({ method, path, body })
  // The first two paths leave the project once `..` is resolved; deploy.key lies inside but is
  // marked forbidden; and 'old' can't equal a revision, which has the form length-checksum.
  const refused: [call: string, body: object | undefined, status: number][] = [
    ['GET /projects/p1/files?path=../billing/README.md', undefined, 403],
    ['GET /projects/p1/files/download?path=../../../etc/hosts', undefined, 403],
    ['GET /projects/p1/files?path=deploy.key', undefined, 403],
    ['POST /sessions/s1/linked-file', { href: '/etc/hosts' }, 403],
    ['PUT /projects/p1/files', { path: '.gitignore', content: '', revision: 'old' }, 409],
  ]
  for (const [call, body, status] of refused) {
    const [method = '', path = ''] = call.split(' ')
    assert.equal((await ask(method, path, body)).status, status, call)
  }

  const { body } = await ask('GET', '/projects/p1/files/download?path=.gitignore')
  assert.equal(new TextDecoder().decode(body as Uint8Array), 'node_modules/\ndist/\n')
})

test('every file of the tree can be made', async () => {
  const { disk } = startHost({ sessions: [] }).world
  // Folders end in a slash and have no bytes to read; a forbidden file would make `read` throw.
  const files = disk.walk('/srv').filter(path => !path.endsWith('/') && !disk.find(`/srv/${path}`)?.forbidden)
  const empty = []
  for (const path of files) if (!(await disk.read(`/srv/${path}`)).length) empty.push(path)
  // Any further empty file below /srv fails here.
  assert.deepEqual(empty, ['apps/acme-web/damaged/零件.stl'])
}, 60_000)
