import type { Machine } from '../../../desktop/core/platform'
import { attachCommand } from '../../../src/terminal/connect/tmux-targets'
import type { Disk } from '../../connector/disk/disk'
import type { World } from '../../connector/world'
import { agentPane } from './agent-pane'
import { commandsOn } from './commands'
import type { Pane } from './screen'
import { type MadeUpShell, openShell } from './shell'
import { madeUpTmux } from './tmux'

export type Terminal = Pick<Machine, 'shell' | 'tmuxSessions' | 'stopTmux'>

/** What the terminals need of their machine. All of it may change at any time. */
interface Ground {
  host: string
  disk(): Disk
  world(): World | undefined
  hasTmux(): boolean
  opened(shell: MadeUpShell): void
}

/** What `printf %b` makes of a word. */
const printed = (word = '') =>
  decodeURIComponent(word.replace(/\\0(\d{3})/g, (_, octal) => `%${Number.parseInt(octal, 8).toString(16)}`))

/** Shells that run nothing, a tmux that knows the commands which the app types, and the agents' screens. */
export function madeUpTerminal({ host, disk, world, hasTmux, opened }: Ground): Terminal {
  const newCommands = () => commandsOn(disk, host)
  const tmux = madeUpTmux(newCommands)

  function paneOf(name: string): Pane | string {
    const connector = world()
    const session = connector?.sessions.get(/^vantle-ui-(.+)/.exec(name)?.[1] ?? '')
    if (connector && session) return agentPane(connector, session)
    return tmux.find(name) ?? `can't find session: ${name}`
  }

  /** Only what any shell takes, also without a locale: a script for `sh` and its one word, in ASCII. */
  function attaches(line: string): Pane | string | undefined {
    const [, script, word = ''] = /^sh -c '([ -&(-~]+)' sh '([\w\\-]+)'$/.exec(line) ?? []
    if (!script?.includes('tmux -u attach-session')) return undefined
    if (!hasTmux()) return `[${printed(/" "(tmux.+?)"/.exec(script)?.[1])}]`
    const name = printed(word)
    return script.includes('new-session') ? (tmux.find(name) ?? tmux.create(name)) : paneOf(name)
  }

  return {
    async shell(options) {
      const first = options.cli
        ? paneOf(`vantle-ui-${options.cli.session_id}`)
        : options.tmux && attaches(attachCommand(options.tmux, options))
      const shell = openShell(options, { commands: newCommands(), attaches, first })
      opened(shell)
      return shell
    },
    tmuxSessions: async () => (hasTmux() ? tmux.list() : null),
    stopTmux: async target => tmux.stop(target),
  }
}
