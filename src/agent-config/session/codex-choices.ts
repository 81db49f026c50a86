import { listOf } from '../../shell/border'
import { everyEffort } from '../../shell/efforts'
import type { CodexModel } from './records'

// What the settings of a Codex session offer.

/** The efforts that can be chosen, and the one that is. An empty one leaves it to the agent. */
export interface Efforts {
  levels: string[]
  chosen: string
}

/** Before it is known what the model can do. The session's own stays on offer: what is not touched goes back as it was. */
export function anyEffort(effort = ''): Efforts {
  const levels = everyEffort.includes(effort) ? everyEffort : [effort, ...everyEffort]
  return { levels, chosen: effort }
}

/** A model that the agent does not list, such as one of the gateway, has the efforts of the agent's default. */
export function effortsFor(models: CodexModel[], model: string, before: Efforts): Efforts {
  const entry = models.find(entry => entry.model === model) ?? models.find(entry => entry.isDefault)
  const known = listOf(entry?.supportedReasoningEfforts).map(({ reasoningEffort }) => reasoningEffort)
  if (!known.length) return before
  const levels = before.levels.includes('') ? ['', ...known] : known
  const wanted = [before.chosen, entry?.defaultReasoningEffort ?? '', ...levels]
  return { levels, chosen: wanted.find(effort => levels.includes(effort))! }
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
