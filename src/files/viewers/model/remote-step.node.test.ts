/*
 * Builds the converter into a temporary folder and runs it as a separate Node process, once for
 * each sample. The exit status, the output and the files left in the job directory together show
 * whether it kept its contract.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { assert, onTestFinished, test } from 'vitest'
import { cadFile } from '../../../../practice/connector/disk/samples/models'
import { buildConverter } from '../../../../scripts/viewer-files'
import { trianglesOf } from './mesh-limit'

test('the built converter runs by itself, says nothing, and leaves whole meshes or none', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'converter-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  await buildConverter(join(folder, 'viewers'))

  const cases: [format: string, source: Uint8Array | string, converts: boolean][] = [
    ['stp', await cadFile('cube-10x10mm/Cube 10x10.stp'), true],
    ['igs', await cadFile('cube-10x10mm/Cube 10x10.igs'), true],
    ['step', '不是模型', false],
  ]
  for (const [format, source, converts] of cases) {
    const job = mkdtempSync(join(folder, 'job-'))
    writeFileSync(join(job, 'source'), source)
    const program = join(folder, 'viewers/remote-step.cjs')
    const { status, stdout, stderr } = spawnSync(process.execPath, [program, job, format], {
      encoding: 'utf8',
    })

    // Joining both streams checks in one comparison that neither received anything.
    assert.deepEqual([status, stdout + stderr], [converts ? 0 : 1, ''], format)
    // `mesh.tmp` must be gone after a success, and a failure leaves the source alone.
    assert.deepEqual(readdirSync(job), converts ? ['mesh.json', 'source'] : ['source'])
    // A cube has six square faces of two triangles each, hence 12.
    if (converts) assert.equal(trianglesOf(JSON.parse(readFileSync(join(job, 'mesh.json'), 'utf8'))), 12)
  }
})
