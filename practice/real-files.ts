import { execFile } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { promisify } from 'node:util'
import type { ProjectRecord } from '../src/shell/types'
import { addSession, type World } from './connector/world'

// Where the practice host touches this computer's own disk.

/** Converts models as a real host does: the built converter in `folder` runs in a job directory of its own. */
export function modelConverter(folder: string): NonNullable<World['convertModel']> {
  return async (source, format) => {
    const job = await mkdtemp(join(tmpdir(), 'vantle-model-'))
    try {
      await writeFile(join(job, 'source'), source)
      await promisify(execFile)(process.execPath, [join(folder, 'remote-step.cjs'), job, format])
      return JSON.parse(await readFile(join(job, 'mesh.json'), 'utf8'))
    } finally {
      await rm(job, { recursive: true, force: true })
    }
  }
}

/** Shows a folder as a project, with a session from which to open it. Its files are only ever read: a save changes the memory. */
export function addFolderProject(world: World, folder: string): ProjectRecord {
  const name = basename(resolve(folder))
  const project = { id: 'practice-files', name, path: `/srv/files/${name}` }
  const add = (real: string, path: string) => {
    world.disk.makeFolder(path)
    for (const entry of readdirSync(real, { withFileTypes: true })) {
      const [from, to] = [join(real, entry.name), `${path}/${entry.name}`]
      if (entry.isDirectory()) add(from, to)
      else if (entry.isFile()) world.disk.write(to, () => readFile(from))
    }
  }
  add(folder, project.path)
  world.projects = [...world.projects, project]
  addSession(world, { id: project.id, project_id: project.id, title: `查看 ${name}` })
  return project
}
