import { hooks } from '../../shell/hooks'
import { sendTyped } from '../sending'
import { activeEmulator, type DrawnTerminal, terminalState } from '../terminals'

/** What a person does in an emulator: keys, pastes and mouse reports. */
export function takeInput(item: DrawnTerminal, data: string): void {
  const latched = terminalState.controlKey && data.length === 1
  if (latched) setControlKey(false)
  const text = latched ? String.fromCharCode(data.toUpperCase().charCodeAt(0) & 0x1f) : data
  if (item.scrollBatch === undefined) sendTyped(item, text)
  else item.scrollBatch += text
}

export function setControlKey(on: boolean): void {
  terminalState.controlKey = on
  hooks.renderTerminalTabs?.()
}

/** Without ESC: with it a text could end the bracketed paste, and its rest would count as typed. */
export function pasteText({ term }: DrawnTerminal, text: string): void {
  term.paste(text.replaceAll('\x1b', ''))
}

/** Raises the keyboard, also one that was put away while the field kept its focus. */
export function focusTerminalInput(item = activeEmulator()): void {
  const field = item?.term.textarea
  if (!field) return
  item.cancelScroll?.()
  field.blur()
  field.inputMode = 'text'
  item.term.focus()
  globalThis.Native?.showKeyboard?.()
}
