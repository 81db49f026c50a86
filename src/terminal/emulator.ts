import '@xterm/xterm/css/xterm.css'
import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import type { SshChannelInfo } from '../shell/bridge'
import { $ } from '../shell/frame/elements'
import { provide } from '../shell/hooks'
import { bridgeRecord, readText, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { scrollback } from './flood'
import { pasteText, takeInput } from './page/input'
import { blocks, fitTerminal, terminalTheme } from './page/surface'
import { showTerminalLink } from './page/terminal-sheets'
import { coreOf, takeWriting } from './page/writing'
import { replayOutput, startPump, writeError } from './pump'
import { noteTyping, sendAnswer } from './sending'
import {
  activeItem,
  addTerminal,
  allTerminals,
  type DrawnTerminal,
  type TerminalItem,
  terminals,
} from './terminals'
import { attachTerminalTouchScroll, cancelTerminalGesture } from './touch/gesture'
import { clearTerminalSelections, updateScrollControlSoon, updateTerminalSelection } from './touch/selection'

export { fitAfterKeyboard } from './page/surface'

const fontKey = 'terminal-font-size'

/** For a channel that has just opened. Neither selects nor draws. */
export function createTerminal(info: SshChannelInfo): DrawnTerminal {
  return openEmulator(addTerminal(info))
}

/** For a channel of an earlier page: its output so far is played again. */
export function restoreEmulator(record: TerminalItem): void {
  const item = openEmulator(record)
  const { data = '' } = bridgeRecord('sshSnapshot', item.id)
  replayOutput(item, data, () => {
    fitTerminal()
    if (item.error) writeError(item, item.error)
  })
}

const terminalFontSize = () => activeItem()?.term?.options.fontSize ?? 13

function setTerminalFontSize(size: number): void {
  writePreference(fontKey, String(size))
  for (const { term } of allTerminals()) if (term) term.options.fontSize = size
  fitTerminal()
}

function storedFontSize(): number {
  const size = Number(readText(fontKey))
  return size > 0 && Number.isFinite(size) ? size : 13
}

function openEmulator(record: TerminalItem): DrawnTerminal {
  provide({ terminalFontSize, setTerminalFontSize, clearTerminalSelections, cancelTerminalGesture })
  const term = new Terminal({
    cols: record.columns ?? 80,
    rows: record.rows ?? 24,
    fontFamily: '"Vantle Mono", monospace',
    fontSize: storedFontSize(),
    scrollback,
    cursorBlink: true,
    theme: terminalTheme(),
    minimumContrastRatio: 4.5, // white, yellow and cyan can't be read on the light ground
    allowProposedApi: true,
    linkHandler: { activate: (_event, address) => showTerminalLink(address) },
  })
  const fit = new FitAddon()
  term.loadAddon(fit)
  term.loadAddon(new Unicode11Addon())
  term.unicode.activeVersion = '11' // an emoji takes two cells
  skipFatalErase(term)
  const element = Object.assign(document.createElement('div'), {
    className: 'terminal-instance',
    hidden: true,
  })
  blocks.append(element)
  term.open(element)
  // xterm hides its rows from screen readers. Its own mode for them lets the browser act on keys: F5 would reload.
  element.querySelector('.xterm-rows')!.ariaHidden = null
  leaveByKey(term)
  takeWriting(term)
  const item = Object.assign(record, { term, fit, element })

  let typed = false
  coreOf(term).coreService.onUserInput(() => (typed = true))
  term.onData(data => {
    const byHand = typed
    typed = false
    if (byHand) takeInput(item, data)
    else if (!item.replaying) sendAnswer(item, data)
  })
  // Mouse reports in the old coding. The channel carries text, so those beyond ASCII can't travel.
  term.onBinary(data => /^\p{ASCII}*$/u.test(data) && takeInput(item, data))
  term.onResize(({ cols, rows }) => globalThis.Native?.sshResize?.(item.id, cols, rows))
  term.onScroll(updateScrollControlSoon)
  term.onWriteParsed(updateScrollControlSoon)
  term.onSelectionChange(() => terminals.has(item.id) && updateTerminalSelection(item))
  element.addEventListener('paste', event => takePaste(item, event), true)
  for (const key of ['keydown', 'compositionupdate', 'input'])
    element.addEventListener(key, () => noteTyping(item), true)
  attachTerminalTouchScroll(item)
  startPump()
  return item
}

/** Tab and Escape belong to the program in the terminal: without another key there would be no way out. */
function leaveByKey(term: Terminal): void {
  Object.assign(term.textarea!, { ariaLabel: '终端输入', ariaDescription: '按 Ctrl+F6 离开终端' })
  term.attachCustomKeyEventHandler(event => {
    if (!event.ctrlKey || event.key !== 'F6') return true
    event.preventDefault()
    $(store.appView === 'chat' ? 'input' : 'nav-terminal').focus()
    return false
  })
}

/** xterm 6.0 throws when it is to erase up to the very last cell, and never parses another byte after that. */
function skipFatalErase(term: Terminal): void {
  for (const prefix of [undefined, '?']) {
    term.parser.registerCsiHandler({ prefix, final: 'J' }, ([mode]) => {
      const { active } = term.buffer
      return mode === 1 && active.cursorX + 1 >= term.cols && !active.getLine(active.cursorY + 1)
    })
  }
}

/** The browser's own paste takes the same way as ours. */
function takePaste(item: DrawnTerminal, event: ClipboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
  pasteText(item, event.clipboardData?.getData('text/plain') ?? '')
}
