import { labelOf } from '../shell/text'

/** Where Claude Code keeps a setting, and so whom it concerns. */
export const scopeLabels = { user: '用户级 · 所有项目', project: '项目共享', local: '项目本地' }

export function scopeLabel(scope: string): string {
  return labelOf(scopeLabels, scope)
}
