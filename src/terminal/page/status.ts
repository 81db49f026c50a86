/*
 * Shows the active terminal's connection state and measures its round trip.
 * `refreshTerminalLatency` writes the result and its time into the item, and `statusView` only
 * reads them, so drawing never waits for the native side. A connection being set up takes
 * precedence over the state of the active terminal.
 */
import { html } from 'lit-html'
import { statusDot } from '../../servers/connection-state'
import { isAppForeground } from '../../shell/host'
import { store } from '../../shell/store'
import { nativeCall } from '../../shell/transport'
import { activeItem, isConnected, type TerminalItem, terminalState } from '../terminals'

const probeStep = 5_000
/** An older measurement says nothing about the line. */
const latencyLife = 15_000

/**
 * One flag for all terminals: no second measurement starts while one is under way.
 */
let latencyPending = false

export function statusView() {
  const item = activeItem()
  const { connectingTerminal } = terminalState
  const dot = connectingTerminal
    ? html`<i class="dot running"></i>`
    : statusDot(isConnected(item) ? 'connected' : 'disconnected')
  return html`<small id="terminal-status" title=${isConnected(item) ? 'SSH 链路往返延迟' : '终端连接状态'}
    >${dot}${connectingTerminal ? '连接中…' : statusText(item, performance.now())}</small>`
}

/**
 * A result stamped at 10,000 is shown until just before 25,000; then a dash stands in, as after a
 * failed measurement. 0 ms still shows as 0.
 */
function statusText(item: TerminalItem | undefined, now: number): string {
  if (!item) return '未连接'
  if (item.state === 'suspended') return '后台已暂停'
  if (item.state === 'reconnecting') return '正在重连…'
  if (item.state !== 'connected') return '已断开'
  if (!globalThis.Native?.sshLatency) return '已连接'
  return `已连接 · ${(now - item.latencyAt < latencyLife ? item.latencyMs : null) ?? '—'} ms`
}

/** Measures the connection of the terminal in front, if that is due. The page's next tick shows the answer. */
export async function refreshTerminalLatency(): Promise<void> {
  if (!globalThis.Native?.sshLatency || latencyPending) return
  if (!isAppForeground() || store.appView !== 'terminal') return
  const item = activeItem()
  if (!item || !isConnected(item) || performance.now() - item.latencyAt < probeStep) return
  latencyPending = true
  item.latencyMs = await nativeCall('sshLatency', item.id)
    .then(({ ms }) => ms)
    .catch(() => null)
  // Stamped after a failure too, so that a dead line is asked again only after `probeStep`.
  item.latencyAt = performance.now()
  latencyPending = false
}
