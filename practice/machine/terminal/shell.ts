/*
 * Serves one terminal channel, switching between a command line and a pane that fills the screen.
 * Written text queues up in `turn`, and `take` handles it key by key: to `screen` while a pane is
 * shown, otherwise to the line being typed. The shell is itself the `Tty` that a pane draws on.
 */
import type { Shell, ShellOptions } from '../../../desktop/core/platform'
import type { Commands } from './commands'
import { cellsOf, edited, interrupt, isEnter, keysOf } from './keys'
import { type Pane, type Screen, showPane, type Tty } from './screen'

/** A channel as its server sees it. */
export interface MadeUpShell extends Shell, Tty {
  /** All that it was sent. */
  received: string
  closed: boolean
}

interface Surroundings {
  commands: Commands
  /** The pane that a command line attaches to, or why it can't; nothing for a line that is not about tmux. */
  attaches(line: string): Pane | string | undefined
  /** It fills the screen from the start. */
  first?: Pane | string
}

export function openShell(options: ShellOptions, { commands, attaches, first }: Surroundings): MadeUpShell {
  let line = ''
  let screen: Screen | undefined
  /** Keys wait for the command before them. */
  let turn = Promise.resolve()

  const shell: MadeUpShell = {
    columns: options.columns,
    rows: options.rows,
    received: '',
    closed: false,
    // Once closed nothing is printed, not even by a command that finishes later.
    print: text => shell.closed || options.output(text),
    write(text) {
      shell.received += text
      // `received` grows at once, but the keys wait: after "cat a\rls\r", `ls` starts when `cat`
      // has printed.
      turn = turn.then(() => take(text))
    },
    resize(columns, rows) {
      // Changed in place, because the pane holds this same object and measures it in the redraw.
      Object.assign(shell, { columns, rows })
      screen?.redraw()
    },
    close() {
      // Set before leaving the pane, so that its farewell and the new prompt are not printed to a
      // closed channel.
      shell.closed = true
      screen?.leave()
    },
  }

  const say = (lines: string[]) => shell.print(lines.map(text => `${text}\r\n`).join('') + commands.prompt())

  async function take(text: string): Promise<void> {
    for (const key of keysOf(text)) {
      if (shell.closed) return
      if (screen) screen.press(key)
      else if (isEnter(key)) await enter()
      else if (key === interrupt) {
        line = ''
        say(['^C'])
      } else echo(edited(line, key))
    }
    // A pressed key doesn't draw by itself, so a whole paste costs one redraw.
    screen?.redraw()
  }

  function echo(next: string): void {
    // Deleting "b" from "ab" leaves `erased` as "b", wiped with one "\b \b"; a Han character takes
    // two cells and so two of them.
    const erased = line.slice(next.length)
    shell.print(erased ? '\b \b'.repeat(cellsOf(erased)) : next.slice(line.length))
    line = next
  }

  async function enter(): Promise<void> {
    const command = line.trim()
    line = ''
    shell.print('\r\n')
    const pane = attaches(command)
    if (pane) attach(pane)
    else if (command === 'clear') shell.print(`\x1b[H\x1b[2J\x1b[3J${commands.prompt()}`)
    else if (command === 'exit') {
      shell.close()
      options.ended(true)
    } else say(await commands.run(command))
  }

  function attach(pane: Pane | string): void {
    if (typeof pane === 'string') say([pane])
    else {
      screen = showPane(shell, pane, () => {
        screen = undefined
        say(['[detached]'])
      })
    }
  }

  shell.print('这是模拟的练习终端，输入 help 查看命令。\r\n')
  if (first) attach(first)
  else say([])
  return shell
}
