/*
 * Lists or stops tmux sessions over a server's shared login; both reply with the current list. An
 * untrusted host key becomes a prompt in the reply.
 */
import type { TmuxList } from '../../../src/shell/bridge'
import { oneOf, text } from '../arguments'
import type { Family, Ground } from '../family'
import { promptOf } from '../logins'
import type { Machine } from '../platform'

export function tmux({ servers, logins }: Ground): Family {
  async function list(machine: Machine): Promise<TmuxList> {
    const sessions = await machine.tmuxSessions()
    return { installed: sessions !== null, sessions: sessions ?? [] }
  }

  return {
    calls: {
      sshTmux(_caller, profile, action, name) {
        const stopped = oneOf(action, '操作', ['list', 'stop']) === 'stop' && text(name, 'tmux 会话名称')
        return logins
          .asked(servers.get(profile), async machine => {
            // Must come before the listing, so that the list shows the result. It stays undefined
            // for a plain list.
            const missing = stopped ? !(await machine.stopTmux(stopped)) : undefined
            return { ...(await list(machine)), missing }
          })
          .catch(promptOf)
      },
    },
  }
}
