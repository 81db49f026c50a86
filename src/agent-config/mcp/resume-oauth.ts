import { $ } from '../../shell/frame/elements'
import { lateModule } from '../../shell/frame/late'
import { toast } from '../../shell/frame/notices'
import { isClaude, store } from '../../shell/store'
import { refreshSessions, selectSession } from '../../shell/sync/sessions'
import { type HeldAttempt, hasOAuthBridge, heldAttempt } from './oauth-bridge'

const authorizationPage = lateModule(() => import('./mcp-oauth'), { onDemand: true })
const later = '授权结果待处理，请重新打开 MCP 认证面板'
let resuming = false

/** Picks up an authorization that the native part still holds: at a start, and on the return from the browser. */
export async function resumeMcpOAuth(): Promise<void> {
  if (!hasOAuthBridge() || !store.paired || !store.navigationReady || resuming) return
  resuming = true
  try {
    const held = await heldAttempt()
    if (held) await resume(held)
  } catch {
    toast(later)
  } finally {
    resuming = false
  }
}

async function resume(held: HeldAttempt): Promise<void> {
  const { selecting, appView } = store
  const [{ claudeMcpAuthentication }] = await Promise.all([authorizationPage.load(), refreshSessions()])
  if (store.selecting !== selecting || store.appView !== appView) return // the person has gone on
  const session = store.sessions.find(({ id }) => id === held.session)
  if (!session || !isClaude(session) || session.status === 'archived' || session.status === 'deleting') {
    toast('授权对应的 Claude 会话不可用，请检查服务器连接')
    return
  }
  if (!isElsewhere()) await selectSession(session.id)
  if (isElsewhere()) return toast(later)
  if (store.current?.id === session.id) await claudeMcpAuthentication(held.name ?? '', held)
}

/** The lists and the history may have been long in coming: the person has opened something else by then. */
function isElsewhere(): boolean {
  const { open, dataset } = $<HTMLDialogElement>('modal')
  return open && !dataset.view?.startsWith('claude-mcp')
}
