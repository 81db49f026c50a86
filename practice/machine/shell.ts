/*
 * Gives a machine a shell that only echoes and a tmux list held in memory, where stopping a
 * session shows in the next listing.
 */
import type { Machine, TmuxSession } from '../../desktop/core/platform'
import type { ServerSeed } from './seed'

export type Terminal = Pick<Machine, 'shell' | 'tmuxSessions' | 'stopTmux'>

/** A shell that shows what is typed and knows nothing but `exit`, beside a tmux with one session. */
export function madeUpTerminal(seed: ServerSeed): Terminal {
  let sessions: TmuxSession[] = [{ id: '$0', name: 'build', windows: 2, attached: false }]
  const prompt = `deploy@${seed.id}:~$ `
  return {
    async shell({ output, ended }) {
      let line = ''
      output(`这是练习终端，不会执行任何命令。\r\n${prompt}`)
      return {
        write(text) {
          // A paste can hold several lines. With "ls\rexit\rls", the first line yields a new
          // prompt, the second ends the shell, and the rest is dropped by the return.
          for (const character of text) {
            if (character !== '\r' && character !== '\n') {
              line += character
              output(character)
            } else if (line.trim() === 'exit') return ended(true)
            else {
              line = ''
              output(`\r\n${prompt}`)
            }
          }
        },
        resize() {},
        close() {},
      }
    },
    tmuxSessions: async () => (seed.system === 'windows' ? null : sessions),
    // The target may be an id or a name, "$0" or "build"; an unknown one leaves the list as it is.
    async stopTmux(target) {
      sessions = sessions.filter(({ id, name }) => id !== target && name !== target)
    },
  }
}
