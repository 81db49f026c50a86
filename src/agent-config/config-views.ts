import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { IconName } from '../shell/frame/icons'
import { choice } from '../shell/frame/option-picker'
import { emptyState, loadingSheets, loadMoreButton } from '../shell/frame/parts'
import type { ConfigPage } from './config-page'

// What the configuration pages are made of. A field shows a value of its page and tells the page of each
// change, so a redraw finds there what is being typed, and leaves it alone.

/** A quiet remark, if there is one. */
export function note(text: unknown) {
  return text ? html`<p class="note config-note">${text}</p>` : nothing
}

/** Stands where the page's content will be: while it is read, or after the reading has failed. */
export function unread(loading: boolean, reading: string, notRead?: string) {
  if (loading) return html`${note(reading)}${loadingSheets(2)}`
  return notRead ? emptyState('inbox', notRead) : nothing
}

/** Cards, or a sentence where there are none. */
export function cards<T>(rows: T[], card: (row: T) => unknown, symbol: IconName, none: string) {
  return rows.length ? rows.map(card) : emptyState(symbol, none)
}

/** Words of a line, with those that are missing left out. */
export function dotted(...parts: (string | false | undefined)[]): string {
  return parts.filter(Boolean).join(' · ')
}

/** The host's word in ours. One that we don't know stands as it is. */
export function labelOf(labels: Record<string, string>, value: string | undefined, missing = '未知'): string {
  return value && Object.hasOwn(labels, value) ? labels[value]! : value || missing
}

export function optionsOf(labels: Record<string, string>) {
  return Object.entries(labels).map(([value, text]) => ({ value, text }))
}

/** A list that has come whole and is drawn in steps. */
export interface Steps {
  shown<T>(rows: T[]): T[]
  /** The button below the list, while there are more. */
  more(rows: unknown[]): unknown
  reset(): void
}

export function inSteps(page: ConfigPage, step: number, text: string): Steps {
  let count = step
  const click = page.act(() => (count += step))
  return {
    shown: rows => rows.slice(0, count),
    more: rows => (rows.length > count ? loadMoreButton({ text, title: text, click }) : nothing),
    reset: () => (count = step),
  }
}

export function tabs<T extends string>(
  labels: Record<T, string>,
  open: T,
  show: (tab: T) => void,
  disabled = false,
) {
  return html`<div class="segmented">
    ${(Object.keys(labels) as T[]).map(
      tab => html`<button type="button" aria-pressed=${tab === open} ?disabled=${disabled}
        @click=${() => show(tab)}>${labels[tab]}</button>`,
    )}
  </div>`
}

export function choiceField(options: Parameters<typeof choice>[0], below: unknown = nothing) {
  return html`<div class="field"><span>${options.label}</span>${choice(options)}${below}</div>`
}

export function fieldNote(text: string | false | undefined) {
  return text ? html`<p class="field-note" role="status">${text}</p>` : nothing
}

interface Field<T> {
  id?: string
  label: string
  value: T
  disabled?: boolean
  change(value: T): void
}

interface TextField extends Field<string> {
  maxLength?: number
  placeholder?: string
}

export const typed = (event: Event) => (event.target as HTMLInputElement).value

/** For names, paths and addresses: nothing corrects or completes them. */
export function textField(field: TextField & { type?: 'url' }) {
  return html`<label class="field">${field.label}
    <input id=${field.id ?? nothing} class="mono" type=${field.type ?? 'text'} .value=${live(field.value)}
      maxlength=${field.maxLength ?? nothing} placeholder=${field.placeholder ?? nothing}
      autocomplete="off" autocapitalize="off" spellcheck="false" ?disabled=${field.disabled}
      @input=${(event: Event) => field.change(typed(event))}>
  </label>`
}

export function codeField(field: TextField & { rows: number; readonly?: boolean }) {
  return html`<label class="field">${field.label}
    <textarea id=${field.id ?? nothing} class="config-code" rows=${field.rows} .value=${live(field.value)}
      maxlength=${field.maxLength ?? nothing} autocapitalize="off" autocorrect="off" spellcheck="false"
      ?disabled=${field.disabled} ?readonly=${field.readonly}
      @input=${(event: Event) => field.change(typed(event))}></textarea>
  </label>`
}

/** It shows the page's value: one that waits for the host springs back at the next draw. */
export function switchField(field: Field<boolean> & { words?: unknown }) {
  return html`<label class="switch">${field.words ?? html`<span>${field.label}</span>`}
    <input id=${field.id ?? nothing} type="checkbox" aria-label=${field.label} .checked=${live(field.value)}
      ?disabled=${field.disabled}
      @change=${(event: Event) => field.change((event.target as HTMLInputElement).checked)}>
  </label>`
}

export function jsonText(value: unknown): string {
  return JSON.stringify(value ?? {}, null, 2)
}

/** Whether it makes sense is the host's to judge. */
export function parseJson(text: string, complaint: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(complaint)
  }
}
