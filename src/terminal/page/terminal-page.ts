/*
 * Draws the terminal page into `terminal-main` and keeps it fitting and current. A full render
 * sets which emulator's block is visible, draws the template, and leaves sizing and tab scrolling
 * to the next frame. A timer then repeats only the drawing and the latency check while terminals
 * exist. Listeners on the window, the document and the blocks are set up once, at the first
 * render, and mostly refit the terminal when its surroundings change. The emulators live in
 * lasting nodes that the template merely holds, so redraws leave them alone.
 */
import './terminal-page.css'
import { html, nothing, render } from 'lit-html'
import { $, update } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { commandButton, failureBanner, iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { startHold } from '../../shell/frame/touch/hold'
import { isAppForeground } from '../../shell/host'
import { store } from '../../shell/store'
import { requestCloseTerminal } from '../connect/closing'
import { connectAgain } from '../connect/connect'
import { chooseTerminalServer } from '../connect/server-picker'
import { restoreEmulators, restoreError } from '../late-emulator'
import { openSshFiles } from '../pages'
import { notePress } from '../sending'
import {
  activeItem,
  focusAtDesk,
  isConnected,
  plainTerminals,
  selectTerminal,
  type TerminalItem,
  terminalState,
  terminals,
} from '../terminals'
import { clearTerminalSelections, updateTerminalScrollControl } from '../touch/selection'
import { belongsTo } from '../work-view'
import { keyBarView } from './key-bar'
import { refreshTerminalLatency, statusView } from './status'
import { blocks, claimTerminal, controls, fitTerminal } from './surface'
import { terminalConnectionOptions } from './terminal-sheets'
import { workViewNotice } from './work-view-notice'

const tickStep = 250
/** A tab shows output for this long. */
const activityTime = 1_400
const doubleTapTime = 500

let watching = false
let ticker: ReturnType<typeof setInterval> | undefined
let revealedTab: Element | null = null
/**
 * `-Infinity` keeps the first tap from looking like a second one, however early it comes.
 */
let closedAt = -Infinity

/** The terminal page, which is also the work view. */
export function renderTerminalTabs(): void {
  if (!watching) watchSurroundings()
  const active = activeItem()
  // An item whose emulator hasn't been opened yet has no block to hide.
  for (const item of terminals.values()) if (item.element) update(item.element, { hidden: item !== active })
  draw()
  updateTerminalScrollControl()
  requestAnimationFrame(settle)
  void refreshTerminalLatency()
  // `??=` starts one timer at most, however often the page is rendered.
  if (terminals.size) ticker ??= setInterval(tickTerminalPage, tickStep)
}

function watchSurroundings(): void {
  watching = true
  addEventListener('resize', fitTerminal)
  for (const act of ['pointerdown', 'wheel']) addEventListener(act, pressed, { capture: true, passive: true })
  // `focus` doesn't bubble: capturing is what lets the window hear it from elements within the
  // page.
  addEventListener('focus', claimTerminal, true)
  visualViewport?.addEventListener('resize', fitTerminal)
  // Catches changes of the blocks' size that no window event tells of, such as the blocks being
  // shown or hidden.
  new ResizeObserver(() => {
    fitTerminal()
    updateTerminalScrollControl() // the handles of a surface that has left the screen go with it
  }).observe(blocks)
  const looks = { attributeFilter: ['data-theme', 'data-accent'] }
  // `fitTerminal` also hands the page's current colours to the emulator, so a new theme or accent
  // goes through it.
  new MutationObserver(fitTerminal).observe(document.documentElement, looks)
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', () =>
    requestAnimationFrame(fitTerminal),
  )
  document.addEventListener('visibilitychange', () => document.hidden && clearTerminalSelections())
}

/** The keys on the screen are typed like others. */
function pressed({ target }: Event): void {
  // A target such as the document has no `closest`, and its press counts as one outside the keys.
  if (!(target as Element).closest?.('#terminal-keys, .work-key')) notePress()
}

/** What needs the layout of what has just been drawn. */
function settle(): void {
  fitTerminal()
  const tab = $('terminal-main').querySelector('#terminal-tabs [aria-current]')
  // Only a tab that has newly become current is scrolled to: later renders leave the tab row where
  // the person has moved it.
  if (tab !== revealedTab) tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  revealedTab = tab
}

