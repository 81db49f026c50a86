/*
 * Gives connection states their labels and dots, and works out a server's SSH and agent state from
 * the latest snapshot.
 */
import { html } from 'lit-html'
import type { ConnectionState, ServerProfile } from '../shell/bridge'
import { hooks } from '../shell/hooks'
import { store } from '../shell/store'

export const connectionNames: Record<ConnectionState, string> = {
  reconnecting: '重连中',
  disconnected: '已断开',
  connected: '已连接',
  reachable: '可达',
  unreachable: '不可达',
  online: '在线',
  offline: '离线',
  unknown: '待检测',
  unpaired: '未配对',
  unconfigured: '未配置',
}

export function statusDot(state: ConnectionState) {
  return html`<i class="dot ${state}"></i>`
}

export function sshState(id: string): ConnectionState {
  // An open terminal outweighs a snapshot that may be older.
  if (hooks.hasConnectedTerminal?.(id)) return 'connected'
  return store.serverSnapshots.get(id)?.ssh ?? 'unknown'
}

export function agentState({ id, paired, apiUrl }: ServerProfile): ConnectionState {
  // Without a snapshot the profile decides: paired, then merely addressed, then not set up.
  return store.serverSnapshots.get(id)?.agent ?? (paired ? 'unknown' : apiUrl ? 'unpaired' : 'unconfigured')
}
