/*
 * Shows a server's tmux sessions in one dialog page and a form for a new session in another. The
 * list is fetched again whenever its page opens, including on refresh and on return from the form.
 * Both pages end in connectTerminal: a row goes through connectAgain with the session's name,
 * while the form passes `new` or `named:<name>`, which resolveTarget later turns into a name.
 */
import '../dialogs.css'
import { html } from 'lit-html'
import { statusDot } from '../../servers/connection-state'
import { listOf } from '../../shell/border'
import type { TmuxList, TmuxSessionRow } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { textField } from '../../shell/frame/fields'
import { commandButton, emptyState, failureBanner, loadingState } from '../../shell/frame/parts'
import { nativeCall } from '../../shell/transport'
import { connectAgain, connectTerminal } from './connect'
import { isTmuxName } from './tmux-targets'
import { askToTrust, needsTrust } from './trust-dialog'

export function showTmuxConnections(profileId: string): void {
  const page = openPage('tmux-connections', 'tmux 连接')
  const again = () => showTmuxConnections(profileId)
  const create = () => newTmuxConnection(profileId)

  // It goes through connectAgain because a session may really be called `new`; that becomes
  // `named:new` and is found again, where the bare word would create a fresh one.
  const row = ({ name, windows, attached }: TmuxSessionRow) =>
    html`<button class="row" type="button" @click=${() => connectAgain({ profileId, tmuxTarget: name })}>
      ${statusDot('online')}
      <span class="words">
        <b>${name}</b><small>${windows} 个窗口 · ${attached ? '已连接' : '后台运行'}</small>
      </span>
    </button>`

  function sessionsView({ installed, sessions }: TmuxList) {
    if (!installed) return html`<p class="note">tmux 未安装，请在服务器环境页安装</p>`
    const rows = listOf(sessions)
    if (!rows.length) return emptyState('square-terminal', '暂无 tmux 会话')
    return html`<div class="sheet terminal-sheet">${rows.map(row)}</div>`
  }

  const listView = (list: TmuxList) => html`
    <div class="tmux-tools">
      ${commandButton({ text: '新建 tmux 会话', icon: 'plus', disabled: !list.installed, click: create })}
      ${commandButton({ text: '刷新', icon: 'refresh-cw', click: again })}
    </div>
    ${sessionsView(list)}`

  page.draw(loadingState('正在读取远端会话', 1))
  // An unconfirmed host key comes as an ordinary reply, so it is sorted out before drawing. Once
  // trusted, `again` reopens the page and repeats the request.
  page
    .reply(nativeCall('sshTmux', profileId, 'list', ''))
    .then(reply => (needsTrust(reply) ? askToTrust(profileId, reply, again) : page.draw(listView(reply))))
    .catch(error => page.draw(failureBanner(errorText(error), again)))
}

function newTmuxConnection(profileId: string): void {
  const page = openPage('tmux-new', '新建 tmux 会话')
  let name = ''

  function submit(event: Event): void {
    event.preventDefault()
    // Empty is valid and yields a generated name. `build` is sent as `named:build`, and the prefix
    // also keeps a typed `new` a literal name; `a b` fails because of its space.
    if (name && !isTmuxName(name)) page.fail('名称限文字、数字、下划线和短横线')
    else void connectTerminal(profileId, name ? `named:${name}` : 'new')
  }

  function change(text: string): void {
    name = text.trim()
    page.clearError()
  }

  page.draw(html`<form @submit=${submit}>
    ${textField({ id: 'tmux-name', label: '会话名称', value: '', maxLength: 64, placeholder: '留空使用默认名称', change })}
    <div class="dialog-actions">
      ${commandButton({ text: '返回', click: () => showTmuxConnections(profileId) })}
      ${commandButton({ text: '创建并连接', primary: true })}
    </div>
  </form>`)
}
