/*
 * Answers MCP calls on two layers: the servers that a session has loaded, and the definitions
 * stored in the project's scopes. loadedServers copies the scopes into a list for each session
 * once per start, so an edited scope shows there only after the next start, while toggles, retries
 * and the session's own servers change the loaded list directly. Scope changes are guarded by a
 * revision; changes to the loaded list are not.
 */
import type { McpScope, McpServerStatus } from '../../../src/agent-config/mcp/records'
import { Refusal } from '../world'
import { type LoadedServer, type Mcp, mcpHabits } from '../worlds/claude/mcp'
import { type ClaudeCall, checkRevision, claudeAnswers, jsonObject } from './claude-calls'

export const mcpAnswers = claudeAnswers({
  'mcp-status': serverList,

  'mcp-toggle': call => {
    // This changes the entry in the stored list, not a copy, and loadedServers carries the switch
    // over to the next start.
    namedServer(call).enabled = call.body.enabled
    return serverList(call)
  },

  'mcp-reconnect': call => {
    // A retry only matters for a slow server, which goes from pending to connected; a failed or
    // unauthorized one keeps its status.
    namedServer(call).retried = true
    return serverList(call)
  },

  'mcp-config': call => ({ config: ownServer(call).config }),

  'mcp-save': call => {
    const { name, config } = definition(call)
    const servers = loadedServers(call)
    // A name that is already loaded may be overwritten only if it is the session's own; ownServer
    // refuses one that came from a scope.
    if (servers.some(server => server.name === name)) ownServer(call).config = config
    else servers.push({ name, config, managed: true, enabled: true })
    return serverList(call)
  },

  'mcp-delete': call => {
    const servers = loadedServers(call)
    // ownServer throws for an unknown or native server before splice runs, so indexOf cannot give
    // -1 and cut off the last entry.
    servers.splice(servers.indexOf(ownServer(call)), 1)
    return serverList(call)
  },

  'mcp-native-list': call => {
    const { revision, servers } = scopeOf(call)
    return { revision: String(revision), entries: [...servers.keys()] }
  },

  'mcp-native-config': call => {
    const { revision, servers } = scopeOf(call)
    if (!servers.has(call.body.name)) throw new Refusal(404, '此范围已没有这个服务')
    return { revision: String(revision), config: servers.get(call.body.name) }
  },

  'mcp-native-save': call =>
    changeScope(call, servers => {
      const { name, config } = definition(call)
      // Without the create flag, saving replaces a definition of the same name or adds a new one.
      if (call.body.create && servers.has(name)) throw new Refusal(409, `此范围已有名为 ${name} 的服务`)
      servers.set(name, config)
    }),

  'mcp-native-delete': call => changeScope(call, servers => servers.delete(call.body.name)),
})

export function namedServer(call: ClaudeCall): LoadedServer {
  const server = loadedServers(call).find(({ name }) => name === call.body.name)
  if (!server) throw new Refusal(404, '会话里没有这个服务')
  return server
}

/**
 * The first reason that applies wins, so a switched-off server is disabled even if it is also
 * broken. One that needs a sign-in and is slow goes from needs-auth to pending once authorized,
 * and to connected after a retry. A server without known habits is connected if it has a command
 * or a url.
 */
export function serverStatus({ authorized }: Mcp, server: LoadedServer): McpServerStatus['status'] {
  const habit = mcpHabits.get(server.name)
  if (!server.enabled) return 'disabled'
  if (habit?.broken || !(server.config.command || server.config.url)) return 'failed'
  if (habit?.oauth && !authorized.has(server.name)) return 'needs-auth'
  return habit?.slow && !server.retried ? 'pending' : 'connected'
}

function serverList(call: ClaudeCall) {
  const row = (server: LoadedServer): McpServerStatus => {
    const { name, managed } = server
    const { version = '1.0.0', tools = ['ping'], oauth = false } = mcpHabits.get(name) ?? {}
    const status = serverStatus(call.project.mcp, server)
    const offered = { serverInfo: { version }, tools: tools.map(name => ({ name })) }
    // Version and tools are sent only for a connected server; spreading false adds no fields.
    return { name, status, managed, authSupported: oauth, ...(status === 'connected' && offered) }
  }
  return { servers: loadedServers(call).map(row) }
}

/** The agent reads the three scopes when it starts. The session's own servers stay over a restart. */
function loadedServers({ session, project: { mcp } }: ClaudeCall): LoadedServer[] {
  // The sequence number of the latest ready event identifies the current start, with 0 before the
  // first. While it stays the same, the stored list is returned as it is, which is what lets
  // callers change its entries.
  const start = session.events.findLast(({ method }) => method === 'session/ready')?.seq ?? 0
  const before = mcp.loaded.get(session.state.id)
  if (before?.start === start) return before.servers
  const own = before?.servers.filter(({ managed }) => managed) ?? []
  // When two scopes define the same name, the later one in the scopes object replaces the earlier.
  // The session's own servers then take precedence over both, as their names are deleted here.
  const defined = new Map(Object.values(mcp.scopes).flatMap(({ servers }) => [...servers]))
  for (const { name } of own) defined.delete(name)
  const wasEnabled = (name: string) => before?.servers.find(server => server.name === name)?.enabled
  const servers = [...defined].map(([name, config]) => {
    // A server known from the previous start keeps its switch. A new one is on unless its habits
    // say off: with off set, undefined ?? !true gives false.
    return { name, config, managed: false, enabled: wasEnabled(name) ?? !mcpHabits.get(name)?.off }
  })
  mcp.loaded.set(session.state.id, { start, servers: [...servers, ...own] })
  return mcp.loaded.get(session.state.id)!.servers
}

function ownServer(call: ClaudeCall): LoadedServer {
  const server = namedServer(call)
  if (!server.managed) throw new Refusal(409, `${server.name} 来自原生配置，请在“原生配置范围”里修改`)
  return server
}

function definition({ body }: ClaudeCall) {
  if (!body.name) throw new Refusal(400, '服务名称不能为空')
  return { name: String(body.name), config: jsonObject(body.config, '配置') }
}

function scopeOf({ project, body }: ClaudeCall) {
  // hasOwn also turns away inherited names such as "constructor", which a plain lookup would find.
  if (!Object.hasOwn(project.mcp.scopes, body.scope)) throw new Refusal(400, '没有这个配置范围')
  return project.mcp.scopes[body.scope as McpScope]
}

function changeScope(call: ClaudeCall, change: (servers: Mcp['scopes'][McpScope]['servers']) => void) {
  const scope = scopeOf(call)
  checkRevision(scope.revision, call.body.revision, '配置')
  loadedServers(call) // the running agent keeps what it has read
  // If the change throws, as on a duplicate name, the next line is not reached and the revision
  // stays as it was.
  change(scope.servers)
  scope.revision++
  return {}
}
