import '../dialogs.css'
import { html } from 'lit-html'
import { listOf } from '../../shell/border'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { nativeCall } from '../../shell/transport'
import { changeSshHistory, sshHistory } from '../ssh-history'
import { closeTerminal, focusAtDesk, terminals } from '../terminals'
import { isTmuxName } from './tmux-targets'
import { needsTrust } from './trust-dialog'

/**
 * `id` names a terminal or a row of the history. Of one in tmux it asks whether that should end too. The keyboard
 * goes to the terminal that is shown then: "关闭当前终端" means that one by now.
 */
export function requestCloseTerminal(id: string, removeHistory = false): void {
  const live = terminals.get(id)
  const place = live ?? sshHistory.find(row => row.id === id)

  function finish(): void {
    closeTerminal(id)
    if (removeHistory) changeSshHistory(row => row.id === id)
  }

  if (place?.tmuxTarget && !live?.sessionId) askAboutTmux(place.profileId, place.tmuxTarget, finish)
  else {
    finish()
    focusAtDesk()
  }
}

/** The phone's native part ends a session with an unusual name by its id alone: the list tells which it has now. */
async function endTmux(profileId: string, name: string) {
  if (isTmuxName(name)) return nativeCall('sshTmux', profileId, 'stop', name)
  const reply = await nativeCall('sshTmux', profileId, 'list', '')
  if (needsTrust(reply)) return reply
  const row = listOf(reply.sessions).find(row => row.name === name)
  return row ? nativeCall('sshTmux', profileId, 'stop', row.target ?? name) : { ...reply, missing: true }
}

function askAboutTmux(profileId: string, tmuxTarget: string, finish: () => void): void {
  const page = openPage('tmux-close', '关闭 tmux 连接', { showError: text => text && toast(text) })

  function detach(): void {
    finish()
    leave()
  }

  function leave(): void {
    closeForGood()
    focusAtDesk()
  }

  async function stopTmux(): Promise<void> {
    const reply = await endTmux(profileId, tmuxTarget)
    if (needsTrust(reply)) throw new Error('请先连接 SSH 并确认服务器指纹')
    if (reply.missing) toast(`服务器上没有找到 tmux 会话“${tmuxTarget}”，未终止任何会话`)
    finish()
    changeSshHistory(row => row.profileId === profileId && row.tmuxTarget === tmuxTarget)
  }

  const stop = (event: Event) => page.change(event, stopTmux, leave)
  page.draw(html`
    <p class="mono terminal-fact">tmux · ${tmuxTarget}</p>
    <div class="dialog-actions">
      ${commandButton({ text: '仅断开连接', icon: 'unplug', click: detach })}
      ${commandButton({ text: '终止远端 tmux', icon: 'power', danger: true, click: stop })}
    </div>`)
}
