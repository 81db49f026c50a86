import type { AgentTask } from '../../shell/types'

const labels = new Map([
  ['pending', '等待中'],
  ['pendingInit', '初始化中'],
  ['running', '运行中'],
  ['stopping', '正在停止'],
  ['completed', '已完成'],
  ['failed', '失败'],
  ['errored', '失败'],
  ['stopped', '已停止'],
  ['shutdown', '已停止'],
  ['interrupted', '已中断'],
  ['notFound', '未找到'],
])

export function codexTaskStatus(status = ''): string {
  return labels.get(status) ?? '状态待确认'
}

/** It does its work, or is about to begin. */
export function isUnderWay({ status }: AgentTask): boolean {
  return status === 'running' || status === 'pending' || status === 'pendingInit'
}

/** One that is being stopped still works. */
export function isWorking(task: AgentTask): boolean {
  return isUnderWay(task) || task.status === 'stopping'
}

export function isFinished({ status }: AgentTask): boolean {
  return status === 'completed' || status === 'failed' || status === 'stopped'
}

export function taskName({ description, agentPath, id }: AgentTask): string {
  return description || agentPath || id
}

/** Its name where room is short: of a path, the last folder. */
export function workingAgentLabel(task: AgentTask): string {
  const name = taskName(task)
  const isPath = /^(\/|[a-z]:[/\\])/i.test(name)
  return (isPath && name.split(/[/\\]/).findLast(Boolean)) || name
}
