/*
 * Answers one diagnosis stage for one server with a list of timed checks. The caller names the
 * stage, `actionOf` finds it in the table, and each stage wraps its attempts in `check`, which
 * turns a success or an error into a row instead of letting it reject. So a failed check is part
 * of the answer, while an unknown server still fails the call.
 */
import type { DiagnosisCheck, DiagnosisCode, DiagnosisStage } from '../../../src/shell/bridge'
import { actionOf } from '../arguments'
import { Failure, failureDetails, isLineCode } from '../failure'
import type { Family, Ground } from '../family'
import { isPaired, isTunnel, type Server } from '../server-store'
import { readRecord, readStatus } from './probes'

const ownCodes = ['host-key', 'credentials', 'pairing', 'unconfigured', 'configuration', 'response']

export function diagnosis({ servers, logins, connectors, platform }: Ground): Family {
  const reach = (name: string, host: string, port: number) =>
    check(name, async () => {
      await platform.reach(host, port)
      return `${host}:${port} 可以连接`
    })

  const stages: Record<DiagnosisStage, (server: Server) => Promise<DiagnosisCheck[]>> = {
    'ssh-address': async ({ host, port }) => [await reach('SSH · TCP', host, port)],

    'ssh-auth': async server => [
      await check('SSH · 身份验证', async () => {
        // Closed at once, since the login is made only to prove that it works.
        const machine = await logins.fresh(server)
        machine.close()
        return `主机指纹一致，已用${server.auth === 'key' ? '私钥' : '密码'}登录为 ${server.username}`
      }),
    ],

    async 'agent-address'(server) {
      if (!server.apiUrl || isTunnel(server)) return []
      const { hostname, port, protocol } = new URL(server.apiUrl)
      // `URL` keeps the brackets of an IPv6 host, so `[::1]` becomes `::1` before it is used as a
      // plain host.
      const host = hostname.replace(/^\[|\]$/g, '')
      return [await reach('Agent · TCP', host, Number(port) || (protocol === 'https:' ? 443 : 80))]
    },

    async agent(server) {
      const service = await check('Agent · 服务', async () => {
        await readRecord(connectors, server, '/health')
        return isTunnel(server) ? `已通过 SSH 隧道连到远端端口 ${server.agentPort}` : '连接服务已响应'
      })
      const name = 'Agent · 配对与状态'
      if (!server.apiUrl) return [service]
      // The pairing check asks the same service, so after a failed health check it would only
      // repeat that failure. It is listed as skipped to keep its place in the answer.
      if (service.state !== 'passed') {
        return [service, { name, state: 'skipped', code: 'dependency', detail: '连接服务没有正常响应' }]
      }
      const status = await check(name, async () => {
        if (!isPaired(server)) throw new Failure('本机没有此连接服务的配对凭据', 'pairing')
        const { version } = await readStatus(connectors, server)
        return `配对有效，连接服务版本 ${version ?? '未知'}`
      })
      return [service, status]
    },
  }

  return {
    calls: {
      serverDiagnose: async (_caller, profile, stage) => ({
        checks: await actionOf(stages, stage)(servers.get(profile)),
      }),
    },
  }
}

/** `work` gives the detail of a check that has passed. */
async function check(name: string, work: () => Promise<string>): Promise<DiagnosisCheck> {
  const began = performance.now()
  // Both handlers sit in one `then`, and each `work` is async, so even a throw in its first line
  // ends up as a failed check.
  const outcome = await work().then(
    detail => ({ state: 'passed' as const, detail }),
    error => ({ state: 'failed' as const, code: codeOf(error), detail: failureDetails(error).message }),
  )
  return { name, ...outcome, elapsedMs: Math.round(performance.now() - began) }
}

function codeOf(error: unknown): DiagnosisCode {
  const { exception, status } = failureDetails(error)
  // A status below 300 on a failure means the reply came but its content was wrong: 200 gives
  // `response`, 502 gives `http-502`.
  if (status) return status >= 300 ? `http-${status}` : 'response'
  // A code outside both lists, such as the default `Refused`, is told as `connection`.
  return isLineCode(exception) || ownCodes.includes(exception) ? (exception as DiagnosisCode) : 'connection'
}
