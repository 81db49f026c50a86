import './frame/tokens.css'
import './frame/parts.css'
import './frame/frame.css'
import './frame/floating-menu.css'
import { initBusy } from './frame/busy'
import { initDialog } from './frame/dialog'
import { findElements } from './frame/elements'
import { initLateModules } from './frame/late'
import { initNotices } from './frame/notices'
import { initOptionPicker } from './frame/option-picker'
import { initPathBubble } from './frame/path-bubble'
import { initHost } from './host'
import { initReadMarks } from './sync/read-marks'
import { initTransport } from './transport'

/** The ground floor: what every room stands on. */
export function initShell(): void {
  findElements()
  initTransport()
  initHost()
  initBusy()
  initNotices()
  initDialog()
  initLateModules()
  initOptionPicker()
  initPathBubble()
  initReadMarks()
}
