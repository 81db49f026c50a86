import { initLeaveDanger } from './leave-danger'
import { initLostFocus } from './lost-focus'
import { initStayInText } from './stay-in-text'
import { initTabKey } from './tab-key'

/**
 * Why the focus goes where it goes:
 * - A press at a desk leaves it in the text that one writes: `stay-in-text.ts`.
 * - Whoever has answered an agent writes on at a desk: `writeOn` there.
 * - A field that gets it back from a dialog gets its caret back too: `restoreCaret` there.
 * - A button that deletes, stops or revokes gives it up when it is pressed by hand: `leave-danger.ts`.
 * - A field gives it up to another view, and on a phone to whatever opens, as the keyboard goes too: `leave-field.ts`.
 * - Tab passes over what is covered: `tab-key.ts`.
 * - If a control goes while one walks with Tab, what stands next to it gets the focus: `lost-focus.ts`.
 * - Keys that read on move a text, and never the focus: `reading-keys.ts`.
 *
 * What opens takes the focus itself, and most of it gives it back: a page (`frame/dialog.ts`), a choice list
 * (`frame/option-picker.ts`), the drawer (`frame/views.ts`), a reader (`files/readers/panel.ts`), a terminal at a desk
 * (`terminal/terminals.ts`). Escape closes what lies on top, and only then leaves a field (`frame/back.ts`).
 */
export function initFocus(): void {
  initLeaveDanger()
  initStayInText()
  initTabKey()
  initLostFocus()
}
