import './navigation.css'
import { provide } from '../shell/hooks'
import { continueSession, renderHome } from './home-list'
import { newSession } from './new-session'
import { pairing } from './pairing'
import { leaveExpiredSideChat } from './sessions/expired-side-chat'
import { renderSidebar } from './workspace-tree'

/** Projects and sessions, and the way to a server. */
export function initNavigation(): void {
  provide({ renderSidebar, renderHome, continueSession, newSession, pairing, leaveExpiredSideChat })
}
