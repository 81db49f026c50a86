import type { ToolId } from '../../shell/bridge'
import { dotted } from '../../shell/text'
import type { SetupRun } from './state'

export const toolNames: Record<ToolId, string> = {
  python: 'Python 3 / venv',
  tmux: 'tmux',
  docker: 'Docker',
  codex: 'Codex CLI',
  claude: 'Claude Code CLI',
  'cc-switch': 'CC Switch CLI',
  node: 'Node.js',
  npm: 'npm',
}

const actionLabels: Partial<Record<string, string>> = {
  detect: '环境检测',
  deploy: '部署并连接',
  'configure-codex': '配置 Codex',
  'configure-tmux': '配置 tmux',
  'github-status': '读取 GitHub 配置',
  'github-identity': '配置 Git 身份',
  'github-keygen': '生成 GitHub 密钥',
  'github-apply': '应用 GitHub SSH 配置',
  'github-test': '检测 GitHub 连接',
}

/** For a task's row, which knows the action and not its body. */
export const taskActionLabels: Partial<Record<string, string>> = {
  ...actionLabels,
  performance: '性能检测',
  install: '安装环境',
  docker: 'Docker 操作',
}

/** What the execution log calls a run. */
export function logLabel({ action, body }: SetupRun): string {
  if (action === 'install') return `安装 ${'tools' in body ? body.tools.join('、') : body.tool}`
  if (action === 'docker') return dotted('Docker', body.operation ?? 'list', 'verb' in body && body.verb)
  return actionLabels[action] ?? action
}

export function pendingMessage(action: string): string {
  return action === 'deploy' ? '更新进行中，等待连接恢复' : '远端任务进行中，等待结果'
}

/** The error line of a failed run. A connection that broke says nothing of what the host has done. */
export function setupErrorMessage(message: string): string {
  const broken = /unexpected end of stream|okhttp|socket|connection reset|timeout|timed out|broken pipe/i
  if (broken.test(message)) return '连接暂时中断，请检查连接；操作结果以任务回执为准'
  return message || '远端操作失败，请查看执行日志'
}
