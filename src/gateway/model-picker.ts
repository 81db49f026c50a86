import './gateway.css'
import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { listOf } from '../shell/border'
import { choiceField, typed } from '../shell/frame/fields'
import { activeServerProfile } from '../shell/host'
import { addModel, type GatewayCatalog, sourceOf } from './gateway-host'
import { manual, type NativeModel, nativeOptions, supplierOptions } from './model-options'

export interface NativeModelList {
  data?: NativeModel[]
  provider?: string
  providerName?: string
  /** The provider that the running session was started with. */
  sessionProvider?: string
  warning?: string
}

interface PickerOptions {
  /** A model of the gateway when `enabled`, else one of the agent's own; empty for its default. */
  model?: string
  enabled?: boolean
  nativeModels?: NativeModel[]
  /** Gets what the model control shows: also while the picker mounts, before the caller holds it. */
  onChange?(value: string): void
  /** The server to whose gateway a typed name is added; by default that of the page. */
  profile?: string
  /** Another name for choosing no supplier. There is no model to choose then. */
  withoutSupplier?: string
}

export interface SupplierModelPicker {
  setNativeModels(result: NativeModelList): void
  /** A supplier is chosen. */
  enabled(): boolean
  /** The person has made a choice of their own. */
  changed(): boolean
  /** The model to save. A name that its supplier doesn't know yet is added there first, also if the page is left. */
  resolve(): Promise<string>
}

/** Stands for the supplier of a saved model that has left the catalogue. */
const missing = '__missing__'

/** Draws the choice of supplier and model into an element that the caller's template leaves empty. */
export function mountSupplierModelPicker(
  root: HTMLElement,
  prefix: string,
  catalog: Pick<GatewayCatalog, 'sources' | 'data'>,
  options: PickerOptions,
): SupplierModelPicker {
  const { model = '', enabled, profile = activeServerProfile, withoutSupplier } = options
  const saved = catalog.data.find(({ id }) => id === model)
  const sources = [
    { value: '', text: withoutSupplier ?? '沿用原生配置' },
    ...catalog.sources.map(({ id, name }) => ({ value: id, text: name })),
    ...(enabled && !saved ? [{ value: missing, text: '当前供应商不可用，请重新选择' }] : []),
  ]
  const savedSource = saved ? sourceOf(saved, catalog.sources) : missing
  let source = (enabled && sources.find(({ value }) => value === savedSource)?.value) || ''
  /** Who goes to another supplier and back finds the earlier choice again. */
  const choices = new Map([
    [source, { selected: model, typed: source && saved ? (saved.upstreamModel ?? '') : model }],
  ])
  let native: NativeModelList = { data: options.nativeModels }
  let changed = false

  const chosen = () => choices.get(source)!
  const supplierModels = () => catalog.data.filter(row => sourceOf(row, catalog.sources) === source)

  function modelOptions() {
    if (source) return supplierOptions(supplierModels(), chosen().selected)
    const ofGateway = new Set(catalog.data.map(({ id }) => id))
    const own = listOf(native.data).filter(({ model }) => !ofGateway.has(model))
    return nativeOptions(own, chosen().selected)
  }

  function chooseSource(value: string): void {
    source = value
    changed = true
    if (!choices.has(source)) choices.set(source, { selected: supplierModels()[0]?.id ?? '', typed: '' })
    draw()
  }

  function chooseModel(value: string): void {
    chosen().selected = value
    changed = true
    draw()
  }

  function typeModel(event: Event): void {
    chosen().typed = typed(event)
    changed = true
  }

  function capability(value: string): string {
    if (source && value === manual) return '手动模型保存到此供应商，尚未验证可用性。'
    const searches = catalog.data.find(({ id }) => id === value)?.hostedWebSearch !== false
    return searches ? '' : '此来源不提供 Codex 托管联网搜索。'
  }

  function draw(): void {
    const suppliers = { value: source, options: sources }
    const models = modelOptions()
    const noModel = Boolean(withoutSupplier) && !source
    const note = (id: string, text: string) =>
      html`<p id="${prefix}-${id}" class="field-note" ?hidden=${!text}>${text}</p>`
    render(
      html`${choiceField({ id: `${prefix}-source`, label: '供应商', ...suppliers, change: chooseSource })}
        ${noModel ? nothing : choiceField({ id: `${prefix}-model`, label: '模型', ...models, change: chooseModel })}
        <label id="${prefix}-manual-field" class="field" ?hidden=${noModel || models.value !== manual}>模型名称
          <input id="${prefix}-custom-model" class="mono" maxlength="160" placeholder="输入上游模型名称"
            autocapitalize="off" autocomplete="off" spellcheck="false" .value=${live(chosen().typed)}
            @input=${typeModel}>
        </label>
        ${note('capability', capability(models.value))}
        ${note('model-source', source ? '' : providerNote(native))}`,
      root,
    )
    options.onChange?.(models.value)
  }

  async function resolve(): Promise<string> {
    if (source === missing) throw new Error('当前供应商不可用，请重新选择供应商')
    const { value } = modelOptions()
    if (value !== manual) return value
    const name = chosen().typed.trim()
    if (!name) throw new Error('请输入模型名称')
    if (!source) return name
    const known = supplierModels().find(({ id, upstreamModel }) => name === upstreamModel || name === id)
    if (known) return known.id
    return (await addModel(profile, source, name)).model
  }

  root.classList.add('model-picker')
  draw()
  return {
    setNativeModels(result) {
      native = result
      draw()
    },
    enabled: () => source !== '',
    changed: () => changed,
    resolve,
  }
}

function providerNote({ provider, providerName, sessionProvider, warning }: NativeModelList): string {
  const name = providerName || provider
  const changed = sessionProvider && sessionProvider !== provider
  return [name && `原生供应商：${name}`, warning, changed && '原生供应商已改变，重新连接后生效']
    .filter(Boolean)
    .join(' · ')
}
