/*
 * Draws the SSH history on the home page as a grid of cards with a pager above it. Rows come from
 * sshHistory, and what a card shows and does depends on whether its terminal is still in the
 * terminals map. Scrolling feeds scrolledRows, which the pager reads at the next drawing; the
 * pager's buttons only scroll, and the scroll event brings the new page number.
 */
import { html, render } from 'lit-html'
import { statusDot } from '../servers/connection-state'
import { serverProfile } from '../servers/profiles'
import type { ConnectionState, ServerProfile } from '../shell/bridge'
import { $, update } from '../shell/frame/elements'
import { icon } from '../shell/frame/icons'
import { iconButton } from '../shell/frame/parts'
import { repeat } from '../shell/frame/repeat'
import { reducesMotion } from '../shell/host'
import { store } from '../shell/store'
import { chooseTerminalServer, connectAgain, requestCloseTerminal } from './pages'
import { type SshHistoryEntry, sshHistory } from './ssh-history'
import { isConnected, isLive, showTerminal, terminals } from './terminals'

/** From one row of two cards to the next, in px. */
const rowStep = 164
const previewLines = 7

/**
 * Kept between drawings, since each one builds the pager anew.
 */
let scrolledRows = 0

/** The SSH history as cards, each with the last lines of its terminal. */
export function renderSshHome(): void {
  const section = $('home-ssh')
  update(section, { hidden: !globalThis.Native?.profiles, ariaLabel: 'SSH 历史' })
  if (section.hidden) return
  // Rows of servers without a profile get no card. cardView relies on this when it takes the
  // profile for granted.
  const rows = sshHistory.filter(row => serverProfile(row.profileId))
  const view = html`
    <header>
      <h2>SSH</h2>
      ${pagerView(Math.ceil(rows.length / 2))}
      ${iconButton({ id: 'home-ssh-add', icon: 'plus', title: '连接服务器', click: () => chooseTerminalServer() })}
    </header>
    <div class="ssh-grid" @scroll=${followScroll}>
      ${rows.length ? repeat(rows, row => row.id, cardView) : firstCardView()}
    </div>`
  render(view, section)
}

function followScroll(event: Event): void {
  // The nearest row counts: 250 px are 1.52 steps, so 2 rows, and the pager shows page 3 if there
  // is one.
  scrolledRows = Math.round((event.target as HTMLElement).scrollTop / rowStep)
  renderSshHome()
}

function pagerView(pages: number) {
  // After cards have gone, scrolledRows may still be too high: 4 with two pages left gives page 2,
  // not 5.
  const page = Math.min(scrolledRows + 1, pages)
  const turn = (rows: number) => () =>
    $('home-ssh')
      .querySelector('.ssh-grid')
      ?.scrollBy({ top: rows * rowStep, behavior: reducesMotion() ? 'instant' : 'smooth' })
  return html`<nav class="ssh-pager" aria-label="SSH 预览分页" ?hidden=${pages <= 1}>
    ${iconButton({ icon: 'chevron-up', title: '上一组', small: true, disabled: page <= 1, click: turn(-1) })}
    <span class="mono">${page} / ${pages}</span>
    ${iconButton({ icon: 'chevron-down', title: '下一组', small: true, disabled: page >= pages, click: turn(1) })}
  </nav>`
}

function firstCardView() {
  return html`<button class="ssh-first" type="button" @click=${() => chooseTerminalServer()}>
    ${icon('terminal')}<span>连接服务器</span>${icon('plus')}
  </button>`
}

function cardView(row: SshHistoryEntry) {
  const profile = serverProfile(row.profileId)!
  // A terminal that is reconnecting counts as live and is shown as it is. Otherwise a new
  // connection is made from the row, and is told of the old terminal if that still has its tab.
  const open = () => {
    const item = terminals.get(row.id)
    return isLive(item) ? showTerminal(row.id) : connectAgain(row, row.id, item?.id)
  }
  const remove = () => requestCloseTerminal(row.id, true)
  const ends = terminals.has(row.id)
  const title = ends ? '关闭终端并移除历史' : '移除 SSH 历史'
  return html`<div class="sheet ssh-card">
    <button type="button" title="连接 ${profile.name}" @click=${open}>
      <span class="ssh-preview">${lastLines(row.id) || addressOf(profile)}</span>
      <span class="ssh-footer">
        ${statusDot(cardState(row))}
        <b class="cut">${profile.name} · ${row.number ?? 1}</b>
        <small class="cut">${profile.host}</small>
      </span>
    </button>
    ${iconButton({ icon: 'x', title, small: true, ends, click: remove })}
  </div>`
}

/**
 * An existing terminal decides alone, and while it reconnects it counts as disconnected. Without
 * one, the server's last snapshot speaks.
 */
function cardState({ id, profileId }: SshHistoryEntry): ConnectionState {
  if (terminals.has(id)) return isConnected(terminals.get(id)) ? 'connected' : 'disconnected'
  return store.serverSnapshots.get(profileId)?.ssh ?? 'unknown'
}

const addressOf = ({ username, host, port }: ServerProfile) => `${username}@${host}\nSSH :${port}`

/** Up to the cursor's line, without the empty ones. */
function lastLines(id: string): string {
  const buffer = terminals.get(id)?.term?.buffer.active
  if (!buffer) return ''
  const cursor = buffer.baseY + buffer.cursorY
  const lines: string[] = []
  for (let row = Math.max(0, cursor - previewLines + 1); row <= cursor; row++) {
    lines.push(buffer.getLine(row)?.translateToString().trimEnd() ?? '')
  }
  return lines.filter(Boolean).join('\n')
}
