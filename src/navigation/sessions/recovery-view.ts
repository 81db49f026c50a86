import '../dialogs.css'
import { html } from 'lit-html'
import { closeModal } from '../../shell/frame/dialog'
import { commandButton } from '../../shell/frame/parts'

/** What the takeover and the repair both show: what will happen, how far it has come, and the one button. */
export function recoveryView(title: string, note: string, progress: string, action: unknown) {
  return html`
    <div class="facts"><b>${title}</b><span class="note">${note}</span></div>
    <p class="status-line" role="status" ?hidden=${!progress}>${progress}</p>
    <div class="dialog-actions">${commandButton({ text: '关闭', click: closeModal })}${action}</div>`
}
