/*
 * Switches a session between its messages and a live terminal view. Opening shows the view first,
 * then either selects a terminal that is already connected for the session or loads the connecting
 * code and runs it. The object from `beginOpening` carries the progress and the error, and
 * `terminalsChanged` is called once before and once after the attempt.
 */
import { errorText } from '../shell/errors'
import { lateModule } from '../shell/frame/late'
import { toast } from '../shell/frame/notices'
import { store } from '../shell/store'
import { allTerminals, isConnected, selectTerminal, terminalsChanged } from './terminals'
import { beginOpening, belongsTo, setWorkView, wantsWorkView, workViewShown } from './work-view'

const opener = lateModule(() => import('./connect/open-work-view'))

/** Its terminal stays connected behind the messages. */
export function toggleSessionTerminal(): void {
  if (workViewShown()) setWorkView(false)
  else void openWorkView()
}

export function restoreSessionWorkView(): void {
  if (document.body.classList.contains('group-chat-open')) return // opened while the history was on its way
  if (store.current && wantsWorkView(store.current.id) && !workViewShown()) void openWorkView()
}

export async function openWorkView(): Promise<void> {
  const session = store.current
  if (!session) return toast('请先选择会话')
  if (!/^[0-9a-f]{32}$/.test(session.id)) return toast('该会话暂不支持 CLI 连接')
  if (!globalThis.Native?.sshConnect) return toast('CLI 视图需要 Android SSH 连接')
  const opening = beginOpening(session.id)
  setWorkView(true)
  const ready = allTerminals().find(item => belongsTo(item) && isConnected(item))
  if (ready) return selectTerminal(ready.id)

  opening.connecting = true
  terminalsChanged()
  try {
    await (await opener.load()).connectSession(opening, session)
  } catch (error) {
    // Kept on the opening, not thrown: the callers discard the promise, and the two lines below
    // must still end the connecting state.
    opening.error = errorText(error)
  }
  opening.connecting = false
  terminalsChanged()
}
