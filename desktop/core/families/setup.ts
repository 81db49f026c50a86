import type {
  RemoteSetupReply,
  SetupAction,
  SetupProgress,
  ToolId,
  ToolResult,
} from '../../../src/shell/bridge'
import { type Fields, fields, invalid, matching, oneOf, portNumber, text } from '../arguments'
import { failureDetails } from '../failure'
import type { Family, Ground } from '../family'
import { UntrustedHost } from '../logins'
import type { Machine, MachineReply } from '../platform'
import { isPaired, isTunnel, type Server, sameLogin, tunnelAddress } from '../server-store'
import { readStatus } from './probes'
import { TaskRows } from './task-rows'

const actions: SetupAction[] = [
  ...(['detect', 'performance', 'install', 'deploy', 'docker', 'configure-codex', 'configure-tmux'] as const),
  ...(['github-status', 'github-identity', 'github-keygen', 'github-apply', 'github-test'] as const),
  ...(['management-jobs', 'management-job', 'management-cancel', 'management-sync'] as const),
]

/** In the order of their installing: the others need Python. */
const installable: ToolId[] = ['python', 'tmux', 'docker', 'codex', 'claude', 'cc-switch']

/** All of a machine's reply that a page gets. A connector's token is not among it. */
const replyFields = `ok error message logs pending managementCommandId system tools service codex tmux
  toolResults version port localDownload canRetryViaSsh performance docker needsPython
  composeDetail composeDocument github
  managementJobs managementNext managementJob`.split(/\s+/) as (keyof RemoteSetupReply)[]

type Progress = (percent: number, label: string) => void
/** Asks the machine of one run. */
type Ask = (action: SetupAction, body: object, progress?: Progress) => Promise<MachineReply>

