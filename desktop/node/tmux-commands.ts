import type { TmuxSessionRow } from '../../src/shell/bridge'
import { asciiOf } from '../../src/terminal/connect/tmux-targets'
import { within } from '../core/connectors'
import { Failure } from '../core/failure'
import { entranceTo } from './tmux-entrance'

export interface Ran {
  code: number
  stdout: string
  stderr: string
}

interface Session extends TmuxSessionRow {
  id: string
  /** The settings with which it was found. */
  settings: string
}

const notFound = 127
const nothingThere =
  /no server running|error connecting to .*No such file|can't find session|no sessions|no current target/

/** SSH gives a bare PATH. */
const usual = 'PATH="$PATH:$HOME/.local/bin:/usr/local/bin:/opt/homebrew/bin"'
const loginLimit = 30_000
/** Comes behind what a login shell has answered. */
const end = '@@end'

/** `sh` runs a script. `tmux` is how that script calls the program. */
export function tmuxCommands(sh: (script: string) => Promise<Ran>, tmux = 'tmux') {
  /** Null without tmux. */
  async function run(words: string, settings: string): Promise<string | null> {
    // Without -u, Chinese comes as underscores.
    const { code, stdout, stderr } = await sh(`${settings}\n${tmux} -u ${words} </dev/null\n`)
    if (code === notFound) return null
    if (code === 0 || nothingThere.test(stderr)) return stdout
    throw new Failure(`tmux 未能执行：${stderr.trim().slice(0, 200)}`, 'Tmux')
  }

  async function list(settings: string): Promise<Session[] | null> {
    const listed = await run(
      `list-sessions -F '#{session_id} #{session_windows} #{session_attached} #{session_name}'`,
      settings,
    )
    if (listed === null) return null
    const rows = listed.matchAll(/^(\$\d+) (\d+) (\d+) (.*)$/gm)
    return [...rows].map(([, id = '', windows, attached, name = '']) => {
      return { id, name, windows: Number(windows), attached: attached !== '0', settings }
    })
  }

  /** Where the user's own shell finds tmux, and its sessions. */
  async function loginSettings(): Promise<string> {
    // With TMUX set, a start file opens none by itself. tcsh takes no -l beside others.
    const ask = (flags: string) => `TMUX=- "$SHELL" ${flags} 'env; echo ${end}' </dev/null 2>/dev/null`
    // What a start file leaves running would keep the output open.
    const answer = `while read -r line && [ "$line" != ${end} ]; do printf '%s\\n' "$line"; done`
    const asked = within(loginLimit, () => sh(`{ ${ask('-ilc')} || ${ask('-ic')}; } | ${answer}\n`))
    const { stdout } = await asked.catch(error => {
      if (error.code === 'timeout') return { stdout: '' }
      throw error
    })
    const known = ['PATH', 'TMUX_TMPDIR'].flatMap(name => {
      const value = [...stdout.matchAll(new RegExp(`^${name}=(.+)$`, 'gm'))].at(-1)?.[1]
      return value ? `${name}=$(printf %b "${asciiOf(value)}"); export ${name}` : []
    })
    return [...known, usual].join('; ')
  }

  /**
   * All sessions, and with which settings a new one is made. Where none is `wanted`, the login shell may know of
   * another tmux, or of another place for its sessions.
   */
  async function look(wanted: (session: Session) => boolean) {
    const listed = await list(usual)
    const found = listed?.find(wanted)
    if (found) return { sessions: listed, found, settings: usual }
    const settings = await loginSettings()
    const own = await list(settings)
    const others = listed?.filter(({ name }) => !own?.some(session => session.name === name)) ?? []
    return { sessions: (own ?? listed) && [...(own ?? []), ...others], found: own?.find(wanted), settings }
  }

  return {
    async tmuxSessions() {
      // Those of the agents are the connector's, which may know less than the user's shell.
      const { sessions } = await look(({ name }) => !name.startsWith('vantle-ui-'))
      return sessions?.map(({ name, windows, attached }) => ({ name, windows, attached })) ?? null
    },
    // tmux may take a name for the beginning of another one, and an id for no other.
    async stopTmux(name: string) {
      const { found } = await look(session => session.name === name)
      if (found) await run(`kill-session -t '${found.id}'`, found.settings)
      return Boolean(found)
    },
    /** The way into that session. */
    async tmuxEntrance(name: string, create = false) {
      // Where no command runs without a terminal, it may run in one.
      const { settings } = await look(session => session.name === name).catch(() => ({ settings: usual }))
      return entranceTo({ name, create, settings }, sh)
    },
  }
}
