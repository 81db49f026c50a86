import type { McpOAuthBodies, McpOAuthRecovery } from '../../shell/bridge/mcp-oauth'
import { activeServerProfile } from '../../shell/host'
import { nativeCall } from '../../shell/transport'

/** An attempt that the native part holds. */
export type HeldAttempt = McpOAuthRecovery & { attempt: string }

/** The native part takes the browser's return, and keeps an attempt over a restart of the app. */
export function hasOAuthBridge(): boolean {
  return Boolean(globalThis.Native?.mcpOAuth)
}

export function oauthBridge<Action extends keyof McpOAuthBodies>(
  action: Action,
  body: Omit<McpOAuthBodies[Action], 'profile'>,
): Promise<unknown> {
  return nativeCall('mcpOAuth', action, JSON.stringify({ profile: activeServerProfile, ...body }))
}

/** The attempt that it holds for the active server, if any. */
export async function heldAttempt(): Promise<HeldAttempt | undefined> {
  const record = (await oauthBridge('pending', {})) as McpOAuthRecovery | undefined
  return record?.attempt && record.profile === activeServerProfile ? (record as HeldAttempt) : undefined
}
