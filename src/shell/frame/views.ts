/*
 * Switches between the main views and opens or closes the drawer. A switch first saves or clears
 * what belongs to the view being left, then records the new one in the store and on the page, and
 * finally has the dependent parts drawn through optional hooks. Both halves share `store.appView`:
 * the drawer reads it to choose its label and to decide whether it may open.
 */
import { hooks } from '../hooks'
import { writePreference } from '../host'
import { store } from '../store'
import { rememberChatPosition, restoreChatPosition } from '../sync/chat-position'
import { acknowledgeConversation, renderCompletionBadges } from '../sync/read-marks'
import type { View } from '../types'
import { $ } from './elements'
import { hideKeyboard, leaveField } from './focus/leave-field'

/** The chat view shows a session, or could: no group stands in its place. */
export function isSessionInView(): boolean {
  return store.appView === 'chat' && !document.body.classList.contains('group-chat-open')
}

/** Shows a main view. A guest's page has only the chat. */
export function setView(wanted: View): void {
  const view = globalThis.VantleShare ? 'chat' : wanted
  // Choosing the current view again still redraws and closes the drawer, but skips the chat
  // position, the selections and the entry effect.
  const changed = view !== store.appView
  // Has to run while the chat is still the current view, before the store and the page change
  // below.
  if (changed && store.appView === 'chat') rememberChatPosition()
  hooks.hideGoalPreview?.()
  hooks.dismissLinkCopyMenu?.()
  if (changed) {
    hooks.clearChatSelection?.()
    hooks.clearTerminalSelections?.()
  }
  if (store.composerPanel === 'queue') hooks.setComposerPanel?.(null)
  if (view !== 'chat') {
    leaveField()
    hideKeyboard()
  }

  store.appView = view
  if (!globalThis.VantleShare) writePreference('view', view) // the app may live at the same origin
  const app = $('app')
  app.dataset.view = view
  document.body.dataset.view = view
  if (view !== 'server') document.body.classList.remove('server-workspace-open')
  if (view !== 'chat') document.body.classList.remove('session-terminal-view')
  $('composer-popover').hidden = view !== 'chat' || !store.composerPanel
  hooks.renderWorkViewButton?.()
  if (changed) hooks.finishReplyStream?.()
  for (const name of ['home', 'chat', 'terminal', 'server']) {
    $(`nav-${name}`).ariaCurrent = name === view ? 'page' : 'false'
  }
  app.classList.remove('question-compact', 'has-question', 'keyboard-open')
  $('scroll-down').hidden = true
  closeAttachMenu()
  showSidebar(false)
  hooks.renderHome?.()
  hooks.renderHeader?.()
  hooks.syncGroupNavigation?.()
  if (view === 'chat') {
    hooks.renderApprovals?.()
    if (changed) restoreChatPosition()
    requestAnimationFrame(acknowledgeConversation)
  }
  if (changed) playEntry(view)
}

function playEntry(view: View): void {
  const page = $(view === 'home' ? 'home' : view === 'chat' ? 'messages' : `${view}-page`)
  page.classList.remove('page-enter')
  requestAnimationFrame(() => {
    // Another switch may have come before this frame; then the page that was left gets no entry
    // class.
    if (store.appView === view) page.classList.add('page-enter')
  })
}

export function closeAttachMenu(): void {
  $('attach-menu').hidden = true
  $('attach').ariaExpanded = 'false'
}

const shadeTime = 180
let shadeTimer: ReturnType<typeof setTimeout> | undefined
/** The button that has opened the drawer, and gets the focus back. */
let opener: HTMLElement | undefined

/** Opens or closes the drawer with the tree, or with the app's tools on the home page. */
export function showSidebar(open: boolean): void {
  const inHome = store.appView === 'home'
  // Closing passes in every view, since `setView` relies on it; opening works only in home and
  // chat.
  if (globalThis.VantleShare || (open && !inHome && store.appView !== 'chat')) return
  const sidebar = $('sidebar')
  const shade = $('shade')
  const wasOpen = sidebar.classList.contains('open')
  sidebar.ariaLabel = inHome ? '应用工具' : '项目与会话'
  sidebar.classList.toggle('open', open)
  if (open !== wasOpen) renderCompletionBadges()
  // Without this, reopening within 180 ms of closing would let the old timer hide the shade again.
  clearTimeout(shadeTimer)
  if (open) {
    if (!inHome) void hooks.refreshNativeRecent?.()
    shade.hidden = false
    requestAnimationFrame(() => {
      // The drawer may have closed since the frame was requested. `toggle` returns the resulting
      // state, so the shade then stays invisible and the focus stays put.
      if (shade.classList.toggle('visible', sidebar.classList.contains('open'))) focusSidebar()
    })
    return
  }
  // Focus that has already moved outside the drawer is left alone.
  if (sidebar.contains(document.activeElement)) opener?.focus({ preventScroll: true })
  opener = undefined
  shade.classList.remove('visible')
  shadeTimer = setTimeout(() => (shade.hidden = true), shadeTime)
}

/** Its button lies behind the shade now. Whoever types keeps their field. */
function focusSidebar(): void {
  const focused = document.activeElement
  if (!(focused instanceof HTMLButtonElement) || focused.closest('#sidebar, dialog')) return
  opener = focused
  $('sidebar').focus({ preventScroll: true })
}
