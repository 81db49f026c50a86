import type { Socket } from 'node:net'
import type { Client, ClientCallback, ClientChannel } from 'ssh2'
import { attachCommand } from '../../src/terminal/connect/tmux-targets'
import { Failure, lineFailure } from '../core/failure'
import type { Login, Machine, Shell, ShellOptions } from '../core/platform'
import { type ConnectorPackage, type Exec, longestOutput, mark, runHostSetup } from './host-setup'
import { installKey } from './install-key'
import { listen, request } from './network'
import { sftpOf } from './sftp'
import { openLine } from './ssh-line'
import { noCommands, patience, sessionsOf } from './ssh-sessions'
import { type Ran, tmuxCommands } from './tmux-commands'

/** Logs in on a real server. `connector` is the package that a deploy may install. */
export async function logIn(login: Login, connector?: ConnectorPackage): Promise<Machine> {
  const line = await openLine(login)
  const { client } = line
  const open = sessionsOf(login, line)
  /** Most servers that come from a distribution take it, and OpenSSH's own defaults don't. */
  let env: Record<string, string> | undefined = { LANG: 'C.UTF-8' }
  const windows = login.system === 'windows'
  const wsl = login.system === 'wsl' ? `wsl.exe -d ${login.wslDistribution}` : ''

  const session = <T>(
    start: (client: Client, opened: ClientCallback) => void,
    use: (channel: ClientChannel, done: (error?: Error | null, value?: T) => void) => void,
  ) =>
    open<ClientChannel, T>(start, (channel, done) => {
      // Piece by piece, a character that two packets share would break.
      for (const stream of [channel, channel.stderr]) stream.setEncoding('utf8').on('error', () => {})
      use(channel, done)
    })

  const exec: Exec = (command, input, onOutput) =>
    session(
      (client, opened) => client.exec(wsl ? `${wsl} -- ${command}` : command, opened),
      (channel, done) => {
        const output = { stdout: '', stderr: '' }
        const keep = (name: keyof typeof output) => (text: string) => {
          if (output[name].length < longestOutput) output[name] += text
        }
        let code: number | undefined
        const look = setTimeout(() => {
          if (output.stdout.includes(mark)) return
          hangUp(channel)
          done(noCommands(output.stdout))
        }, patience)
        channel.on('data', keep('stdout')).stderr.on('data', keep('stderr'))
        if (onOutput) channel.on('data', onOutput)
        channel.on('exit', (status: number | null) => (code = status ?? 128))
        // The exit may come before the last output.
        channel.on('close', () => {
          clearTimeout(look)
          if (code === undefined) done(lineFailure('connection'))
          else done(null, { code, ...output })
        })
        channel.end(input)
      },
    )

  async function sh(script: string): Promise<Ran> {
    // A start file that asks something takes the first line for its answer.
    const ran = await exec('sh -s', `\necho '${mark}'\n${script}`)
    if (!ran.stdout.includes(mark)) throw noCommands(ran.stdout || ran.stderr)
    return ran
  }

  /** What the login prints before it does anything. */
  async function greeting(): Promise<string> {
    if (login.system !== 'linux') return '' // WSL would start for nothing: the files are those of Windows
    const { stdout } = await exec('exit', '').catch(error => {
      if (error.code === 'SessionRefused') return { stdout: '' } // a server for files alone
      throw error
    })
    return stdout
  }

  const { tmuxEntrance, ...tmux } = tmuxCommands(sh)

  async function shell(options: ShellOptions): Promise<Shell> {
    const { columns: cols, rows, cli, output, ended } = options
    if (cli) throw new Failure('此客户端暂不支持 Windows CLI 视图')
    // Typed into a shell, it would reach whatever program a start file has put on the screen.
    const entrance =
      options.tmux && login.system === 'linux' ? await tmuxEntrance(options.tmux, options.create) : undefined
    const pty = { term: 'xterm-256color', cols, rows, modes: entrance?.modes }
    const command = wsl ? `${wsl} --cd ~` : entrance?.command
    const start = () =>
      session<Shell>(
        (client, opened) =>
          command ? client.exec(command, { pty, env }, opened) : client.shell(pty, { env }, opened),
        (channel, done) => {
          let exited = false
          channel.on('data', output).stderr.on('data', output)
          channel.on('exit', () => (exited = true)).on('close', () => ended(exited))
          const write = (text: string) => void channel.write(text)
          const guard = entrance?.guard(write)
          if (guard) channel.on('data', guard.hear)
          else if (options.tmux) write(`${attachCommand(options.tmux, options)}\n`)
          done(null, {
            write: guard?.write ?? write,
            resize: (columns, rows) => channel.setWindow(rows, columns, 0, 0),
            close: () => channel.close(),
          })
        },
      )
    return start().catch(async error => {
      if (error.code !== 'NoEnvironment') throw error
      env = undefined
      await ping() // until then, the refused session may count as open
      return start()
    })
  }

  // ssh2 has no ping. To give up a port that was never taken is one round trip, and opens nothing.
  const ping = () =>
    line.ask(done =>
      client.unforwardIn('127.0.0.1', 1, error =>
        done(/No response/.test(error?.message ?? '') ? lineFailure('connection') : null),
      ),
    )

  async function tunnel(host: string, port: number): Promise<ClientChannel> {
    const channel = await line
      .ask<ClientChannel>(done => client.forwardOut('127.0.0.1', 0, host, port, done))
      .catch(({ reason }) => {
        throw lineFailure(
          reason === 2 ? 'agent-tunnel' : typeof reason === 'number' ? 'forwarding' : 'connection',
        )
      })
    return channel.on('error', () => {})
  }

  /** Each direction ends by itself, and only when all that it has got is passed on. */
  function join(socket: Socket, channel: ClientChannel): void {
    socket.pipe(channel).pipe(socket)
    channel.on('close', () => socket.destroySoon())
    socket.on('close', () => hangUp(channel))
    if (socket.destroyed) hangUp(channel)
  }

  const sftp = sftpOf(line, open, greeting)
  const host = { exec, windows, connector }
  return {
    closed: line.closed,
    close: line.close,
    ping,

    async request(port, asked) {
      const channel = await tunnel('127.0.0.1', port)
      const giveUp = () => hangUp(channel)
      if (asked.signal?.aborted) giveUp()
      asked.signal?.throwIfAborted()
      asked.signal?.addEventListener('abort', giveUp)
      return request(`http://127.0.0.1:${port}`, asked, {
        createConnection: () => channel as unknown as Socket,
      })
    },
    reach: async (host, port) => hangUp(await tunnel(host, port)),
    forward: (localPort, host, port) =>
      listen(localPort, socket =>
        tunnel(host, port).then(
          channel => join(socket, channel),
          () => socket.destroy(),
        ),
      ),

    shell,
    ...(windows ? { tmuxSessions: async () => null, stopTmux: async () => false } : tmux),
    ...sftp,
    // On Windows no `sh` need be there, and behind WSL the login is still that of Windows.
    authorize: login.system === 'linux' ? key => installKey(sh, key) : sftp.authorize,
    setup: (action, body, progress) => runHostSetup(host, action, body, progress),
  }
}

/** A channel is freed only when what it still holds has been read. */
function hangUp(channel: ClientChannel): void {
  channel.unpipe().resume().close()
}
