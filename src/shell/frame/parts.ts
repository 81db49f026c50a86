import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import type { IconName } from './icons'
import { icon } from './icons'

interface IconButton {
  icon: IconName
  /** Also its accessible name, unless there is a `label`. */
  title: string
  label?: string
  click(event: Event): void
  id?: string
  /** A class by which styles and tests find it. */
  name?: string
  small?: boolean
  danger?: boolean
  /** It isn't red, but stops, deletes or revokes something: like a red one it takes no hasty press. */
  ends?: boolean
  primary?: boolean
  disabled?: boolean
  /** Its work is under way, also work that no click has started: it turns, and can't be pressed. */
  spinning?: boolean
  /** It is a switch, and stands on or off. */
  pressed?: boolean
}

export function iconButton(button: IconButton) {
  return html`<button id=${button.id ?? nothing} class=${buttonClasses('icon', button)} type="button"
    title=${button.title} aria-label=${button.label ?? button.title} aria-pressed=${button.pressed ?? nothing}
    ?disabled=${button.disabled || button.spinning} @click=${button.click}>${buttonIcon(button)}</button>`
}

interface CommandButton extends Omit<IconButton, 'icon' | 'title' | 'click' | 'pressed'> {
  text: string
  icon?: IconName
  /** Where the words alone don't say enough. */
  title?: string
  /** Without it the button submits its form. */
  click?(event: Event): void
}

/** An action that needs words. */
export function commandButton(button: CommandButton) {
  return html`<button id=${button.id ?? nothing} class=${buttonClasses('command', button)}
    type=${button.click ? 'button' : 'submit'} title=${button.title ?? nothing} aria-label=${button.label ?? nothing}
    ?disabled=${button.disabled || button.spinning} @click=${button.click}>${buttonIcon(button)}${button.text}</button>`
}

function buttonClasses(kind: string, button: Partial<IconButton>): string {
  const { small, danger, ends, primary, name } = button
  const classes = [kind, small && 'small', danger && 'danger', ends && 'ends', primary && 'primary', name]
  return classes.filter(Boolean).join(' ')
}

function buttonIcon({ icon: name, spinning }: Partial<IconButton>) {
  if (spinning) return icon('loader-circle', 'spin')
  return name ? icon(name) : nothing
}

interface ActionRow extends Pick<CommandButton, 'text' | 'disabled'> {
  icon: IconName
  note?: string
  click(event: Event): void
}

/** One of the few things that a page offers, as a row of a `.sheet`. */
export function actionRow({ icon: symbol, text, note, disabled, click }: ActionRow) {
  return html`<button class="row" type="button" ?disabled=${disabled} @click=${click}>
    ${icon(symbol)}<span class="words"><b>${text}</b>${note ? html`<small>${note}</small>` : nothing}</span>
  </button>`
}

/** What has gone wrong in one part of a page, which keeps the text in its own state. */
export function errorLine(message: string, id?: string) {
  return html`<p id=${id ?? nothing} class="form-error" role="status" tabindex=${scrollStop(message)}
    ?hidden=${!message}>${message}</p>`
}

/** Ends a list that has more. */
export function loadMoreButton(button: Partial<CommandButton> & Required<Pick<CommandButton, 'click'>>) {
  return commandButton({ text: '加载更多', icon: 'chevrons-down', ...button, name: 'load-more' })
}

type Answer = Pick<IconButton, 'title' | 'label' | 'click' | 'id' | 'name' | 'ends' | 'disabled'> & {
  icon?: IconName
}

interface ConfirmLook {
  /** The answers show their titles, below the question: for what a bare symbol can't tell. */
  worded?: boolean
  /** Nothing is destroyed, so nothing is red. */
  harmless?: boolean
}

/** Asks once more, in the place of a sheet's buttons. Below the screen's edge it scrolls into view. */
export function inlineConfirm(question: unknown, cancel: Answer, confirm: Answer, look: ConfirmLook = {}) {
  const { worded, harmless } = look
  const answer = (button: IconButton) =>
    worded ? commandButton({ ...button, text: button.title, small: true }) : iconButton(button)
  return html`<div class="inline-confirm ${worded ? 'worded' : ''} ${harmless ? 'harmless' : ''}" role="alert"
    ${ref(reveal)}>
    <span>${question}</span>
    ${answer({ icon: 'x', ...cancel })}
    ${answer({ icon: 'trash-2', danger: !harmless, primary: true, ...confirm })}
  </div>`
}

/** For `ref`: scrolls a new element into view. It is called when that is made, before it stands in the page. */
export function reveal(element?: Element): void {
  queueMicrotask(() => element?.scrollIntoView({ block: 'nearest' }))
}

interface SearchField {
  label: string
  /** Where the label doesn't say what can be typed. */
  placeholder?: string
  id?: string
  /** What it holds at first. */
  value?: string
  input(text: string): void
}

/** Searches while one types. The text lives in the field, and Enter submits no form around it. */
export function searchField({ id, label, placeholder = label, value, input }: SearchField) {
  return html`<label class="search-box">${icon('search')}<input id=${id ?? nothing} class="search" type="search"
    value=${value ?? nothing} placeholder=${placeholder} aria-label=${label} autocomplete="off"
    autocapitalize="off" spellcheck="false"
    @input=${(event: Event) => input((event.target as HTMLInputElement).value)}
    @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault()}></label>`
}

/** A quiet remark, if there is one. */
export function note(text: unknown) {
  return text ? html`<p class="note">${text}</p>` : nothing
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
  return html`<div class="loading-state" role="status" aria-label="正在读取…">${ghosts(count)}</div>`
}

/** The same, below words on what is being read. */
export function loadingState(words: string, count = 2) {
  return html`<div class="loading-state" role="status">${note(words)}${ghosts(count)}</div>`
}

function ghosts(length: number) {
  return Array.from({ length }, () => html`<div class="sheet ghost"><i></i><i></i><i></i></div>`)
}

/**
 * What went wrong while a page was read, if anything, and the way to read it again: also by itself, so never a
 * change.
 */
export function failureBanner(message: string, retry: () => void, id?: string) {
  if (!message) return nothing
  return html`<div id=${id ?? nothing} class="banner bad" role="alert">${icon('circle-alert')}<div
    tabindex=${scrollStop(message)}>${message}</div><button class="command small read-again" type="button"
    @click=${retry}>重试</button></div>`
}

/** A long error scrolls in its own box, which the keyboard must reach. */
export function scrollStop(message: string) {
  return message.length > 100 ? 0 : nothing
}

/** Nobody has to press "重试" on what is in sight. */
export function retryFailedReads(): void {
  for (const button of document.querySelectorAll<HTMLElement>('.banner > button.read-again')) {
    if (button.checkVisibility()) button.click()
  }
}
