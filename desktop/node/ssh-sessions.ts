import { stripVTControlCharacters } from 'node:util'
import type { Client } from 'ssh2'
import { Failure, lineFailure } from '../core/failure'
import type { Login } from '../core/platform'
import { lastWords } from './host-setup'
import { type Line, openLine } from './ssh-line'

/** A login that has run nothing by then shows a menu, or waits for something. */
export const patience = 60_000

export type OpenSession = ReturnType<typeof sessionsOf>

/**
 * Opens the sessions of a login. Where the server takes no more of them on one connection, the next ones get another
 * connection. All end with the first.
 */
export function sessionsOf(login: Login, first: Line) {
  const lines = new Set([first])
  /** What has logged in once may count no more. That is found out once, not with each session. */
  let refused = false

  async function another(): Promise<Line> {
    if (refused) throw tooMany()
    const line = await openLine(login).catch(({ code }) => {
      refused = code === 'ssh-auth'
      throw tooMany()
    })
    lines.add(line)
    void line.closed.then(() => lines.delete(line))
    void first.closed.then(line.close)
    return line
  }

  /** `use` is called before any of the channel's events can come. A session that may break its connection goes `alone`. */
  return async function session<Channel, T>(
    open: (client: Client, opened: (error: Error | undefined, channel: Channel) => void) => void,
    use: (channel: Channel, done: (error?: Error | null, value?: T) => void) => void,
    alone = false,
  ): Promise<T> {
    const on = (line: Line) =>
      line.ask<T>(done =>
        open(line.client, (error, channel) => (error ? done(refusalOf(error)) : use(channel, done))),
      )
    for (const line of alone ? [] : lines) {
      try {
        return await on(line)
      } catch (error) {
        if (!isFull(error)) throw error
      }
    }
    const line = await another()
    return on(line).catch(error => {
      // The server takes none at all.
      if (isFull(error) && lines.delete(line)) line.close()
      throw error
    })
  }
}

/** `said` is what has come in place of an answer. */
export function noCommands(said = ''): Failure {
  const words = lastWords(stripVTControlCharacters(said)).slice(0, 200)
  return new Failure(`这个账号登录后不运行命令${words && `，只显示“${words}”`}，请换用普通账号`, 'NoCommands')
}

const tooMany = () =>
  new Failure('服务器拒绝打开新的会话，请先关闭一个终端，或检查 SSH 配置', 'TooManySessions')
const isFull = (error: unknown) => (error as Failure).code === 'TooManySessions'

/** By what ssh2 says. */
const refusals: [RegExp, text: string, code: string][] = [
  [/set environment/, '服务器不接受环境变量', 'NoEnvironment'],
  [/pseudo-terminal/, '服务器不允许打开终端，请检查 SSH 配置中的 PermitTTY', 'NoTerminal'],
  [/start subsystem/, '服务器没有开启 SFTP，请检查 SSH 配置', 'NoSftp'],
  [/SFTP session/, 'SFTP 未能启动，请检查登录 Shell 和 SSH 配置', 'NoSftp'],
]

function refusalOf(error: Error & { reason?: unknown }): Failure {
  if (/No response/.test(error.message)) return lineFailure('connection')
  if (typeof error.reason === 'number') return tooMany()
  const [, text, code] = refusals.find(([says]) => says.test(error.message)) ?? []
  return new Failure(text ?? '服务器不允许运行命令，请检查 SSH 配置', code ?? 'SessionRefused')
}
