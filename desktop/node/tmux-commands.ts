import { Failure } from '../core/failure'
import { exactTarget } from '../core/families/tmux'
import type { Machine } from '../core/platform'

export interface Ran {
  code: number
  stdout: string
  stderr: string
}

const notFound = 127
const nothingThere =
  /no server running|error connecting to .*No such file|can't find session|no sessions|no current target/

/** What is typed into a shell to get back into a session. */
export const attachCommand = (target: string) => `tmux attach-session -t '${exactTarget(target)}'\n`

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

  return {
    async tmuxSessions() {
      const listed = await run(
        `list-sessions -F '#{session_id} #{session_windows} #{session_attached} #{session_name}'`,
      )
      if (listed === null) return null
      return [...listed.matchAll(/^(\$\d+) (\d+) (\d+) (.*)$/gm)].map(
        ([, id = '', windows, attached, name = '']) => {
          return { id, name, windows: Number(windows), attached: attached !== '0' }
        },
      )
    },
    stopTmux: async target => void (await run(`kill-session -t '${exactTarget(target)}'`)),
  }
}
