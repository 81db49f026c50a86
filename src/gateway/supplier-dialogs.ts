/*
 * Three dialogs change a server's gateway: one adds or edits a supplier, one deletes it and one
 * sets the supplier that searches for it. Each draws a form whose send function passes the change
 * to the host and gives the text to report. A request may have taken effect although its answer
 * was lost, so each also supplies a way to read back what the host now holds. The revision that
 * came with the data goes along with the change.
 */
import { html } from 'lit-html'
import { openPage } from '../shell/frame/dialog'
import { choiceField } from '../shell/frame/fields'
import { icon } from '../shell/frame/icons'
import { webAddress } from '../shell/links'
import { repeatableSave, unlessMade } from '../shell/sync/repeatable'
import { changeForm, type Done } from './change-dialog'
import type { GatewayCatalog, GatewaySupplier } from './gateway-host'
import { changeConfiguration, readCatalog, readConfiguration, saveSearchRoute } from './gateway-host'
import { mountSupplierModelPicker } from './model-picker'

const protocols = [
  { value: 'responses', text: 'OpenAI Responses' },
  { value: 'chat_completions', text: 'OpenAI Chat Completions' },
  { value: 'anthropic', text: 'Anthropic Messages' },
]

/**
 * These names double as the ends of the inputs' ids, "supplier-" plus the name, by which the
 * values are read on sending. The protocol is missing because it is kept in a variable.
 */
const textFields = ['name', 'endpoint', 'key', 'model', 'modelsEndpoint'] as const
type SupplierForm = Record<(typeof textFields)[number], string>
type SupplierFields = SupplierForm & { protocol: string }
/**
 * What the host reports back and can therefore be compared with the form. The key isn't among
 * them: of that the host tells only whether there is one.
 */
const shownFields = ['name', 'protocol', 'endpoint', 'model', 'modelsEndpoint'] as const

/** The first field that can't be saved, and why. */
function fault(form: SupplierForm, hasKey?: boolean): [keyof SupplierForm, string] | undefined {
  // The order decides which field is marked and focused when several are wrong.
  if (!form.name) return ['name', '请填写供应商名称']
  if (!form.endpoint) return ['endpoint', '请填写接口基础地址']
  if (!webAddress(form.endpoint)) return ['endpoint', '接口基础地址需以 http:// 或 https:// 开头']
  // An empty key is fine for a supplier that already has one, and then means that it stays.
  if (!form.key && !hasKey) return ['key', '请填写 API 密钥']
  // The address is optional, so it is checked only when something is typed.
  if (form.modelsEndpoint && !webAddress(form.modelsEndpoint)) {
    return ['modelsEndpoint', '独立模型目录地址需以 http:// 或 https:// 开头']
  }
  return undefined
}

/** Adds a supplier, or changes one of those that are listed. The key lives no longer than its field. */
export function gatewaySupplierEditor(
  profile: string,
  row: GatewaySupplier | undefined,
  done: Done,
  listed: GatewaySupplier[],
): void {
  const page = openPage('gateway-supplier', row ? '编辑聚合供应商' : '添加聚合供应商')
  // A new supplier, or one whose protocol isn't in the list, starts with the first entry.
  let protocol = protocols.find(({ value }) => value === row?.protocol)?.value ?? 'responses'
  let wrong: keyof SupplierForm | undefined
  // The first function sends the fields on top of a base, whose id and revision are undefined for
  // a new supplier. The second reads which suppliers could be the result of this save, each with a
  // test against the fields and the base for another attempt.
  const save = repeatableSave<SupplierFields, GatewaySupplier | undefined, string>(
    (fields, base) =>
      changeConfiguration(profile, 'save', { ...fields, id: base?.id, revision: base?.revision }),
    async () => {
      const { suppliers } = await readConfiguration(profile)
      // An edited supplier is found by its id. A new one has no id here yet, so those that weren't
      // listed when the dialog opened come into question: with a and b listed and a, b and c held
      // now, that is c.
      const own = suppliers.filter(({ id }) => (row ? id === row.id : !listed.some(known => known.id === id)))
      // The host may leave out an optional field where the form has an empty text, so both count
      // as equal.
      return own.map(held => ({
        // Whether a new key has taken the place of another, nobody can tell.
        is: fields => !(row && fields.key) && shownFields.every(name => (held[name] ?? '') === fields[name]),
        base: held,
        reply: '供应商已保存',
      }))
    },
  )

  async function send(): Promise<string> {
    // The values are read from the page at the moment of sending, so the key isn't copied into the
    // dialog's state.
    const entries = textFields.map(name => [name, page.part(`supplier-${name}`).value.trim()])
    const form = Object.fromEntries(entries) as SupplierForm
    const [name, reason] = fault(form, row?.hasKey) ?? []
    // Without a fault this is undefined, which takes the mark off a field that was wrong before.
    wrong = name
    draw()
    if (!name) return save({ ...form, protocol }, row)
    const field = page.part(`supplier-${name}`)
    // A field inside closed details can't take the focus, so they are opened first. The other
    // fields have no such parent, and the call is skipped.
    field.closest('details')?.setAttribute('open', '')
    field.focus()
    throw new Error(reason)
  }

  function chooseProtocol(value: string): void {
    protocol = value
    draw()
  }

  const addressField = (name: 'endpoint' | 'modelsEndpoint', label: string, placeholder: string) =>
    html`<input id="supplier-${name}" name=${name} class="mono" type="url" aria-label=${label} placeholder=${placeholder}
      ?required=${name === 'endpoint'} .value=${row?.[name] ?? ''} aria-invalid=${wrong === name} autocomplete="off">`

  // The folded field is part of the form, so it stays in the page.
  const fields = () => html`
    <label class="field">供应商名称
      <input id="supplier-name" name="name" maxlength="80" placeholder="例如 DeepSeek" required
        .value=${row?.name ?? ''} aria-invalid=${wrong === 'name'} autocomplete="off">
    </label>
    ${choiceField({
      id: 'supplier-protocol',
      label: '上游协议',
      value: protocol,
      options: protocols,
      change: chooseProtocol,
    })}
    <label class="field">接口基础地址${addressField('endpoint', '接口基础地址', 'https://api.example.com/v1')}</label>
    <label class="field">API 密钥
      <input id="supplier-key" name="key" class="mono" type="password" autocomplete="new-password"
        placeholder=${row?.hasKey ? '留空保留现有密钥' : '仅保存到远端服务器'} ?required=${!row?.hasKey}
        aria-invalid=${wrong === 'key'}>
    </label>
    <label class="field">默认上游模型（可选）
      <input id="supplier-model" name="model" class="mono" maxlength="130" placeholder="例如 deepseek-chat"
        .value=${row?.model ?? ''} autocapitalize="off" autocomplete="off" spellcheck="false">
    </label>
    <details class="disclosure">
      <summary>${icon('chevron-down')}<span>独立模型目录地址（可选）</span></summary>
      <div class="field">${addressField('modelsEndpoint', '独立模型目录地址', '与接口同源的 /models 地址')}</div>
    </details>
    <p class="note">只保存聚合来源，不切换原生配置。保存后可显式更新模型列表。</p>`

  // Drawing again keeps what has been typed: the value bindings get the same row each time, and
  // lit-html sets a property only when its bound value has changed.
  function draw(): void {
    page.draw(changeForm(page, fields(), { text: '保存供应商', send, done }))
  }
  draw()
}

