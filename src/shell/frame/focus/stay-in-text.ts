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
  // The event "close" comes a moment later, and a key that is pressed before it would be lost.
  const dialogs = new MutationObserver(restoreCaret)
  for (const dialog of document.querySelectorAll('dialog')) {
    dialogs.observe(dialog, { attributeFilter: ['open'] })
  }
}

/**
 * A dialog that closes gives the focus back to the field that had it. But if a press has moved the caret meanwhile,
 * Chromium leaves that where it is: what is typed is lost, and in a terminal the input method is off.
 */
function restoreCaret(): void {
  const field = document.activeElement
  const { anchorNode, anchorOffset } = getSelection()!
  const hasCaret = anchorNode?.childNodes[anchorOffset] === field
  if (hasCaret || !(field instanceof HTMLElement) || !field.matches(':read-write')) return
  field.blur()
  field.focus({ preventScroll: true })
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
