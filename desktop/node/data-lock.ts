import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { constants, existsSync, openSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { Failure } from '../core/failure'
import { type Folders, makePrivate } from './data-folder'

/**
 * Takes the data for this process, which is reached at `port`: each keeps in memory what it has read, and would write
 * over what another has saved. The lock is the system's own and goes with its process, however that ends.
 */
export async function claimData({ data }: Folders, port: number): Promise<void> {
  const file = join(data, 'port')
  try {
    makePrivate(data)
    await lock(data, file)
    writeFileSync(file, String(port), { mode: 0o600 })
  } catch (error) {
    if (error instanceof Failure) throw error
    const { code } = error as NodeJS.ErrnoException
    const advice = '请把它的所有者改为当前用户，或用 VANTLE_HOME 指定另一个目录'
    throw new Failure(`无法写入 ${data}（${code}）。${advice}`, code)
  }
}

async function lock(data: string, file: string): Promise<void> {
  try {
    await (process.platform === 'darwin' ? lockFile(file) : takeNames(realpathSync.native(data)))
  } catch (error) {
    // Any other error says that this system has no such lock, and not that somebody holds it.
    if (['EADDRINUSE', 'EAGAIN'].includes((error as NodeJS.ErrnoException).code ?? '')) throw inUse(file)
  }
}

function inUse(file: string): Failure {
  const port = existsSync(file) ? `，端口是 ${readFileSync(file, 'utf8')}` : '' // a start of this very moment has yet to write it
  return new Failure(`Vantle Agent 已在运行${port}。请打开它显示的地址，或先结束它再重新启动`, 'DataInUse')
}

/**
 * Linux and Windows lend a socket a name that no file stands for. On Linux some versions of Node fill it up, and others
 * don't: only one that is as long as can be is the same to all.
 */
async function takeNames(folder: string): Promise<void> {
  const hash = createHash('sha256').update(folder).digest('base64url')
  // An older version takes the hash alone, and may still run.
  for (const name of [hash.padEnd(107, '-'), hash]) {
    const holder = createServer().unref()
    const address = process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`
    await once(holder.listen(address), 'listening')
  }
}

/** macOS can lock a file in opening it. Node has no name for that flag. */
function lockFile(file: string): void {
  const exclusive = 0x20
  openSync(file, constants.O_RDWR | constants.O_CREAT | constants.O_NONBLOCK | exclusive, 0o600)
}
