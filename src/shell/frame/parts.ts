import { html, nothing } from 'lit-html'
import type { IconName } from './icons'
import { icon } from './icons'

interface IconButton {
  icon: IconName
  /** Also its accessible name. */
  title: string
  click(event: Event): void
  id?: string
  /** A class by which styles and tests find it. */
  name?: string
  small?: boolean
  danger?: boolean
  disabled?: boolean
}

export function iconButton(button: IconButton) {
  const classes = ['icon', button.small && 'small', button.danger && 'danger', button.name].filter(Boolean)
  return html`<button id=${button.id ?? nothing} class=${classes.join(' ')} type="button" title=${button.title}
    aria-label=${button.title} ?disabled=${button.disabled} @click=${button.click}>${icon(button.icon)}</button>`
}

/** A symbol, a sentence, at most one button. */
export function emptyState(
  symbol: IconName,
  title: string,
  text: unknown = nothing,
  action: unknown = nothing,
) {
  return html`<div class="empty">${icon(symbol)}<b>${title}</b>${text === nothing ? nothing : html`<p>${text}</p>`}${action}</div>`
}

/** Stands where a list will be. */
export function loadingSheets(count = 3) {
  const sheets = Array.from(
    { length: count },
    () => html`<div class="sheet ghost"><i></i><i></i><i></i></div>`,
  )
  return html`<div class="loading-state" role="status" aria-label="正在读取…">${sheets}</div>`
}

/** What went wrong while a page was read, and the way to read it again. */
export function failureBanner(message: string, retry: () => void) {
  return html`<div class="banner bad" role="alert">${icon('circle-alert')}<div>${message}</div><button
    class="command small" type="button" @click=${retry}>重试</button></div>`
}
