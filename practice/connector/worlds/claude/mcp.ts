import type { McpAuthAttempt, McpScope } from '../../../../src/agent-config/mcp/records'
import type { Wealth } from './wealth'

export type McpDefinition = Record<string, unknown>

/** A server as one session has loaded it. */
export interface LoadedServer {
  name: string
  config: McpDefinition
  managed: boolean
  enabled: boolean
  /** Somebody has asked it to connect again. */
  retried?: boolean
}

export interface Mcp {
  scopes: Record<McpScope, { revision: number; servers: Map<string, McpDefinition> }>
  /** By session; `start` is the event with which its agent last started. */
  loaded: Map<string, { start: number; servers: LoadedServer[] }>
  /** Servers for which the host keeps credentials. */
  authorized: Set<string>
  /** By server. */
  attempts: Map<string, McpAuthAttempt>
}

interface Habit {
  tools: string[]
  version?: string
  oauth?: boolean
  /** It hangs until it is asked again. */
  slow?: boolean
  broken?: boolean
  /** Switched off when a session first meets it. */
  off?: boolean
}

/** How the servers behave, by name. One that a person adds simply works. */
export const mcpHabits = new Map<string, Habit>([
  ['wiki', { version: '2.1.0', tools: ['search', 'read_page', 'list_spaces'] }],
  ['tickets', { version: '4.0.3', tools: ['find_ticket', 'comment'], oauth: true }],
  ['metrics', { version: '0.7.1', tools: ['query'], slow: true }],
  ['legacy-erp', { tools: [], broken: true }],
  ['browser', { version: '1.3.0', tools: ['open', 'screenshot'], off: true }],
])

export function mcp(wealth: Wealth): Mcp {
  const program = (name: string) => ({ type: 'stdio', command: `${name}-mcp`, args: ['--read-only'] })
  const remote = (name: string) => ({ type: 'http', url: `https://${name}.example.net/mcp` })
  const scope = (servers: Record<string, McpDefinition>) => ({
    revision: 1,
    servers: new Map(wealth === 'poor' ? [] : Object.entries(servers)),
  })
  const rich = wealth === 'rich'
  return {
    scopes: {
      project: scope({ wiki: program('wiki'), tickets: remote('tickets') }),
      local: scope(rich ? { metrics: remote('metrics'), 'legacy-erp': program('erp') } : {}),
      user: scope(rich ? { browser: program('browser') } : {}),
    },
    loaded: new Map(),
    authorized: new Set(),
    attempts: new Map(),
  }
}