export function setup(ground: Ground): Family {
  const { servers, logins, connectors } = ground
  const rows = new TaskRows(ground)
  const underWay = new Map<string, Promise<MachineReply>>()

  /**
   * A reloaded page, or a second one, may ask for what a machine is already at, be it over a former login: that gets one
   * answer, and runs once.
   */
  function asking(server: Server, machine: Machine): Ask {
    const { host, port, username, agentPort, wslDistribution } = server
    return (action, body, progress = () => {}) => {
      const asked = { ...body, _agentPort: agentPort }
      const key = JSON.stringify([host, port, username, wslDistribution, action, asked])
      const call =
        underWay.get(key) ?? machine.setup(action, asked, progress).finally(() => void underWay.delete(key))
      underWay.set(key, call)
      return call
    }
  }

  async function run(server: Server, action: SetupAction, body: Fields): Promise<RemoteSetupReply> {
    const tools = action === 'install' ? toolsOf(body) : []
    const row = rows.begin(server, action)
    const progress: Progress = (percent, label) => rows.progress(row, percent, label)
    let begun = false
    // The host may have let the user into a group, or have got a new password, since the last login.
    if (action === 'deploy' && body.update === false) logins.renew(server)
    try {
      return await logins.asked(server, async machine => {
        const ask = asking(server, machine)
        begun = true
        let reply: RemoteSetupReply
        if (action === 'install') reply = await install(ask, tools, 'tools' in body, progress)
        else if (action === 'deploy') reply = await pair(server, await ask(action, body, progress), progress)
        else reply = shown(await ask(action, body, progress))

        const { ok, pending, managementCommandId, error = '', message = '', toolResults } = reply
        if (pending && managementCommandId) rows.handOver(row, managementCommandId, message)
        else rows.end(row, ok ? 'completed' : 'failed', String(ok ? message : error), toolResults)
        return reply
      })
    } catch (error) {
      // What was under way when the connection went may have been done or not.
      const status = error instanceof UntrustedHost ? 'needsTrust' : begun ? 'interrupted' : 'failed'
      rows.end(row, status, failureDetails(error).message)
      throw error
    }
  }

  /** After a deploy: the connector must answer to its token through the tunnel, before the profile relies on it. */
  async function pair(server: Server, deployed: MachineReply, progress: Progress): Promise<RemoteSetupReply> {
    const reply = shown(deployed)
    if (!reply.ok || reply.pending) return reply
    progress(95, '正在验证 SSH 转发')
    try {
      const token = matching(deployed.token, '连接服务的凭据', /^[!-~]+$/)
      const agentPort = portNumber(reply.port ?? server.agentPort, '连接服务端口')
      const projectRoot = text(deployed.projectRoot ?? server.projectRoot, '项目父目录')
      const tunnelled = (server: Server) =>
        servers.withSecret(
          { ...server, agentPort, apiUrl: tunnelAddress(agentPort), projectRoot },
          'token',
          token,
        )
      const { version = reply.version } = await readStatus(
        connectors,
        tunnelled(servers.still(server, sameLogin)),
      )
      const now = servers.still(server, sameLogin)
      // An address of the user's own stays, with its own token: it need not lead to this connector.
      if (isTunnel(now) || !isPaired(now)) servers.put(tunnelled(now))
      return { ...reply, version, profiles: servers.list() }
    } catch (error) {
      const reason = failureDetails(error).message
      return {
        ok: false,
        error: `连接服务已在主机上运行，但未能通过 SSH 转发验证：${reason}`,
        logs: reply.logs,
      }
    }
  }

  /** Fetches the receipts of the work that the host has taken over. */
  async function sync(server: Server, ask: Ask): Promise<RemoteSetupReply> {
    for (const { id, managementCommandId, detail } of rows.pending(server)) {
      const { managementJob: job } = await ask('management-job', { id: managementCommandId })
      if (!job) rows.end(id, 'interrupted', '主机上已没有这个任务，请重新检测')
      else if (job.status !== 'queued' && job.status !== 'running') {
        rows.end(id, job.status, job.result?.error ?? job.result?.message ?? '', job.result?.toolResults)
      } else if (job.progress) rows.progress(id, job.progress.percent, job.progress.label || detail)
    }
    return { ok: true }
  }

  function manage(server: Server, action: SetupAction, body: Fields): Promise<RemoteSetupReply> {
    return logins.shared(server, async machine => {
      const ask = asking(server, machine)
      return action === 'management-sync' ? sync(server, ask) : shown(await ask(action, body))
    })
  }

  return {
    calls: {
      async remoteSetup(_caller, profile, action, body) {
        const carryOut = oneOf(action, '操作', actions).startsWith('management-') ? manage : run
        try {
          return await carryOut(servers.get(profile), action, fields(body))
        } catch (error) {
          if (error instanceof UntrustedHost) return { ok: false, ...error.prompt }
          throw error
        }
      },
      clearGlobalServerTasks: () => rows.clearEnded(),
    },

    getters: {
      globalServerTasks: () => rows.all,
      remoteSetupProgress(): Record<string, SetupProgress> {
        const running = rows.all.filter(
          ({ status, percent }) => status === 'running' && percent !== undefined,
        )
        return Object.fromEntries(
          running.map(row => [row.profile, { percent: row.percent ?? 0, label: row.detail }]),
        )
      },
    },
  }
}

function shown(reply: MachineReply): RemoteSetupReply {
  return { ...Object.fromEntries(replyFields.map(name => [name, reply[name]])), ok: reply.ok === true }
}

function toolsOf(body: Fields): ToolId[] {
  const named = body.tools ?? [body.tool]
  if (!Array.isArray(named) || !named.length) throw invalid('安装项')
  for (const tool of named) oneOf(tool, '安装项', installable)
  return installable.filter(tool => named.includes(tool))
}

/** One tool at a time. A failure does not hold the next one up. */
async function install(
  ask: Ask,
  tools: ToolId[],
  detects: boolean,
  progress: Progress,
): Promise<RemoteSetupReply> {
  const replies: RemoteSetupReply[] = []
  const toolResults: ToolResult[] = []
  for (const [done, tool] of tools.entries()) {
    progress(Math.round((100 * done) / (tools.length + 1)), `正在安装 ${tool}`)
    const reply = shown(await ask('install', { tool }))
    if (reply.pending) return reply
    replies.push(reply)
    toolResults.push({ tool, ok: reply.ok })
  }
  if (detects) replies.push(shown(await ask('detect', {})))
  const errors = replies.filter(({ ok }) => !ok).map(({ error }) => error || '远程操作失败')
  const logs = replies.flatMap(reply => reply.logs ?? [])
  const outcome = errors.length ? { ok: false, error: errors.join('；'), message: undefined } : { ok: true }
  return { ...replies.at(-1), ...outcome, toolResults, logs }
}
