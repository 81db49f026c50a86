import type { ChannelState, SshChannelInfo, WindowsCliTarget } from '../../../src/shell/bridge'
import { fields, filled, flag, matching, oneOf, text, whole } from '../arguments'
import { Failure, failureDetails } from '../failure'
import type { Family, Ground, Page } from '../family'
import { newId } from '../kept'
import { needsUser, promptOf, retryDelay } from '../logins'
import { Output } from '../output'
import type { Machine, Shell, ShellOptions } from '../platform'
import { sameLogin } from '../server-store'
import { OutputFeed } from './output-feed'

interface Terminal {
  info: SshChannelInfo & { number: number; columns: number; rows: number }
  output: Output
  cli?: WindowsCliTarget
  shell?: Shell
  /** The login that the shell runs on. */
  machine?: Machine
  /** +1 whenever the shell is given up: what an earlier one still says, does not count. */
  line: number
  retry?: ReturnType<typeof setTimeout>
  /** Its emulator answers the programs. Each page has one, and a second answer would count as typed. */
  speaker?: Page
}

/**
 * Undoes what the program on a lost connection has left switched on: screen, mouse, paste, keys, cursor, colours. To
 * leave a screen of its own is to go where the cursor was saved last: on the normal screen that must be here.
 */
export const resetModes = '\x1b7\x1b[?1049l\x1b[?1000;1002;1003;1004;1006;2004;1l\x1b>\x1b[?7;25h\x1b[0m\r\n'

const sessionId = (id: unknown) => matching(id, '会话编号', /^[\w-]{1,54}$/)
const count = (value: unknown) => whole(value, '输出位置', 0, Number.MAX_SAFE_INTEGER)

