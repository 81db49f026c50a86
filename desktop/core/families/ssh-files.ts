/*
 * Carries out a page's file actions on a remote machine: list, preview, make a folder, rename,
 * copy and delete. The action and path are checked before a login is asked for. Listing and
 * reading follow links, while the changes resolve only the parent folder, so that a link is itself
 * renamed, copied or deleted. Copying and deleting gather the whole tree first and then work
 * through that list. Nothing is rolled back, so a failure midway is reported as partly done.
 */
import type { SshFileReply, SshFileRequest, SshFileRow } from '../../../src/shell/bridge'
import { actionOf, type Fields, fields, matching, whole } from '../arguments'
import { Failure, isLineCode } from '../failure'
import type { Family, Ground } from '../family'
import type { FileFacts, MachineFiles } from '../platform'

const pageLength = 200
const longestText = 2 ** 20
const longestPath = 4_096
/** Of one copy, or of one folder that is deleted. */
const mostParts = 200_000

/** The signal ends what is only looked at. A change that has begun goes on to its end. */
type Action = (
  files: MachineFiles,
  path: string,
  request: Fields,
  signal: AbortSignal,
) => Promise<SshFileReply>

export function sshFiles({ servers, logins }: Ground): Family {
  return {
    calls: {
      async sshFiles({ signal }, profile, json) {
        const request = fields(json)
        const [action, path] = [actionOf(actions, request.action), pathOf(request.path)]
        return logins.asked(servers.get(profile), ({ files }) => {
          const reply = action(files, path, request, signal)
          // Listing and reading change nothing, so their errors need no warning about an uncertain
          // outcome.
          return action === actions.list || action === actions.read ? reply : reply.catch(doubtCutChange)
        })
      },
    },
  }
}

/** The connection broke while the server was at it: the change may be done, or half done. */
function doubtCutChange(error: unknown): never {
  if (!(error instanceof Failure && isLineCode(error.code))) throw error
  throw new Failure('连接中断，操作结果待确认，请刷新目录核对，不要重复提交', error.code)
}

