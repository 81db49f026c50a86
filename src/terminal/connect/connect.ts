import { errorText } from '../../shell/errors'
import { $ } from '../../shell/frame/elements'
import { toast } from '../../shell/frame/notices'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { messageId } from '../../shell/text'
import { changeSshHistory } from '../ssh-history'
import { activeItem, focusAtDesk, isConnected, selectTerminal, terminals } from '../terminals'
import { workViewShown } from '../work-view'
import { connectRefusal, openChannel, whileConnecting } from './channel'
import { existingTarget, resolveTarget } from './tmux-targets'
import { askToTrust, needsTrust } from './trust-dialog'

/**
 * Opens a shell on a server, in tmux where there is a `target`. It replaces the history row `historyId` and the
 * terminal `replacedId`.
 */
export async function connectTerminal(
  profileId: string,
  target = '',
  historyId = '',
  replacedId = '',
): Promise<void> {
  const refusal = connectRefusal(replacedId)
  if (refusal) return toast(refusal)
  hooks.openTerminal?.()
  const front = activeItem()
  const begun = performance.now()

  async function connect(): Promise<void> {
    const tmux = target && resolveTarget(target, messageId)
    const item = await openChannel(profileId, { tmux, replacedId })
    if (needsTrust(item)) {
      // The person may have gone on, and be filling in a form.
      if (store.appView !== 'terminal' || $<HTMLDialogElement>('modal').open)
        throw new Error('请先确认服务器指纹，重新连接即可查看')
      return askToTrust(profileId, item, () => connectTerminal(profileId, target, historyId, replacedId))
    }
    if (!item) return
    const { id, number, tmuxTarget = '' } = item
    changeSshHistory(row => row.id === historyId, { id, profileId, number, at: Date.now(), tmuxTarget })
    // The person may have gone on to another terminal, and be typing there.
    if (workViewShown() || ![undefined, item, front].includes(activeItem())) return
    // Or type on in the same one. What is typed into one that is dead or replaced is not for the new shell either.
    if (front?.typedAt && front.typedAt > begun) {
      if (terminals.has(front.id) && isConnected(front)) return
      item.lostAt = front.typedAt
    }
    selectTerminal(id)
    focusAtDesk()
  }

  await whileConnecting(connect).catch(error => toast(`SSH 连接失败：${errorText(error)}`))
}

/** To where a terminal has been, or a row of the history or of a server's tmux list points. */
export function connectAgain(
  place: { profileId: string; tmuxTarget?: string },
  historyId?: string,
  replacedId?: string,
): Promise<void> {
  return connectTerminal(place.profileId, existingTarget(place.tmuxTarget ?? ''), historyId, replacedId)
}
