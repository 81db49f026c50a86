/*
 * Turns a session's settings into the options for effort and permission, and a chosen permission
 * back into a request body. Claude has a single mode, the other case a pair of sandbox and
 * approval; both are hidden behind the same `PermissionChoices`, so the form deals with one
 * string.
 */
import { everyEffort } from '../../shell/efforts'
import type { ChoiceOption } from '../../shell/frame/option-picker'
import { isClaude } from '../../shell/store'
import type { SessionState, SettingsBody } from '../../shell/types'

// What a guest can choose. The session's own value is always among it: what is not touched goes back as it was.

type Settings = Pick<SessionState, 'agent' | 'effort' | 'claude_permission_mode' | 'sandbox' | 'approval'>

interface PermissionChoices {
  permissions: ChoiceOption[]
  /** The one that stands for the session as it is. */
  permission: string
  permissionBody(choice: string): SettingsBody
}

const claudeModes = [
  { value: 'default', text: '默认审批' },
  { value: 'acceptEdits', text: '自动接受编辑' },
  { value: 'dontAsk', text: '不询问，拒绝未授权工具' },
  { value: 'bypassPermissions', text: '完全访问' },
]

/**
 * One choice sets both halves, so each sandbox is listed with exactly one approval.
 */
const codexSandboxes = [
  { value: 'read-only', text: '只读', approval: 'on-request' },
  { value: 'workspace-write', text: '工作区可写', approval: 'on-request' },
  { value: 'danger-full-access', text: '完全访问', approval: 'never' },
]

export function settingsChoices(session: Settings): PermissionChoices & { efforts: ChoiceOption[] } {
  const levels = everyEffort.map(value => ({ value, text: value }))
  // A session without an effort gets the value "" with the text "自动", unless the list has an empty
  // value already.
  const efforts = including(levels, session.effort ?? '', session.effort || '自动')
  return { efforts, ...(isClaude(session) ? claudeChoices(session) : codexChoices(session)) }
}

function claudeChoices({ claude_permission_mode }: Settings): PermissionChoices {
  const permission = claude_permission_mode || 'default'
  return {
    permissions: including(claudeModes, permission, permission),
    permission,
    permissionBody: permission_mode => ({ permission_mode }),
  }
}

function codexChoices({ sandbox, approval }: Settings): PermissionChoices {
  // Both halves must fit: "workspace-write" with "never" finds nothing and becomes "native".
  const own = codexSandboxes.find(pair => pair.value === sandbox && pair.approval === approval)
  const permission = own?.value ?? 'native'
  return {
    permissions: including(codexSandboxes, permission, '保留原生权限策略'),
    permission,
    permissionBody(choice) {
      const pair = codexSandboxes.find(({ value }) => value === choice)
      // "native" is no sandbox in the table, so the lookup fails and the session's own pair goes
      // back unchanged.
      return pair ? { sandbox: pair.value, approval: pair.approval } : { sandbox, approval }
    },
  }
}

function including(options: ChoiceOption[], value: string, text: string): ChoiceOption[] {
  // Builds a new array instead of pushing: the tables belong to the module and serve every later
  // call.
  return options.some(option => option.value === value) ? options : [...options, { value, text }]
}
