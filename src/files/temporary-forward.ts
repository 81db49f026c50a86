/*
 * Checks the target of a forward, has the native part create it, and then polls the list of rules
 * until the new one listens. The reply to the creation goes through the same checks as the later
 * lists, so a forward that is ready at once costs no pause.
 */
import { listOf } from '../shell/border'
import type { PortForwardForm } from '../shell/bridge'
import { pause } from '../shell/pause'
import { nativeCall } from '../shell/transport'

export type ForwardTarget = Omit<PortForwardForm, 'name' | 'background'>

/**
 * In ms, counted from the reply to the creation: at one look every 750 ms, about 60 looks.
 */
const patience = 45_000

export function isValidTarget({ remoteHost, remotePort, localPort }: ForwardTarget): boolean {
  const isPort = (port: number, least: number) => Number.isInteger(port) && port >= least && port <= 65_535
  return /^[^\s\p{Cc}@/\\?#]{1,253}$/u.test(remoteHost) && isPort(remotePort, 1) && isPort(localPort, 0)
}

/**
 * Makes a forward that the native part stops by itself, and gives its port on this device once it listens.
 * The signal ends the waiting, not the forward.
 */
export async function forwardTemporarily(profile: string, target: ForwardTarget, signal: AbortSignal) {
  const form = { name: `临时服务 · ${target.remotePort}`, ...target, background: true }
  let reply = await nativeCall('portForward', profile, 'temporary', JSON.stringify(form))
  const id = reply?.createdId
  if (!id) throw new Error('未能创建临时转发，请更新 App')
  const deadline = performance.now() + patience
  for (;;) {
    signal.throwIfAborted()
    const rule = listOf(reply?.rules).find(rule => rule.id === id)
    if (!rule) throw new Error('临时转发已删除')
    // With a local port of 0 the rule's `boundPort` tells which one was really taken.
    if (rule.state === 'listening') return rule.boundPort ?? rule.localPort
    if (['failed', 'expired', 'stopped'].includes(rule.state)) throw new Error(rule.error || '临时转发未开启')
    if (performance.now() > deadline) throw new Error('连接仍未完成，可在高级 → 端口转发中查看或重试')
    await pause(750, signal)
    reply = await nativeCall('portForward', profile, 'list', '{}')
  }
}
