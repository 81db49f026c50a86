import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choice } from './option-picker'

// A field shows a value of its page and tells the page of each change, so a redraw finds there what is being
// typed, and leaves it alone.

export interface Field<T> {
  id?: string
  label: string
  value: T
  disabled?: boolean
  change(value: T): void
}

export interface TextField extends Field<string> {
  maxLength?: number
  placeholder?: string
  required?: boolean
}

interface LineField extends TextField {
  type?: 'url' | 'email' | 'password'
  /** It takes a number between these. */
  range?: { min: number; max: number; step?: number }
  /** A person's own words, not a machine's. */
  plain?: boolean
}

export const typed = (event: Event) => (event.target as HTMLInputElement).value

/** For names, paths and addresses: nothing corrects or completes them. */
export function textField(field: LineField) {
  const { range } = field
  // A browser fills a password field in spite of "off": one server's password would be saved for another.
  const autocomplete = field.type === 'password' ? 'new-password' : 'off'
  return html`<label class="field">${field.label}
    <input id=${field.id ?? nothing} class=${field.plain ? nothing : 'mono'}
      type=${range ? 'number' : (field.type ?? 'text')} inputmode=${range ? 'numeric' : nothing}
      min=${range?.min ?? nothing} max=${range?.max ?? nothing} step=${range?.step ?? nothing}
      .value=${live(field.value)} maxlength=${field.maxLength ?? nothing}
      placeholder=${field.placeholder ?? nothing} autocomplete=${autocomplete} autocapitalize="off"
      spellcheck="false" ?required=${field.required} ?disabled=${field.disabled}
      @input=${(event: Event) => field.change(typed(event))}>
  </label>`
}

/** It shows the page's value: one that waits for the host springs back at the next draw. */
export function switchField(field: Field<boolean> & { words?: unknown; ends?: boolean }) {
  return html`<label class="switch ${field.ends ? 'ends' : ''}">${field.words ?? html`<span>${field.label}</span>`}
    <input id=${field.id ?? nothing} type="checkbox" aria-label=${field.label} .checked=${live(field.value)}
      ?disabled=${field.disabled}
      @change=${(event: Event) => field.change((event.target as HTMLInputElement).checked)}>
  </label>`
}

interface SliderField extends Field<number> {
  range: { min: number; max: number }
  unit: string
  /** `change` follows the finger; this comes when it is lifted. */
  release?(value: number): void
}

export function sliderField({ id, label, value, range: { min, max }, unit, change, release }: SliderField) {
  return html`<label class="slider">${label}
    <span class="mono" aria-hidden="true">${value}${unit}</span>
    <input id=${id ?? nothing} type="range" min=${min} max=${max} .value=${live(String(value))}
      style="--at:${(100 * (value - min)) / (max - min)}%"
      @input=${(event: Event) => change(Number(typed(event)))}
      @change=${(event: Event) => release?.(Number(typed(event)))}>
  </label>`
}

export function choiceField(options: Parameters<typeof choice>[0], below: unknown = nothing) {
  return html`<div class="field"><span>${options.label}</span>${choice(options)}${below}</div>`
}

export function optionsOf(labels: Record<string, string>) {
  return Object.entries(labels).map(([value, text]) => ({ value, text }))
}

/** One of a few, side by side. `group` says what is chosen, where the labels don't. */
export function tabs<T extends string>(
  labels: Record<T, unknown>,
  open: T,
  show: (tab: T) => void,
  disabled = false,
  group?: string,
) {
  return html`<div class="segmented" role=${group ? 'group' : nothing} aria-label=${group ?? nothing}>
    ${(Object.keys(labels) as T[]).map(
      tab => html`<button type="button" aria-pressed=${tab === open} ?disabled=${disabled}
        @click=${() => show(tab)}>${labels[tab]}</button>`,
    )}
  </div>`
}
