import { toast } from '../../shell/frame/notices'
import { isSessionInView } from '../../shell/frame/views'
import { store } from '../../shell/store'
import { forgetSessions } from '../../shell/sync/forget'
import { closeSession, selectSession } from '../../shell/sync/sessions'
import type { SessionState } from '../../shell/types'

/** The host has removed the side chat that is open. `parent` is its main session, if that is still there. */
export async function leaveExpiredSideChat(expired: SessionState, parent?: SessionState): Promise<void> {
  if (store.current?.id !== expired.id) return
  const next = isSessionInView() ? parent : undefined // whoever has gone on elsewhere stays there
  toast(next ? '侧边对话已过期，已返回主会话' : '侧边对话已过期')
  closeSession()
  forgetSessions([expired.id])
  if (next) await selectSession(next.id)
}
