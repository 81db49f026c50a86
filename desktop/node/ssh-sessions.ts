import type { Client } from 'ssh2'
import { Failure, lineFailure } from '../core/failure'
import type { Login } from '../core/platform'
import { type Line, openLine } from './ssh-line'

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

  /** `use` is called before any of the channel's events can come. */
  return async function session<Channel, T>(
    open: (client: Client, opened: (error: Error | undefined, channel: Channel) => void) => void,
    use: (channel: Channel, done: (error?: Error | null, value?: T) => void) => void,
  ): Promise<T> {
    const on = (line: Line) =>
      line.ask<T>(done =>
        open(line.client, (error, channel) => (error ? done(refusalOf(error)) : use(channel, done))),
      )
    for (const line of lines) {
      try {
        return await on(line)
      } catch (error) {
        if ((error as Failure).code !== tooMany().code) throw error
      }
    }
    return on(await another())
  }
}

const tooMany = () =>
  new Failure('服务器拒绝打开新的会话，请先关闭一个终端，或检查 SSH 配置', 'TooManySessions')

/** By what ssh2 says. */
const refusals: [RegExp, text: string, code: string][] = [
  [/set environment/, '服务器不接受环境变量', 'NoEnvironment'],
  [/pseudo-terminal/, '服务器不允许打开终端，请检查 SSH 配置中的 PermitTTY', 'NoTerminal'],
  [/start subsystem/, '服务器没有开启 SFTP，请检查 SSH 配置', 'NoSftp'],
]

function refusalOf(error: Error & { reason?: unknown }): Failure {
  if (/No response/.test(error.message)) return lineFailure('connection')
  if (typeof error.reason === 'number') return tooMany()
  const [, text, code] = refusals.find(([says]) => says.test(error.message)) ?? []
  return new Failure(text ?? '服务器不允许运行命令，请检查 SSH 配置', code ?? 'SessionRefused')
}
