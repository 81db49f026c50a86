import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { type TextField, typed } from '../shell/frame/fields'
import type { IconName } from '../shell/frame/icons'
import { commandButton, emptyState, loadingState, loadMoreButton, note } from '../shell/frame/parts'
import type { ConfigPage } from './config-page'

// What the configuration pages are made of.

/** Saving, running and agreeing say so in words: nobody should agree to something by a bare tick. */
export function action(text: string, button: Omit<Parameters<typeof commandButton>[0], 'text'>) {
  return commandButton({ text, title: text, ...button })
}

/** Stands where the page's content will be: while it is read, or after the reading has failed. */
export function unread(loading: boolean, reading: string, notRead?: string) {
  if (loading) return loadingState(reading)
  return notRead ? emptyState('inbox', notRead) : nothing
}

/** Cards, or a sentence where there are none. */
export function cards<T>(rows: T[], card: (row: T) => unknown, symbol: IconName, none: string) {
  return rows.length ? rows.map(card) : emptyState(symbol, none)
}

/** Rows in one sheet, or a remark where there are none. */
export function sheetOf<T>(rows: T[], row: (row: T) => unknown, none: string) {
  return rows.length ? html`<div class="sheet">${rows.map(row)}</div>` : note(none)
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

export function fieldNote(text: string | false | undefined) {
  return text ? html`<p class="field-note" role="status">${text}</p>` : nothing
}

export function codeField(field: TextField & { rows: number; readonly?: boolean }) {
  return html`<label class="field">${field.label}
    <textarea id=${field.id ?? nothing} class="source config-code" rows=${field.rows} .value=${live(field.value)}
      maxlength=${field.maxLength ?? nothing} autocapitalize="off" autocorrect="off" spellcheck="false"
      ?disabled=${field.disabled} ?readonly=${field.readonly}
      @input=${(event: Event) => field.change(typed(event))}></textarea>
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
