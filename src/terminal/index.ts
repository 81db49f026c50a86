/*
 * Wires the terminal feature into the shell. `initTerminal` offers the hooks through which other
 * code opens, draws and forgets terminals, then takes up the channels that still exist. Page and
 * emulator code load late: a draw asked for before the page's code is there starts the load if a
 * terminal view is on screen, and draws again once it has come. `terminalState.activeTerminal` is
 * the shared choice of the terminal in front; it is set here before a draw.
 */
import './terminal.css'
import { render } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeForGood } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { lateModule } from '../shell/frame/late'
import { failureBanner } from '../shell/frame/parts'
import { setView } from '../shell/frame/views'
import { provide, publish } from '../shell/hooks'
import { bridgeList, isAppForeground } from '../shell/host'
import { afterPaint } from '../shell/later'
import { store } from '../shell/store'
import { emulatorCode, restoreEmulators } from './late-emulator'
import { initNavButton } from './nav-button'
import { terminalVisible } from './on-screen'
import { connectTerminal, showTmuxConnections } from './pages'
import { changeSshHistory, loadSshHistory } from './ssh-history'
import { renderSshHome } from './ssh-home'
import {
  activeItem,
  addTerminal,
  closeTerminals,
  connectedTerminal,
  focusAtDesk,
  plainTerminals,
  showTerminal,
  terminalState,
  terminals,
} from './terminals'
import { restoreSessionWorkView, toggleSessionTerminal } from './toggle-work-view'
import { removeDeletedSessionTerminals, sendWorkViewKey } from './work-view'

const terminalPage = lateModule(() => import('./page/terminal-page'))

/** Shells on the user's servers, a session's work view, and the files behind them. */
export function initTerminal(): void {
  if (globalThis.VantleShare) return

  provide({
    openTerminal,
    openServerTerminal,
    showTmuxConnections,
    renderTerminalTabs,
    renderSshHome,
    hasConnectedTerminal: profileId => Boolean(connectedTerminal(profileId)),
    forgetServerTerminals,
    toggleSessionTerminal,
    restoreSessionWorkView,
    removeDeletedSessionTerminals,
    sendWorkViewKey,
  })
  publish({ terminalInsetsChanged })
  initNavButton()
  loadSshHistory()
  restoreTerminals()
  // A tick does nothing unless the home view is open and the app is in front.
  setInterval(() => store.appView === 'home' && isAppForeground() && renderSshHome(), 3_000)
}

/** The channels outlive the page. They count at once; their emulators wait for the first paint. */
function restoreTerminals(): void {
  // Each pass overwrites the choice, so the last channel listed ends up active.
  for (const info of bridgeList('sshSessions')) terminalState.activeTerminal = addTerminal(info).id
  if (terminals.size) afterPaint(() => restoreEmulators().then(focusLate))
}

/**
 * For a terminal that was to be seen before its code had come. The person may have gone on by then, or wait for another
 * terminal, which is still connecting.
 */
function focusLate(): void {
  const hasStayed = document.activeElement?.matches('body, main, #nav-terminal')
  if (hasStayed && store.appView === 'terminal' && !terminalState.connectingTerminal) focusAtDesk()
}

function openTerminal(): void {
  closeForGood()
  $('terminal-page').classList.remove('file-mode')
  $('ssh-file-workspace').hidden = true
  setView('terminal')
  const active = activeItem()
  // A session's terminal belongs to its work view: if one is active, or none is, the first plain
  // terminal takes over, or `null` when there is none.
  if (!active || active.sessionId) terminalState.activeTerminal = plainTerminals()[0]?.id ?? null
  renderTerminalTabs()
}

function openServerTerminal(profileId: string): void {
  // Only plain terminals are searched; without a connected one, a new connection starts.
  const connected = connectedTerminal(profileId, plainTerminals())
  if (connected) showTerminal(connected.id)
  else void connectTerminal(profileId)
}

/** Fetches the page's code when it is first on screen. */
function renderTerminalTabs(): void {
  // Off screen and without the code, a call has no effect; the next one made on screen starts the
  // load.
  if (terminalPage.loaded) terminalPage.loaded.renderTerminalTabs()
  else if (terminalVisible()) {
    const fail = (error: unknown) =>
      render(failureBanner(errorText(error), renderTerminalTabs), $('terminal-main'))
    // `fail` settles the rejection, so `focusLate` runs after a failed load too.
    terminalPage.load().then(renderTerminalTabs, fail).then(focusLate)
  }
}

function forgetServerTerminals(profileId: string): void {
  closeTerminals(item => item.profileId === profileId)
  changeSshHistory(row => row.profileId === profileId)
}

function terminalInsetsChanged(keyboardVisible: boolean): void {
  if (!keyboardVisible) $('app').classList.remove('keyboard-open')
  // Before the emulator's code has come there is no terminal to fit.
  emulatorCode.loaded?.fitAfterKeyboard()
}
