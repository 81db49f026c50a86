import { errorText } from '../../shell/errors'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { messageId } from '../../shell/text'
import { changeSshHistory } from '../ssh-history'
import { focusAtDesk, selectTerminal, sendInput, type TerminalItem, workViewShown } from '../terminals'
import { connectRefusal, openChannel, whileConnecting } from './channel'
import { attachCommand, existingTarget, resolveTarget } from './tmux-targets'
import { askToTrust, needsTrust } from './trust-dialog'

/** Opens a shell on a server, in tmux where there is a `target`. Its history row replaces that of `historyId`. */
export async function connectTerminal(profileId: string, target = '', historyId = ''): Promise<void> {
  const refusal = connectRefusal()
  if (refusal) return toast(refusal)
  hooks.openTerminal?.()

  async function connect(): Promise<void> {
    const item = await openChannel(profileId)
    if (needsTrust(item))
      return askToTrust(profileId, item, () => connectTerminal(profileId, target, historyId))
    if (!item) return
    if (target) attachTmux(item, resolveTarget(target, messageId))
    const { id, number, tmuxTarget = '' } = item
    changeSshHistory(row => row.id === historyId, { id, profileId, number, at: Date.now(), tmuxTarget })
    if (workViewShown()) return // the person has gone on to a session's terminal, which stays in front
    selectTerminal(id)
    focusAtDesk()
  }

  await whileConnecting(connect).catch(error => toast(`SSH 连接失败：${errorText(error)}`))
}

/** To where a terminal has been, or a row of the history or of a server's tmux list points. */
export function connectAgain(
  place: { profileId: string; tmuxTarget?: string },
  historyId?: string,
): Promise<void> {
  return connectTerminal(place.profileId, existingTarget(place.tmuxTarget ?? ''), historyId)
}

function attachTmux(item: TerminalItem, name: string): void {
  const command = attachCommand(name) // throws before anything is bound or typed
  item.tmuxTarget = name
  globalThis.Native?.sshBindTmux?.(item.id, name)
  sendInput(item, command)
}
