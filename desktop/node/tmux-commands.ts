import { Failure } from '../core/failure'
import type { Machine } from '../core/platform'

export interface Ran {
  code: number
  stdout: string
  stderr: string
}

const notFound = 127
const nothingThere =
  /no server running|error connecting to .*No such file|can't find session|no sessions|no current target/

/** `sh` runs a script. `tmux` is how that script calls the program. */
export function tmuxCommands(
  sh: (script: string) => Promise<Ran>,
  tmux = 'tmux',
): Pick<Machine, 'tmuxSessions' | 'stopTmux'> {
  /** Null without tmux. */
  async function run(words: string): Promise<string | null> {
    // SSH gives a bare PATH. Without -u, Chinese comes as underscores.
    const path = 'PATH="$PATH:$HOME/.local/bin:/usr/local/bin:/opt/homebrew/bin"'
    const { code, stdout, stderr } = await sh(`${path}\n${tmux} -u ${words} </dev/null\n`)
    if (code === notFound) return null
    if (code === 0 || nothingThere.test(stderr)) return stdout
    throw new Failure(`tmux 未能执行：${stderr.trim().slice(0, 200)}`, 'Tmux')
  }

  async function list() {
    const listed = await run(
      `list-sessions -F '#{session_id} #{session_windows} #{session_attached} #{session_name}'`,
    )
    return listed === null ? null : [...listed.matchAll(/^(\$\d+) (\d+) (\d+) (.*)$/gm)]
  }

  return {
    tmuxSessions: async () =>
      (await list())?.map(([, , windows, attached, name = '']) => {
        return { name, windows: Number(windows), attached: attached !== '0' }
      }) ?? null,
    // tmux may take a name for the beginning of another one, and an id for no other.
    async stopTmux(wanted) {
      const session = (await list())?.find(([, , , , name]) => name === wanted)
      if (session) await run(`kill-session -t '${session[1]}'`)
    },
  }
}
