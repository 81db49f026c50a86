/*
 * Connects group chats to the rest of the app at start-up. Their entry points are provided as
 * hooks, so that other code can call them without importing this folder, and then drafts, key
 * handling, pull to refresh and the list loop are started. The chat page sits behind a dynamic
 * import and is loaded on demand.
 */
import './groups.css'
import { bindSidebarPullRefresh } from '../conversation/touch/pull-refresh'
import { $ } from '../shell/frame/elements'
import { tabSkips } from '../shell/frame/focus/tab-key'
import { lateDoor } from '../shell/frame/late'
import { provide } from '../shell/hooks'
import { addGroupAttachment, groupAttachments, initGroupDrafts, insertGroupPrompt } from './drafts'
import { homeGroupSessions, loadGroups, refreshHomeGroups, startListLoop } from './group-list'
import {
  groupToResume,
  openPreferredGroupChat,
  renderGroupList,
  setChatSidebarMode,
  syncGroupNavigation,
} from './group-mode'
import { synchronizeGroupSessionReads } from './reads'
import { uploadNews } from './state'

/** Group chats of several agents. A guest's page has none. */
export function initGroups(): void {
  // Leaving before `provide` keeps these hooks unset, so callers need the optional call, as in
  // `hooks.showAgentGroup?.(gid)`.
  if (globalThis.VantleShare) return
  provide({
    showAgentGroup: lateDoor(() => import('./chat/chat-page'), 'showAgentGroup'),
    openPreferredGroupChat,
    groupToResume,
    setChatSidebarMode,
    syncGroupNavigation,
    synchronizeGroupSessionReads,
    renderGroupBadges: renderGroupList,
    // Draws nothing itself: it tells the listeners of `uploadNews` that something has changed.
    renderGroupAttachments: () => uploadNews.dispatchEvent(new Event('change')),
    addGroupAttachment,
    groupAttachments,
    homeGroupSessions,
    refreshHomeGroups,
    insertGroupPrompt,
  })
  initGroupDrafts()
  tabSkips('#group-feed', '#group-mentions')
  bindSidebarPullRefresh($('group-list'), loadGroups)
  startListLoop()
}
