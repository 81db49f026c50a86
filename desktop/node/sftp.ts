/*
 * Carries the file operations of a server over one SFTP channel, which is opened at the first
 * request and shared by the later ones. Each operation goes through `ask`: it waits for the
 * channel, hands the work to the line so that a lost connection ends the wait, and turns numbered
 * SFTP errors into failures that a user can read. When the channel closes or breaks it is
 * forgotten, and the next request opens another. Installing a public key is built from the same
 * operations.
 */
import { pipeline } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import type { FileEntryWithStats, SFTPWrapper, Stats } from 'ssh2'
import { within } from '../core/connectors'
import { Failure, lineFailure } from '../core/failure'
import { legible } from '../core/families/ssh-files'
import type { FileFacts, Machine, MachineFiles } from '../core/platform'
import { lastLine } from './host-setup'
import type { Line } from './ssh-line'
import { type OpenSession, patience } from './ssh-sessions'

/** Of one folder. A server that never ends its list would fill the memory. */
const mostEntries = 200_000

/**
 * In SFTP, status 1 is how a folder's list ends, so it must not count as a failure.
 */
const isEnd = (error?: Error & { code?: number }) => error?.code === 1

type Done<T> = (error?: Error | null, value?: T) => void

export const noSuchFile = () => new Failure('文件或目录不存在，请刷新目录', 'NoSuchFile')
export const notAllowed = () => new Failure('没有权限，请检查文件的所有者和权限', 'NotAllowed')
export const fileTrouble = () => new Failure('文件操作未完成，请检查磁盘空间并刷新目录核对', 'FileFailure')

/**
 * Sockets and devices come out as 'other'.
 */
export function factsOf(
  stats: Pick<Stats, 'isFile' | 'isDirectory' | 'isSymbolicLink' | 'size' | 'mode'>,
): FileFacts {
  const kind = stats.isSymbolicLink()
    ? 'link'
    : stats.isDirectory()
      ? 'folder'
      : stats.isFile()
        ? 'file'
        : 'other'
  // The mask drops the file type: 0o100750 becomes 0o750.
  return { kind, size: stats.size ?? 0, mode: stats.mode & 0o777 }
}

/**
 * Fits a rejection handler: absence becomes a value, while missing permission and the rest go on
 * as failures.
 */
export function missingAsNull(error: Failure): null {
  if (error.code === 'NoSuchFile') return null
  throw error
}

/**
 * The files of a server, over one SFTP channel: OpenSSH allows a login only ten of all kinds. What a login prints first,
 * its greeting, is taken for a part of SFTP. In Chinese, it makes ssh2 give up the whole connection.
 */
