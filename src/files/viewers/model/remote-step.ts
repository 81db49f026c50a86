import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { importMeshes, loadImporter } from './mesh-import'

// A program for the host: `node remote-step.cjs <job directory> <format>` turns the directory's "source" into
// "mesh.json". It prints nothing; its exit status is 0 or 1.

const mostBytes = 12 * 2 ** 20

async function convert(job = '', format = ''): Promise<void> {
  const importer = await loadImporter(join(import.meta.dirname, 'occt-import-js.wasm'))
  const text = JSON.stringify(importMeshes(importer, readFileSync(join(job, 'source')), format))
  if (Buffer.byteLength(text) > mostBytes) throw new Error('The meshes are too large to be sent')
  // Whoever watches the directory sees the whole file or none.
  writeFileSync(join(job, 'mesh.tmp'), text)
  renameSync(join(job, 'mesh.tmp'), join(job, 'mesh.json'))
}

convert(process.argv[2], process.argv[3]).catch(() => process.exit(1))
