import { controlOf } from '../touch/unread-danger'

/**
 * A button that deletes, stops or revokes gives up the focus when it is pressed by hand: whoever types on would press
 * it again. By then it may mean the next thing, or "停止" after "恢复".
 */
export function initLeaveDanger(): void {
  /** What was pressed by hand last. */
  let byHand: Element | null = null

  function leaveDanger(): void {
    const focused = document.activeElement
    if (focused instanceof HTMLElement && byHand?.contains(focused) && byHand.matches('.danger, .ends'))
      focused.blur()
  }

  function pressed({ detail, target }: MouseEvent): void {
    if (!detail) return // keys and scripts make clicks without a count
    byHand = controlOf(target as Element)
    leaveDanger()
  }

  function typed({ key }: KeyboardEvent): void {
    if (key === 'Tab') byHand = null
    else leaveDanger()
  }

  addEventListener('click', pressed, { capture: true })
  addEventListener('keydown', typed, { capture: true })
}
