import { atDesk } from '../../host'

/** They take the focus at a press, and nothing is typed into them. */
const ticks = 'a, [type=checkbox], [type=radio]'

/**
 * At a desk one writes on after a press: on "复制", a star or an answer's choice. The press leaves the focus in the
 * text, and what it opens gives the focus back there. A finger's press decides about a phone's keyboard as well.
 */
export function initStayInText(): void {
  let text: HTMLTextAreaElement | undefined

  const pressed = (event: PointerEvent) => {
    const focused = document.activeElement
    text = focused instanceof HTMLTextAreaElement && atDesk() ? focused : undefined
    if (text && (event.target as Element).closest?.('button, summary')) event.preventDefault()
  }
  addEventListener('pointerdown', pressed, { capture: true })
  addEventListener('keydown', () => (text = undefined), { capture: true })
  // A link can be dragged into the text, and a label gives the focus to its tick: both need their press.
  addEventListener('focusin', ({ target }) => {
    const control = target as Element
    if (control.matches(ticks) && getsFocusBack(text, control)) text.focus({ preventScroll: true })
  })
}

/** Whoever has answered an agent writes on at a desk. On a phone a keyboard would come up. */
export function writeOn(text: HTMLElement): void {
  if (atDesk()) text.focus({ preventScroll: true })
}

/**
 * Whether a text that had the focus gets it back from a control that was pressed. An empty one waits for nothing:
 * Enter belongs to the question that was just answered. But who chooses a group's recipients writes to them next.
 */
export function getsFocusBack(text: unknown, control: Element): text is HTMLTextAreaElement {
  if (!(text instanceof HTMLTextAreaElement) || !atDesk()) return false
  return Boolean(text.value || text.form?.contains(control))
}
