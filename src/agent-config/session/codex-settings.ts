import { html, nothing } from 'lit-html'
import { changesBinding, type GatewayBinding, readBinding, saveBinding } from '../../gateway/binding'
import { readCatalog } from '../../gateway/gateway-host'
import {
  mountSupplierModelPicker,
  type NativeModelList,
  type SupplierModelPicker,
} from '../../gateway/model-picker'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { choiceField } from '../../shell/frame/fields'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { note } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { refreshSessions } from '../../shell/sync/sessions'
import type { ConfigSubmitResult, SettingsBody } from '../../shell/types'
import { askSession } from '../config-page'
import { action } from '../config-views'
import { effectiveSessionSettings, settingsSubmissionNotice } from '../effective-settings'
import { anyEffort, effortsFor, permissionChoice, permissionOptions, permissionsOf } from './codex-choices'
import { keepSavedSettings, showPendingSettingsNotice } from './pending-settings'
import type { CodexModel } from './records'

/** The session's model as the host has it, and the picker that was mounted on it. */
interface ModelChoice {
  binding: GatewayBinding
  picker: SupplierModelPicker
}

/** The settings of the open Codex session. A draft counts only for the session that it was made in. */
export function codexSessionSettings(draft?: { id: string; settings: SettingsBody }): void {
  const session = store.current
  if (!session) return
  const sid = session.id
  const pending = session.pending_config ?? undefined
  const page = openPage('session-config', '会话设置', { session: sid })
  const state = { ...effectiveSessionSettings(session), ...(draft?.id === sid && draft.settings) }
  let efforts = anyEffort(state.effort)
  let permissions = permissionChoice(state)
  let models: CodexModel[] = []

  const modelChoice = pageLoad(page.signal, mountPicker, draw)
  void modelChoice.reload()
  showPendingSettingsNotice(page.part('pending-settings'), page, {
    sid,
    pending,
    onCancelled: () => codexSessionSettings(),
  })

  async function mountPicker(): Promise<ModelChoice> {
    // The agent's own list may take long, and one can do without it.
    const nativeList = askSession<NativeModelList>(sid, 'models').catch(
      (error): NativeModelList => ({
        data: [],
        warning: errorText(error),
      }),
    )
    const [catalog, binding] = await page.reply(Promise.all([readCatalog(), readBinding(sid, pending)]))
    const picker = mountSupplierModelPicker(page.part('config-picker'), 'config', catalog, {
      model: binding.enabled ? binding.model : state.model,
      enabled: binding.enabled,
      onChange(model) {
        efforts = effortsFor(models, model, efforts)
        draw()
      },
    })
    void nativeList.then(list => {
      models = listOf(list.data)
      if (!page.signal.aborted) picker.setNativeModels(list)
    })
    return { binding, picker }
  }

  async function save({ binding, picker }: ModelChoice) {
    const others = { effort: efforts.chosen || undefined, ...permissionsOf(permissions, state) }
    const chosen = { enabled: picker.enabled(), model: await picker.resolve() }
    const settings = { model: chosen.model, ...others }
    const result = await (changesBinding(binding, chosen)
      ? saveBinding(sid, chosen, settings)
      : askSession<ConfigSubmitResult>(sid, 'config', settings))
    keepSavedSettings(sid, result.pendingConfig)
    if (result.pendingConfig?.status !== 'failed') modelChoice.set({ binding: chosen, picker })
    return { settings, result }
  }

  async function afterSave({ settings, result }: Awaited<ReturnType<typeof save>>): Promise<void> {
    if (result.pendingConfig?.status === 'failed') {
      codexSessionSettings({ id: sid, settings })
      return
    }
    closeForGood()
    await refreshSessions().then(
      () => toast(settingsSubmissionNotice(result)),
      () => {}, // the save holds, and the banner tells of the connection
    )
  }

  function draw(): void {
    const { value, loading, view } = modelChoice
    page.draw(html`
      <div id="pending-settings"></div>
      ${view(() => nothing, nothing)}
      <section class="sheet settings-fields">
        ${note(loading && '正在读取供应商…')}
        <div id="config-picker" ?hidden=${!value}></div>
        ${choiceField({
          id: 'config-effort',
          label: '推理强度',
          value: efforts.chosen,
          options: efforts.levels.map(value => ({ value, text: value || '自动' })),
          change(chosen) {
            efforts = { ...efforts, chosen }
            draw()
          },
        })}
        ${choiceField({
          id: 'config-permissions',
          label: '文件权限',
          value: permissions,
          options: permissionOptions(state),
          change(chosen) {
            permissions = chosen
            draw()
          },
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
