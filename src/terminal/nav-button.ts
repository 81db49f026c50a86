/*
 * Makes `nav-terminal` a button with two uses, kept in `opensFiles`. The stored mode is read once
 * at the start; a long press flips it, stores it and redraws the label. A click reads the flag at
 * that moment, so the listeners need no change.
 */
import { html, render } from 'lit-html'
import { $, update } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { tick } from '../shell/frame/touch/haptics'
import { startHold } from '../shell/frame/touch/hold'
import { readText, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { openSshFiles } from './pages'
import { showTerminal } from './terminals'

const modeKey = 'nav-terminal-mode'

let opensFiles = false

/** The button of the bottom bar opens terminals or files; a long press changes which. */
export function initNavButton(): void {
  const button = $('nav-terminal')
  opensFiles = readText(modeKey) === 'files'
  // lit-html draws beside what a container already holds, so the static content must go first.
  button.replaceChildren()
  renderNavButton()
  button.addEventListener('click', open)
  button.addEventListener('pointerdown', event => {
    if (event.button === 0) startHold(event, switchMode, { time: 550, reach: 10 })
  })
}

function renderNavButton(): void {
  const label = opensFiles ? '文件' : '终端'
  render(html`${icon(opensFiles ? 'folder' : 'square-terminal')}<span>${label}</span>`, $('nav-terminal'))
  update($('nav-terminal'), { ariaLabel: label, title: '长按切换终端 / 文件' })
}

function open(): void {
  if (opensFiles) void openSshFiles()
  else showTerminal()
}

function switchMode(): void {
  opensFiles = !opensFiles
  writePreference(modeKey, opensFiles ? 'files' : 'terminal')
  tick(['navigationHaptic'], 30)
  renderNavButton()
  // On the terminal page the switch acts at once; elsewhere it waits for a click.
  if (store.appView === 'terminal') open()
}
