import { hooks } from '../../shell/hooks'
import { isClaude, store } from '../../shell/store'
import { claudeSessionSettings } from './claude-settings'
import { codexSessionSettings } from './codex-settings'

/** Opens the settings of the open session, in the form that its agent and its reader get. */
export function sessionSettings(): void {
  // The guest comes first: without a session they must not end up on the server's page.
  if (globalThis.VantleShare) hooks.sharedSessionSettings?.()
  else if (!store.current) void hooks.serverSettings?.()
  else if (isClaude()) claudeSessionSettings()
  else codexSessionSettings()
}
