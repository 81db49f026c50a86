import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { Failure } from '../core/failure'
import type { Platform } from '../core/platform'

export interface Folders {
  data: string
  /** Apart from the data, so that a copy of the project holds nothing readable. */
  key: string
}

export function foldersOf(project: string, home = process.env.VANTLE_HOME): Folders {
  if (home) return { data: resolve(home), key: resolve(home) }
  return { data: join(project, '.vantle'), key: join(homedir(), '.config', 'vantle-agent') }
}

export const logFile = ({ data }: Folders) => join(data, 'native.log')

const longestLog = 2 ** 20
const cipher = 'aes-256-gcm'

/** What the native part keeps on this computer, for this user's eyes alone. */
export function dataFolder(folders: Folders): Pick<Platform, 'read' | 'write' | 'seal' | 'unseal' | 'log'> {
  const damaged = new Set<string>()
  const fileOf = (name: string) => join(folders.data, `${name}.json`)
  const keyFile = join(folders.key, 'sealing-key')
  let sealingKey: Buffer | undefined

  function readSealingKey(): Buffer {
    sealingKey ??= readFileSync(keyFile)
    if (sealingKey.length === 32) return sealingKey
    sealingKey = undefined
    throw damage(keyFile)
  }

  return {
    read(name, sound) {
      const file = fileOf(name)
      if (!existsSync(file)) return undefined
      try {
        const record = JSON.parse(readFileSync(file, 'utf8'))
        if (sound(record)) return record
      } catch {
        // It is as damaged as one of the wrong shape.
      }
      damaged.add(name)
      console.error(damage(file).message)
      return undefined
    },

    write(name, value) {
      if (damaged.has(name)) throw damage(fileOf(name))
      replace(fileOf(name), `${JSON.stringify(value, null, 2)}\n`)
    },

    seal(secret) {
      if (!sealingKey && !existsSync(keyFile)) replace(keyFile, randomBytes(32))
      const nonce = randomBytes(12)
      const sealer = createCipheriv(cipher, readSealingKey(), nonce)
      const sealed = Buffer.concat([sealer.update(secret, 'utf8'), sealer.final()])
      return Buffer.concat([nonce, sealer.getAuthTag(), sealed]).toString('base64')
    },

    unseal(sealed) {
      try {
        const bytes = Buffer.from(sealed, 'base64')
        const opener = createDecipheriv(cipher, readSealingKey(), bytes.subarray(0, 12), {
          authTagLength: 16,
        })
        opener.setAuthTag(bytes.subarray(12, 28))
        return Buffer.concat([opener.update(bytes.subarray(28)), opener.final()]).toString()
      } catch {
        throw new Failure(`无法用 ${keyFile} 解开已存凭据，请编辑服务器重新填写，或重新配对`, 'credentials')
      }
    },

    log(operation, profile, code) {
      const file = logFile(folders)
      try {
        makePrivate(folders.data)
        if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > longestLog)
          renameSync(file, `${file}.old`)
        appendFileSync(file, `${new Date().toISOString()} ${operation} ${profile} ${code}\n`, { mode: 0o600 })
      } catch {
        // The failure itself has reached the user.
      }
    },
  }
}

const damage = (file: string) =>
  new Failure(`数据文件 ${file} 已损坏，不会被覆盖。请修复或移走它，再重新启动`, 'DamagedData')

/** A folder that is there already keeps its rights: it may hold more than our files. */
export function makePrivate(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
}

/** Whenever the power goes, the file is the old one or the new one. */
function replace(file: string, content: string | Buffer): void {
  const draft = `${file}.${process.pid}.new`
  try {
    makePrivate(dirname(file))
    writeFileSync(draft, content, { mode: 0o600, flush: true })
    renameSync(draft, file)
  } catch (error) {
    throw new Failure(`无法写入 ${file}，请检查磁盘空间和权限`, (error as NodeJS.ErrnoException).code)
  }
}
