import { spawnSync } from 'node:child_process'
import {
  constants,
  createReadStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import * as fs from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { Failure } from '../../desktop/core/failure'
import type { Listener, MachineFiles, Shell, ShellOptions } from '../../desktop/core/platform'
import { htmlType } from '../../desktop/node/built-files'
import { listen } from '../../desktop/node/network'
import { factsOf, fileTrouble, missingAsNull, noSuchFile, notAllowed } from '../../desktop/node/sftp'
import { tmuxCommands } from '../../desktop/node/tmux-commands'
import type { MadeUpMachine } from './machine'

// What a made-up machine gets of this computer under `npm start`.

const practicePage = createServer((_request, response) => {
  response.writeHead(200, { 'Content-Type': htmlType })
  response.end(
    '<!doctype html><title>练习</title><h1>练习转发</h1><p>转发已经通了。练习服务器上没有真实的服务，所以只有这一页。',
  )
})

/** A forward takes a real port, and has one page to show. */
export function listenForPractice(port: number): Promise<Listener> {
  return listen(port, socket => practicePage.emit('connection', socket))
}

/** Gives a machine the user's own shell in a temporary home folder. Returns what removes that folder again. */
export function useOwnShell(machine: MadeUpMachine): () => void {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vantle-')))
  const home = join(folder, 'home')
  const { PATH = '/usr/bin:/bin', SHELL = '/bin/sh' } = process.env
  const LANG = process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8'
  const env = { HOME: home, PATH, SHELL, TERM: 'xterm-256color', LANG, TMUX_TMPDIR: folder }
  const shells = new Set<Shell>()
  mkdirSync(home)
  writeFileSync(join(home, '.zshrc'), '') // else zsh begins with an interview

  // By its socket: where the folder is gone, tmux would fall back to the user's own sessions.
  const program = `tmux -S "$TMUX_TMPDIR/tmux-${process.getuid?.()}/default"`
  const sh = (script: string) =>
    spawnSync('/bin/sh', ['-c', script], { env, encoding: 'utf8', timeout: 5_000 })

  const run = async (script: string) => {
    const { status, stdout, stderr } = sh(script)
    return { code: status ?? 1, stdout, stderr }
  }
  const { tmuxEntrance, ...tmuxLists } = tmuxCommands(run, program)

  async function shell({ columns: cols, rows, tmux, create, output, ended }: ShellOptions): Promise<Shell> {
    const { spawn } = await import('@lydell/node-pty').catch(() => {
      throw new Failure('这台电脑上无法打开终端，请重新运行 npm ci 后再试')
    })
    const words = tmux ? ['-c', (await tmuxEntrance(tmux, create)).command] : []
    const terminal = spawn(SHELL, words, { name: env.TERM, cols, rows, cwd: home, env })
    const shell: Shell = {
      write: text => terminal.write(text),
      resize: (columns, rows) => terminal.resize(columns, rows),
      close: () => shells.delete(shell) && terminal.kill(),
    }
    shells.add(shell)
    output(`这是你电脑上真实的 shell。主目录 ${home} 是临时的，退出应用时会删除。\r\n`)
    terminal.onData(output)
    terminal.onExit(() => {
      shells.delete(shell)
      ended(true)
    })
    return shell
  }

  machine.terminal = { shell, ...tmuxLists }
  machine.files = filesInside(home)

  return () => {
    sh(`${program} kill-server`)
    for (const shell of shells) shell.close()
    // Out of their way first: a shell that is hung up on writes its history, into a folder just emptied.
    const gone = `${folder}.gone`
    if (existsSync(folder)) renameSync(folder, gone)
    rmSync(gone, { recursive: true, force: true, maxRetries: 3 })
  }
}

/** The file manager stays in `home`, wherever a link may lead. */
function filesInside(home: string): MachineFiles {
  function inside(path: string): string {
    if (path === home || path.startsWith(`${home}/`)) return path
    throw new Failure('练习时只能浏览临时主目录里的文件')
  }

  function trouble(error: NodeJS.ErrnoException): never {
    if (error instanceof Failure) throw error
    throw error.code === 'ENOENT' ? noSuchFile() : error.code === 'EACCES' ? notAllowed() : fileTrouble()
  }

  const followed = (path: string) => fs.realpath(resolve(home, path)).then(inside, trouble)

  /** Runs `work` once the folders that hold these paths are known to lie inside. */
  async function at<T>(paths: string[], work: () => Promise<T>): Promise<T> {
    for (const path of paths) await followed(path === home ? home : dirname(path))
    return work().catch(trouble)
  }

  const facts = (path: string) => at([path], () => fs.lstat(path)).then(factsOf, missingAsNull)

  return {
    resolve: followed,
    facts,
    async list(folder) {
      const names = await fs.readdir(await followed(folder)).catch(trouble)
      const found = await Promise.all(names.map(name => facts(join(folder, name))))
      return names.flatMap((name, index) => (found[index] ? { name, ...found[index] } : []))
    },
    read: async (file, limit) =>
      buffer(createReadStream(await followed(file), { end: limit - 1 })).catch(trouble),
    makeFolder: (path, mode) => at([path], () => fs.mkdir(path, mode)),
    rename: (path, target) => at([path, target], () => fs.rename(path, target)),
    copyFile: (file, target) => at([file, target], () => fs.copyFile(file, target, constants.COPYFILE_EXCL)),
    copyLink: (link, target) => at([link, target], async () => fs.symlink(await fs.readlink(link), target)),
    remove: path => at([path], () => fs.unlink(path)),
    removeFolder: path => at([path], () => fs.rmdir(path)),
  }
}
