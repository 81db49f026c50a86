import { html } from 'lit-html'
import { showTmuxManager } from '../navigation/pages'
import { nativeWindowsSession } from '../navigation/session-status'
import { closeModal, openPage } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { readText } from '../shell/host'
import { showArchived } from '../shell/sync/sessions'

export function initHistoryMenu(): void {
  $('history-menu').hidden = false
  $('history-menu').addEventListener('click', historyMenu)
}

function historyMenu(): void {
  const archived = readText('showArchived') === 'true'
  openPage('history-menu', '历史记录').draw(
    html`<div class="sheet">
      <button id="toggle-archived" class="row" type="button" @click=${() => toggleArchived(!archived)}>
        ${icon('archive')}<span>${archived ? '隐藏已归档' : '显示已归档'}</span>
      </button>
      <button id="manage-runtimes" class="row" type="button" @click=${() => showTmuxManager()}>
        ${icon('terminal')}<span>${nativeWindowsSession() ? 'Agent 后台进程' : 'tmux 会话管理'}</span>
      </button>
    </div>`,
  )
}

function toggleArchived(shown: boolean): Promise<void> {
  closeModal()
  return showArchived(shown)
}
