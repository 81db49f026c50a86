/*
 * Runs the chat button of the bottom bar, the rename dialog of the open session, and the redrawing
 * of what depends on a guest's rights. The button's mode lives in a stored preference and is read
 * anew at each use: a click opens that kind of chat, and a hold flips the stored value first. Work
 * that belongs to other modules goes through `hooks` with optional calls, so a hook that isn't
 * provided is skipped.
 */
import { html, render } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeModal, openPage } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { toast } from '../shell/frame/notices'
import { commandButton } from '../shell/frame/parts'
import { tick } from '../shell/frame/touch/haptics'
import { startHold } from '../shell/frame/touch/hold'
import { showSidebar } from '../shell/frame/views'
import { hooks, provide, publish } from '../shell/hooks'
import { readText, writePreference } from '../shell/host'
import { route } from '../shell/route'
import { store } from '../shell/store'
import { refreshSessions } from '../shell/sync/sessions'
import { api } from '../shell/transport'
import { renderQueue } from './queue/queue-panel'
import { scrollDown, updateScrollDown } from './view-position'

const modeKey = 'nav-chat-mode'

/** What the chat button of the bottom bar opens. */
type ChatMode = 'sessions' | 'groups'

export function initChatNavigation(): void {
  provide({ updateScrollDown })
  publish({ refreshSharedControls })
  // Emptied before the first render, so that nothing the page already holds there can stand beside
  // the drawn face.
  $('nav-chat-face').replaceChildren()
  renderChatNavigation()

  const button = $('nav-chat')
  button.addEventListener('click', openChatNavigation)
  // On a touch screen a long press can also ask for the context menu, which would get in the way
  // of the hold.
  button.addEventListener('contextmenu', event => event.preventDefault())
  button.addEventListener('pointerdown', event => {
    if (event.button === 0) startHold(event, switchChatMode, { time: 550, reach: 10 })
  })
  // A guest can't rename: the title gets no listener and leaves the tab order.
  if (globalThis.VantleShare) $('session-title').tabIndex = -1
  else $('session-title').addEventListener('click', renameCurrentSession)
  $('scroll-down').addEventListener('click', scrollDown)
}

function chatMode(): ChatMode {
  // Whatever isn't 'groups', a missing value included, counts as 'sessions'.
  return readText(modeKey) === 'groups' ? 'groups' : 'sessions'
}

function renderChatNavigation(): void {
  const groups = chatMode() === 'groups'
  const label = groups ? '群聊' : '会话'
  render(html`${icon(groups ? 'users' : 'messages-square')}<span>${label}</span>`, $('nav-chat-face'))
  $('nav-chat').ariaLabel = label
}

/** The drawer shows the other kind of chats: the button opens them from now on. */
export function syncChatNavigationMode(mode: ChatMode): void {
  writePreference(modeKey, mode === 'groups' ? 'groups' : 'sessions')
  renderChatNavigation()
}

function switchChatMode(): void {
  syncChatNavigationMode(chatMode() === 'groups' ? 'sessions' : 'groups')
  tick(['navigationHaptic', 'refreshHaptic'], 30)
  // Outside the chat view a hold changes only the mode and the button's face.
  if (store.appView === 'chat') void openChatNavigation()
}

async function openChatNavigation(): Promise<void> {
  // Both callers drop the promise, so errors must end here as a toast.
  try {
    if (chatMode() === 'groups') {
      await hooks.openPreferredGroupChat?.()
      return
    }
    showSidebar(false)
    await hooks.continueSession?.()
  } catch (error) {
    toast(errorText(error))
  }
}

function renameCurrentSession(): void {
  const session = store.current
  if (!session || store.appView !== 'chat') return
  const page = openPage('rename', '重命名会话', { session: session.id })
  // The id is that of the session open at the tap, even if another is opened later. Only the
  // rename is awaited: a list that fails to refresh gets its own toast and doesn't make the rename
  // count as failed.
  const rename = async () => {
    await api(route`/sessions/${session.id}/rename`, { title: page.part('rename').value })
    refreshSessions().catch(error => toast(errorText(error)))
  }
  const save = (event: Event) => page.change(event, rename, closeModal)
  page.draw(html`<form @submit=${save}>
    <label class="field">名称<input id="rename" name="title" maxlength="100" autocomplete="off" .value=${session.title}></label>
    ${commandButton({ id: 'rename-save', text: '保存', icon: 'check', primary: true })}
  </form>`)
  page.part('rename').focus()
  page.part('rename').select()
}

/** The share client calls it after each sign of life of the host: a guest may have lost or gained rights. */
export function refreshSharedControls(capabilitiesChanged = false): void {
  const share = globalThis.VantleShare
  if (!share) return
  if (!share.capabilities.goals) store.goalInput = false
  const dialog = $<HTMLDialogElement>('modal')
  const depends =
    dialog.dataset.view === 'native-goal' || dialog.querySelector('#shared-session-config, #pause-goal')
  // Called after each sign of life, this must not close a dialog under the guest's hands unless
  // the rights have changed and the dialog is about goals or the session's configuration.
  if (capabilitiesChanged && dialog.open && depends) closeModal()
  hooks.renderHeader?.()
  renderQueue()
  hooks.renderApprovals?.()
}
