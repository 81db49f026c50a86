/*
 * A terminal shows on its own page or in the work view, and only the active one.
 */
import { store } from '../shell/store'
import { activeItem, type TerminalItem } from './terminals'
import { workViewShown } from './work-view'

export const terminalVisible = () => store.appView === 'terminal' || workViewShown()
export const isOnScreen = (item: TerminalItem) => item === activeItem() && terminalVisible()
