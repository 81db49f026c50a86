import './navigation.css'
import { $ } from '../shell/frame/elements'
import { provide } from '../shell/hooks'
import { continueSession, renderHome } from './home-list'
import { newSession } from './new-session'
import { addProject, promptLibrary, sessionMenu } from './pages'
import { pairing } from './pairing'
import { leaveExpiredSideChat } from './sessions/expired-side-chat'
import { refreshNativeRecent } from './threads/native-threads'
import { renderSidebar } from './tree/workspace-tree'

/** Projects and sessions, and the way to a server. */
export function initNavigation(): void {
  provide({ promptLibrary })
  if (globalThis.VantleShare) return // a guest has one session, and no way to another
  provide({
    renderSidebar,
    renderHome,
    continueSession,
    newSession,
    pairing,
    sessionMenu,
    leaveExpiredSideChat,
    refreshNativeRecent,
  })
  $('add-project').addEventListener('click', () => addProject())
}
