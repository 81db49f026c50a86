/*
 * Runs selection mode on a terminal: its handles, its toolbar, copying, and the button back to the
 * newest output. The flag `selectionMode` on the item is the shared state. Functions here change
 * it first and then call `updateTerminalScrollControl`, which brings handles and buttons in line
 * with it. Emulator events take the batched way through `updateScrollControlSoon`, at most one
 * update a frame.
 */
import type { Terminal } from '@xterm/xterm'
import { html, nothing, render } from 'lit-html'
import { toast } from '../../shell/frame/notices'
import { iconButton } from '../../shell/frame/parts'
import { type SelectionOwner, showSelectionHandles } from '../../shell/frame/touch/selection-handles'
import { copyText } from '../../shell/text'
import { isOnScreen } from '../on-screen'
import { controls } from '../page/surface'
import { activeEmulator, allTerminals, type DrawnTerminal, hasEmulator } from '../terminals'
import { cornerOf, lineCounter, screenOf, selectCells, selectedCells, terminalCell } from './cells'

/** Characters. */
const longestCopy = 262_144

let updateDue = false

/** The handles, the selection's bar, and the way back to the newest output. */
export function updateTerminalScrollControl(): void {
  allTerminals().filter(hasEmulator).forEach(updateTerminalSelection)
  const item = activeEmulator()
  render(item ? controlsView(item) : nothing, controls)
}

/** For an emulator's events: it tells of every line that it scrolls. */
export function updateScrollControlSoon(): void {
  if (updateDue) return
  updateDue = true
  requestAnimationFrame(() => {
    // Reset before the update, so that an event raised during it can book the next frame.
    updateDue = false
    updateTerminalScrollControl()
  })
}

function controlsView(item: DrawnTerminal) {
  // With `baseY` 420 and `viewportY` 415 the reader is five lines above the newest output, and the
  // button back shows. At 420 it hides.
  const { type, viewportY, baseY } = item.term.buffer.active
  const copy = () => copyTerminalSelection(item)
  const all = () => item.term.selectAll()
  const leave = () => clearTerminalSelection(item)
  const latest = () => showLatestOutput(item)
  return html`
    <div id="terminal-selection" role="toolbar" ?hidden=${!item.selectionMode}>
      ${iconButton({ id: 'terminal-selection-copy', icon: 'copy', title: '复制选中文本', click: copy })}
      ${iconButton({ id: 'terminal-selection-all', icon: 'scan', title: '全选终端输出', click: all })}
      ${iconButton({ id: 'terminal-selection-close', icon: 'x', title: '退出文本选择', click: leave })}
    </div>
    <div ?hidden=${type !== 'normal' || viewportY >= baseY}>
      ${iconButton({ id: 'terminal-bottom', icon: 'arrow-down', title: '回到最新输出', click: latest })}
    </div>`
}

export function showLatestOutput(item: DrawnTerminal): void {
  // First, or the next frame of a running fling would scroll away from the bottom again.
  item.cancelScroll?.()
  item.term.scrollToBottom()
  updateTerminalScrollControl()
}

export function enterSelectionMode(item: DrawnTerminal): void {
  item.selectionMode = true
  updateTerminalScrollControl()
}

export function clearTerminalSelection(item: DrawnTerminal): void {
  // Must come before the update below, which destroys the handles only once the flag is off.
  item.selectionMode = false
  item.term.clearSelection()
  updateTerminalScrollControl()
}

export function clearTerminalSelections(): void {
  for (const item of allTerminals()) if (hasEmulator(item) && item.selectionMode) clearTerminalSelection(item)
}

export function copyTerminalSelection({ term }: DrawnTerminal): void {
  const text = term.getSelection()
  // A text of exactly 262,144 UTF-16 units is still copied.
  if (!text) toast('请选择文本')
  else if (text.length > longestCopy) toast('选中文本过长，请分段复制')
  else void copyText(text)
}

/** A terminal has handles while it is in selection mode and on screen. */
export function updateTerminalSelection(item: DrawnTerminal): void {
  if (!item.selectionMode || !isOnScreen(item)) {
    item.selectionHandles?.destroy()
    item.selectionHandles = undefined
  } else if (item.selectionHandles) item.selectionHandles.update()
  else item.selectionHandles = showSelectionHandles(screenOf(item.term), selectionOwner(item.term))
}

function selectionOwner(term: Terminal): SelectionOwner {
  // One counter for as long as the handles live, so that fractions of a line add up across calls
  // of `scroll`.
  const toLines = lineCounter(term)
  return {
    places() {
      const range = term.getSelectionPosition()
      if (!range) return { start: null, end: null }
      return { start: cornerOf(term, range.start), end: cornerOf(term, range.end) }
    },
    move(side, x, y) {
      const selected = selectedCells(term)
      if (!selected) return
      const { start, end } = selected
      const cell = terminalCell(term, { x, y })
      // Neither handle passes the other, and at least one cell stays selected. With cells 10 up to
      // 15, a start dragged to 20 becomes 14, and an end dragged to 3 gives 10 up to 11.
      if (side === 'start') selectCells(term, Math.min(cell, end - 1), end)
      else selectCells(term, start, Math.max(start, cell) + 1)
    },
    scroll: (_side, pixels) => term.scrollLines(toLines(pixels)),
  }
}
