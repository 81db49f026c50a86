import type { MachineReply } from '../../../desktop/core/platform'
import type { ManagementJob, SetupBody } from '../../../src/shell/bridge'
import { pairedToken } from '../../connector/system'
import type { MadeUpMachine } from '../machine'
import { check, practiceLog, type Run, unixTime } from './records'

const installSteps = ['正在解压连接服务', '正在安装 Python 运行环境与依赖', '正在注册并启动常驻服务']
const updateSteps = ['正在校验连接服务安装包', '正在检查 Python 运行环境', '正在重启连接服务，会话数据已保留']

export async function deploy(
  machine: MadeUpMachine,
  run: Run,
  { update, forceSsh, _agentPort: port }: SetupBody<'deploy'> & { _agentPort: number },
): Promise<MachineReply> {
  const { tools, updatesInBackground } = run.records
  const { carried } = machine.setup
  const running = machine.connector?.world.version
  const projectRoot = run.windows ? 'C:\\Users\\deploy' : '/home/deploy'
  const deployed = { ok: true, port, token: pairedToken, projectRoot }
  if (running && !update) {
    await run.command(`curl http://127.0.0.1:${port}/system/status`, running, 600)
    return { ...deployed, version: running }
  }

  check(tools.codex || tools.claude, '请先安装并登录 Codex CLI 或 Claude Code CLI')
  const newer = running && running.localeCompare(carried, 'en', { numeric: true }) > 0
  check(!newer, '远端连接服务版本较新，请先更新客户端')
  check(!runningUpdate(machine), '另一项部署正在进行')
  if (running && updatesInBackground && !forceSsh) {
    await run.command('POST /host/update', '202 Accepted', 600)
    return { ok: true, pending: true, managementCommandId: beginUpdate(machine).id }
  }

  for (const [index, label] of (running ? updateSteps : installSteps).entries()) {
    run.progress(25 * (index + 1), label)
    await run.command(`python3 deploy.py --step ${index + 1}`, label, 1_300)
  }
  putInPlace(machine)
  const message = running ? '连接服务已更新；配置与会话已保留' : '连接服务与 SSH 加密转发已验证'
  return { ...deployed, version: carried, message }
}

/** Only one that is "completed" changes the connector. */
export function endUpdate(machine: MadeUpMachine, status: ManagementJob['status']): void {
  const job = runningUpdate(machine)
  if (!job) throw new Error(`${machine.seed.id} has no update under way`)
  if (status === 'completed') putInPlace(machine)
  const outcome =
    status === 'completed'
      ? { message: `连接服务已更新到 ${machine.setup.carried}` }
      : { error: '更新未完成，仍在运行原连接服务' }
  const logs = [practiceLog('python deploy.py --update')]
  Object.assign(job, { status, progress: undefined, result: { ...outcome, logs } })
}

function beginUpdate(machine: MadeUpMachine): ManagementJob {
  const { records, lifelike } = machine.setup
  const job: ManagementJob = {
    id: `update-${records.jobs.length + 1}`,
    action: 'connector-update',
    status: 'running',
    created: unixTime(),
    progress: { percent: 10, label: '正在接收安装包' },
  }
  records.jobs.unshift(job)
  if (lifelike) {
    const stepMs = 5_000
    for (const [index, label] of updateSteps.entries()) {
      setTimeout(() => (job.progress = { percent: 25 * (index + 1), label }), stepMs * (index + 1))
    }
    setTimeout(() => endUpdate(machine, 'completed'), stepMs * (updateSteps.length + 1))
  }
  return job
}

function runningUpdate({ setup }: MadeUpMachine): ManagementJob | undefined {
  return setup.records.jobs.find(
    ({ action, status }) => action === 'connector-update' && status === 'running',
  )
}

function putInPlace(machine: MadeUpMachine): void {
  const { disk } = machine
  const { world } = machine.connector ?? machine.startConnector()
  // What the user has put on a bare host stays there.
  Object.assign(world, { disk, version: machine.setup.carried, outdated: false, started: world.now() })
}
