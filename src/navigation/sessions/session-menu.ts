/*
 * Builds the menu of one session from its state at the moment of opening. Three groups are put
 * together: interrupting and deleting, carrying the conversation further, and controlling the
 * process. Entries that don't suit the session are hidden, those that can't be used just now are
 * disabled. Calls to the host may outlive the menu, so what follows them checks the page's signal
 * before closing a dialog or changing the view, while the lists are caught up regardless.
 */
import { html } from 'lit-html'
import { interruptTurn } from '../../conversation/composer/send'
import { isBusy } from '../../conversation/messages/conversation-rows'
import { closeModal, openPage, type Page } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { setView, showSidebar } from '../../shell/frame/views'
import { hooks } from '../../shell/hooks'
import { openSession } from '../../shell/open-session'
import { route } from '../../shell/route'
import { isClaude, isRunning, store } from '../../shell/store'
import { catchUpLists, selectSession } from '../../shell/sync/sessions'
import { copyText } from '../../shell/text'
import type { SessionState } from '../../shell/types'
import { confirmDeleteSession } from '../deletion'
import { drawMenu, type MenuEntry } from '../menu'
import { sessionRuntimeLabels, sharedServiceSession } from '../session-status'
import { showSessionRepair } from './repair'
import { changeRuntime, sessionFork } from './session-runtime'
import { showSessionTakeover } from './takeover'

const busyText = '正在处理…'

/** Everything that can be done to one session, as it stands at this moment. */
export function sessionMenu(sid: string): void {
  const listed = store.sessions.find(({ id }) => id === sid)
  if (!listed) {
    closeModal() // the way back from its deletion, whose reply was lost
    return
  }
  // The lists are some seconds old, the open session is not: its turn may have begun or ended since.
  const session = store.current?.id === sid ? store.current : listed
  const page = openPage('session-menu', session.title)
  const { mode, note } = sessionRuntimeLabels(session)
  // Interrupting needs both a turn id and a running status; one without the other leaves the entry
  // disabled.
  const entries: MenuEntry[] = [
    {
      id: 'menu-interrupt',
      icon: 'square',
      text: '停止当前任务',
      danger: true,
      disabled: !session.turn_id || !isRunning(session.status),
      ...hostAction(page, () => interruptTurn(session)),
    },
    ...conversationEntries(page, session),
    ...runtimeEntries(page, session),
    {
      id: 'menu-delete',
      icon: 'trash-2',
      text: '删除会话',
      danger: true,
      // The second argument leads back to this menu. It passes the id, not the session, so the
      // state is looked up afresh.
      choose: () => confirmDeleteSession(session, () => sessionMenu(sid)),
    },
  ]
  drawMenu(page, entries, html`<div class="menu-notes"><p>${mode}</p><p class="note">${note}</p></div>`)
}

/** The ways to carry a conversation further, here or elsewhere. */
function conversationEntries(page: Page, session: SessionState): MenuEntry[] {
  const { id: sid, thread_id: thread, side_ephemeral: temporary } = session
  const claude = isClaude(session)

  // Made once for the menu, so both kinds of branch and any repeated click go through the same
  // function.
  const make = sessionFork(session)

  async function fork(side: boolean): Promise<void> {
    const created = await make(side)
    if (!side) void catchUpLists() // the host knows where it stands among the others
    // Whoever closed the menu meanwhile is not pulled into the new session, and a dialog opened
    // since is not closed.
    if (page.signal.aborted) return
    closeModal()
    await selectSession(created)
  }

  /** The questions don't wait for the conversation's history. */
  function askSideQuestion(): void {
    // An open session needs just the chat view; another one is opened without waiting for it.
    if (store.current?.id === sid) setView('chat')
    else void openSession(sid)
    showSidebar(false)
    hooks.showClaudeSideQuestions?.(sid)
  }

  // Claude needs a thread for a branch or a side question, and can't branch while busy. Codex has
  // neither limit here. Temporary side chats can't be branched or shared, so little more than
  // copying the id remains.
  return [
    {
      id: 'menu-fork',
      icon: 'git-branch',
      text: '分支',
      busyText,
      hidden: temporary,
      disabled: claude && (isBusy(session.status) || !thread),
      choose: () => fork(false),
    },
    {
      id: 'menu-side',
      icon: claude ? 'messages-square' : 'panel-right',
      text: claude ? '侧边提问' : '侧边聊天',
      busyText,
      hidden: temporary,
      disabled: claude && !thread,
      choose: claude ? askSideQuestion : () => fork(true),
    },
    {
      id: 'menu-share-session',
      icon: 'users',
      text: '共享会话',
      hidden: temporary,
      choose: () => hooks.showSessionSharing?.(sid),
    },
    {
      id: 'menu-copy-link',
      icon: 'link',
      text: '复制 Codex 深度链接',
      hidden: temporary || claude,
      disabled: !thread,
      choose: () => copyText(route`codex://threads/${thread}`),
    },
    {
      id: 'menu-copy-thread',
      icon: 'copy',
      text: claude ? '复制 Claude 会话 ID' : '复制 Codex 会话 ID',
      disabled: claude && !thread,
      // A Codex entry stays enabled without a thread and explains itself with a toast; the Claude
      // one is disabled instead.
      choose: () => (thread ? copyText(thread) : toast('会话尚未就绪')),
    },
  ]
}

/** What starts and stops the agent's process. */
function runtimeEntries(page: Page, session: SessionState): MenuEntry[] {
  const { id: sid, side_ephemeral: temporary } = session
  const { stop, restart } = sessionRuntimeLabels(session)
  const shared = sharedServiceSession(session)
  const archived = session.status === 'archived'
  // Temporary side chats lose everything but the takeover, which needs a shared service, a Codex
  // session and a thread.
  return [
    {
      id: 'menu-reconnect',
      icon: 'rotate-cw',
      text: restart,
      ends: true,
      hidden: temporary,
      ...hostAction(page, () => changeRuntime(sid, 'restart')),
    },
    {
      id: 'menu-repair',
      icon: 'wrench',
      text: '修复连接…',
      hidden: temporary || archived || !session.manually_stopped,
      // An archived session is brought back by the archive entry below, so the repair isn't
      // offered even if it was stopped by hand.
      choose: () => showSessionRepair(session),
    },
    {
      id: 'menu-takeover',
      icon: 'workflow',
      text: '转为 Vantle 独立管理…',
      hidden: !shared || isClaude(session) || !session.thread_id,
      choose: () => showSessionTakeover(session),
    },
    {
      id: 'menu-stop',
      icon: shared ? 'unplug' : 'square',
      text: stop,
      danger: true,
      hidden: temporary,
      ...hostAction(page, () => changeRuntime(sid, 'tmux-stop')),
    },
    {
      id: 'menu-archive',
      icon: 'archive',
      text: archived ? '恢复会话' : '归档会话',
      hidden: temporary,
      disabled: isBusy(session.status),
      ...hostAction(page, () => changeRuntime(sid, archived ? 'restart' : 'archive')),
    },
  ]
}

/** An entry that ends the menu once the host has done what it asks. */
function hostAction(page: Page, ask: () => Promise<unknown>): Pick<MenuEntry, 'busyText' | 'choose'> {
  // `disabled` is left out, so spreading this into an entry keeps the entry's own condition.
  return {
    busyText,
    async choose() {
      // A rejection ends the method here: the menu stays open and the entry can be tried again.
      await ask()
      // If the menu is already gone, closing would hit whichever dialog has been opened since.
      if (!page.signal.aborted) closeModal()
      // Runs even when the menu was closed, so the host's change still shows in the lists.
      await catchUpLists()
    },
  }
}
