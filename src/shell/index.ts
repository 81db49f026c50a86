/*
 * Loads the shell's styles and starts its parts through one function that calls each starter in a
 * fixed order. The style sheets apply in the order of their imports, so at equal specificity a
 * rule in a later sheet wins. No starter is awaited, so the order of the calls is all that a later
 * step can build on.
 */
import './frame/look/tokens.css'
import './frame/look/parts.css'
import './frame/look/frame.css'
import './frame/look/dialog.css'
import './frame/touch/floating-menu.css'
import './frame/touch/selection-handles.css'
import { initBack } from './frame/back'
import { initBusy } from './frame/busy'
import { initDialog } from './frame/dialog'
import { initDrops } from './frame/drops'
import { findElements } from './frame/elements'
import { initFocus } from './frame/focus'
import { initLateModules } from './frame/late'
import { initNotices } from './frame/notices'
import { initOptionPicker } from './frame/option-picker'
import { retryFailedReads } from './frame/parts'
import { initDoubleTaps } from './frame/touch/double-tap'
import { initPathBubble } from './frame/touch/path-bubble'
import { initSystemMenu } from './frame/touch/system-menu'
import { initTouches } from './frame/touch/touches'
import { initUnreadDanger } from './frame/touch/unread-danger'
import { initHost } from './host'
import { completeOlderEngine } from './older-engines'
import { onReachChange } from './sync/reach'
import { initReadMarks } from './sync/read-marks'
import { initTransport } from './transport'

/** The ground floor: what every room stands on. */
export function initShell(): void {
  // Goes first because it adds `checkVisibility` to `Element.prototype` where the engine lacks it,
  // and every later step can then call it.
  completeOlderEngine()
  findElements()
  initTransport()
  initHost()
  initBusy()
  initNotices()
  initTouches()
  initDoubleTaps()
  initUnreadDanger()
  initFocus() // it must not hear of a press that the two above refuse
  initSystemMenu()
  initDialog()
  initBack()
  initDrops()
  initLateModules()
  initOptionPicker()
  initPathBubble()
  initReadMarks()
  // Acts on a true value alone, so losing the server starts no retry.
  onReachChange(reached => reached && retryFailedReads())
}
