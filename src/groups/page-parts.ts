import './pages.css'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { unread } from '../agent-config/config-views'
import { type TextField, textField, typed } from '../shell/frame/fields'
import type { Load } from '../shell/frame/loads'
import { commandButton, loadingState } from '../shell/frame/parts'
import { hooks } from '../shell/hooks'

// What the dialogs and pages of a group are made of.

export const backToChat = (gid: string) => () => void hooks.showAgentGroup?.(gid)

/** For a person's own words. With `rows` it takes several lines. */
export function writingField(field: TextField & { rows?: number }) {
  const { id, label, value, maxLength, rows, placeholder, required, change } = field
  if (!rows) return textField({ ...field, plain: true })
  return html`<label class="field">${label}
    <textarea id=${id ?? nothing} rows=${rows} maxlength=${maxLength ?? nothing} ?required=${required}
      placeholder=${placeholder ?? nothing} .value=${live(value)}
      @input=${(event: Event) => change(typed(event))}></textarea>
  </label>`
}

/** Progress and good news: never red. */
export function statusLine(text: string) {
  return html`<p class="note group-status" role="status" ?hidden=${!text}>${text}</p>`
}

/** What a page has read. `notRead` stands in its place when the first read has failed. */
export function loadedView<T>(load: Load<T>, content: (value: T) => unknown, notRead?: string) {
  const failed = load.error && load.value === undefined
  return html`${load.view(content, loadingState('正在加载…'))}${failed ? unread(false, '', notRead) : nothing}`
}

/** Each way that there is, as a button. */
export function pagerView(previous?: () => void, next?: () => void) {
  if (!previous && !next) return nothing
  return html`<div class="button-pairs group-pager">
    ${previous ? commandButton({ text: '上一页', icon: 'chevron-left', click: previous }) : nothing}
    ${next ? commandButton({ text: '下一页', icon: 'chevron-right', click: next }) : nothing}
  </div>`
}

/** The ways back to a list from a dialog that may change it. */
export interface Return {
  unchanged(): void
  changed(): void
}
