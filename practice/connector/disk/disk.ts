import { Refusal } from '../world'

/** What a file holds. A function makes it when it is first asked for. */
export type Content = string | Uint8Array | (() => string | Uint8Array | Promise<string | Uint8Array>)

interface Stamped {
  /** Unix seconds. */
  modified: number
  /** It is listed, but nobody may read or enter it. */
  forbidden?: boolean
}

export type DiskFile = Stamped & { kind: 'file'; content: Content }
export type DiskFolder = Stamped & { kind: 'directory'; children: Map<string, DiskNode> }
export type DiskLink = Stamped & { kind: 'link'; target: string }
export type DiskNode = DiskFile | DiskFolder | DiskLink

/** The host's one tree of files, in memory. Paths are absolute. What is missing or forbidden is refused. */
export class Disk {
  private root: DiskFolder
  private now: () => number

  /** `now` gives milliseconds. */
  constructor(now: () => number) {
    this.now = now
    this.root = this.newFolder()
  }

  /** What stands at a path. A link at its end is followed unless `follow` is false. */
  find(path: string, follow = true): DiskNode | undefined {
    const steps = segments(path)
    let node: DiskNode | undefined = this.root
    for (const [index, name] of steps.entries()) {
      if (node?.kind !== 'directory') return undefined
      node = allowed(node).children.get(name)
      if (node?.kind === 'link' && (follow || index < steps.length - 1)) node = this.find(node.target)
    }
    return node
  }

  /** Where a path leads once all its links are followed. */
  realPath(path: string): string {
    return segments(path).reduce((folder, name) => {
      const step = normalPath(`${folder}/${name}`)
      const node = this.find(step, false)
      return node?.kind === 'link' ? this.realPath(node.target) : step
    }, '/')
  }

  /** Names and nodes: folders first, then by name. Links stand as links. */
  list(path: string): [string, DiskNode][] {
    const folder = this.find(path)
    if (folder?.kind !== 'directory') throw new Refusal(404, '目录不存在')
    const rank = (node: DiskNode) =>
      (node.kind === 'link' ? this.find(node.target) : node)?.kind === 'directory' ? 0 : 1
    return [...allowed(folder).children].sort(
      ([name, node], [otherName, other]) => rank(node) - rank(other) || (name < otherName ? -1 : 1),
    )
  }

  /** All paths below a folder, from it; those of folders end in a slash. Links are not followed. */
  walk(path: string): string[] {
    return this.list(path).flatMap(([name, node]) => {
      if (node.kind !== 'directory') return name
      const inside = node.forbidden ? [] : this.walk(`${path}/${name}`)
      return [`${name}/`, ...inside.map(below => `${name}/${below}`)]
    })
  }

  async read(path: string): Promise<Uint8Array> {
    const file = this.find(path)
    if (file?.kind !== 'file') throw new Refusal(404, '文件不存在')
    return bytesOf(allowed(file))
  }

  write(path: string, content: Content): DiskFile {
    const file = this.find(path)
    if (file?.kind === 'directory') throw new Refusal(409, '同名目录已存在')
    const written = { kind: 'file' as const, content, modified: this.seconds() }
    return file ? Object.assign(allowed(file), written) : this.put(path, written)
  }

  /** Makes a folder and those above it, as far as they are missing. */
  makeFolder(path: string): DiskFolder {
    const found = this.find(path) ?? this.put(path, this.newFolder())
    if (found.kind !== 'directory') throw new Refusal(409, '同名文件已存在')
    return found
  }

  link(path: string, target: string): DiskLink {
    return this.put(path, { kind: 'link', target, modified: this.seconds() })
  }

  /** Sets a node at a path, in place of what stands there. */
  put<T extends DiskNode>(path: string, node: T): T {
    allowed(this.makeFolder(parentOf(path))).children.set(nameOf(path), node)
    return node
  }

  /** Takes a file, a link or a whole folder away. */
  remove(path: string): void {
    const folder = this.find(parentOf(path))
    const removed = folder?.kind === 'directory' && allowed(folder).children.delete(nameOf(path))
    if (!removed) throw new Refusal(404, '文件不存在')
  }

  private newFolder(): DiskFolder {
    return { kind: 'directory', children: new Map(), modified: this.seconds() }
  }

  private seconds(): number {
    return Math.floor(this.now() / 1_000)
  }
}

/** A file's bytes, and with them its size. Nobody changes them in place. */
export async function bytesOf(file: DiskFile): Promise<Uint8Array> {
  const { content } = file
  const made = typeof content === 'function' ? await content() : content
  const bytes = typeof made === 'string' ? new TextEncoder().encode(made) : made
  if (file.content === content) file.content = bytes // else it has been written meanwhile
  return bytes
}

/** A path without ".", ".." and doubled slashes. */
export const normalPath = (path: string) => `/${segments(path).join('/')}`

export const parentOf = (path: string) => normalPath(`${path}/..`)

export const nameOf = (path: string) => segments(path).at(-1) ?? ''

export const isInside = (path: string, folder: string) =>
  `${normalPath(path)}/`.startsWith(`${normalPath(folder)}/`.replace('//', '/'))

function segments(path: string): string[] {
  const kept: string[] = []
  for (const name of path.split('/')) {
    if (name === '..') kept.pop()
    else if (name && name !== '.') kept.push(name)
  }
  return kept
}

function allowed<T extends DiskNode>(node: T): T {
  if (node.forbidden) throw new Refusal(403, '没有权限访问')
  return node
}
