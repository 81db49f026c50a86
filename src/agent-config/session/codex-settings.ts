/*
 * Shows the settings of the open Codex session as a form with a model picker, an effort and a file
 * permission, and saves them to the host. The session, its effective state and the gateway binding
 * live in variables that all the inner functions share. News from the header and fresh readings
 * update these first and then go to the edited form, which holds the user's own changes. A save
 * takes the model from the picker, fits the effort to it and goes out either as a binding or as
 * plain settings. Its result closes the page, or opens it anew if the settings have failed.
 */
import { html, nothing } from 'lit-html'
import { changesBinding, type GatewayBinding, readBinding, saveBinding } from '../../gateway/binding'
import { readCatalog } from '../../gateway/gateway-host'
import {
  mountSupplierModelPicker,
  type NativeModelList,
  type SupplierModelPicker,
} from '../../gateway/model-picker'
import { listen } from '../../runtime/news'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { choiceField } from '../../shell/frame/fields'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { note } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { editedForm } from '../../shell/sync/edited-form'
import { readSession, refreshSessions } from '../../shell/sync/sessions'
import type { ConfigSubmitResult, SessionState } from '../../shell/types'
import { askSession } from '../config-page'
import { action } from '../config-views'
import { effectiveSessionSettings, settingsSubmissionNotice } from '../effective-settings'
import {
  anyEffort,
  type Efforts,
  effortsFor,
  permissionChoice,
  permissionOptions,
  permissionsOf,
} from './codex-choices'
import { keepSavedSettings, showPendingSettingsNotice } from './pending-settings'
import type { CodexModel } from './records'

interface CodexForm {
  /** The gateway's model, or one of the agent's own. */
  chosen: GatewayBinding
  /**
   * Empty leaves it to the agent, and the field then reads 自动.
   */
  effort: string
  /**
   * A preset's sandbox, or "native" for a pair that no preset has. Only permissionsOf turns it
   * back into sandbox and approval.
   */
  permission: string
}

