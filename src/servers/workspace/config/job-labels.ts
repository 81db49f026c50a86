/*
 * Turns the host's names for jobs, their steps and their states into the words and dots of the job
 * list.
 */
import type { ManagementJob } from '../../../shell/bridge'
import { dotted } from '../../../shell/text'

/**
 * The full Record makes the type checker demand a label whenever a status is added.
 */
export const jobStatusLabels: Record<ManagementJob['status'], string> = {
  queued: '排队中',
  running: '服务端执行中',
  completed: '已完成',
  failed: '失败',
  interrupted: '执行中断',
  cancelled: '已取消',
}

/** The kind of dot. The others are asleep. */
export const jobMarks: Partial<Record<ManagementJob['status'], string>> = {
  running: 'running',
  completed: 'online',
  failed: 'error',
  interrupted: 'error',
}

const actions: Partial<Record<string, string>> = {
  'connector-update': '更新连接服务',
  detect: '环境检测',
  performance: '性能统计',
  install: '安装环境',
  docker: 'Docker 管理',
  'configure-codex': 'Codex 配置',
  'configure-tmux': 'tmux 配置',
  'vantle-providers': '模型供应商',
  'cc-switch': 'CC Switch 配置',
  github: 'GitHub 配置',
}

const operations: Partial<Record<string, string>> = {
  list: '读取列表',
  save: '保存',
  activate: '启用',
  delete: '删除',
  duplicate: '复制',
  models: '读取模型',
  diagnose: '诊断',
  restore: '恢复配置',
  stats: '使用统计',
  'cc-status': '接管检测',
  'cc-takeover': '接管',
  'cc-restore': '恢复 CC Switch',
}

/**
 * Names unknown to the tables still get a general label: action 'docker' with an unlisted
 * operation gives 'Docker 管理 · 配置操作'. Without an operation the second part is left out.
 */
export function managementJobLabel({ action, operation }: ManagementJob): string {
  return dotted(actions[action] ?? '主机管理', operation && (operations[operation] ?? '配置操作'))
}
