import type { Terminal } from '@xterm/xterm'
import { terminalState } from '../terminals'
import { focusTerminalInput } from './input'

/** What xterm keeps to itself. Its add-ons reach for it in the same way. */
interface Core {
  /** Tells of what a person does, just before the data of it. */
  coreService: { onUserInput(listener: () => void): void }
  _compositionHelper: { _coreService: { triggerDataEvent(): void } }
}

export const coreOf = (term: Terminal) => (term as unknown as { _core: Core })._core

/** Keys that leave a composition as it is: Shift, Ctrl, Alt, Caps Lock, and those that it has taken itself. */
const keysWithin = [16, 17, 18, 20, 229]

/**
 * Sends what comes into the emulator's field without a key that says what it writes: from a phone's keyboard, an input
 * method, a dictation. xterm would compare the field before and after in a timer. What a busy page handles in one go
 * came twice, or never.
 */
export function takeWriting(term: Terminal): void {
  const field = term.textarea!
  /** What the field held when all of it had been sent. */
  let sent = ''
  /** The next change is that of a key, which xterm has sent. */
  let pressed = false
  /** A mouse has selected what the field holds: xterm puts it there, so that the system can copy it. */
  let picked = false
  /** Ctrl has taken the letter with which a composition began: its end brings nothing new, whatever it does to the field. */
  let isOver = false
  coreOf(term)._compositionHelper._coreService = { triggerDataEvent() {} } // it only shows them from now on

  field.select = () => {
    HTMLTextAreaElement.prototype.select.call(field)
    picked = true
  }

  const written = () => (picked ? '' : field.value)

  function noteSent(): void {
    sent = written()
  }

  /** A keyboard may also correct what it has written before. */
  function send(): void {
    const [before, now] = [[...sent], [...written()]]
    noteSent()
    const changed = now.findIndex((character, at) => character !== before[at])
    const kept = changed < 0 ? now.length : changed
    for (const _ of before.slice(kept)) term.input('\x7f')
    const text = now.slice(kept).join('').replaceAll('\n', '\r')
    if (text) term.input(text)
  }

  function listen<Type extends keyof HTMLElementEventMap>(
    type: Type,
    listener: (event: HTMLElementEventMap[Type]) => void,
  ): void {
    term.element!.addEventListener(type, listener, true)
  }

  listen('keydown', ({ isComposing, keyCode }) => {
    pressed = false
    if (isComposing && !keysWithin.includes(keyCode)) send()
  })
  listen('keypress', () => {
    pressed = true
  })
  listen('beforeinput', ({ isComposing, inputType }) => {
    if (isComposing) return
    noteSent() // xterm empties the field now and then
    if (inputType === 'deleteContentBackward' && !sent) term.input('\x7f')
  })
  listen('input', event => {
    event.stopPropagation()
    picked = false // whatever comes takes its place
    const { isComposing, data } = event as InputEvent
    const isForCtrl = isComposing && terminalState.controlKey && data?.length === 1
    if (isForCtrl || (!isComposing && !pressed)) send()
    if (isForCtrl) {
      isOver = true
      focusTerminalInput() // else the keyboard would go on with a word
    }
    pressed = false
  })
  listen('compositionstart', () => {
    isOver = false
    noteSent()
  })
  listen('compositionend', () => {
    if (isOver) noteSent()
    else send()
    isOver = false // an input method may also write without a composition, and end it all the same
  })
}
