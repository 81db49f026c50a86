/** Where the file of a link lies. */
export interface LinkedFile {
  /** The project's folder, or the one that holds a file outside of it. */
  root: string
  /** Outside the project: it can be read, and no more. */
  temporary: boolean
  /** The steps from the root down to the file. */
  parts: string[]
}

const invalid = '文件链接无效'
const drive = /^[a-z]:\//i

/** Finds the file that a link names. Throws what to tell the user where it names none. */
export function resolveFileLink(href: string, projectPath = ''): LinkedFile {
  const projectRoot = projectPath.replaceAll('\\', '/').replace(/\/$/, '')
  let source = linkedPath(href).replace(/^\/(?=[a-z]:\/)/i, '')
  if (!source.startsWith('/') && !drive.test(source)) {
    if (!projectRoot) throw new Error('相对路径需要当前项目目录')
    source = `${projectRoot}/${source}`
  }
  const path = normalised(source)
  const compared = (text: string) => (drive.test(path) ? text.toLowerCase() : text)
  const temporary = !projectRoot || !compared(path).startsWith(`${compared(projectRoot)}/`)
  const root = temporary ? folderOf(path) : projectRoot
  return { root, temporary, parts: path.slice(root.length).split('/').filter(Boolean) }
}

/**
 * Agents name a line behind its file: "app.ts:42", "Dockerfile:3:7", "app.ts:42-60". Behind a number it may be a time
 * of day, which belongs to the name, unless that number ends a type such as ".f90".
 */
export function withoutLine(href: string): string {
  return href.replace(/(\D|\.[a-z]+\d+)(:\d+(-\d+)?){1,2}$/i, '$1')
}

/** A path below a folder, which may end in its own slash. */
export function joinPath(folder: string, path: string): string {
  return `${folder.replace(/\/$/, '')}/${path}`
}

function linkedPath(href: string): string {
  try {
    const encoded = /^(https?|file):/i.test(href)
      ? new URL(href, globalThis.location?.href).pathname
      : href.replace(/^sandbox:/i, '').replace(/[?#].*/s, '')
    return decodeURIComponent(encoded).replaceAll('\\', '/')
  } catch {
    throw new Error(invalid)
  }
}

function normalised(path: string): string {
  const prefix = drive.exec(path)?.[0] ?? '/'
  const kept: string[] = []
  for (const segment of path.slice(prefix.length).split('/')) {
    if (segment === '..') {
      if (!kept.pop()) throw new Error(invalid)
    } else if (segment && segment !== '.') kept.push(segment)
  }
  return prefix + kept.join('/')
}

function folderOf(path: string): string {
  const folder = path.slice(0, path.lastIndexOf('/'))
  return /^([a-z]:)?$/i.test(folder) ? `${folder}/` : folder
}
