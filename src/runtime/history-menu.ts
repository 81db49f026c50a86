/*
 * Opens a page with two entries: one flips whether archived sessions are shown, the other leads to
 * the manager of background processes. The flag is read once on opening, so the wording and the
 * action of the first entry agree.
 */
import { drawMenu } from '../navigation/menu'
import { showTmuxManager } from '../navigation/pages'
import { nativeWindowsSession } from '../navigation/session-status'
import { closeModal, openPage } from '../shell/frame/dialog'
import { readText } from '../shell/host'
import { showArchived } from '../shell/sync/sessions'

/** What the tree leaves out: archived work, and the processes behind the sessions. */
export function historyMenu(): void {
  // Any text but "true" counts as hidden, and the entry then offers to show.
  const archived = readText('showArchived') === 'true'
  drawMenu(openPage('history-menu', '历史记录'), [
    {
      id: 'toggle-archived',
      icon: 'archive',
      text: archived ? '隐藏已归档' : '显示已归档',
      choose() {
        closeModal()
        return showArchived(!archived)
      },
    },
    {
      id: 'manage-runtimes',
      icon: 'terminal',
      text: nativeWindowsSession() ? 'Agent 后台进程' : 'tmux 会话管理',
      choose: showTmuxManager,
    },
  ])
}
