/*
 * Starts everything that the open conversation consists of. The imports bring in the styles, and
 * `initConversation` then calls the start function of each part, one after the other and without
 * waiting for any. An error thrown by one would keep those after it from starting.
 */
import './messages/messages.css'
import './markdown/markdown.css'
import './images/images.css'
import './composer/composer.css'
import './attachments/attachments.css'
import './queue/queue.css'
import './requests/requests.css'
import './touch/touch.css'
import './session-events.css'
import { initAttachMenu } from './attachments/attach-menu'
import { initUploads } from './attachments/uploads'
import { initChatNavigation } from './chat-navigation'
import { initComposer } from './composer/composer'
import { initSend } from './composer/send'
import { initImageSave } from './images/image-save'
import { initDiagrams } from './markdown/diagrams'
import { onFormulasReady } from './markdown/markdown'
import { initMessageList } from './messages/message-list'
import { initReplyStream, refillBubbles } from './messages/reply-stream'
import { initQueuePanel } from './queue/queue-panel'
import { initAnswerDrafts } from './requests/answer-drafts'
import { initRequestsPanel } from './requests/requests-panel'
import { initSessionEvents } from './session-events'
import { initChatFollow } from './touch/chat-follow'
import { initLinkMenu } from './touch/link-menu'
import { initPageGestures } from './touch/page-gestures'
import { initPullRefresh } from './touch/pull-refresh'
import { initTextSelection } from './touch/text-selection'

/** The open conversation: reading, answering, writing. */
export function initConversation(): void {
  initReplyStream()
  initMessageList()
  initComposer()
  initSend()
  initQueuePanel()
  initDiagrams()
  // Provides the hook with which the full-screen viewer dismisses the save menu. The viewer calls
  // it only if it is there, so without this line the menu would stay open and no error would tell.
  initImageSave()
  initLinkMenu()
  // `refillBubbles` is handed over here, not called: the markdown part decides when it runs.
  onFormulasReady(refillBubbles)
  initRequestsPanel()
  initAnswerDrafts()
  initSessionEvents()
  initAttachMenu()
  initUploads()
  initChatNavigation()
  initPullRefresh()
  // Each sees a touch before the next, and may keep it for itself.
  initPageGestures()
  initChatFollow()
  initTextSelection()
}
