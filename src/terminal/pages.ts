import { lateDoor } from '../shell/frame/late'

// The pages of this room. Their code is not in the first load.

export const chooseTerminalServer = lateDoor(() => import('./connect/server-picker'), 'chooseTerminalServer')
export const showTmuxConnections = lateDoor(() => import('./connect/tmux-dialogs'), 'showTmuxConnections')
export const connectTerminal = lateDoor(() => import('./connect/connect'), 'connectTerminal')
export const connectAgain = lateDoor(() => import('./connect/connect'), 'connectAgain')
export const requestCloseTerminal = lateDoor(() => import('./connect/closing'), 'requestCloseTerminal')
export const openSshFiles = lateDoor(() => import('./panes/file-workspace'), 'openSshFiles')
