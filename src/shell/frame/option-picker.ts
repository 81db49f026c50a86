/*
 * Draws a choice as a hidden select with a trigger button, and lets the triggers share one modal
 * dialog. A tap on a trigger fills the dialog with its options; choosing one writes to the select
 * and fires `change` there, which hands the value to the caller. `trigger` holds the button that
 * opened the dialog until the `close` event gives the focus back. `initOptionPicker` has to run
 * before that, since it sets the handlers for keys and closing.
 */
import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { $, onBackdrop } from './elements'
import { getsFocusBack } from './focus/stay-in-text'
import { icon } from './icons'
import { positionToast } from './notices'
import { hidePathBubble } from './touch/path-bubble'

export interface ChoiceOption {
  value: string
  text: string
  /** The full path of a project: shown small below its name. */
  path?: string
  description?: string
  /** An id of a machine, whose end matters: it breaks and is shown whole. */
  code?: boolean
  disabled?: boolean
}

interface Choice {
  id?: string
  label: string
  value: string
  options: ChoiceOption[]
  /** What the trigger says while nothing is chosen. */
  prompt?: string
  disabled?: boolean
  /** The caller keeps the value and draws again. */
  change(value: string): void
}

/** A choice list: a trigger that opens the option picker, and the hidden select that a form can read. */
export function choice({ id, label, value, options, prompt = '选择', disabled = false, change }: Choice) {
  const selected = options.find(option => option.value === value)
  const shown = selected ? optionLabel(selected) : html`<span>${prompt}</span>`
  const open = (event: Event) =>
    openOptionPicker(event.currentTarget as HTMLButtonElement, label, options, value)
  // `choose` sets the select behind lit's back, so `live` compares with the DOM and not with the
  // last drawing. If the picker sets "b" and the caller stays with "a", the next drawing selects
  // "a" again.
  return html`<select id=${id ?? nothing} aria-label=${label} hidden ?disabled=${disabled}
      @change=${(event: Event) => change((event.target as HTMLSelectElement).value)}>
      ${options.map(
        option =>
          html`<option value=${option.value} .selected=${live(option.value === value)}>${option.text}</option>`,
      )}
    </select><button class="select-trigger" type="button" aria-haspopup="dialog" aria-controls="option-picker"
      aria-expanded="false" aria-label="${label}：${selected?.text ?? '未选择'}" ?disabled=${disabled}
      data-full-path=${selected?.path ?? nothing} @click=${open}>${shown}${icon('chevron-down')}</button>`
}

/**
 * Serves the trigger and the list alike. `code` wins over a second line, and a path over a
 * description.
 */
function optionLabel(option: ChoiceOption) {
  if (option.code) return html`<span class="option-code mono">${option.text}</span>`
  const second = option.path ?? option.description
  if (!second) return html`<span class="cut">${option.text}</span>`
  return html`<span class="project-option-label"><span class="project-option-name cut">${option.text}</span><span
    class=${option.path ? 'project-option-path cut' : 'option-description'}>${second}</span></span>`
}

let trigger: HTMLButtonElement | null = null

function openOptionPicker(
  from: HTMLButtonElement,
  label: string,
  options: ChoiceOption[],
  value: string,
): void {
  const picker = $<HTMLDialogElement>('option-picker')
  const list = $('option-picker-list')
  trigger = from
  from.ariaExpanded = 'true'
  $('option-picker-title').textContent = label
  $('option-picker-title').title = label
  list.ariaLabel = label

  const choose = (option: ChoiceOption) => {
    const select = from.previousElementSibling
    // The page may have been drawn again while the picker was open. If the trigger is gone or
    // disabled by now, a tap changes nothing and the picker stays open. The select must stay the
    // element right before the trigger.
    if (!from.isConnected || from.disabled || !(select instanceof HTMLSelectElement)) return
    select.value = option.value
    // Setting the value by code fires no event, so the caller would hear nothing without this one.
    select.dispatchEvent(new Event('change', { bubbles: true }))
    picker.close()
  }
  render(
    options.length
      ? options.map(
          option => html`<button class="option-choice" type="button" role="option" ?disabled=${option.disabled}
            aria-selected=${option.value === value} data-full-path=${option.path ?? nothing}
            @click=${() => choose(option)}>${optionLabel(option)}${option.value === value ? icon('check') : nothing}</button>`,
        )
      : html`<p class="note" role="status">暂无可选项</p>`,
    list,
  )
  picker.showModal()
  // Has to follow `showModal`, since it looks for dialogs that are open.
  positionToast()
  const choices = enabledChoices()
  // If the chosen option is disabled, the first enabled one gets the focus; an empty list focuses
  // nothing.
  focusChoice(choices.find(item => item.ariaSelected === 'true') ?? choices[0])
}

/** Closes the picker, if it is open. */
export function closeOptionPicker(): void {
  $<HTMLDialogElement>('option-picker').close()
}

function enabledChoices(): HTMLButtonElement[] {
  return [...$('option-picker-list').querySelectorAll<HTMLButtonElement>('.option-choice:enabled')]
}

function focusChoice(item: HTMLButtonElement | undefined): void {
  // The focus alone might scroll more than needed; the next line moves the list just far enough.
  item?.focus({ preventScroll: true })
  item?.scrollIntoView({ block: 'nearest' })
}

export function initOptionPicker(): void {
  const picker = $<HTMLDialogElement>('option-picker')
  $('close-option-picker').addEventListener('click', closeOptionPicker)
  picker.addEventListener('click', event => onBackdrop(picker, event) && picker.close())
  picker.addEventListener('keydown', event => {
    const choices = enabledChoices()
    // This is -1 while the focus is elsewhere, as on the close button: ArrowDown then goes to the
    // first choice, ArrowUp to the last.
    const at = choices.indexOf(document.activeElement as HTMLButtonElement)
    const next = {
      ArrowDown: (at + 1) % choices.length,
      ArrowUp: at < 0 ? choices.length - 1 : (at - 1 + choices.length) % choices.length,
      Home: 0,
      End: choices.length - 1,
    }[event.key]
    // Other keys keep their usual effect. In an empty list the arrows give NaN or -1, not
    // undefined, so the length is checked too.
    if (next === undefined || !choices.length) return
    event.preventDefault()
    focusChoice(choices[next])
  })
  // Runs however the picker was closed: by a choice, the button, the backdrop or Escape.
  picker.addEventListener('close', () => {
    hidePathBubble()
    positionToast()
    if (!trigger) return
    trigger.ariaExpanded = 'false'
    const writes = getsFocusBack(document.activeElement, trigger)
    // The change may have removed, disabled or hidden the trigger, which then can't take the
    // focus.
    if (!writes && trigger.isConnected && !trigger.disabled && trigger.checkVisibility())
      trigger.focus({ preventScroll: true })
    trigger = null
  })
  // A long press shows the full path: it must not select text or open the system's menu.
  $('option-picker-list').addEventListener('contextmenu', event => event.preventDefault())
  $('option-picker-list').addEventListener('selectstart', event => event.preventDefault())
}
