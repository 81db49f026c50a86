import { listOf } from '../../shell/border'
import { everyEffort } from '../../shell/efforts'
import type { CodexModel } from './records'

// What the settings of a Codex session offer.

/** The efforts that can be chosen, and the one that is. */
export interface Efforts {
  levels: string[]
  chosen: string
}

/** Before it is known what the model can do. */
export function anyEffort(effort = ''): Efforts {
  return { levels: everyEffort, chosen: everyEffort.includes(effort) ? effort : 'none' }
}

/** A model that the agent does not list, such as one of the gateway, has the efforts of the agent's default. */
export function effortsFor(models: CodexModel[], model: string, before: Efforts): Efforts {
  const entry = models.find(entry => entry.model === model) ?? models.find(entry => entry.isDefault)
  const levels = listOf(entry?.supportedReasoningEfforts).map(({ reasoningEffort }) => reasoningEffort)
  const wanted = [before.chosen, entry?.defaultReasoningEffort ?? '', ...levels]
  const chosen = wanted.find(effort => levels.includes(effort))
  return chosen === undefined ? before : { levels, chosen }
}

export interface FilePermissions {
  sandbox?: string
  approval?: string
}

const presets = [
  { sandbox: 'workspace-write', approval: 'on-request', text: '项目目录可写 · 按需审批' },
  { sandbox: 'read-only', approval: 'on-request', text: '只读 · 按需审批' },
  { sandbox: 'danger-full-access', approval: 'never', text: '完全访问 · 不询问审批' },
]

/** The value of the choice that stands for a pair: "native" for one that is none of ours. */
export function permissionChoice({ sandbox, approval }: FilePermissions): string {
  return (
    presets.find(preset => preset.sandbox === sandbox && preset.approval === approval)?.sandbox ?? 'native'
  )
}

export function permissionOptions(own: FilePermissions) {
  const options = presets.map(({ sandbox, text }) => ({ value: sandbox, text }))
  return permissionChoice(own) === 'native'
    ? [...options, { value: 'native', text: '保留原生权限策略' }]
    : options
}

/** What a choice sends. */
export function permissionsOf(choice: string, own: FilePermissions): FilePermissions {
  const { sandbox, approval } = presets.find(preset => preset.sandbox === choice) ?? own
  return { sandbox, approval }
}