export function sftpOf(
  line: Line,
  session: OpenSession,
  greetingOf: () => Promise<string>,
): Pick<Machine, 'files' | 'authorize'> {
  // Kept as a promise, so that requests made while it opens share one attempt.
  let channel: Promise<SFTPWrapper> | undefined

  async function open(): Promise<SFTPWrapper> {
    const forget = () => (channel = undefined)
    let greeting = ''
    try {
      // Has to come first: any greeting makes the session below go on a connection of its own.
      greeting = await greetingOf()
      // A start file may wait for an answer, or put another shell in the place of SFTP.
      return await within(patience, () =>
        session<SFTPWrapper, SFTPWrapper>(
          (client, opened) => client.sftp(opened),
          (sftp, done) => done(null, sftp.on('close', forget).on('error', forget)),
          greeting !== '',
        ),
      )
    } catch (error) {
      // Otherwise later requests would get this same rejection again.
      forget()
      const silent = (error as Failure).code === 'timeout'
      // Without a greeting or a timeout nothing points to a start file, so the error stays as it
      // is.
      if (!greeting && !silent) throw error
      const words = lastLine(greeting).slice(0, 200)
      const reason = silent ? 'SFTP 没有响应' : `服务器登录时先输出了文字“${words}”，SFTP 因此无法开始`
      throw new Failure(`${reason}。请检查 .bashrc 等启动文件，只在交互登录时输出`, 'NoSftp')
    }
  }

  async function ask<T = void>(work: (sftp: SFTPWrapper, done: Done<T>) => unknown): Promise<T> {
    const sftp = await (channel ??= open())
    return line
      .ask<T>(done => work(sftp, done))
      .catch(error => {
        if (error instanceof Failure) throw error
        // An answer of the server carries a status number. Without one, the line is blamed.
        if (typeof error.code !== 'number') throw lineFailure('connection')
        throw error.code === 2 ? noSuchFile() : error.code === 3 ? notAllowed() : fileTrouble()
      })
  }

  const files: MachineFiles = {
    resolve: path => ask<string>((sftp, done) => sftp.realpath(path, done)),
    // `lstat` describes a link itself, not what it leads to.
    facts: path => ask<Stats>((sftp, done) => sftp.lstat(path, done)).then(factsOf, missingAsNull),
    async list(folder, signal) {
      const handle = await ask<Buffer>((sftp, done) => sftp.opendir(folder, done))
      const entries: (FileFacts & { name: string })[] = []
      try {
        // An empty answer counts too: they may never end either.
        for (let left = mostEntries; left > 0; ) {
          signal.throwIfAborted()
          // The end arrives as success without a list, which is what returns the entries below.
          const more = await ask<FileEntryWithStats[] | undefined>((sftp, done) =>
            sftp.readdir(handle, (error, list) => done(isEnd(error) ? null : error, list)),
          )
          if (!more) return entries
          left -= more.length || 1
          for (const { filename, attrs } of more) entries.push({ name: filename, ...factsOf(attrs) })
        }
      } finally {
        // Also reached after an abort or a failed read, so the handle doesn't stay open on the
        // server.
        await ask((sftp, done) => sftp.close(handle, done))
      }
      throw new Failure(`目录中的条目超过 ${mostEntries / 10_000} 万个，请在终端中查看`)
    },
    // `end` is inclusive: a limit of 1 reads from byte 0 to byte 0.
    read: (file, limit) =>
      ask<Buffer>((sftp, done) =>
        buffer(sftp.createReadStream(file, { start: 0, end: limit - 1 }).on('error', done)).then(
          bytes => done(null, bytes),
          done,
        ),
      ),
    makeFolder: (path, mode) => ask((sftp, done) => sftp.mkdir(path, mode ? { mode } : {}, done)),
    rename: (path, target) => ask((sftp, done) => sftp.rename(path, target, done)),
    async copyFile(file, target, mode) {
      await files.read(file, 1) // one that can't be read leaves no empty copy
      // `wx` refuses a target that exists, so nothing is overwritten.
      await ask((sftp, done) =>
        pipeline(sftp.createReadStream(file), sftp.createWriteStream(target, { flags: 'wx', mode }), done),
      )
    },
    async copyLink(link, target) {
      // Copies the link's text, so a relative link is then read from the new folder.
      const says = legible(await ask<string>((sftp, done) => sftp.readlink(link, done)))
      await ask((sftp, done) => sftp.symlink(says, target, done))
    },
    remove: path => ask((sftp, done) => sftp.unlink(path, done)),
    removeFolder: path => ask((sftp, done) => sftp.rmdir(path, done)),
  }

  async function authorize(publicKey: string): Promise<void> {
    const folder = `${await files.resolve('.')}/.ssh`
    const file = `${folder}/authorized_keys`
    if (!(await files.facts(folder))) await files.makeFolder(folder, 0o700)
    const keys = String((await files.read(file, 2 ** 24).catch(missingAsNull)) ?? '')
    // A key in a comment line doesn't count as installed. One with options before it does.
    if (keys.split('\n').some(entry => !/^\s*#/.test(entry) && entry.includes(publicKey))) return
    // A last line without its end gets one first, or the new key would run into it.
    const entry = `${keys && !keys.endsWith('\n') ? '\n' : ''}${publicKey} vantle-agent\n`
    // Appending leaves the other keys alone. The mode matters only where the file is created.
    await ask((sftp, done) => sftp.appendFile(file, entry, { mode: 0o600 }, done))
  }

  return { files, authorize }
}
