import type { Terminal } from '@xterm/xterm'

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
  coreOf(term)._compositionHelper._coreService = { triggerDataEvent() {} } // it only shows them from now on

  function noteSent(): void {
    sent = field.value
  }

  /** A keyboard may also correct what it has written before. */
  function send(): void {
    const [before, now] = [[...sent], [...field.value]]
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
    if (!pressed && !(event as InputEvent).isComposing) send()
    pressed = false
  })
  listen('compositionstart', noteSent)
  listen('compositionend', send)
}
