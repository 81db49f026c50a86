import './conversation.css'
import { initAttachMenu } from './attach-menu'
import { initBackgroundUploads } from './background-uploads'
import { initChatFollow } from './chat-follow'
import { initChatNavigation } from './chat-navigation'
import { initComposer } from './composer'
import { initDiagrams } from './diagrams'
import { initImageSave } from './image-save'
import { initLinkMenu } from './link-menu'
import { onFormulasReady } from './markdown'
import { initMessageList } from './message-list'
import { initPageGestures } from './page-gestures'
import { initPullRefresh } from './pull-refresh'
import { initReplyStream, refillBubbles } from './reply-stream'
import { initRequestsPanel } from './requests-panel'
import { initSessionEvents } from './session-events'
import { initTextSelection } from './text-selection'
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
  initChatNavigation()
  initPullRefresh()
  // Each sees a touch before the next, and may keep it for itself.
  initPageGestures()
  initChatFollow()
  initTextSelection()
}