/** Terminals live until they are closed or the process ends, whatever the pages do. */
export function terminals({ servers, logins, pages, changed }: Ground): Family {
  const open = new Map<string, Terminal>()
  const hidden = new WeakSet<Page>()
  const feed = new OutputFeed(channel => open.get(channel)?.output)

  function terminalOf(channel: string): Terminal {
    const terminal = open.get(channel)
    if (!terminal) throw new Failure('终端已关闭，请重新连接', 'UnknownChannel')
    return terminal
  }

  function change(terminal: Terminal, fields: Partial<SshChannelInfo>): void {
    feed.flush() // its last words come before the news of its end
    Object.assign(terminal.info, fields)
    changed()
  }

  async function connect(
    profile: string,
    columns: number,
    rows: number,
    { cli, ...into }: Pick<ShellOptions, 'cli' | 'tmux' | 'create'> = {},
  ) {
    const server = servers.get(profile)
    const { id: profileId, name } = server
    const info = {
      id: newId(),
      name,
      profileId,
      number: 0,
      ...sizeOf(columns, rows),
      sessionId: cli?.session_id,
    }
    const terminal: Terminal = { info, output: new Output(), cli, line: 0 }
    const stood = logins.standing(server, true)
    await startShell(terminal, into, 'asked').catch(error => {
      // A silent connection is found dead only by those who wait on it. The server itself may be there.
      if (!stood || failureDetails(error).exception !== 'connection') throw error
      return startShell(terminal, into, 'asked')
    })
    // A session's view has no tab, and what is cut off is about to be replaced.
    const siblings = [...open.values()].filter(
      ({ info }) => info.profileId === profileId && info.state === 'connected' && !info.sessionId,
    )
    open.set(info.id, terminal)
    change(terminal, { number: 1 + Math.max(0, ...siblings.map(other => other.info.number)) })
    return terminal.info
  }

  function startShell(
    terminal: Terminal,
    into: Pick<ShellOptions, 'tmux' | 'create'>,
    login: 'asked' | 'shared' = 'shared',
  ): Promise<void> {
    const { info, cli, line } = terminal
    const current = () => terminal.line === line
    return logins[login](servers.get(info.profileId), async machine => {
      if (!current()) return
      const { columns, rows } = info
      const shell = await machine.shell({
        ...{ columns, rows, cli, ...into },
        output(text) {
          if (!current()) return
          terminal.output.append(text)
          feed.wake()
        },
        ended(exited) {
          if (!current()) return
          if (exited) stop(terminal, 'disconnected')
          else if (comesBack(terminal)) reconnect(terminal)
          else stop(terminal, 'disconnected', 'SSH 连接已中断')
        },
      })
      if (!current()) return shell.close()
      Object.assign(terminal, { shell, machine })
      if (info.columns !== columns || info.rows !== rows) shell.resize(info.columns, info.rows)
      change(terminal, { state: 'connected', error: undefined })
    })
  }

  function stop(terminal: Terminal, state: ChannelState, error?: string): void {
    terminal.line++
    clearTimeout(terminal.retry)
    terminal.shell?.close()
    terminal.shell = undefined
    change(terminal, { state, error })
  }

  function reconnect(terminal: Terminal, tries = 0): void {
    if (!tries) {
      terminal.output.append(resetModes)
      feed.wake()
    }
    stop(terminal, 'reconnecting')
    const { info, line, cli } = terminal
    terminal.retry = setTimeout(() => {
      const tmux = info.sessionId && !cli ? `vantle-ui-${info.sessionId}` : info.tmuxTarget
      startShell(terminal, { tmux }).catch(error => {
        if (terminal.line !== line) return
        if (needsUser(error)) stop(terminal, 'disconnected', failureDetails(error).message)
        else reconnect(terminal, tries + 1)
      })
    }, retryDelay(tries))
  }

  function close(terminal: Terminal): void {
    stop(terminal, 'disconnected')
    open.delete(terminal.info.id)
  }

  servers.watch((before, after) => {
    for (const terminal of open.values()) {
      if (terminal.info.profileId !== before.id) continue
      if (!after) close(terminal)
      else if (!sameLogin(before, after)) stop(terminal, 'disconnected', '服务器地址已修改，请重新连接')
      else terminal.info.name = after.name
    }
  })

  return {
    calls: {
      sshConnect: (_caller, profile, columns, rows) => connect(profile, columns, rows).catch(promptOf),

      sshConnectTmux: (_caller, profile, columns, rows, name, create) =>
        connect(profile, columns, rows, { tmux: filled(name, 'tmux 会话名称'), create: flag(create) }).catch(
          promptOf,
        ),

      sshConnectCli(_caller, profile, columns, rows, json) {
        const target = fields(json)
        const cli = {
          kind: oneOf(target.kind, '会话终端目标', ['windows-cli']),
          session_id: sessionId(target.session_id),
          thread_id: text(target.thread_id, '会话终端目标'),
        }
        return connect(profile, columns, rows, { cli }).catch(promptOf)
      },

      async sshLatency(_caller, channel) {
        const { info, machine } = terminalOf(channel)
        if (info.state !== 'connected' || !machine) throw new Failure('终端未连接', 'NotConnected')
        const began = performance.now()
        await machine.ping()
        return { ms: Math.round(performance.now() - began) }
      },

      sshKeepConnection(_caller, channel, keep) {
        const terminal = terminalOf(channel)
        change(terminal, { keepConnection: flag(keep) })
        if (terminal.info.state === 'reconnecting' && !comesBack(terminal)) stop(terminal, 'disconnected')
      },
    },

    commands: {
      sshInput: (_page, channel, input) => open.get(channel)?.shell?.write(text(input, '终端输入')),
      sshAnswer(page, channel, answer) {
        const terminal = terminalOf(channel)
        const { speaker } = terminal
        if (!speaker || !pages.has(speaker) || hidden.has(speaker)) terminal.speaker = page
        if (terminal.speaker === page) terminal.shell?.write(text(answer, '终端输入'))
      },
      hiddenChanged: (page, isHidden) => void (flag(isHidden) ? hidden.add(page) : hidden.delete(page)),
      sshResize(page, channel, columns, rows) {
        const terminal = terminalOf(channel)
        const { info, shell } = terminal
        terminal.speaker = page // somebody has come to it there
        Object.assign(info, sizeOf(columns, rows)) // only a new page asks for it, and gets a new copy anyway
        shell?.resize(columns, rows)
      },
      sshClose: (_page, channel) => close(terminalOf(channel)),
      sshLogInAgain: (_page, profile) => logins.renew(servers.get(profile)),
      sshBindSession: (_page, channel, sid) => change(terminalOf(channel), { sessionId: sessionId(sid) }),
      sshBindTmux: (_page, channel, name) =>
        change(terminalOf(channel), { tmuxTarget: text(name, 'tmux 会话名称') }),
      redrawScreen(_page, channel) {
        const terminal = terminalOf(channel)
        const { info, output, shell } = terminal
        if (!output.fullScreen) return
        // Programs draw everything when their size changes, and pass over a change that is gone again at once.
        shell?.resize(info.columns, info.rows - 1 || 2)
        setTimeout(() => terminal.shell?.resize(info.columns, info.rows), 300)
      },
      followOutput: (page, channel, from) => feed.follow(page, channel, count(from)),
    },

    blocking: { outputAfter: (channel, from) => terminalOf(channel).output.after(count(from)) },
    getters: { sshSessions: () => [...open.values()].map(({ info }) => info) },
    pagesChanged: () => feed.keepOnly(pages),
    close: () => open.forEach(close),
  }
}

const comesBack = ({ info }: Terminal) => Boolean(info.keepConnection || info.sessionId)

function sizeOf(columns: unknown, rows: unknown) {
  return { columns: whole(columns, '终端列数', 1, 2_000), rows: whole(rows, '终端行数', 1, 2_000) }
}