/** The settings of the open Codex session. */
export function codexSessionSettings(): void {
  if (!store.current) return
  let session = store.current
  const sid = session.id
  const page = openPage('session-config', '会话设置', { session: sid })
  let state = effectiveSessionSettings(session)
  let binding: GatewayBinding = { enabled: false, model: '' }
  let models: CodexModel[] = []
  /** What the picker shows. */
  let shownModel = state.model ?? ''

  // The function reads the host's values afresh. The session comes first, because its
  // pending_config goes into the reading of the binding.
  const edited = editedForm(formOf(state, binding), async () => {
    takeSession(await readSession(sid))
    binding = await readBinding(sid, session.pending_config ?? undefined)
    return formOf(state, binding)
  }, [['chosen', 'effort']])
  const modelChoice = pageLoad(page.signal, mountPicker, draw)
  void modelChoice.reload()
  // Comes after the reload, since the element it looks up is rendered by draw.
  showPendingSettingsNotice(page.part('pending-settings'), page, { sid, pending: session.pending_config })
  listen('header', page.signal, hear)

  function takeSession(now: SessionState): void {
    session = now
    state = effectiveSessionSettings(now)
  }

  /** Another device, or the agent, may have changed the settings. */
  function hear(): void {
    // A change to the held settings puts a new object in the store, so comparing identity is
    // enough to skip news that this page already has.
    if (!store.current || store.current === session) return
    // Taken before takeSession replaces the state. The picker is loaded again only if the model
    // differs afterwards.
    const { model } = state
    takeSession(store.current)
    edited.hear(formOf(state, binding))
    if (state.model !== model) void modelChoice.refresh()
    draw()
  }

  async function mountPicker(): Promise<SupplierModelPicker> {
    // The agent's own list may take long, and one can do without it.
    const nativeList = askSession<NativeModelList>(sid, 'models').catch(
      (error): NativeModelList => ({
        data: [],
        warning: errorText(error),
      }),
    )
    const pending = session.pending_config ?? undefined
    // Both are needed: if either fails, there is no picker, and saving stays disabled.
    const [catalog, held] = await page.reply(Promise.all([readCatalog(), readBinding(sid, pending)]))
    binding = held
    edited.hear(formOf(state, binding))
    // On a refresh, a picker in which something has been chosen stays, or the choice would be
    // lost. The binding and the form are up to date by then.
    if (modelChoice.value?.changed()) return modelChoice.value
    const picker = mountSupplierModelPicker(page.part('config-picker'), 'config', catalog, {
      ...formOf(state, binding).chosen,
      onChange(model) {
        shownModel = model
        draw()
      },
    })
    // Does not hold up the picker. A failed list arrives here too, as an empty one with a warning,
    // and the efforts then stay as anyEffort gives them.
    void nativeList.then(list => {
      models = listOf(list.data)
      if (!page.signal.aborted) picker.setNativeModels(list)
    })
    return picker
  }

  /** What the model can do, and the effort that it gets. */
  function effortsOf({ effort, chosen }: CodexForm, model = chosen.model): Efforts {
    // The session's own effort decides the levels, the form's decides the choice. With high in the
    // form and a model that lists low and medium with low as its default, the result is low.
    return effortsFor(models, model, { ...anyEffort(state.effort), chosen: effort })
  }

  async function save(picker: SupplierModelPicker): Promise<ConfigSubmitResult> {
    const model = await picker.resolve()
    // An untouched picker enters nothing, so a model that came from another device is not
    // overwritten by the one on show.
    if (picker.changed()) {
      const chosen = { enabled: picker.enabled(), model }
      // The effort is entered along with the model, as the old one may not exist for the new
      // model.
      edited.enter({ chosen, effort: effortsOf({ ...edited.values, chosen }).chosen })
    }
    const result = await edited.save(async form => {
      const { chosen, permission } = form
      const settings = {
        model: chosen.model,
        effort: effortsOf(form).chosen || undefined,
        ...permissionsOf(permission, state),
      }
      // The binding route carries the other settings too, so one save is one request.
      const result = await (changesBinding(binding, chosen)
        ? saveBinding(sid, chosen, settings)
        : askSession<ConfigSubmitResult>(sid, 'config', settings))
      // The next save is compared with this. A failed one leaves it alone, so that trying the same
      // model again still counts as a change.
      if (result.pendingConfig?.status !== 'failed') binding = chosen
      return result
    })
    keepSavedSettings(sid, result.pendingConfig)
    return result
  }

  async function afterSave(result: ConfigSubmitResult): Promise<void> {
    if (result.pendingConfig?.status === 'failed') {
      codexSessionSettings() // with the values that have failed, which the host still holds
      return
    }
    // The page goes before the sessions are read again, so a slow or failing refresh cannot keep
    // it open.
    closeForGood()
    await refreshSessions().then(
      () => toast(settingsSubmissionNotice(result)),
      () => {}, // the save holds, and the banner tells of the connection
    )
  }

  function draw(): void {
    const { value, loading, view } = modelChoice
    // Uses the model on show, not the form's, which learns of a new one only at the save. The
    // effort field thus follows the picker at once.
    const efforts = effortsOf(edited.values, shownModel)
    page.draw(html`
      <div id="pending-settings"></div>
      ${view(() => nothing, nothing)}
      <section class="sheet settings-fields">
        ${note(loading && '正在读取供应商…')}
        <div id="config-picker" ?hidden=${!value}></div>
        ${choiceField({
          id: 'config-effort',
          label: '推理强度',
          ...edited.bind('effort', draw),
          value: efforts.chosen,
          options: efforts.levels.map(value => ({ value, text: value || '自动' })),
        })}
        ${choiceField({
          id: 'config-permissions',
          label: '文件权限',
          ...edited.bind('permission', draw),
          options: permissionOptions(state),
        })}
      </section>
      <div class="dialog-actions settings-save">
        ${action('保存并应用', {
          icon: 'check',
          primary: true,
          disabled: !value,
          click: event => value && page.save(event, () => save(value), afterSave),
        })}
      </div>`)
  }
}

function formOf(state: SessionState, binding: GatewayBinding): CodexForm {
  const { model = '', effort = '' } = state
  // Without the gateway the binding's model is ignored: a disabled one with an empty model and a
  // session on atlas-5 give atlas-5, not enabled.
  const chosen = binding.enabled ? binding : { enabled: false, model }
  return { chosen, effort, permission: permissionChoice(state) }
}
