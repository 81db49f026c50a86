import type { ConfigSubmitResult, PendingConfig, SessionState } from '../shell/types'

/** A session, or a member of a group. */
export type SettingsRecord = Pick<
  SessionState,
  | 'model'
  | 'effort'
  | 'sandbox'
  | 'approval'
  | 'claude_permission_mode'
  | 'collaboration_mode'
  | 'claude_prompt_suggestions'
  | 'output_style'
  | 'pending_config'
>

/** The host has these settings, and the agent does not run with them yet. */
export function isHeld(
  pending: PendingConfig | null | undefined,
): pending is PendingConfig & { status: 'pending' | 'applying' | 'failed' } {
  return pending?.status === 'pending' || pending?.status === 'applying' || pending?.status === 'failed'
}

/** What the user has saved last, not what still runs. Settings that have failed count too: they may be tried again. */
export function effectiveSessionSettings<T extends SettingsRecord>(state: T): T {
  const held = state.pending_config
  if (!isHeld(held)) return { ...state }
  const body = held.body ?? {}
  return {
    ...state,
    ...Object.fromEntries(Object.entries(body).filter(([, value]) => value !== undefined)),
    model: held.kind === 'gateway' ? body.model || body.nativeModel || '' : (body.model ?? state.model),
    claude_permission_mode: body.permission_mode ?? state.claude_permission_mode,
    collaboration_mode: body.mode ?? state.collaboration_mode,
    claude_prompt_suggestions: body.prompt_suggestions ?? state.claude_prompt_suggestions,
  }
}

/** The toast after a save: when the settings take effect. */
export function settingsSubmissionNotice({ pendingConfig, deferred }: ConfigSubmitResult): string {
  if (pendingConfig?.status === 'failed') return '设置应用失败，请在会话设置中重试或取消'
  if (pendingConfig?.waitingFor === 'cli-view') return '设置已托管，等待 CLI 工作视图释放后应用'
  return deferred ? '设置已托管，当前任务结束后自动应用' : '设置已应用，下次任务生效'
}
