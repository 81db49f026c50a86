/*
 * Hands the shell the functions for session settings and MCP servers. With VantleShare set, the
 * settings come from the statically imported sharing module; otherwise they sit behind a dynamic
 * import, as the MCP server page does.
 */
import { sharedSessionSettings } from '../sharing/index'
import { lateDoor } from '../shell/frame/late'
import { provide, publish } from '../shell/hooks'
import { effectiveSessionSettings } from './effective-settings'
import { resumeMcpOAuth } from './mcp/resume-oauth'

/** What a session runs with: its settings, and Claude Code's own configuration. */
export function initAgentConfig(): void {
  provide({
    sessionSettings: globalThis.VantleShare
      ? sharedSessionSettings
      : lateDoor(() => import('./session/session-settings'), 'sessionSettings'),
    showClaudeMcpServers: lateDoor(() => import('./mcp/mcp-servers'), 'showClaudeMcpServers'),
    effectiveSessionSettings,
    resumeMcpOAuth,
  })
  publish({ resumeMcpOAuth })
}
