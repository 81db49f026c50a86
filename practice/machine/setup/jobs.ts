import type { ManagementJob, SetupReply } from '../../../src/shell/bridge'
import { check, practiceLog, type SetupRecords, unixTime } from './records'

const pageSize = 20

export function listJobs({ jobs }: SetupRecords, before?: string): SetupReply<'management-jobs'> {
  const from = jobs.findIndex(({ id }) => id === before) + 1
  const managementJobs = jobs.slice(from, from + pageSize)
  const managementNext = from + pageSize < jobs.length ? managementJobs.at(-1)?.id : ''
  return { ok: true, managementJobs, managementNext }
}

export function jobOf({ jobs }: SetupRecords, id: string): ManagementJob {
  const job = jobs.find(job => job.id === id)
  check(job, '此主机上没有这项任务')
  return job
}

export function cancelJob(records: SetupRecords, id: string): SetupReply<'management-cancel'> {
  const job = jobOf(records, id)
  check(job.status === 'queued', '任务已开始或已结束，无法取消')
  Object.assign(job, { status: 'cancelled', result: { message: '任务已取消' } })
  return { ok: true }
}

/** Some days of a host's work. The newest job waits in the queue, and does until it is cancelled. */
export function pastJobs(count: number): ManagementJob[] {
  const done = (message: string, command: string, output: string): Partial<ManagementJob> => ({
    result: { message, logs: [practiceLog(command, output)] },
  })
  const kinds: (Partial<ManagementJob> & { action: string })[] = [
    { action: 'docker', operation: 'list', ...done('已读取 4 个容器', 'docker ps --all', 'acme-web-1') },
    { action: 'detect', ...done('环境检测完成', 'codex --version', 'codex-cli 0.58.0') },
    { action: 'install', status: 'failed', result: { error: '下载超时，请检查软件源' } },
    { action: 'configure-codex', operation: 'save', ...done('已保存', 'tee ~/.codex/config.toml', '') },
    { action: 'vantle-providers', operation: 'models', ...done('读取到 14 个模型', 'GET /v1/models', '200') },
    { action: 'performance', status: 'interrupted' },
    { action: 'github', ...done('验证通过', 'ssh -T git@github.com', 'Hi practice!') },
  ]
  return Array.from({ length: count }, (_, index) => ({
    id: `job-${count - index}`,
    created: unixTime() - 90 - index * 17_000,
    status: index ? 'completed' : 'queued',
    ...(index ? kinds[(index - 1) % kinds.length]! : { action: 'install' }),
  }))
}
