import type { DrawnTerminal } from '../terminals'
import { isSelected, terminalCell } from './cells'
import { clearTerminalSelection } from './selection'

/** Where the browser doesn't say what made a mouse event: this long after a touch, it was the touch. */
const touchShadow = 1_000

type SourcedEvent = MouseEvent & { sourceCapabilities?: { firesTouchEvents: boolean } | null }

/**
 * Keeps the mouse events that a touch makes from the emulator, which would report them as clicks. A real mouse
 * gets through. Gives what is to be called at each touch.
 */
export function guardMouse(item: DrawnTerminal): () => void {
  const root = item.term.element!
  let suppressMouseUntil = 0
  /** This press has ended selection mode, and must do nothing else. */
  let endsSelection = false

  const byTouch = (event: SourcedEvent) =>
    event.sourceCapabilities?.firesTouchEvents ?? performance.now() < suppressMouseUntil

  function swallow(event: Event): void {
    event.preventDefault()
    event.stopImmediatePropagation()
  }

  function press(event: MouseEvent): void {
    if (!byTouch(event)) {
      item.term.textarea!.inputMode = 'text'
      endsSelection = Boolean(item.selectionMode)
      if (endsSelection) clearTerminalSelection(item)
      else if (!opensMenu(event)) return
    }
    swallow(event)
  }

  /** The menu is for what is selected there. A program that tracks the mouse would get the press, and that be gone. */
  const opensMenu = (event: MouseEvent) =>
    event.button === 2 && isSelected(item.term, terminalCell(item.term, event))

  function release(event: MouseEvent): void {
    if (endsSelection || byTouch(event)) swallow(event)
  }

  function click(event: MouseEvent): void {
    if (item.selectionMode || endsSelection || byTouch(event)) swallow(event)
    endsSelection = false
  }

  root.addEventListener('mousedown', press, true)
  root.addEventListener('mouseup', release, true)
  root.addEventListener('click', click, true)
  return () => {
    suppressMouseUntil = performance.now() + touchShadow
  }
}
