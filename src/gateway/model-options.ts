import type { ChoiceOption } from '../shell/frame/option-picker'
import type { GatewayModel } from './gateway-host'

/** The option that lets a name be typed. */
export const manual = '__manual__'

/** Lists and pickers show no more rows at once. */
export const mostRows = 100

/** A model is found by its id and by its supplier's name. */
export const searchedText = ({ id, sourceName = '' }: GatewayModel) => `${id} ${sourceName}`.toLowerCase()

export interface NativeModel {
  model: string
  displayName?: string
}

export interface ModelOptions {
  options: ChoiceOption[]
  /** What the control shows: the selected model where it is on offer, else the typed name. */
  value: string
}

export function supplierOptions(models: GatewayModel[], selected: string): ModelOptions {
  const option = ({ id, upstreamModel, displayName, custom }: GatewayModel) => ({
    value: id,
    text: `${upstreamModel || displayName || id}${custom ? ' · 自定义' : ''}`,
  })
  return offer(firstOptions(models.map(option), selected), selected)
}

/** The agent's own models. The one that the session runs on stays on offer, also when the agent lists it no more. */
export function nativeOptions(models: NativeModel[], selected: string): ModelOptions {
  const options = models.map(({ model, displayName }) => ({ value: model, text: displayName || model }))
  if (selected && selected !== manual && !options.some(({ value }) => value === selected)) {
    options.push({ value: selected, text: `当前会话 · ${selected}` })
  }
  return offer([{ value: '', text: '默认模型' }, ...firstOptions(options, selected)], selected)
}

/** The first hundred, and ahead of them the selected one if it lies further down. */
function firstOptions(options: ChoiceOption[], selected: string): ChoiceOption[] {
  const beyond = options.slice(mostRows).filter(({ value }) => value === selected)
  return [...beyond, ...options.slice(0, mostRows)]
}

function offer(options: ChoiceOption[], selected: string): ModelOptions {
  return {
    options: [...options, { value: manual, text: '手动输入模型…' }],
    value: options.some(({ value }) => value === selected) ? selected : manual,
  }
}