export function gatewayDeleteSupplier(
  profile: string,
  { id, name, revision }: GatewaySupplier,
  done: Done,
): void {
  const page = openPage('gateway-delete', '删除聚合供应商')

  // If the supplier is no longer in the list that is read back, the deletion counts as done; if it
  // is still there, undefined says that it isn't.
  const send = () =>
    unlessMade(changeConfiguration(profile, 'delete', { id, revision }), async () => {
      const { suppliers } = await readConfiguration(profile)
      return suppliers.some(row => row.id === id) ? undefined : '供应商已删除'
    })

  const question = html`<p>删除 <b>${name}</b>？</p>
    <p class="note">将移除 Vantle 中的密钥及模型目录。CC Switch 的原记录不受影响；被原生配置或会话使用的供应商不能删除。</p>`
  page.draw(changeForm(page, question, { text: '删除供应商', danger: true, send, done }))
}

/** Lets a supplier's sessions search the web through another supplier. */
export function gatewaySearchEditor(
  profile: string,
  row: GatewaySupplier,
  catalog: GatewayCatalog,
  done: Done,
): void {
  const page = openPage('gateway-search', '独立原生搜索')
  // A supplier without a search route gives an empty model, so the picker starts on following the
  // chat's supplier.
  const { search_model: model = '', revision } =
    catalog.sources.find(({ id }) => id === row.id)?.searchRoute ?? {}
  // Only suppliers with the Responses protocol are offered. If the saved route leads to another
  // one, its model drops out of the data below too, and the picker shows the supplier as
  // unavailable.
  const sources = catalog.sources.filter(({ protocol }) => protocol === 'responses')
  const data = catalog.data.filter(({ sourceId }) => sources.some(({ id }) => id === sourceId))
  const save = repeatableSave(
    (model: string, revision: string | undefined) => saveSearchRoute(profile, row.id, model, revision),
    async () => {
      // A supplier or route that is absent reads as an empty model, which equals a saved choice to
      // follow the chat's supplier. The revision is the fresh one, not that from the opening of
      // the dialog.
      const { searchRoute = {} } = (await readCatalog(profile)).sources.find(({ id }) => id === row.id) ?? {}
      const { search_model: held = '', revision } = searchRoute
      return [{ is: model => model === held, base: revision, reply: undefined }]
    },
  )

  async function send(): Promise<string> {
    // Without a supplier the empty text is saved, which removes the separate route. Otherwise
    // resolve comes first, as a typed name needs its id from the host before the route can point
    // to it.
    await save(picker.enabled() ? await picker.resolve() : '', revision)
    return '搜索来源已保存，新启动或重新连接会话后生效'
  }

  const fields = html`<p>聊天供应商：${row.name}</p>
    <div id="search-route-picker"></div>
    <p class="note">需支持 Codex 原生搜索接口，仅支持 Responses 不代表可用。保存不消耗额度，新启动或重新连接后生效。</p>`
  // The form has to be drawn before the picker is mounted, because the picker draws into an
  // element of that form. The send function names the picker already, but needs it only when it
  // runs.
  page.draw(changeForm(page, fields, { text: '保存', send, done }))
  const options = {
    model,
    enabled: Boolean(model),
    profile,
    withoutSupplier: '跟随聊天供应商',
  }
  const picker = mountSupplierModelPicker(
    page.part('search-route-picker'),
    'search-route',
    { sources, data },
    options,
  )
}
