import { html, nothing, render } from 'lit-html'
import { syncChatNavigationMode } from '../conversation/chat-navigation'
import { updateScrollDown } from '../conversation/view-position'
import { closeForGood } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { commandButton, emptyState, failureBanner, iconButton } from '../shell/frame/parts'
import { setView, showSidebar } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { writePreference } from '../shell/host'
import { store } from '../shell/store'
import { listLoad, loadGroups } from './group-list'
import { createAgentGroup, renderGroupSidebar } from './sidebar'
import { conversationId, groups, modeKey, preferredGroupChat } from './state'

// The chat view shows sessions or groups.

export function setChatSidebarMode(mode: 'sessions' | 'groups'): void {
  const leaves = groups.mode === 'groups' && mode !== 'groups'
  groups.mode = mode
  syncChatNavigationMode(mode)
  writePreference(modeKey, mode)
  if (leaves) groups.chat?.end()
  syncGroupNavigation()
  if (leaves) {
    hooks.renderApprovals?.() // the session's requests have waited behind the group
    if (!store.current) hooks.renderMessages?.()
  }
  updateScrollDown()
}

/** Shows or hides the sidebar's groups and their page, after any change of view or mode. */
export function syncGroupNavigation(): void {
  const on = groups.mode === 'groups'
  const shown = on && store.appView === 'chat'
  document.body.classList.toggle('group-sidebar-mode', on)
  document.body.classList.toggle('group-chat-open', shown)
  $('group-chat-page').hidden = !shown
  $('group-sidebar').hidden = !shown
  renderGroupList()
  if (!shown) return
  document.body.classList.remove('session-terminal-view')
  if (store.composerPanel) hooks.setComposerPanel?.(null, false)
  if (!listLoad.latest && store.paired) void loadGroups()
}

/** Draws all that tells of the list: the sidebar, and the page that stands while no group is open. */
export function renderGroupList(): void {
  const page = $('group-chat-page')
  if (!groups.chat) render(page.hidden ? nothing : emptyPageView(), page)
  renderGroupSidebar()
}

/** Brings the chat view to the front in group mode, with the sidebar closed. */
export function enterGroupMode(): void {
  closeForGood()
  setChatSidebarMode('groups')
  setView('chat')
}

export function showAgentGroups(): void {
  enterGroupMode()
  showSidebar(true)
  if (!listLoad.loading) void loadGroups()
}

/** The group that is open, else the one that was last, else the list. */
export async function openPreferredGroupChat(): Promise<void> {
  if (groups.chat) {
    enterGroupMode()
    groups.chat.refresh()
  } else if (preferredGroupChat()) await hooks.showAgentGroup?.(preferredGroupChat())
  else showAgentGroups()
}

export function groupToResume(): string {
  const waits = groups.mode === 'groups' && store.appView === 'chat' && !groups.chat
  return waits && preferredGroupChat() ? conversationId(preferredGroupChat()) : ''
}

export function groupBar(title: string, subtitle: string, end: unknown = nothing) {
  return html`<header class="group-bar">
    ${iconButton({ icon: 'panel-left', title: '群聊列表', name: 'drawer-only', click: () => showSidebar(true) })}
    <h1>
      <span id="group-chat-title" class="cut">${title}</span>
      <small id="group-chat-subtitle" class="cut">${subtitle}</small>
    </h1>
    ${end}
  </header>`
}

function emptyPageView() {
  const failure = failureBanner(listLoad.error, loadGroups)
  return html`${groupBar('Agent 群聊', '独立会话，共同协作')}${failure}${emptyState(
    'users',
    '让不同角色一起研究',
    '选择或创建群聊，将当前服务器的已有会话添加为成员。群里仅共享协作消息和公共产物。',
    html`<div class="group-start">
      ${commandButton({ text: '创建群聊', icon: 'plus', primary: true, click: () => createAgentGroup() })}
      ${commandButton({ text: '查看群聊', name: 'drawer-only', click: () => showSidebar(true) })}
    </div>`,
  )}`
}
