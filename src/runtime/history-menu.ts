import { html } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeModal, openPage } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { toast } from '../shell/frame/notices'
import { readText, writePreference } from '../shell/host'
import { refreshSessions } from '../shell/sync/sessions'

export function initHistoryMenu(): void {
  $('history-menu').hidden = false
  $('history-menu').addEventListener('click', historyMenu)
}

function historyMenu(): void {
  const archived = readText('showArchived') === 'true'
  openPage('history-menu', '历史记录').draw(
    html`<div class="sheet"><button id="toggle-archived" class="row" type="button"
      @click=${() => showArchived(!archived)}>${icon('archive')}<span>${archived ? '隐藏已归档' : '显示已归档'}</span></button></div>`,
  )
}

async function showArchived(shown: boolean): Promise<void> {
  writePreference('showArchived', String(shown))
  closeModal()
  try {
    await refreshSessions()
  } catch (error) {
    toast(errorText(error))
  }
}
