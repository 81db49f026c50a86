import { html, nothing } from 'lit-html'
import { icon } from '../../shell/frame/icons'
import { repeatLoad } from '../../shell/frame/loads'
import { store } from '../../shell/store'
import { probeServer } from '../probes'
import type { ServerWorkspace } from './state'

// What the last probe of a workspace's server has missed.

export function outageView(state: ServerWorkspace) {
  const text = outageText(state)
  if (!text) return nothing
  return html`<p id="setup-outage" class="banner" role="status">${icon('unplug')}<span>${text}</span></p>`
}

/**
 * Who waits for a server doesn't wait for the next regular probe. One that answers is left in peace: it may log
 * every knock, and ban for them.
 */
export function followOutage(state: ServerWorkspace, signal: AbortSignal): void {
  const look = () => store.appView === 'server' && isUnreachable(state) && probeServer(state.id)
  repeatLoad(signal, look, { every: 10_000 })
}

export function isUnreachable({ id }: ServerWorkspace): boolean {
  return store.serverSnapshots.get(id)?.ssh === 'unreachable'
}

function outageText(state: ServerWorkspace): string {
  if (isUnreachable(state)) return '服务器暂时不可达，正在自动重连…'
  const offline = store.serverSnapshots.get(state.id)?.agent === 'offline'
  return offline && !state.deploymentProgress ? '连接服务已离线，会话暂时不可用' : ''
}
