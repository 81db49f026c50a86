import './conversation.css'
import { initDiagrams } from './diagrams'
import { onFormulasReady } from './markdown'
import { initMessageList } from './message-list'
import { initReplyStream, refillBubbles } from './reply-stream'
import { initRequestsPanel } from './requests-panel'
import { initSessionEvents } from './session-events'

/** The open conversation: reading, answering, writing. */
export function initConversation(): void {
  initReplyStream()
  initMessageList()
  initDiagrams()
  onFormulasReady(refillBubbles)
  initRequestsPanel()
  initSessionEvents()
}
