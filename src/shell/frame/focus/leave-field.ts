import { atDesk } from '../../host'

/** Puts the keyboard of a phone away. */
export function hideKeyboard(): void {
  if (!atDesk()) leaveField()
  globalThis.Native?.hideKeyboard?.()
}

/** Takes the focus from what is typed into. A button keeps it: Tab goes on from there. */
export function leaveField(): void {
  const focused = document.activeElement
  if (focused instanceof HTMLElement && focused.matches(':read-write')) focused.blur()
}
