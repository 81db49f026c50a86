/*
 * Shows the keys of this device as cards and starts what can be done with them. Using a key
 * happens on the page itself, while generating, importing, installing, renaming and deleting open
 * a page of their own. Those pages return through `back`, which opens this list again, with the
 * reply of the operation if there is one. Failures end as notices.
 */
import '../servers.css'
import './access.css'
import { html, nothing } from 'lit-html'
import type { SshKey, SshKeyReply } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { dialogChanges, openPage } from '../../shell/frame/dialog'
import type { IconName } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { commandButton, emptyState, iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { copyText } from '../../shell/text'
import { serverProfile } from '../profiles'
import { keyAction } from './key-calls'
import { type KeyFormMode, keyForm } from './key-form'

/** The failures of these pages are notices. */
const showError = (text: string) => text && toast(text)

/**
 * The keys of this device, and which of them a server logs in with.
 * They are read unless `known` has them.
 */
export async function openSshKeys(profileId: string, known?: SshKeyReply): Promise<void> {
  // Taken before the read. If any dialog has changed by the time the keys arrive, the user has
  // moved on and the late page is not opened. With `known` there is no wait, so the check passes.
  const askedAt = dialogChanges()
  // A failed read becomes a notice and leaves no reply, so the next line ends the call without a
  // page.
  const reply = known ?? (await keyAction('list', {}).catch(error => toast(errorText(error))))
  if (!reply || askedAt !== dialogChanges()) return
  const page = openPage('ssh-keys', 'SSH 密钥管理', { showError })
  // After a change its reply serves as `known` and saves a second read. Without one, as when the
  // user just goes back, the keys are read again.
  const back = (changed?: SshKeyReply) => openSshKeys(profileId, changed)
  // Returns the click handler instead of opening the form. The keys of the opening reply go along,
  // so the form can tell a newly made key from those that were here before.
  const form = (mode: KeyFormMode, key?: SshKey) => () => keyForm(profileId, mode, key, back, reply.keys)

  // The page stays open and is redrawn from the reply, so the badge moves to the key now in use.
  // The notice comes only after the native call has succeeded.
  const use = (event: Event, { id }: SshKey) =>
    page.change(
      event,
      () => keyAction('use', { id, profileId }),
      used => {
        draw(used)
        toast('密钥连接已验证')
      },
    )

  function keyCard(key: SshKey) {
    const button = (name: string, symbol: IconName, title: string, click: (event: Event) => unknown) =>
      iconButton({ name: `key-${name}`, icon: symbol, title, click, danger: name === 'delete' })
    // Read at every draw, because the reply to a key action can replace the profiles.
    const { auth, keyId } = serverProfile(profileId) ?? {}
    // A matching `keyId` is not enough: a server that logs in by another method gets no badge,
    // even if its profile still names a key.
    const used = auth === 'key' && keyId === key.id
    return html`<article class="sheet card ssh-key">
      <header><b>${key.name}</b>${used ? html`<span class="badge own">当前连接</span>` : nothing}</header>
      <p class="note mono">${key.type} · ${key.fingerprint}</p>
      <footer>
        ${button('use', 'link', '验证并使用密钥', event => use(event, key))}
        ${button('install', 'upload', '安装公钥到服务器', form('install', key))}
        ${button('public', 'copy', '复制公钥', () => copyText(key.publicKey))}
        ${button('rename', 'pencil', '重命名', form('rename', key))}
        ${button('delete', 'trash-2', '删除本地密钥', () => deleteKey(key, back))}
      </footer>
    </article>`
  }

  function draw({ keys }: SshKeyReply): void {
    const install = commandButton({
      id: 'key-generate-install',
      text: '生成并安装',
      icon: 'key',
      primary: true,
      click: form('generate-install'),
    })
    page.draw(html`<div class="toolbar">
        <div>${install}</div>
        ${iconButton({ id: 'key-generate', icon: 'plus', title: '生成本地密钥', click: form('generate') })}
        ${iconButton({ id: 'key-import', icon: 'file-up', title: '导入密钥文件', click: form('import') })}
      </div>
      <div id="ssh-key-list" class="server-cards">
        ${keys.length ? repeat(keys, ({ id }) => id, keyCard) : emptyState('key', '暂无本地密钥')}
      </div>`)
  }

  draw(reply)
}

/**
 * Asks before a key is deleted. Confirming hands the reply to `back`, which shows the remaining
 * keys from it; cancelling calls `back` with nothing.
 */
function deleteKey({ id, name, fingerprint }: SshKey, back: (changed?: SshKeyReply) => unknown): void {
  const page = openPage('ssh-key-delete', '删除本地密钥', { back, showError })
  const remove = (event: Event) => page.change(event, () => keyAction('delete', { id }), back)
  page.draw(html`<div class="facts ssh-key"><b>${name}</b><span class="mono">${fingerprint}</span></div>
    <div class="dialog-actions">
      ${commandButton({ id: 'key-delete-cancel', text: '返回', click: () => back() })}
      ${commandButton({
        id: 'key-delete-confirm',
        text: '确认删除',
        icon: 'trash-2',
        danger: true,
        primary: true,
        click: remove,
      })}
    </div>`)
}
