import { lateDoor } from '../shell/frame/late'
import { provide, publish } from '../shell/hooks'
import { showConversationLink, showCustomServiceForward } from './conversation-links'

/** Project files, readers and downloads. A reader provides its closer and its font when it opens. */
export function initFiles(): void {
  const showGlobalDownloads = lateDoor(() => import('./downloads'), 'showGlobalDownloads')
  provide({
    showConversationLink,
    showCustomServiceForward,
    showGlobalDownloads,
    openProjectFiles: lateDoor(() => import('./browser/file-browser'), 'openProjectFiles'),
    openReadOnlyDocument: lateDoor(() => import('./text/text-reader'), 'openReadOnlyDocument'),
    openPdfReader: lateDoor(() => import('./readers/pdf-reader'), 'openPdfReader'),
  })
  publish({ showGlobalDownloads })
}
