import { html } from 'lit-html'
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
    html`<div class="sheet"><button id="toggle-archived" class="row" type="button"
      @click=${() => toggleArchived(!archived)}>${icon('archive')}<span>${archived ? '隐藏已归档' : '显示已归档'}</span></button></div>`,
  )
}

function toggleArchived(shown: boolean): Promise<void> {
  closeModal()
  return showArchived(shown)
}
