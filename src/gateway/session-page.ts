/*
 * Draws a page that loads the gateway's catalogue together with the session's binding, and then
 * mounts the supplier and model picker on both. Applying asks the picker for its model, saves the
 * binding and brings the open session's header up to date. The success note depends on a flag that
 * is set after the last step that can fail.
 */
import { html } from 'lit-html'
import { openPage } from '../shell/frame/dialog'
import { pageLoad } from '../shell/frame/loads'
import { commandButton, loadingState } from '../shell/frame/parts'
import { hooks } from '../shell/hooks'
import { store } from '../shell/store'
import { readBinding, saveBinding } from './binding'
import { readCatalog } from './gateway-host'
import { mountSupplierModelPicker, type SupplierModelPicker } from './model-picker'

/** Binds one session to a model of the gateway, or back to one of its own. */
export function showSessionGateway(sid: string, onBack: () => void = () => hooks.sessionSettings?.()): void {
  const page = openPage('session-gateway', '会话模型', { session: sid })
  const choices = pageLoad(page.signal, () => Promise.all([readCatalog(), readBinding(sid)]), draw)
  let picker: SupplierModelPicker | undefined
  let saved = false

  async function apply(): Promise<void> {
    // Hides the note of an earlier success, so that it doesn't stand beside a later failure.
    saved = false
    draw()
    const enabled = picker!.enabled()
    // This may add a typed name to its supplier, so the model can stay there even if the binding
    // then fails.
    const model = await picker!.resolve()
    const { pendingConfig, ...reply } = await saveBinding(sid, { enabled, model })
    // The host can answer the request and still report that the setting didn't take effect, so the
    // reply's status counts too.
    if (pendingConfig?.status === 'failed')
      throw new Error(`设置未生效：${pendingConfig.error || '应用失败'}`)
    // Another session may have been opened during the wait; its model must stay untouched. An
    // empty model means the default, whose name comes from the reply.
    if (store.current?.id === sid) store.current = { ...store.current, model: model || reply.model }
    hooks.renderHeader?.()
    saved = true
  }

  function draw(): void {
    page.draw(html`<form @submit=${(event: Event) => page.change(event, apply, draw)}>
      ${choices.view(() => html`<div id="gateway-session-picker"></div>`, loadingState('正在读取供应商…', 1))}
      <p class="note">仅应用于当前会话，保留对话记录。</p>
      <p class="ok" role="status" ?hidden=${!saved}>会话模型已保存</p>
      <div class="dialog-actions">
        ${commandButton({ text: '返回', click: () => onBack() })}
        ${commandButton({ text: '应用模型', primary: true, disabled: !choices.value })}
      </div>
    </form>`)
    // Mounted once, on the first draw that has the loaded values, after the template has put its
    // element in place. A second mount would throw away the choices made so far.
    if (picker || !choices.value || page.signal.aborted) return
    const [catalog, binding] = choices.value
    picker = mountSupplierModelPicker(
      page.part('gateway-session-picker'),
      'gateway-session',
      catalog,
      binding,
    )
  }

  void choices.reload()
}
