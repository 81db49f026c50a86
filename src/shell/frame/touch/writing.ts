import { atDesk } from '../../host'

/** They take the focus at a press, and nothing is typed into them. */
const ticks = 'a, [type=checkbox], [type=radio]'

/**
 * At a desk one writes on after a press: on "复制", a star or an answer's choice. The press leaves the focus in the
 * text, and what it opens gives the focus back there. A finger's press decides about a phone's keyboard as well.
 */
export function initWriting(): void {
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
    if ((target as Element).matches(ticks)) text?.focus({ preventScroll: true })
  })
}
