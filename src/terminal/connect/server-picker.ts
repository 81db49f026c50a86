/*
 * Lists the server profiles in a dialog and, for the one clicked, either connects a terminal at
 * once or goes on to its tmux sessions, depending on the switch above the rows.
 */
import '../dialogs.css'
import { html } from 'lit-html'
import { editServer } from '../../servers/pages'
import { loadProfiles } from '../../servers/profiles'
import type { ServerProfile } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { closeForGood, dialogChanges, openPage } from '../../shell/frame/dialog'
import { switchField } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { connectTerminal } from './connect'
import { showTmuxConnections } from './tmux-dialogs'

export async function chooseTerminalServer(): Promise<void> {
  if (!globalThis.Native?.sshConnect) return toast('SSH 终端需要 Android App')
  const askedAt = dialogChanges()
  const profiles = await loadProfiles().catch(error => toast(errorText(error)))
  // A failed load has shown its toast and leaves nothing to list. If the dialog count moved during
  // the load, something else was opened or closed meanwhile, and this page must not replace it.
  if (!profiles || askedAt !== dialogChanges()) return
  if (!profiles.length) return editServer()
  let inTmux = false

  function choose(id: string): void {
    // Closing comes first: while the modal is open, connectTerminal reports an unconfirmed host
    // key as an error instead of asking about it.
    closeForGood()
    if (inTmux) showTmuxConnections(id)
    else void connectTerminal(id)
  }

  const row = ({ id, name, username, host, port }: ServerProfile) =>
    html`<button class="row" type="button" @click=${() => choose(id)}>
      ${icon('server')}
      <span class="words"><b class="cut">${name}</b><small class="mono">${username}@${host}:${port}</small></span>
    </button>`

  openPage('terminal-servers', '连接 SSH').draw(html`
    ${switchField({ id: 'terminal-tmux', label: 'tmux 连接', value: false, change: on => (inTmux = on) })}
    <div class="sheet terminal-sheet">${profiles.map(row)}</div>`)
}
