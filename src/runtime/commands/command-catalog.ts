import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { api } from '../../shell/transport'

/** What the Claude Code of a session can be asked to run, in the host's order. */
export interface CommandCatalog {
  commands: CatalogCommand[]
  agents: CatalogAgent[]
  /** Only after a reload. */
  reload?: CatalogReload
}

export interface CatalogCommand {
  /** Without its slash. */
  name: string
  description?: string
  aliases?: string[]
  argumentHint?: string
  /** One of the agent's own. */
  builtin?: boolean
}

export interface CatalogAgent {
  name: string
  description?: string
  model?: string
}

export interface CatalogReload {
  /** "held": it would change the agent's tools, and so void the prompt cache. Anything else has taken place. */
  status?: string
  cacheImpact?: { addedMcpServers?: unknown[]; removedMcpServers?: unknown[]; lspToolChange?: boolean }
  /** The field is there without a value where the agent says that it doesn't count them. */
  errorCount?: number
  cacheChecked?: boolean
}

export function readCatalog(sid: string): Promise<CommandCatalog> {
  return requestCatalog(sid, {})
}

/** Has the agent read its skills and commands anew, or its sub-agents and plugins; by `force` at any cost. */
export function reloadCatalog(
  sid: string,
  scope: 'commands' | 'agents',
  force = false,
): Promise<CommandCatalog> {
  return requestCatalog(sid, { refresh: true, scope, ...(force && { force }) })
}

async function requestCatalog(sid: string, body: object): Promise<CommandCatalog> {
  const { commands, agents, reload } = await api<CommandCatalog>(route`/sessions/${sid}/commands`, body)
  return { commands: listOf(commands), agents: listOf(agents), reload }
}
