/*
 * Serves the file manager's calls from a disk held in memory. The disk is fetched anew through
 * `disk()` for each operation, so one that has been replaced meanwhile is picked up at once. Every
 * method is wrapped in `refusing`, which makes it asynchronous and turns the disk's own Refusal
 * into the Failure that callers expect; other errors pass unchanged.
 */
import { Failure } from '../../desktop/core/failure'
import type { FileFacts, MachineFiles } from '../../desktop/core/platform'
import { bytesOf, type Disk, type DiskNode, nameOf, normalPath, parentOf } from '../connector/disk/disk'
import { Refusal } from '../connector/world'

const home = '/home/deploy'

/** A made-up disk as SFTP shows it. */
export function diskFiles(disk: () => Disk): MachineFiles {
  const refusing =
    <Args extends unknown[], T>(work: (...args: Args) => T | Promise<T>) =>
    async (...args: Args) => {
      try {
        return await work(...args)
      } catch (error) {
        throw error instanceof Refusal ? new Failure(error.message) : error
      }
    }

  function existing(path: string): DiskNode {
    const node = disk().find(path, false)
    if (!node) throw new Failure('文件或目录不存在，请刷新目录', 'NoSuchFile')
    return node
  }

  // Resolves the parent first, so links in the middle of a path are followed too. With /a linking
  // to /b, /a/c becomes /b/c, which is followed again if it is itself a link. A missing step ends
  // in NoSuchFile.
  function resolve(path: string): string {
    if (path === '/') return path
    const found = normalPath(`${resolve(parentOf(path))}/${nameOf(path)}`)
    const node = existing(found)
    return node.kind === 'link' ? resolve(node.target) : found
  }

  async function factsOf(node: DiskNode): Promise<FileFacts> {
    // A mask that leaves a forbidden node to its owner alone: a file's 0o644 becomes 0o600, a
    // folder's 0o755 becomes 0o700.
    const rights = node.forbidden ? 0o700 : 0o777
    if (node.kind === 'link') return { kind: 'link', size: node.target.length, mode: rights }
    if (node.kind === 'directory') return { kind: 'folder', size: 4_096, mode: 0o755 & rights }
    return { kind: 'file', size: (await bytesOf(node)).length, mode: 0o644 & rights }
  }

  return {
    resolve: refusing((path: string) => resolve(normalPath(path.startsWith('/') ? path : `${home}/${path}`))),
    facts: refusing((path: string) => {
      const node = disk().find(path, false)
      return node ? factsOf(node) : null
    }),
    list: refusing((folder: string) =>
      Promise.all(
        disk()
          .list(folder)
          .map(async ([name, node]) => ({ name, ...(await factsOf(node)) })),
      ),
    ),
    read: refusing(async (file: string, limit: number) => (await disk().read(file)).slice(0, limit)),
    makeFolder: refusing((path: string) => void disk().makeFolder(path)),
    rename: refusing((path: string, target: string) => {
      // A missing source throws here, before anything has changed. The old name goes last, so a
      // refused `put` leaves it in place.
      disk().put(target, existing(path))
      disk().remove(path)
    }),
    copyFile: refusing(
      async (file: string, target: string) => void disk().write(target, await disk().read(file)),
    ),
    copyLink: refusing((link: string, target: string) => void disk().put(target, { ...existing(link) })),
    remove: refusing((path: string) => disk().remove(path)),
    removeFolder: refusing((path: string) => {
      if (disk().list(path).length) throw new Failure('目录不是空的')
      disk().remove(path)
    }),
  }
}
