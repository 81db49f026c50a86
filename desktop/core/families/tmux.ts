import type { TmuxList } from '../../../src/shell/bridge'
import { oneOf } from '../arguments'
import { Failure } from '../failure'
import type { Family, Ground } from '../family'
import { promptOf } from '../logins'
import type { Machine } from '../platform'

const safeName = /^[\p{L}\p{N}_-]{1,64}$/u

/** A name or an id that can stand in single quotes on a command line. */
export function tmuxTarget(target: unknown): string {
  if (typeof target === 'string' && (safeName.test(target) || /^\$\d+$/.test(target))) return target
  throw new Failure('tmux 目标无效', 'InvalidArgument')
}

/** Without "=" tmux takes a name for the beginning of one: "build" would be "buildlong" too. */
export const exactTarget = (target: string) => (tmuxTarget(target).startsWith('$') ? target : `=${target}`)

export function tmux({ servers, logins }: Ground): Family {
  async function list(machine: Machine): Promise<TmuxList> {
    const sessions = await machine.tmuxSessions()
    // Ids begin again when tmux restarts: a stored one would then name another session.
    const rows = sessions?.map(({ id, name, windows, attached }) => {
      return { name, target: safeName.test(name) ? name : id, windows, attached }
    })
    return { installed: rows !== undefined, sessions: rows ?? [] }
  }

  return {
    calls: {
      sshTmux(_caller, profile, action, target) {
        const stopped = oneOf(action, '操作', ['list', 'stop']) === 'stop' && tmuxTarget(target)
        return logins.asked(servers.get(profile)).then(async machine => {
          if (stopped) await machine.stopTmux(stopped)
          return list(machine)
        }, promptOf)
      },
    },
  }
}
