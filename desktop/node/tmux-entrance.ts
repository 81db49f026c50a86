import { randomUUID } from 'node:crypto'
import { attachCommand } from '../../src/terminal/connect/tmux-targets'

interface TmuxTarget {
  name: string
  create: boolean
  /** With which tmux finds it. */
  settings: string
}

/** Changes nothing on the screen, and no program writes it so. */
const begun = '\x1b[;m'
/** What `attachCommand` may write after that, before tmux does. */
const cleared = '\x1b[H\x1b[J'
/**
 * In the words of `ps`, a shell in front that waits for a line. Other programs wait in the same way for the network, and
 * a shell that can wait for several things at once must be the login shell itself.
 */
const atKeyboard =
  '^S[^ ]*[+] *((wait_w|n_tty_)[^ ]* +([^ ]*/)?-?(ba|da|fi|z|k|mk|tc|c)?sh( |$)|poll_s.*SHELL. -l)'
/** Who waits there reads a line, or every key. */
const readsLine = 8
const readsKey = 9

/** No terminal there has one of these speeds, which mean nothing to it. There is one for each of the app's four. */
const speeds = [1_200, 1_800, 2_400, 4_800]
let entrances = 0

/**
 * The way into a tmux session, from a terminal that has no shell yet. A shell follows it. `sh` runs a script beside that
 * terminal.
 *
 * Until it begins, a start file of the login shell may write something, ask something or open another session.
 */
export function entranceTo(
  { name, create, settings }: TmuxTarget,
  sh: (script: string) => Promise<{ code: number }>,
) {
  // Until it begins, the terminal is known by the command that waits there. Where a start file puts tmux in its place,
  // the terminal's speed stays.
  const token = randomUUID()
  const speed = speeds[entrances++ % speeds.length]
  const modes = { TTY_OP_ISPEED: speed, TTY_OP_OSPEED: speed }
  const unmark = 'stty 38400'
  const begin = `${unmark} 2>/dev/null; printf "${begun}"; ${settings}`

  const findReader = `${settings}
    find_terminal() {
      c=$(ps -wweo tty=,args= 2>/dev/null | grep "[${token[0]}]${token.slice(1)}" | head -n 1)
      c="/dev/\${c%% *}"
      [ "$c" = /dev/ ] || return
      for c in /dev/pts/[0-9]* /dev/ttys*; do
        case $(stty -a 2>/dev/null <"$c") in *"speed ${speed} "*) return;; esac
      done
      sleep 2 # it has begun, as its output says sooner, or this server tells nothing
      exit
    }
    i=0
    [ -e /proc/self/wchan ] && ps -ww -p $$ >/dev/null 2>&1 || i=25 # here nobody can tell who waits for a key
    until find_terminal; tmux list-clients -F "#{client_tty}" 2>/dev/null | grep -qx "$c"; do
      state=$(stty -a <"$c")
      if ps -ww -t "\${c#/dev/}" -o stat=,wchan=,args= | grep -Eq "${atKeyboard}"; then
        case $state in *" icanon "*) exit ${readsLine};; esac
        exit ${readsKey}
      fi
      # A menu or a password: tmux sets the terminal so as well, but is listed at once.
      case $state in *" -icanon "*|*" -echo "*) i=$((i+5));; esac
      i=$((i+1))
      [ $i -lt 30 ] || exit # what is there will stay
      sleep 1
    done
    ${unmark} <"$c"
    TMUX=-`
  /** The client of a tmux that a start file has opened goes on to the session. */
  const look = `${attachCommand(name, { create, settings: findReader, client: '-c "$c"' })}\n`

  /**
   * Stands between a person and the terminal. What they type is for the session that they have chosen, or for a start
   * file that asks them. It is held until one of the two is there to read it.
   */
  function guard(send: (text: string) => void) {
    const held: string[] = []
    let isThere = false
    let looking = false
    /** What the terminal has shown since the way in began, or as much as may be the first half of `begun`. */
    let heard = ''

    function arrive(): void {
      isThere = true
      send(held.join(''))
    }

    async function findOut(): Promise<void> {
      if (looking) return
      looking = true
      // Where that fails, the person sees what the start file has opened.
      const { code } = await sh(look).catch(() => ({ code: 0 }))
      looking = false
      if (isThere) return
      if (code !== readsLine && code !== readsKey) return arrive()
      const last = code === readsKey ? 0 : held.findIndex(text => /[\r\n]/.test(text))
      send(held.splice(0, last < 0 ? held.length : last + 1).join(''))
      if (held.length) void findOut() // it may open a session after the answer
    }

    return {
      hear(output: string): void {
        if (isThere) return
        heard += output
        const sinceBegun = heard.split(begun)[1]?.replace(cleared, '')
        // When tmux draws, it reads every key. Before, the terminal would take Ctrl+C for itself, and end tmux.
        if (sinceBegun) arrive()
        else if (sinceBegun === undefined) {
          heard = heard.slice(-begun.length)
          void findOut()
        }
      },
      write(text: string): void {
        if (isThere) send(text)
        else {
          held.push(text)
          void findOut()
        }
      },
    }
  }

  return {
    command: `${attachCommand(name, { create, settings: begin })} ${token}; exec "$SHELL" -l`,
    modes,
    guard,
  }
}
