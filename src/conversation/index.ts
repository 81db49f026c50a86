import './conversation.css'
import { initDiagrams } from './diagrams'
import { initRequestsPanel } from './requests-panel'
import { initSessionEvents } from './session-events'

/** The open conversation: reading, answering, writing. */
export function initConversation(): void {
  initReplyStream()
  initMessageList()
  initDiagrams()
  initRequestsPanel()
  initSessionEvents()
}