const actions: Record<SshFileRequest['action'], Action> = {
  async list(files, typed, request, signal) {
    const offset = whole(request.offset ?? 0, '分页位置', 0, Number.MAX_SAFE_INTEGER)
    const path = await files.resolve(typed)
    if ((await existing(files, path)).kind !== 'folder') throw new Failure('这不是目录，请检查路径')
    const entries = await entriesOf(files, path, signal)
    const rows = await Promise.all(entries.map(entry => rowOf(files, path, entry)))
    // Folders come first, links to folders among them, then names in numeric order: file2 before
    // file10. Sorting must precede the slice, or the pages would not fit together.
    rows.sort((one, other) => Number(other.directory) - Number(one.directory) || byName(one.name, other.name))
    // Of 450 entries, offset 200 gives 200 rows and more is true; offset 400 gives the last 50 and
    // more is false.
    return { path, entries: rows.slice(offset, offset + pageLength), more: rows.length > offset + pageLength }
  },

  async read(files, typed) {
    const path = await files.resolve(typed)
    const { kind, size } = await existing(files, path)
    if (kind !== 'file') throw new Failure('只能预览普通文件')
    // The files of /proc say that they are empty.
    const bytes = size > longestText ? null : await files.read(path, longestText + 1)
    // One byte more than the limit was asked for, so a file that is longer than its stated size
    // shows itself: 1,048,576 bytes pass, 1,048,577 don't.
    if (!bytes || bytes.length > longestText) throw new Failure('文件超过 1 MB，请在终端中查看')
    try {
      // A zero byte skips the decoding, and fatal makes invalid UTF-8 throw instead of being
      // replaced. Both end in the Failure below.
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
    await files.rename(from, to).catch(error => {
      if (folderOf(from) === folderOf(to) || error.code !== 'FileFailure') throw error
      throw new Failure('移动未完成，目标可能在另一个文件系统上。请先复制，核对后再删除原件', error.code)
    })
    return {}
  },

  async copy(files, path, { target }, signal) {
    const { from, to, facts } = await journey(files, path, target)
    // The signal reaches only the gathering. Once copy starts to write, it is no longer looked at.
    await copy(files, await wholeOf(files, from, facts, signal), to)
    return {}
  },

  async delete(files, typed, { recursive }, signal) {
    const path = await itself(files, typed)
    const facts = await existing(files, path)
    // Without recursive set to true, the content is not gathered, and removeFolder gets the folder
    // alone.
    if (facts.kind === 'folder' && recursive !== true) await files.removeFolder(path)
    else await remove(files, await wholeOf(files, path, facts, signal))
    return {}
  },
}

const pathOf = (path: unknown) => matching(path, '路径', /^[^\0]{1,4096}$/)
/**
 * Cutting the slash matters for the root: / and etc give /etc, not //etc.
 */
const inside = (folder: string, name: string) => `${folder.replace(/\/$/, '')}/${name}`
const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/'))
const byName = new Intl.Collator('zh', { numeric: true }).compare

/** The absolute path of the entry that a path names, also where that is a link, or is not there. */
async function itself(files: MachineFiles, path: string): Promise<string> {
  // For docs/old/ the folder is docs/ and the name old. A bare old is looked up in the folder that
  // . resolves to, and / has no name, so it is refused.
  const [, folder = '', name = ''] = /^(.*\/)?([^/]+)\/*$/s.exec(path) ?? []
  if (!isName(name)) throw new Failure('不能对这个路径执行此操作，请选择目录中的一项')
  return legible(inside(await files.resolve(legible(folder) || '.'), name))
}

/** A name that is not UTF-8 arrives with signs in place of its bytes, and would go back as another name. */
export function legible(path: string): string {
  if (!path.includes('\ufffd')) return path
  throw new Failure(`${path} 的名称不是 UTF-8 编码，无法在这里更改，请在终端中操作`)
}

/**
 * Refuses an empty name, . and .. as well as anything with a slash; .git and ... pass.
 */
const isName = (name: string) => !/^\.{0,2}$|\//.test(name)

/** A name that a server lists must not lead out of its folder. */
const entriesOf = async (files: MachineFiles, folder: string, signal: AbortSignal) =>
  (await files.list(folder, signal)).filter(({ name }) => isName(name))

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
  // The slash keeps siblings apart: from /a/b, the target /a/b/c is refused and /a/bc is not. Both
  // parent folders are resolved by now, so a way round through a link is noticed too.
  if (to.startsWith(`${from}/`)) throw new Failure('不能把目录放进它自己里面')
  return { from, to, facts }
}

type Part = FileFacts & { path: string }

/** An entry and all that lies in it, each folder before its content. Who changes many, first knows them all. */
async function wholeOf(
  files: MachineFiles,
  path: string,
  facts: FileFacts,
  signal: AbortSignal,
): Promise<Part[]> {
  const parts: Part[] = [{ path, ...facts }]
  // The list grows while the loop runs over it, and the loop reaches the added parts as well, so
  // this walks the tree without recursion. Links are not of kind folder and are not entered, so
  // they can't lead it in circles.
  for (const { path, kind } of parts) {
    if (kind !== 'folder') continue
    signal.throwIfAborted()
    for (const { name, ...facts } of await entriesOf(files, path, signal)) {
      parts.push({ path: legible(inside(path, name)), ...facts })
    }
    if (parts.length > mostParts || path.length > longestPath)
      throw new Failure('目录中的内容过多或层次过深，请在终端中操作')
  }
  return parts
}

async function copy(files: MachineFiles, parts: Part[], target: string): Promise<void> {
  const [root] = parts as [Part]
  // Looked for in the whole list before the first write, so one such entry stops the copy while
  // the target is still untouched.
  const odd = parts.find(({ kind }) => kind === 'other')
  if (odd) throw new Failure(`${odd.path} 不是普通文件，没有复制任何内容`)
  for (const { path, kind, mode } of parts) {
    // With root /a/docs and target /b/new, /a/docs/x/y goes to /b/new/x/y, and the root itself to
    // /b/new.
    const to = target + path.slice(root.path.length)
    try {
      // The owner's bits are added so that the copy can be filled: a folder with mode 0o555 is
      // made with 0o755.
      if (kind === 'folder') await files.makeFolder(to, mode | 0o700)
      else if (kind === 'link') await files.copyLink(path, to)
      else await files.copyFile(path, to, mode)
    } catch (error) {
      // If the target isn't there, nothing was copied and the plain error tells enough.
      throw (await files.facts(target)) ? halfDone('复制', root, path, error) : error
    }
  }
}

async function remove(files: MachineFiles, parts: Part[]): Promise<void> {
  let begun = false
  async function removeAll(some: Part[], work: (path: string) => Promise<void>): Promise<void> {
    // Waits for the whole batch even when one fails, so no removal is still running when the error
    // is reported.
    const outcomes = await Promise.allSettled(some.map(({ path }) => work(path)))
    begun ||= outcomes.some(({ status }) => status === 'fulfilled')
    for (const [index, outcome] of outcomes.entries()) {
      if (outcome.status === 'fulfilled') continue
      throw begun ? halfDone('删除', parts[0]!, some[index]!.path, outcome.reason) : outcome.reason
    }
  }

  // All that is not a folder goes first, in batches: 250 entries go as 100, 100 and 50.
  const others = parts.filter(({ kind }) => kind !== 'folder')
  // Each costs a round trip, so many go together.
  for (let at = 0; at < others.length; at += 100) await removeAll(others.slice(at, at + 100), files.remove)
  // Folders were gathered before their content, so the reverse order empties each one before its
  // own turn. They go one at a time for the same reason.
  const folders = parts.filter(({ kind }) => kind === 'folder').reverse()
  for (const folder of folders) await removeAll([folder], files.removeFolder)
}

/** Some of it is done: whoever took that for all, or for nothing, would lose the rest. */
function halfDone(what: string, root: Part, path: string, error: unknown): unknown {
  // A broken connection passes unchanged, so that doubtCutChange can recognise its code and give
  // its own message.
  if (!(error instanceof Failure) || isLineCode(error.code)) return error
  // The place starts with the root's own name: for root /a/docs, the path /a/docs/x is shown as
  // docs/x.
  const place = path.slice(folderOf(root.path).length + 1)
  return new Failure(`${what}不完整，停在 ${place}：${error.message}`, error.code)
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
  // Tests the nine bits from the owner's read bit down: 0o644 gives rw-r--r--.
  const bits = [...'rwxrwxrwx'].map((letter, at) => (mode & (0o400 >> at) ? letter : '-')).join('')
  const permissions = { file: '-', folder: 'd', link: 'l', other: '?' }[kind] + bits
  // For a link, directory tells of what it leads to, while size and permissions are the link's
  // own.
  return { name, directory: leadsTo?.kind === 'folder', link, permissions, size }
}
