/*
 * Chooses what covers the work view's terminal: a waiting notice while it connects or is being
 * restored, an alert with a retry button once it is lost, or nothing when it can be used.
 */
import { html } from 'lit-html'
import { icon } from '../../shell/frame/icons'
import { commandButton } from '../../shell/frame/parts'
import { agentName } from '../../shell/store'
import { activeItem } from '../terminals'
import { openWorkView } from '../toggle-work-view'
import { belongsTo, shownOpening, workViewShown } from '../work-view'

/** What stands in the work view in place of its terminal; nothing while that can be used. */
export function workViewNotice() {
  if (!workViewShown()) return undefined
  const { connecting, error } = shownOpening() ?? {}
  const item = activeItem()
  // An active terminal that is not the work view's own counts as having no state, and so ends at
  // the alert.
  const state = belongsTo(item) ? item.state : undefined
  if (connecting) return waitingView(`正在连接当前会话的 ${agentName()} CLI…`)
  if (state === 'suspended' || state === 'reconnecting') return waitingView('正在恢复会话终端…')
  // An error keeps the alert up even over a connected terminal.
  if (state === 'connected' && !error) return undefined
  return html`<div id="session-terminal-notice" class="empty" role="alert">
    ${icon('unplug')}
    <p>${error || '终端已断开'}</p>
    ${commandButton({ text: '重试连接', icon: 'rotate-cw', click: openWorkView })}
  </div>`
}

function waitingView(text: string) {
  return html`<div id="session-terminal-notice" class="empty" role="status">
    ${icon('loader-circle', 'spin')}<p>${text}</p>
  </div>`
}
