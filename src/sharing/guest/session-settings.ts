import { html, nothing } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { choiceField, textField } from '../../shell/frame/fields'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { api } from '../../shell/transport'
import { settingsChoices } from './settings-choices'

/** What a guest with a seat may change of the session, as far as the share allows. */
export function sharedSessionSettings(): void {
  const { control, capabilities = {} } = globalThis.VantleShare ?? {}
  const { session_settings: mayModel, permission_settings: mayPermit } = capabilities
  if (!store.current || !control || !(mayModel || mayPermit)) return
  // What waits to be applied counts already: saving must not take it back.
  const session = hooks.effectiveSessionSettings?.(store.current) ?? store.current
  const { efforts, permissions, permission, permissionBody } = settingsChoices(session)
  const page = openPage('shared-session-config', '会话设置')
  let form = { model: session.model ?? '', effort: session.effort ?? '', permission }

  function change(fields: Partial<typeof form>): void {
    form = { ...form, ...fields }
    draw()
  }

  const save = () =>
    api(route`/sessions/${session.id}/config`, {
      ...(mayModel && { model: form.model.trim(), effort: form.effort }),
      ...(mayPermit && permissionBody(form.permission)),
    })

  const submit = (event: Event) => page.save(event, save, closeModal)

  const modelFields = () => [
    textField({
      id: 'shared-model',
      label: '模型',
      value: form.model,
      maxLength: 160,
      change: model => change({ model }),
    }),
    choiceField({
      label: '推理强度',
      value: form.effort,
      options: efforts,
      change: effort => change({ effort }),
    }),
  ]

  const permissionField = () =>
    choiceField({
      label: '权限模式',
      value: form.permission,
      options: permissions,
      change: permission => change({ permission }),
    })

  function draw(): void {
    page.draw(html`<form id="shared-session-config" @submit=${submit}>
      ${mayModel ? modelFields() : nothing}
      ${mayPermit ? permissionField() : nothing}
      <div class="dialog-actions">${commandButton({ text: '保存并应用', primary: true })}</div>
    </form>`)
  }
  draw()
}
