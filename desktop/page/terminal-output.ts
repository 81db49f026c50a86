import type { SshChannelInfo } from '../../src/shell/bridge'
import { Output } from '../core/output'
import type { PageFamily } from './operations'

interface Followed {
  output: Output
  read: number
  /** When a read has last skipped something that a full-screen program won't draw again by itself. */
  skippedAt?: number
}

/** Reads that have skipped nothing for this long have caught up with a flood. */
const caughtUp = 500

/** The page's copy of each terminal's output, so that a read never has to wait. */
export const terminalOutput: PageFamily = link => {
  const followed = new Map<string, Followed>()
  const channels = () => link.getters.sshSessions as SshChannelInfo[]

  function follow(channel: string, output = new Output()) {
    const copy: Followed = { output, read: 0 }
    followed.set(channel, copy)
    link.command('followOutput', channel, output.count)
    return copy
  }

  function unread(channel: string, copy: Followed): string {
    const { modes = '', text } = copy.output.after(copy.read)
    copy.read = copy.output.count
    const now = performance.now()
    if (modes) copy.skippedAt = now
    else if (copy.skippedAt !== undefined && now - copy.skippedAt >= caughtUp) {
      copy.skippedAt = undefined
      link.command('redrawScreen', channel)
    }
    return modes + text
  }

  link.listen(message => {
    if ('output' in message) followed.get(message.channel)?.output.take(message.output)
    if (!('copy' in message)) return
    for (const channel of followed.keys())
      if (!channels().some(({ id }) => id === channel)) followed.delete(channel)
  })
  const { document } = link.page
  const tellHidden = () => link.command('hiddenChanged', document.hidden)
  document.addEventListener('visibilitychange', tellHidden)
  link.whenOpened(() => {
    tellHidden()
    for (const [channel, { output }] of followed) link.command('followOutput', channel, output.count)
  })

  return {
    direct: {
      // Rare: a page asks for it once for each terminal that it finds at its start.
      sshSnapshot(channel) {
        const output = followed.get(channel)?.output ?? new Output()
        output.take(link.block('outputAfter', channel, output.count))
        return JSON.stringify({ data: unread(channel, follow(channel, output)) })
      },

      sshRead(channel) {
        const info = channels().find(({ id }) => id === channel)
        if (!info) return JSON.stringify({ state: 'disconnected' })
        const data = unread(channel, followed.get(channel) ?? follow(channel))
        // Without the process nothing that is typed arrives.
        return JSON.stringify(
          link.lost ? { data, state: 'reconnecting' } : { data, state: info.state, error: info.error },
        )
      },
    },
  }
}