/** Activity marks and latency age by themselves. */
function tickTerminalPage(): void {
  if (!terminals.size) {
    clearInterval(ticker)
    // Must be `undefined` again, or the next render's `??=` would never start a new timer.
    ticker = undefined
  } else if (isAppForeground() && store.appView === 'terminal') {
    draw()
    void refreshTerminalLatency()
  }
}

function draw(): void {
  const active = activeItem()
  const notice = workViewNotice()
  const busy = terminalState.connectingTerminal
  // It keeps the focus: what somebody types on is heard, and reaches the agent as soon as they have looked.
  const comesBack = notice && belongsTo(active) && active.state === 'reconnecting'
  // A notice hides the surface, unless the work view's own terminal is reconnecting.
  const view = html`
    ${headView(active, busy)}
    <div id="terminal-tabs" role="group" aria-label="SSH 终端" ?hidden=${!active}>
      ${repeat(plainTerminals(), item => item.id, tabView)}
    </div>
    <div id="terminal-empty" class="empty" ?hidden=${Boolean(active)}>
      ${icon('square-terminal')}<b>暂无终端连接</b>
      ${commandButton({
        id: 'terminal-empty-connect',
        text: '连接服务器',
        disabled: busy,
        click: chooseTerminalServer,
      })}
    </div>
    ${notice ?? nothing}
    ${active && !active.term ? failureBanner(restoreError, restoreEmulators) : nothing}
    <div id="terminal-surface" class=${comesBack ? 'comes-back' : nothing}
      ?hidden=${!active || Boolean(notice && !comesBack)}>${blocks}${controls}</div>
    ${keyBarView()}`
  render(view, $('terminal-main'))
}

function headView(active: TerminalItem | undefined, busy: boolean) {
  const browse = () => openSshFiles(active?.profileId)
  const close = ({ timeStamp }: Event) => {
    // The next terminal is under the finger at once.
    if (!active || timeStamp - closedAt < doubleTapTime) return
    requestCloseTerminal(active.id)
    // Set only if the active terminal changed at once. A close at 1,000 makes taps before 1,500
    // void; a request that leaves the terminal in front holds nothing up.
    if (activeItem() !== active) closedAt = timeStamp
  }
  const reconnect = () => active && connectAgain(active, '', active.id)
  return html`<header class="page-head">
    <h1>终端${statusView()}</h1>
    ${iconButton({ id: 'terminal-files', icon: 'folder', title: '文件浏览', click: browse })}
    ${iconButton({
      id: 'terminal-reconnect',
      icon: 'rotate-cw',
      title: '重新连接',
      disabled: !active || busy,
      click: reconnect,
    })}
    ${iconButton({
      id: 'terminal-close',
      icon: 'x',
      title: '关闭当前终端',
      ends: true,
      disabled: !active,
      click: close,
    })}
    ${iconButton({
      id: 'terminal-new',
      icon: 'plus',
      title: '新建 SSH 连接',
      disabled: busy,
      click: chooseTerminalServer,
    })}
  </header>`
}

/** Its outline measures 100, so that the style's dash runs round it. */
const activityMark = html`<svg class="lucide" data-lucide="square" viewBox="0 0 24 24" aria-hidden="true"
  ><rect pathLength="100" width="18" height="18" x="3" y="3" rx="2"/></svg>`

function tabView(item: TerminalItem) {
  // Output at 5,000 keeps the mark until 6,400, and a later draw takes it away.
  const writes = isConnected(item) && performance.now() - item.lastOutputAt < activityTime
  const select = () => {
    selectTerminal(item.id)
    focusAtDesk()
  }
  // A long press opens the options of this tab's terminal, even if another one is active.
  return html`<button type="button" aria-current=${item === activeItem() ? 'page' : nothing} @click=${select}
    @pointerdown=${(event: PointerEvent) => startHold(event, () => terminalConnectionOptions(item))}>
    <span class=${writes ? 'is-active' : nothing} title=${writes ? '输出中' : '终端'}
      >${writes ? activityMark : icon(isConnected(item) ? 'terminal' : 'unplug')}</span>${item.name} · ${item.number}
  </button>`
}
