/*
 * Lets a guest change the model, effort and permission of the current session in a dialog.
 * `openPage` gives the dialog, `editedForm` holds what is typed, and `take` feeds both the form
 * and the option lists when the session changes underneath. Saving sends one request to the
 * session's config endpoint, with just the parts that the share's capabilities open.
 */
import { html, nothing } from 'lit-html'
import { listen } from '../../runtime/news'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { choiceField, textField } from '../../shell/frame/fields'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { editedForm } from '../../shell/sync/edited-form'
import { readSession } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { SessionState } from '../../shell/types'
import { settingsChoices } from './settings-choices'

/** What a guest with a seat may change of the session, as far as the share allows. */
export function sharedSessionSettings(): void {
  const { control, capabilities = {} } = globalThis.VantleShare ?? {}
  const { session_settings: mayModel, permission_settings: mayPermit } = capabilities
  // A guest needs a seat and at least one of the two capabilities. Outside a guest's page the `{}`
  // above leaves all three undefined, so no dialog opens.
  if (!store.current || !control || !(mayModel || mayPermit)) return
  const page = openPage('shared-session-config', '会话设置')
  let session = store.current
  let choices = choicesOf(session)
  const edited = editedForm(formOf(session), async () => take(await readSession(session.id)), [
    ['model', 'effort'],
  ])
  listen('header', page.signal, () => {
    // The same object means the same state, so there is nothing to take over or redraw.
    if (!store.current || store.current === session) return
    edited.hear(take(store.current))
    draw()
  })

  /** The owner, or the agent, may have changed the settings. */
  function take(now: SessionState) {
    // `session` and `choices` change together: `permissionBody` falls back on the values of the
    // session it was made from.
    session = now
    choices = choicesOf(now)
    return formOf(now)
  }

  // Spreading `false` or `undefined` adds nothing, so a share with model rights alone sends `{
  // model, effort }` and no permission fields.
  const save = () =>
    edited.save(({ model, effort, permission }) =>
      api(route`/sessions/${session.id}/config`, {
        ...(mayModel && { model: model.trim(), effort }),
        ...(mayPermit && choices.permissionBody(permission)),
      }),
    )

  const submit = (event: Event) => page.save(event, save, closeModal)

  const modelFields = () => [
    textField({ id: 'shared-model', label: '模型', maxLength: 160, ...edited.bind('model', draw) }),
    choiceField({ label: '推理强度', options: choices.efforts, ...edited.bind('effort', draw) }),
  ]

  const permissionField = () =>
    choiceField({ label: '权限模式', options: choices.permissions, ...edited.bind('permission', draw) })

  function draw(): void {
    page.draw(html`<form id="shared-session-config" @submit=${submit}>
      ${mayModel ? modelFields() : nothing}
      ${mayPermit ? permissionField() : nothing}
      <div class="dialog-actions">${commandButton({ text: '保存并应用', primary: true })}</div>
    </form>`)
  }
  draw()
}

/** What waits to be applied counts already: saving must not take it back. */
const effective = (session: SessionState) => hooks.effectiveSessionSettings?.(session) ?? session

/**
 * Options and form values both start from the effective settings, so the selected value is found
 * among the options.
 */
const choicesOf = (session: SessionState) => settingsChoices(effective(session))

/**
 * The permission is an option's value, not the raw fields: sandbox "read-only" with approval
 * "on-request" gives "read-only", but with "never" it gives "native".
 */
function formOf(session: SessionState) {
  const { model = '', effort = '' } = effective(session)
  return { model, effort, permission: choicesOf(session).permission }
}
