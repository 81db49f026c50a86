/*
 * Draws the single form behind the key operations and sends what was typed to the native key
 * calls. The mode picks the title, the fields and the call, and a successful reply goes to `back`.
 * Generating and importing can find a key that an earlier try has already made, by comparing a
 * fresh list with the `listed` keys. Generate-and-install makes two calls in turn, and the form
 * becomes a plain install form if the second one fails.
 */
import { html, nothing } from 'lit-html'
import type { SshKey, SshKeyForm, SshKeyReply } from '../../shell/bridge'
import { textField } from '../../shell/frame/fields'
import { commandButton } from '../../shell/frame/parts'
import { patiently, repeatableSave, unlessMade } from '../../shell/sync/repeatable'
import { openForm } from '../form-page'
import { serverProfile } from '../profiles'
import { importKey, keyAction } from './key-calls'

const titles = {
  'generate-install': '生成并安装连接密钥',
  generate: '生成本地密钥',
  import: '导入密钥文件',
  install: '安装连接密钥',
  rename: '重命名密钥',
}

export type KeyFormMode = keyof typeof titles

type KeyForm = Pick<SshKeyForm, 'name' | 'passphrase'>

/** The form of one operation on a key, opened from the `listed` ones. `back` gets the keys as they are after it. */
export function keyForm(
  profileId: string,
  mode: KeyFormMode,
  key: SshKey | undefined,
  back: (changed?: SshKeyReply) => unknown,
  listed: SshKey[],
): void {
  const { name: server, username, host } = serverProfile(profileId) ?? {}
  // An existing key brings its own name. `||` also covers a server whose name is empty, so the
  // proposal is then "SSH 连接".
  const form = { name: key?.name ?? `${server || 'SSH'} 连接`, passphrase: '', password: '' }
  // Empty until there is a key to act on. `carryOut` fills it when a new key was made but not
  // installed.
  let id = key?.id ?? ''

  const { page, draw, bind } = openForm({
    view: 'ssh-key-form',
    title: titles[mode],
    errorId: 'key-error',
    back,
    fields,
    buttons:
      () => html`${commandButton({ id: 'key-back', text: '返回', icon: 'arrow-left', click: () => back() })}
      ${commandButton({
        id: 'key-submit',
        primary: true,
        ...(mode === 'import'
          ? { text: '选择密钥文件', icon: 'folder-open' }
          : { text: '确认', icon: 'check' }),
      })}`,
    // An import answers undefined when the user picks no file. Then `back` is not called and the
    // form stays open.
    submit: (event): unknown => page.change(event, carryOut, changed => changed && back(changed)),
  })

  /** The keys that were made from here: the reply to one may have been lost. */
  async function readMade() {
    const reply = await keyAction('list', {})
    // With k1 listed before and k1 and k2 now, only k2 counts as made here, so an older key of the
    // same name is never mistaken for the result.
    const made = reply.keys.filter(({ id }) => !listed.some(key => key.id === id))
    return made.map(key => ({
      is: ({ name }: KeyForm) => name.trim() === key.name,
      base: key.id,
      reply: { ...reply, createdId: key.id },
    }))
  }

  // `made` is the id of a key that is already there, or empty. With an id, the key is renamed to
  // what the form says now instead of generating a second one. `createdId` is added to that reply
  // because the install step reads it.
  const generate = repeatableSave(async (form: KeyForm, made: string) => {
    if (!made) return keyAction('generate', { profileId, id: '', ...form })
    return { ...(await keyAction('rename', { profileId, id: made, ...form })), createdId: made }
  }, readMade)

  /** A key that is here already is refused. */
  const importOnce = (form: KeyForm): Promise<SshKeyReply | undefined> =>
    unlessMade(
      importKey(form.name, form.passphrase),
      async () => (await readMade()).find(key => key.is(form))?.reply,
      patiently,
    )

  async function carryOut(): Promise<SshKeyReply | undefined> {
    // The values are copied before the form is emptied. The secrets leave the fields at once, so a
    // failed try needs them typed again, while the name stays.
    const { name, passphrase, password } = form
    Object.assign(form, { passphrase: '', password: '' })
    draw()
    if (mode === 'import') return importOnce({ name, passphrase })
    if (mode === 'generate') return generate({ name, passphrase }, '')
    if (mode !== 'generate-install') return keyAction(mode, { profileId, id, name, passphrase, password })

    const { createdId = '' } = await generate({ name, passphrase }, '')
    try {
      return await keyAction('install', { profileId, id: createdId, name, passphrase: '', password })
    } catch (error) {
      // The key is there now: the next try installs it, and makes no other.
      id = createdId
      // `fields` and `carryOut` read the mode anew each time: the name becomes plain text, the
      // passphrase field goes, and the next submit sends only the install call.
      mode = 'install'
      page.setTitle(titles[mode])
      throw error
    }
  }

  function fields(): unknown {
    // The mode's name decides the fields: "generate-install" both starts with "generate" and ends
    // with "install", so it shows the passphrase and the server password.
    const generates = mode.startsWith('generate')
    const name = { id: 'key-name', label: '密钥名称', required: true, maxLength: 80, plain: true }
    const passphrase = { id: 'key-passphrase', label: '密钥口令', placeholder: '可选' }
    const password = { id: 'key-password', label: '重新验证服务器密码', required: true }
    return [
      mode === 'install'
        ? html`<div class="facts"><b>${form.name}</b></div>`
        : textField({ ...name, ...bind(form, 'name') }),
      generates || mode === 'import'
        ? textField({ type: 'password', ...passphrase, ...bind(form, 'passphrase') })
        : nothing,
      generates ? html`<p class="field-note">RSA 3072 · 私钥加密保存在本机</p>` : nothing,
      mode.endsWith('install')
        ? html`${textField({ type: 'password', ...password, ...bind(form, 'password') })}
          <p class="field-note">${username}@${host} · 验证密钥连接成功后切换认证</p>`
        : nothing,
    ]
  }

  draw()
}
