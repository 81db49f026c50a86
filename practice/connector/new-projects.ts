/*
 * Lets the user browse for a parent folder and creates projects in it. `allowedFolder` turns a
 * written path into a place on the disk or refuses it, and `asWritten` turns places back, so
 * answers show drive paths in Windows form.
 */
import type { ServerDirectoryPage } from '../../src/shell/types'
import { isInside, normalPath } from './disk/disk'
import { directoryPage, isRegistered } from './files'
import { type Answers, Refusal, type World } from './world'

// New projects, and the folders that they may lie in: the registered ones, and with consent a Windows drive.

const drive = 'D:\\'
/** Where the host's disk has that drive. */
const mount = '/mnt/d'

export const newProjectAnswers: Answers = {
  'GET /project-directories': (world, { query }): ServerDirectoryPage => {
    const path = query.get('path') ?? ''
    const offset = Number(query.get('offset') ?? 0)
    // The top level lists the drive beside the registered roots; consent is asked for only on
    // opening it.
    if (!path) {
      const roots = directoryPage(world, '', offset)
      return { ...roots, entries: [...roots.entries, { name: drive, path: drive }] }
    }
    const found = directoryPage(world, allowedFolder(world, path, query.get('confirmed_root')), offset)
    // The drive's own parent is the empty path, which leads back to the top level.
    return {
      ...found,
      path: asWritten(found.path),
      parent: found.path === mount ? '' : asWritten(found.parent ?? ''),
      entries: found.entries.map(({ name, path }) => ({ name, path: asWritten(path) })),
    }
  },

  'POST /projects': (world, { body }) => {
    const { name, agent, parent_path, confirmed_parent_path } = body
    // Slashes, "." and ".." are refused, so the project lies directly in the chosen folder.
    if (!name || /[\\/]|^\.\.?$/.test(name)) throw new Refusal(400, '项目名称不能包含斜杠')
    if (world.projects.some(project => project.name === name)) throw new Refusal(409, '已有同名项目')
    const folder = `${allowedFolder(world, parent_path, confirmed_parent_path)}/${name}`
    // Something already there under that name is kept, and the project points to it.
    if (!world.disk.find(folder)) world.disk.makeFolder(folder)
    const project = { id: world.id('project'), name, path: asWritten(folder), agent }
    world.projects = [...world.projects, project]
    return project
  },
}

/** The place on the disk that a path means, if the user may go there. */
function allowedFolder({ disk }: World, path: string, confirmed?: string | null): string {
  const onDrive = path.toUpperCase().startsWith(drive)
  // `d:\Work\app` loses its first three characters and becomes `/mnt/d/Work/app`; the drive letter
  // may be in either case.
  const folder = normalPath(onDrive ? `${mount}/${path.slice(drive.length).replaceAll('\\', '/')}` : path)
  if (onDrive && !confirmed) throw new Refusal(403, '目录不在允许的项目根目录内，可确认使用此 Windows 目录')
  if (!(onDrive ? isInside(folder, mount) : isRegistered(folder))) {
    throw new Refusal(403, '目录不在允许的项目根目录内')
  }
  if (disk.find(folder)?.kind !== 'directory') throw new Refusal(404, '目录不存在')
  return folder
}

function asWritten(folder: string): string {
  // The extra 1 skips the slash after the mount: `/mnt/d/Work/app` gives `D:\Work\app`. Paths
  // elsewhere stay as they are.
  return isInside(folder, mount) ? drive + folder.slice(mount.length + 1).replaceAll('/', '\\') : folder
}
