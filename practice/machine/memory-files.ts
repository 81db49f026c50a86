import { Failure } from '../../desktop/core/failure'
import type { FileFacts, MachineFiles } from '../../desktop/core/platform'

/** A text or bytes are a file, null is a folder. */
export type FileSeed = string | Uint8Array | null | { link: string }

type Entry = Omit<FileFacts, 'size'> & { bytes: Uint8Array }

const encode = (text: string) => new TextEncoder().encode(text)
const parentOf = (path: string) => path.slice(0, path.lastIndexOf('/')) || '/'
const factsOf = ({ kind, mode, bytes }: Entry): FileFacts => ({ kind, mode, size: bytes.length })
const folder = (mode = 0o755): Entry => ({ kind: 'folder', mode, bytes: new Uint8Array() })

/** The files of a made-up machine, by their absolute paths. The folders above them come by themselves. */
export function memoryFiles(home: string, seeds: Record<string, FileSeed> = {}): MachineFiles {
  const entries = new Map<string, Entry>([['/', folder()]])
  for (const [path, seed] of Object.entries({ [home]: null, ...seeds })) {
    for (let above = parentOf(path); !entries.has(above); above = parentOf(above))
      entries.set(above, folder())
    entries.set(path, entryOf(seed))
  }

  /** The absolute path. Links are followed, in the last part only where asked. */
  function locate(path: string, followLast = false, from = home, depth = 0): string {
    if (depth > 20) throw new Failure('链接层级过多')
    const parts = path.split('/').filter(part => part && part !== '.')
    return parts.reduce(
      (above, part, index) => {
        const next = part === '..' ? parentOf(above) : `${above === '/' ? '' : above}/${part}`
        const entry = entries.get(next)
        const follows = entry?.kind === 'link' && (followLast || index < parts.length - 1)
        return follows ? locate(new TextDecoder().decode(entry.bytes), true, above, depth + 1) : next
      },
      path.startsWith('/') ? '/' : from,
    )
  }

  function existing(path: string): Entry {
    const entry = entries.get(path)
    if (!entry) throw new Failure('文件或目录不存在，请刷新目录', 'NoSuchFile')
    return entry
  }

  function add(path: string, entry: Entry): void {
    existing(parentOf(locate(path)))
    entries.set(locate(path), entry)
  }

  return {
    async resolve(path) {
      existing(locate(path, true))
      return locate(path, true)
    },
    async facts(path) {
      const entry = entries.get(locate(path))
      return entry ? factsOf(entry) : null
    },
    async list(path) {
      const listed = locate(path, true)
      return [...entries]
        .filter(([inside]) => inside !== '/' && parentOf(inside) === listed)
        .map(([inside, entry]) => ({ name: inside.slice(inside.lastIndexOf('/') + 1), ...factsOf(entry) }))
    },
    read: async (file, limit) => existing(locate(file, true)).bytes.slice(0, limit),
    makeFolder: async (path, mode) => add(path, folder(mode)),
    async rename(path, target) {
      const [from, to] = [locate(path), locate(target)]
      existing(from)
      existing(parentOf(to))
      for (const [inside, entry] of [...entries]) {
        if (inside !== from && !inside.startsWith(`${from}/`)) continue
        entries.delete(inside)
        entries.set(to + inside.slice(from.length), entry)
      }
    },
    copyFile: async (file, target) => add(target, existing(locate(file))),
    copyLink: async (link, target) => add(target, existing(locate(link))),
    remove: async path => void entries.delete(locate(path)),
    removeFolder: async path => void entries.delete(locate(path)),
  }
}

function entryOf(seed: FileSeed): Entry {
  if (seed === null) return folder()
  if (typeof seed === 'string') return { kind: 'file', mode: 0o644, bytes: encode(seed) }
  if ('link' in seed) return { kind: 'link', mode: 0o777, bytes: encode(seed.link) }
  return { kind: 'file', mode: 0o644, bytes: seed }
}
