/*
 * Draws the bar of extra keys for the active terminal and sends their bytes. A key goes through
 * `press` to `sendKey`, while Ctrl only sets a shared flag that `takeInput` uses up on the next
 * single character. Scroll mode, paste and keyboard send no bytes of their own: they open a sheet
 * or raise the keyboard. The latch's state shows in the bar, so changing it asks for a new draw of
 * the page.
 */
import { html, nothing } from 'lit-html'
import { icon } from '../../shell/frame/icons'
import { sendKey } from '../sending'
import { activeItem, isConnected, terminalState } from '../terminals'
import { focusTerminalInput, setControlKey } from './input'
import { scrollModeNames, showTerminalPaste, showTerminalScrollModes } from './terminal-sheets'

/** The keys that a phone lacks. None of them takes the focus from the terminal. */
export function keyBarView() {
  // Without a terminal the bar is drawn but hidden, and the title falls back to `auto`.
  const item = activeItem()
  return html`<div id="terminal-keys" ?hidden=${!item}
    @pointerdown=${(event: Event) => event.preventDefault()}>
    <button id="terminal-scroll-mode" type="button" title="滚动方式：${scrollModeNames[item?.scrollMode ?? 'auto']}"
      aria-label="滚动方式" @click=${showTerminalScrollModes}>${icon('mouse')}</button>
    ${key('/', '斜杠', '/')}
    ${key('-', '连字符', '-')}
    ${key('Esc', 'Escape', '\x1b')}
    ${key(icon('arrow-right-to-line'), 'Tab', '\t')}
    <button id="terminal-ctrl" type="button" aria-pressed=${terminalState.controlKey} @click=${latch}>Ctrl</button>
    ${key(icon('octagon-x'), 'Ctrl-C', '\x03')}
    ${key(icon('arrow-up'), '向上', '\x1b[A', 'k-up')}
    ${key(icon('arrow-down'), '向下', '\x1b[B', 'k-down')}
    ${key(icon('arrow-left'), '向左', '\x1b[D', 'k-left')}
    ${key(icon('arrow-right'), '向右', '\x1b[C', 'k-right')}
    ${key(icon('chevrons-up'), 'Page Up', '\x1b[5~', 'k-pgup')}
    ${key(icon('chevrons-down'), 'Page Down', '\x1b[6~', 'k-pgdn')}
    <button id="terminal-paste" type="button" title="粘贴" aria-label="粘贴"
      @click=${showTerminalPaste}>${icon('clipboard-paste')}</button>
    <button id="terminal-keyboard" type="button" title="键盘" aria-label="键盘"
      @click=${() => focusTerminalInput()}>${icon('keyboard')}</button>
  </div>`
}

/** `place` is its class in the phone's grid. */
function key(face: unknown, title: string, bytes: string, place?: string) {
  return html`<button class=${place ?? nothing} type="button" title=${title} aria-label=${title}
    @click=${() => press(bytes)}>${face}</button>`
}

function press(bytes: string): void {
  const item = activeItem()
  if (!item) return
  if (isConnected(item)) focusTerminalInput() // first: a word that is still being composed comes before the key
  // Called for a disconnected terminal too: what becomes of the key is left to `sendKey`.
  sendKey(item, bytes)
}

function latch(): void {
  focusTerminalInput()
  // A second press takes the latch back. While it is on, a typed `c` becomes `C`, 67, and `67 &
  // 0x1f` is 3, which is Ctrl-C.
  setControlKey(!terminalState.controlKey)
}
