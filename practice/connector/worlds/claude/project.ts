import type { ProjectRecord } from '../../../../src/shell/types'
import { type AutoRules, autoRules, type Hooks, hooks, type Memory, memory } from './instructions'
import { type Mcp, mcp } from './mcp'
import { type Plugins, plugins } from './plugins'
import { type Reports, reports } from './reports'

/** What Claude Code finds when it starts in a project. */
export interface ClaudeProject {
  path: string
  outputStyles: string[]
  /** Why approvals can't be skipped here. */
  noBypass?: string
  reports: Reports
  plugins: Plugins
  hooks: Hooks
  memory: Memory
  autoRules: AutoRules
  mcp: Mcp
}

/** "data-import" has much of everything, "handbook" has little and may do less. Any other lies between them. */
export function claudeProject({ name, path }: ProjectRecord): ClaudeProject {
  const wealth = name === 'data-import' ? 'rich' : name === 'handbook' ? 'poor' : 'plain'
  return {
    path,
    outputStyles: wealth === 'poor' ? ['default'] : ['default', '讲解', '简洁', '代码评审'],
    noBypass: wealth === 'poor' ? '管理策略不允许在这个项目里跳过审批' : undefined,
    reports: reports(wealth, path),
    plugins: plugins(wealth),
    hooks: hooks(wealth),
    memory: memory(wealth, path),
    autoRules: autoRules(wealth),
    mcp: mcp(wealth),
  }
}
