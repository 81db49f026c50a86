import type { ConnectorStatus, ServerSnapshot } from '../../../src/shell/bridge'
import type { NativeRecent, ProjectRecord, SessionState } from '../../../src/shell/types'
import { isRecord } from '../arguments'
import { type Connectors, within } from '../connectors'
import { Failure, failureDetails } from '../failure'
import type { Family, Ground } from '../family'
import type { Machine } from '../platform'
import { isPaired, isTunnel, type Server } from '../server-store'

/** How long a server may take over one question of a probe. */
const patience = 15_000
/** A login that takes longer may have lost its connection without knowing. */
const pingTime = 3_000

type Found = Partial<ServerSnapshot> & Pick<ServerSnapshot, 'agent'>

export function probes({ servers, connectors, logins, platform }: Ground): Family {
  /** Over the login, where one stands: a server logs each connection that says nothing, and some ban for it. */
  async function reach(server: Server): Promise<Pick<ServerSnapshot, 'ssh' | 'latencyMs'>> {
    const knock = () => timed(() => platform.reach(server.host, server.port))
    const ping = (login: Promise<Machine>) => within(pingTime, async () => timed((await login).ping))
    const login = logins.standing(server)
    try {
      return { ssh: 'reachable', latencyMs: await (login ? ping(login).catch(knock) : knock()) }
    } catch {
      return { ssh: 'unreachable' }
    }
  }

  async function askConnector(server: Server): Promise<Found> {
    try {
      if (isPaired(server))
        return { agent: 'online', status: await readStatus(connectors, server), ...(await lists(server)) }
      await readRecord(connectors, server, '/health')
      return { agent: 'unpaired' }
    } catch (error) {
      const { exception, status, message } = failureDetails(error)
      // Behind a host key that nobody has trusted, the connector may be well.
      const agent = status === 401 ? 'unpaired' : exception === 'host-key' ? 'unknown' : 'offline'
      return { agent, navigationError: message }
    }
  }

  async function lists(server: Server): Promise<Partial<ServerSnapshot>> {
    // An older connector does not know the agents' own threads.
    const recent = readRecord<NativeRecent>(connectors, server, '/native-codex/recent').catch(() => undefined)
    try {
      const [projects, sessions, nativeCodex] = await Promise.all([
        readRows<ProjectRecord>(connectors, server, '/projects'),
        readRows<SessionState>(connectors, server, '/sessions'),
        recent,
      ])
      return { projects, sessions, nativeCodex: Array.isArray(nativeCodex?.data) ? nativeCodex : undefined }
    } catch (error) {
      return { navigationError: failureDetails(error).message }
    }
  }

  return {
    calls: {
      async serverProbe(_caller, profile) {
        const server = servers.get(profile)
        const reached = reach(server)
        let found: Found
        if (!server.apiUrl) found = { agent: 'unconfigured' }
        else if (isTunnel(server) && (await reached).ssh === 'unreachable') found = { agent: 'offline' }
        else found = await askConnector(server)
        return { projects: [], sessions: [], ...found, ...(await reached), checkedAt: Date.now() }
      },
    },
  }
}

async function timed(work: () => Promise<void>): Promise<number> {
  const began = performance.now()
  await work()
  return Math.round(performance.now() - began)
}

const unexpected = () => new Failure('连接服务的响应不是预期的内容，请核对 Agent 地址', 'response')

const read = (connectors: Connectors, server: Server, path: string) =>
  within(patience, signal => connectors.ask(server, 'GET', path, '{}', signal))

export async function readRecord<T>(connectors: Connectors, server: Server, path: string): Promise<T> {
  const record = await read(connectors, server, path)
  if (!isRecord(record)) throw unexpected()
  return record as T
}

/** It answers only to a token that counts. */
export const readStatus = (connectors: Connectors, server: Server) =>
  readRecord<ConnectorStatus>(connectors, server, '/system/status')

/** One bad row costs that row. */
export async function readRows<T>(connectors: Connectors, server: Server, path: string): Promise<T[]> {
  const rows = await read(connectors, server, path)
  if (!Array.isArray(rows)) throw unexpected()
  return rows.filter(row => isRecord(row) && typeof row.id === 'string')
}
