/*
 * Makes up the hooks, memory files and automatic rules that a project of Claude Code starts with.
 * The wealth decides how much there is: "rich" adds long lists and rules of its own, while "poor"
 * leaves little and puts hooks and memory settings under management. Each call to the three
 * functions builds new objects, so a change to one result does not show in another.
 */
import type {
  HookPolicy,
  MemoryEntry,
  NativeHookEvent,
} from '../../../../src/agent-config/instructions/records'
import { manyNames, type Wealth } from './wealth'

export interface Hook {
  id: string
  source: string
  event: string
  matcher: string
  config: { type?: string; headers?: Record<string, string>; [name: string]: unknown }
  pluginName?: string
}

export interface Hooks {
  list: Hook[]
  policy: HookPolicy
  policyHookCount: number
}

export const hookEvents: NativeHookEvent[] = [
  { name: 'PreToolUse', summary: '在工具运行之前触发，可以拦下这次调用。', supportsMatcher: true },
  { name: 'PostToolUse', summary: '在工具运行之后触发。', supportsMatcher: true },
  { name: 'UserPromptSubmit', summary: '在你发出消息之后、Agent 读到之前触发。' },
  { name: 'SessionStart', summary: '在会话启动或恢复时触发。', supportsMatcher: true },
  { name: 'Stop', summary: '在 Agent 结束一轮回答时触发。' },
]

/**
 * Builds the full list first and cuts it afterwards, so the order of the entries matters: the
 * first is the one that a poor project keeps.
 */
export function hooks(wealth: Wealth): Hooks {
  const running = (command: string, more: object = {}) => ({ type: 'command', command, ...more })
  // Spread first in each entry, so that an entry can put its own source or matcher in place of
  // these.
  const shared = { source: 'projectSettings', matcher: '' }
  const list: Omit<Hook, 'id'>[] = [
    { ...shared, event: 'UserPromptSubmit', config: running('scripts/check-secrets', { timeout: 10 }) },
    {
      ...shared,
      source: 'userSettings',
      event: 'Stop',
      config: {
        type: 'http',
        url: 'https://chat.example.net/notify',
        headers: { Authorization: 'Bearer made-up' },
        async: true,
      },
    },
    {
      source: 'plugin',
      pluginName: 'csv-doctor',
      event: 'SessionStart',
      matcher: 'startup',
      config: running('csv-doctor warm-up', { once: true }),
    },
    ...manyNames(wealth === 'rich' ? 44 : 0).map(name => ({
      ...shared,
      event: 'PostToolUse',
      matcher: 'Edit|Write',
      config: running(`make check-${name}`, { if: `Edit(importer/steps/${name.replace('-', '_')}.py)` }),
    })),
  ]
  const poor = wealth === 'poor'
  // Ids are given after the cut and follow the position, starting at stored-hook-1. A poor project
  // has that one hook, managedOnly set, and two policy hooks that appear as a number but not in
  // the list.
  return {
    list: list
      .slice(0, poor ? 1 : undefined)
      .map((hook, index) => ({ ...hook, id: `stored-hook-${index + 1}` })),
    policy: { managedOnly: poor },
    policyHookCount: poor ? 2 : 0,
  }
}

export interface MemoryFile extends Omit<MemoryEntry, 'exists'> {
  tab: 'files' | 'memories'
  /** Missing while there is no such file. */
  content?: string
  /**
   * Starts at 1 for each file, also for one that does not exist yet.
   */
  revision: number
}

export interface Memory {
  files: MemoryFile[]
  folder: string
  settings: { autoMemoryEnabled: boolean; autoDreamEnabled: boolean }
  /** The settings are the administrator's. */
  fixed: boolean
}

/**
 * The notes lie in a folder named after the last piece of the project's path: /srv/apps/billing
 * gives /home/deploy/.claude/projects/billing/memory. Two projects whose paths end alike therefore
 * get the same folder.
 */
export function memory(wealth: Wealth, project: string): Memory {
  const folder = `/home/deploy/.claude/projects/${project.split('/').at(-1)}/memory`
  // What is passed in more comes last and wins, which is how the notes get to the tab "memories".
  // Without content in it, the file counts as missing, as the local and managed ones below do.
  const file = (id: string, label: string, path: string, more: Partial<MemoryFile>): MemoryFile => ({
    id,
    label,
    path,
    tab: 'files',
    revision: 1,
    ...more,
  })
  // All three amounts are listed, so a new kind of wealth needs an entry here too.
  const notes = manyNames({ rich: 48, plain: 2, poor: 0 }[wealth])
  return {
    folder,
    files: [
      file('project', '项目指令', `${project}/CLAUDE.md`, {
        description: '随项目共享',
        content: '# 项目约定\n\n- 改动之前先运行 `make check`。\n- 错误信息要告诉人下一步做什么。\n',
      }),
      file('user', '用户指令', '/home/deploy/.claude/CLAUDE.md', {
        description: '对所有项目生效',
        content: '用中文回答，先说结论。\n',
      }),
      file('local', '本地指令', `${project}/CLAUDE.local.md`, {
        description: '只在这台服务器上',
        creatable: true,
      }),
      file('managed', '受管指令', '/etc/claude-code/CLAUDE.md', { type: 'Managed' }),
      ...notes.map(name =>
        file(`note-${name}`, `${name}.md`, `${folder}/${name}.md`, {
          tab: 'memories',
          type: '项目记忆',
          content: `# ${name}\n\n2019 年以前的文件是 GB18030 编码，读取前要先转换。\n`,
        }),
      ),
    ],
    settings: { autoMemoryEnabled: wealth !== 'poor', autoDreamEnabled: false },
    fixed: wealth === 'poor',
  }
}

export interface AutoRules {
  config?: Record<string, unknown>
  legacyRules: number
  revision: number
}

export const defaultRules: Record<string, string[]> = {
  allow: ['读取项目里的文件', '运行项目自带的测试'],
  soft_deny: ['推送到远端分支', '删除项目以外的文件'],
  hard_deny: ['把密钥发往外部地址'],
  environment: ['一台开发用的服务器'],
}

/**
 * Plain and poor projects get the same answer, without a config. Whoever reads it must be ready
 * for config to be undefined, and for lists that a config leaves out: the rich one has no
 * soft_deny and no environment.
 */
export function autoRules(wealth: Wealth): AutoRules {
  if (wealth !== 'rich') return { legacyRules: 0, revision: 1 }
  const config = { allow: ['$defaults', '读取 /srv/data/incoming 下的文件'], hard_deny: ['改动生产数据库'] }
  return { config, legacyRules: 3, revision: 1 }
}
