import type { ITheme } from '@xterm/xterm'
import { terminalVisible } from '../on-screen'
import { activeEmulator } from '../terminals'

// Two regions of the page that its template holds, but never draws into.

/** The emulators' blocks. */
export const blocks = Object.assign(document.createElement('div'), { className: 'terminal-blocks' })
/** What floats over them. */
export const controls = document.createElement('div')

const keyboardSlide = 180
let keyboardTimer: ReturnType<typeof setTimeout> | undefined

export function terminalTheme(): ITheme {
  const style = getComputedStyle(document.documentElement)
  const colour = (name: string) => style.getPropertyValue(name).trim()
  const selection = `${colour('--green')}66`
  return {
    background: colour('--bg'),
    foreground: colour('--text'),
    cursor: colour('--green'),
    cursorAccent: colour('--bg'),
    selectionBackground: selection,
    selectionInactiveBackground: selection,
  }
}

/** Gives the terminal on screen the page's colours, and as many cells as its block holds. */
export function fitTerminal(): void {
  const item = activeEmulator()
  // A snapshot is played in the size that it was written for.
  if (!item || item.replaying || !terminalVisible()) return
  if (!item.element.clientWidth || !item.element.clientHeight) return
  item.term.options.theme = terminalTheme()
  item.fit.fit()
}

/** Whoever comes to this window sees the terminal whole: another one may have given it a size of its own. */
export function claimTerminal(): void {
  const item = activeEmulator()
  if (item && terminalVisible()) globalThis.Native?.sshResize?.(item.id, item.term.cols, item.term.rows)
}

/** A phone tells of its keyboard before the window has its new size. */
export function fitAfterKeyboard(): void {
  clearTimeout(keyboardTimer)
  requestAnimationFrame(() => requestAnimationFrame(fitTerminal))
  keyboardTimer = setTimeout(fitTerminal, keyboardSlide)
}
