import { html, render } from 'lit-html'
import { $ } from '../../shell/frame/elements'
import type { IconName } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { type FloatingMenu, openFloatingMenu } from '../../shell/frame/touch/floating-menu'
import type { Place } from '../../shell/frame/touch/selection-handles'
import { isOnScreen } from '../on-screen'
import { showTerminalPaste } from '../page/terminal-sheets'
import type { DrawnTerminal } from '../terminals'
import { clamp, isSelected, selectTerminalWord, terminalCell } from './cells'
import { copyTerminalSelection, enterSelectionMode, showLatestOutput } from './selection'

/** To the window's edges, and to a finger below. */
const gap = 12
const gapBelowFinger = 16

let toolbar: FloatingMenu | undefined

export function hideTerminalContext(): void {
  toolbar?.dismiss()
  toolbar = undefined
}

/** What a long press offers for the word under it. */
export function openTerminalContext(item: DrawnTerminal, at: Place): void {
  if (!isOnScreen(item) || $<HTMLDialogElement>('modal').open) return
  const { term } = item
  // Now: the text moves when the keyboard goes, and when more output comes.
  const cell = terminalCell(term, at)
  hideTerminalContext()
  globalThis.Native?.hideKeyboard?.()
  getSelection()?.removeAllRanges()
  // What a mouse has selected and then clicks on stays: it has no other way to copy that.
  if (!item.selectionMode && !isSelected(term, cell)) term.clearSelection()

  function takeWord(): void {
    if (!term.hasSelection()) selectTerminalWord(term, cell)
  }

  const takeAll = () => term.selectAll()

  function copy(): void {
    takeWord()
    copyTerminalSelection(item)
    if (!item.selectionMode) term.clearSelection()
  }

  const selecting = (select: () => void) => () => {
    select()
    enterSelectionMode(item)
  }

  toolbar = openFloatingMenu('terminal-context', '终端操作')
  toolbar.element.id = 'terminal-context'
  const view = html`
    ${action('copy', 'copy', '复制', copy)}
    ${action('select', 'text-cursor-input', '选择文本', selecting(takeWord))}
    ${action('all', 'scan', '全选', selecting(takeAll))}
    ${action('paste', 'clipboard-paste', '粘贴', showTerminalPaste)}
    ${action('bottom', 'arrow-down', '最新输出', () => showLatestOutput(item))}
    ${action('close', 'x', '关闭菜单')}`
  render(view, toolbar.element)
  place(toolbar.element, at)
}

function action(name: string, icon: IconName, title: string, act?: () => void) {
  const click = () => {
    hideTerminalContext()
    act?.()
  }
  return iconButton({ id: `terminal-context-${name}`, icon, title, click })
}

/** Above the finger where there is room, else below it. */
function place(element: HTMLElement, { x, y }: Place): void {
  const { offsetWidth: width, offsetHeight: height } = element
  const top = y >= height + 2 * gap ? y - gap - height : y + gapBelowFinger
  element.style.left = `${clamp(x - width / 2, gap, innerWidth - width - gap)}px`
  element.style.top = `${clamp(top, gap, innerHeight - height - gap)}px`
}
