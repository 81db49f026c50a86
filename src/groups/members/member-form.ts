import type { SettingsBody } from '../../shell/types'
import { groupRoleColors } from '../roles'
import type { GroupMember } from '../types'

// What the editor of a member offers, and what a save makes of it.

export const colorLabels = { '': '自动分配', ...groupRoleColors }

export const permissionLabels = {
  'read-only': '只读，需要授权',
  'workspace-write': '项目写入，需要授权',
  'danger-full-access': '完全访问，无需授权',
}

export const effortLabels = {
  none: '不使用推理',
  minimal: '最低',
  low: '低',
  medium: '中',
  high: '高',
  xhigh: '极高',
  max: 'Max',
  ultra: 'Ultra',
}

export type MemberForm = Record<'name' | 'role' | 'color' | 'model' | 'effort' | 'sandbox', string>

export function memberForm({
  name,
  role = '',
  color = '',
  model = '',
  effort,
  sandbox,
}: GroupMember): MemberForm {
  return {
    name,
    role,
    color: Object.hasOwn(groupRoleColors, color.toLowerCase()) ? color.toLowerCase() : '',
    model,
    effort: effort || 'high',
    sandbox: sandbox || 'workspace-write',
  }
}

/** Only these go to the session: a save that changes a name must not hold up its work. */
export function changedSettings(member: GroupMember, { effort, model, sandbox }: MemberForm): SettingsBody {
  const before = memberForm(member)
  const approval = sandbox === 'danger-full-access' ? 'never' : 'on-request'
  return {
    ...(effort !== before.effort && { effort }),
    ...(model !== before.model && { model }),
    ...(sandbox !== before.sandbox && { sandbox, approval }),
  }
}
