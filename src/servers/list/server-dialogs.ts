import { html, nothing } from 'lit-html'
import { textField } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { activeServerProfile } from '../../shell/host'
import { openServerPage } from '../../shell/server-page'
import { isSending } from '../../shell/store'
import { openForm } from '../form-page'
import { profileAction, serverProfile } from '../profiles'
import { holdsBackReload, reloadServerView } from '../switching'

export function deleteServer(id: string, back: () => void): void {
  const profile = serverProfile(id)
  if (!profile) return
  const { page, draw } = openForm({
    view: 'server-delete',
    title: '删除服务器',
    errorId: 'delete-server-error',
    fields: () => html`${subjectView(profile.name, profile.host)}
      <ul class="outcome">
        <li class="bad">${icon('minus')}删除此设备上保存的凭据和终端</li>
        <li>${icon('check')}主机上的项目、会话和文件都保留</li>
      </ul>`,
    buttons: () => html`${commandButton({ text: '返回', click: back })}
      ${commandButton({
        id: 'confirm-delete-server',
        text: '确认删除服务器',
        icon: 'trash-2',
        danger: true,
        primary: true,
      })}`,
    submit(event) {
      if (isSending()) return toast('请等待当前发送完成')
      if (id === activeServerProfile && holdsBackReload('删除服务器')) return undefined
      return page.change(event, () => reloadIfActive(id, profileAction('delete', { id })), openServerPage)
    },
  })
  draw()
}

/** Pairs a server's connector, anew if it is paired already, or ends the pairing. */
export function pairProfile(id: string): void {
  const profile = serverProfile(id)
  if (!profile) return
  const form = { code: '' }

  function change(event: Event, what: string, action: () => Promise<void>): unknown {
    if (id === activeServerProfile && holdsBackReload(what)) return undefined
    return page.change(event, () => reloadIfActive(id, action()), openServerPage)
  }

  const unpairButton = commandButton({
    id: 'profile-unpair',
    text: '断开配对',
    icon: 'unlink',
    danger: true,
    click: event => change(event, '断开配对', () => profileAction('unpair', { id })),
  })
  const { page, draw, bind } = openForm({
    view: 'server-pairing',
    title: '配对 Agent',
    errorId: 'profile-pair-error',
    fields: (): unknown => html`${subjectView(profile.name, profile.apiUrl)}
      ${textField({ id: 'profile-pair-code', label: '配对码', type: 'password', ...bind(form, 'code') })}`,
    buttons: () => html`${profile.paired ? unpairButton : nothing}
      ${commandButton({ id: 'profile-pair-save', text: '配对', icon: 'link', primary: true })}`,
    submit: event => change(event, '配对', () => profileAction('pair', { id, code: form.code.trim() })),
  })
  draw()
  if (!profile.paired) page.part('profile-pair-code').focus()
}

function subjectView(name: string, address: string) {
  return html`<div class="facts"><b>${name}</b><span class="mono">${address}</span></div>`
}

async function reloadIfActive(id: string, change: Promise<void>): Promise<void> {
  await change
  if (id === activeServerProfile) await reloadServerView()
}
