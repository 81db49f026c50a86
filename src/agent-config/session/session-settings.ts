import { hooks } from '../../shell/hooks'
import { isClaude, store } from '../../shell/store'
import { claudeSessionSettings } from './claude-settings'
import { codexSessionSettings } from './codex-settings'

/** Opens the settings of the open session, in the form that its agent gets. */
export function sessionSettings(): void {
  if (!store.current) void hooks.serverSettings?.()
  else if (isClaude()) claudeSessionSettings()
  else codexSessionSettings()
}
