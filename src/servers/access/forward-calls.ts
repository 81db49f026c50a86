/*
 * Sends one port forwarding action to the app, with its body as JSON, and returns the reply with
 * its rules as a list in which a missing error is an empty text.
 */
import { listOf } from '../../shell/border'
import type { PortForwardAction, PortForwardBodies, PortForwardReply } from '../../shell/bridge'
import { nativeCall } from '../../shell/transport'

export async function forwardAction<Action extends PortForwardAction>(
  profileId: string,
  action: Action,
  body: PortForwardBodies[Action],
): Promise<PortForwardReply> {
  // Fails early with a message for the user when the app is too old for this call.
  if (!globalThis.Native?.portForward) throw new Error('请更新 App 以使用端口转发')
  const reply = await nativeCall('portForward', profileId, action, JSON.stringify(body))
  const rules = listOf(reply.rules).map(rule => ({ ...rule, error: rule.error ?? '' }))
  return { ...reply, rules }
}
