/*
 * Keeps the sessions of one tmux in memory. Each has its own commands, and so its own current
 * folder, and its own printed lines, which remain when a viewer detaches. A finished command
 * redraws all viewers of its session, and `stop` throws them out.
 */
import type { TmuxSessionRow } from '../../../src/shell/bridge'
import type { Commands } from './commands'
import type { Pane } from './screen'

interface MadeUpSession extends Omit<TmuxSessionRow, 'attached'> {
  pane: Pane
  viewers: Set<Parameters<Pane['attach']>[0]>
}

export interface MadeUpTmux {
  list(): TmuxSessionRow[]
  find(name: string): Pane | undefined
  create(name: string): Pane
  stop(name: string): boolean
}

const buildLog = Array.from({ length: 300 }, (_, step) => `[${step + 1}/300] 编译 module-${step + 1}.ts`)

/** Sessions that each hold a made-up shell, and outlive whoever is attached. */
export function madeUpTmux(newCommands: () => Commands): MadeUpTmux {
  const sessions = new Set<MadeUpSession>()
  // `create` doesn't look for a namesake, so callers try `find` first; of two equal names the
  // older is found.
  const named = (wanted: string) => [...sessions].find(({ name }) => name === wanted)

  function create(name: string, windows = 1, lines: string[] = []): Pane {
    const commands = newCommands()
    const viewers: MadeUpSession['viewers'] = new Set()
    const pane: Pane = {
      title: name,
      lines: () => lines,
      prompt: commands.prompt,
      async enter(line) {
        if (line.trim() === 'exit') return stop(name)
        // The prompt is read before the command runs, so a `cd` is listed under the folder in
        // which it was typed.
        lines =
          line.trim() === 'clear' ? [] : [...lines, commands.prompt() + line, ...(await commands.run(line))]
        for (const viewer of viewers) viewer.redraw()
      },
      attach(viewer) {
        viewers.add(viewer)
        return () => viewers.delete(viewer)
      },
    }
    sessions.add({ name, windows, pane, viewers })
    return pane
  }

  function stop(name: string): boolean {
    const session = named(name)
    if (!session) return false
    sessions.delete(session)
    // Ending a viewer makes it let go, which removes it from this set during the loop; a `Set`
    // permits that.
    for (const viewer of session.viewers) viewer.end()
    return true
  }

  // Names in Chinese and with a blank are there from the start, so attaching to them depends on
  // correct quoting.
  create('构建', 2, buildLog)
  create('new')
  create('a b')
  return {
    list: () =>
      [...sessions].map(({ name, windows, viewers }) => ({
        name,
        windows,
        attached: viewers.size > 0,
      })),
    find: name => named(name)?.pane,
    create,
    stop,
  }
}
