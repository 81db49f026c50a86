import './conversation.css'
import { initBackgroundUploads } from './background-uploads'
import { initAttachMenu } from './attach-menu'
import { initComposer } from './composer'
import { initDiagrams } from './diagrams'
import { initImageSave } from './image-save'
import { initLinkMenu } from './link-menu'
import { onFormulasReady } from './markdown'
import { initMessageList } from './message-list'
import { initReplyStream, refillBubbles } from './reply-stream'
import { initRequestsPanel } from './requests-panel'
import { initSessionEvents } from './session-events'
import { initUploads } from './uploads'

/** The open conversation: reading, answering, writing. */
export function initConversation(): void {
  initReplyStream()
  initMessageList()
  initComposer()
  initDiagrams()
  initImageSave()
  initLinkMenu()
  onFormulasReady(refillBubbles)
  initRequestsPanel()
  initSessionEvents()
  initAttachMenu()
  initUploads()
  initBackgroundUploads()
}
