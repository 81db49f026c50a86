import type { SshFileReply, SshFileRequest, SshFileRow } from '../../../src/shell/bridge'
import { actionOf, type Fields, fields, matching, whole } from '../arguments'
import { Failure, isLineCode } from '../failure'
import type { Family, Ground } from '../family'
import type { FileFacts, MachineFiles } from '../platform'

const pageLength = 200
const longestText = 2 ** 20

type Action = (files: MachineFiles, path: string, request: Fields) => Promise<SshFileReply>

export function sshFiles({ servers, logins }: Ground): Family {
  return {
    calls: {
      async sshFiles(_caller, profile, json) {
        const request = fields(json)
        const [action, path] = [actionOf(actions, request.action), pathOf(request.path)]
        const machine = await logins.asked(servers.get(profile))
        const reply = action(machine.files, path, request)
        return action === actions.list || action === actions.read ? reply : reply.catch(doubtCutChange)
      },
    },
  }
}

/** The line broke while the server was at it: the change may be done, or half done. */
function doubtCutChange(error: unknown): never {
  if (!(error instanceof Failure && isLineCode(error.code))) throw error
  throw new Failure('连接中断，操作结果待确认，请刷新目录核对，不要重复提交', error.code)
}

const actions: Record<SshFileRequest['action'], Action> = {
  async list(files, typed, request) {
    const offset = whole(request.offset ?? 0, '分页位置', 0, Number.MAX_SAFE_INTEGER)
    const path = await files.resolve(typed)
    if ((await existing(files, path)).kind !== 'folder') throw new Failure('这不是目录，请检查路径')
    const rows = await Promise.all((await entriesOf(files, path)).map(entry => rowOf(files, path, entry)))
    rows.sort((one, other) => Number(other.directory) - Number(one.directory) || byName(one.name, other.name))
    return { path, entries: rows.slice(offset, offset + pageLength), more: rows.length > offset + pageLength }
  },

  async read(files, typed) {
    const path = await files.resolve(typed)
    const { kind, size } = await existing(files, path)
    if (kind !== 'file') throw new Failure('只能预览普通文件')
    // The files of /proc say that they are empty.
    const bytes = size > longestText ? null : await files.read(path, longestText + 1)
    if (!bytes || bytes.length > longestText) throw new Failure('文件超过 1 MB，请在终端中查看')
    try {
      if (!bytes.includes(0)) return { text: new TextDecoder('utf-8', { fatal: true }).decode(bytes) }
    } catch {
      // no text either
    }
    throw new Failure('这不是 UTF-8 文本文件，无法预览')
  },

  async mkdir(files, path) {
    await files.makeFolder(await free(files, path))
    return {}
  },

  async rename(files, path, { target }) {
    const { from, to } = await journey(files, path, target)
    await files.rename(from, to)
    return {}
  },

  async copy(files, path, { target }) {
    const { from, to, facts } = await journey(files, path, target)
    await copy(files, from, to, facts)
    return {}
  },

  async delete(files, typed, { recursive }) {
    const path = await itself(files, typed)
    const facts = await existing(files, path)
    if (facts.kind === 'folder' && recursive !== true) await files.removeFolder(path)
    else await remove(files, path, facts)
    return {}
  },
}

const pathOf = (path: unknown) => matching(path, '路径', /^[^\0]{1,4096}$/)
const inside = (folder: string, name: string) => `${folder.replace(/\/$/, '')}/${name}`
const byName = new Intl.Collator('zh', { numeric: true }).compare

/** The absolute path of the entry that a path names, also where that is a link, or is not there. */
async function itself(files: MachineFiles, path: string): Promise<string> {
  const [, folder = '', name = ''] = /^(.*\/)?([^/]+)\/*$/s.exec(path) ?? []
  if (!isName(name)) throw new Failure('不能对这个路径执行此操作，请选择目录中的一项')
  return inside(await files.resolve(folder || '.'), name)
}

const isName = (name: string) => !/^\.{0,2}$|\//.test(name)

/** A name that a server lists must not lead out of its folder. */
const entriesOf = async (files: MachineFiles, folder: string) =>
  (await files.list(folder)).filter(({ name }) => isName(name))

async function existing(files: MachineFiles, path: string): Promise<FileFacts> {
  const facts = await files.facts(path)
  if (!facts) throw new Failure('文件或目录不存在，请刷新目录', 'NoSuchFile')
  return facts
}

async function free(files: MachineFiles, typed: string): Promise<string> {
  const path = await itself(files, typed)
  if (await files.facts(path)) throw new Failure('目标已存在')
  return path
}

async function journey(files: MachineFiles, path: string, target: unknown) {
  const from = await itself(files, path)
  const facts = await existing(files, from)
  const to = await free(files, pathOf(target))
  if (to.startsWith(`${from}/`)) throw new Failure('不能把目录放进它自己里面')
  return { from, to, facts }
}

async function copy(files: MachineFiles, from: string, to: string, { kind, mode }: FileFacts): Promise<void> {
  if (kind === 'file') return files.copyFile(from, to, mode)
  if (kind === 'link') return files.copyLink(from, to)
  if (kind === 'other') throw new Failure(`${from} 不是普通文件，复制到这里为止，请刷新目录核对`)
  const entries = await entriesOf(files, from)
  await files.makeFolder(to, mode | 0o700)
  for (const entry of entries) await copy(files, inside(from, entry.name), inside(to, entry.name), entry)
}

async function remove(files: MachineFiles, path: string, { kind }: FileFacts): Promise<void> {
  if (kind !== 'folder') return files.remove(path)
  const entries = await entriesOf(files, path)
  // Each costs a round trip, so the files of a folder go together.
  await Promise.all(
    entries.filter(({ kind }) => kind !== 'folder').map(({ name }) => files.remove(inside(path, name))),
  )
  for (const entry of entries)
    if (entry.kind === 'folder') await remove(files, inside(path, entry.name), entry)
  await files.removeFolder(path)
}

async function rowOf(
  files: MachineFiles,
  folder: string,
  entry: FileFacts & { name: string },
): Promise<SshFileRow> {
  const { name, kind, size, mode } = entry
  const link = kind === 'link'
  const leadsTo = link
    ? await files
        .resolve(inside(folder, name))
        .then(path => files.facts(path))
        .catch(() => null) // it leads nowhere
    : entry
  const bits = [...'rwxrwxrwx'].map((letter, at) => (mode & (0o400 >> at) ? letter : '-')).join('')
  const permissions = { file: '-', folder: 'd', link: 'l', other: '?' }[kind] + bits
  return { name, directory: leadsTo?.kind === 'folder', link, permissions, size }
}
