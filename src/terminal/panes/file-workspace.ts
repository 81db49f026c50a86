/*
 * Draws the file workspace over the terminal page and turns taps into loads, menus and dialogs.
 * What it shows lives in workspace and panes; the code that changes them calls workspace.draw,
 * which openSshFiles points at draw here. Each draw renders the whole view from that state, and
 * lit-html changes only what differs. When connections come or go, followSshConnections reads
 * again what has become stale, or shows that no server is connected.
 */
import './panes.css'
import { html, nothing, render } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { live } from 'lit-html/directives/live.js'
import type { SshFileRow } from '../../shell/bridge'
import { $ } from '../../shell/frame/elements'
import { typed } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { choice } from '../../shell/frame/option-picker'
import { commandButton, emptyState, iconButton, loadMoreButton, scrollStop } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { tick } from '../../shell/frame/touch/haptics'
import { startHold } from '../../shell/frame/touch/hold'
import { hooks, provide } from '../../shell/hooks'
import { showTerminal } from '../terminals'
import { askName, showRowMenu } from './file-actions'
import { browse, connectedHosts, load, loginOf, type SshFilePane, shownPanes, workspace } from './file-panes'
import { fromHome, join } from './paths'

/** The files of the servers that have a connected terminal, in place of the terminals. */
export function openSshFiles(preferred = ''): void {
  hooks.openTerminal?.()
  hooks.clearTerminalSelections?.()
  $('terminal-page').classList.add('file-mode')
  $('ssh-file-workspace').hidden = false
  // This has to come before browse, which draws at once; until then drawing does nothing.
  workspace.draw = draw
  provide({ followSshConnections })
  const hosts = connectedHosts()
  // The server asked for comes first, then the one browsed last, then any connected one. They are
  // matched by login, so another profile of the same login will do.
  const host = hosts.get(loginOf(preferred)) ?? hosts.get(loginOf(workspace.host)) ?? [...hosts.values()][0]
  // With no server connected the host is empty, and browse then loads nothing.
  browse(host?.profileId ?? '')
}

const hostIsConnected = () => connectedHosts().has(loginOf(workspace.host))

function followSshConnections(): void {
  // Connections also change while the workspace is hidden; the next opening reads what is stale by
  // then.
  if (!$('ssh-file-workspace').checkVisibility()) return
  // browse loads only panes whose listing is old or was read over other connections, so calling it
  // at each change is cheap.
  if (hostIsConnected()) browse()
  else draw()
}

function draw(): void {
  const { host, dual, busy } = workspace
  const options = [...connectedHosts().values()].map(({ profileId, name }) => ({
    value: profileId,
    text: name,
  }))
  // The switch is made before browse, which then counts the second pane among those shown and
  // loads it if needed.
  const split = () => {
    workspace.dual = !dual
    browse()
  }
  const view = html`
    <header class="page-head">
      <div class="ssh-file-host">
        ${choice({
          label: '已连接主机',
          prompt: '已连接主机',
          value: host,
          options,
          disabled: busy || !options.length,
          change: browse,
        })}
      </div>
      ${iconButton({ icon: 'columns-2', title: '切换双栏', pressed: dual, click: split })}
      ${iconButton({ icon: 'square-terminal', title: '返回终端', click: () => showTerminal() })}
    </header>
    <p class="note ssh-file-status" role="status" ?hidden=${!busy}>正在执行文件操作…</p>
    ${
      hostIsConnected()
        ? html`<div class="ssh-file-panes ${dual ? 'dual' : ''}">${shownPanes().map(paneView)}</div>`
        : html`<div class="empty">${icon('folder')}<p>先连接 SSH 主机，即可浏览文件。</p></div>`
    }`
  render(view, $('ssh-file-workspace'))
  // On a phone a field shows a few letters of the path: its end tells the folders apart.
  for (const field of $('ssh-file-workspace').querySelectorAll('form .search')) {
    // The field in use is left alone, or its text would move under the caret while the person
    // types.
    if (field !== document.activeElement) field.scrollLeft = field.scrollWidth
  }
}

function paneView(pane: SshFilePane) {
  const { busy } = workspace
  const open = (event: Event) => {
    event.preventDefault()
    // An empty field falls back to the folder that is open, and "~/reports" is asked for as
    // "./reports". The busy check keeps a submit from loading in the middle of a change.
    if (!workspace.busy) void load(pane, fromHome(pane.typed || pane.path))
  }
  // From "/home/deploy" this asks for "/home/deploy/..", and the pane then takes the path that the
  // reply names, if it names one.
  const up = () => load(pane, join(pane.path, '..'))
  return html`<section class="ssh-file-pane">
    <form @submit=${open}>
      <input class="search mono" aria-label="目录路径" autocomplete="off" autocapitalize="off" spellcheck="false"
        enterkeyhint="go" .value=${live(pane.typed ?? pane.path)} ?disabled=${busy}
        @input=${(event: Event) => (pane.typed = typed(event))}>
      ${iconButton({ icon: 'arrow-up', title: '上级目录', disabled: busy, click: up })}
      <button class="icon" type="submit" title="打开目录" aria-label="打开目录"
        ?disabled=${busy}>${icon('arrow-right')}</button>
      <div class="ssh-file-tools">
        ${commandButton({
          text: '刷新',
          icon: 'refresh-cw',
          small: true,
          disabled: busy,
          click: () => load(pane),
        })}
        ${commandButton({
          text: '新建目录',
          icon: 'folder-plus',
          small: true,
          disabled: busy,
          click: () => askName(pane),
        })}
      </div>
    </form>
    <p class="form-error" role="alert" tabindex=${scrollStop(pane.error)} ?hidden=${!pane.error}>${pane.error}</p>
    ${keyed(`${workspace.host}:${pane.path}`, rowsView(pane))}
  </section>`
}

/** Another folder is another element, and so begins at its top. */
function rowsView(pane: SshFilePane) {
  // The rows are built anew only for another array or another closed state, so a draw for a long
  // folder costs little. A load must therefore bring a new array: a row changed in place would not
  // show.
  const { rows, loading, more, error } = pane
  const closed = workspace.busy || loading
  return html`<div class="ssh-file-rows">
    ${guard([rows, closed], () => rows.map(row => rowView(pane, row, closed)))}
    ${loading ? html`<p class="note" role="status">加载中…</p>` : nothing}
    ${loading || rows.length || error ? nothing : emptyState('folder-open', '目录为空')}
    ${more ? loadMoreButton({ disabled: closed, click: () => load(pane, pane.path, true) }) : nothing}
  </div>`
}

/**
 * A tap enters a folder but opens the menu of a file. Holding opens the menu of either, and is the
 * only way to that of a folder.
 */
function rowView(pane: SshFilePane, row: SshFileRow, closed: boolean) {
  const { name, directory, link, permissions, size } = row
  const tap = () => (directory ? load(pane, join(pane.path, name)) : showRowMenu(pane, row))
  const held = () => {
    tick(['navigationHaptic'], 30)
    showRowMenu(pane, row)
  }
  // A closed row takes neither a tap nor a hold, as its folder may be about to change.
  return html`<button class="row" type="button" ?disabled=${closed} @click=${tap}
    @pointerdown=${(event: PointerEvent) => closed || startHold(event, held, { time: 550, reach: 10 })}>
    ${icon(directory ? 'folder' : link ? 'link' : 'file')}
    <span class="words">
      <b>${name}</b><small class="mono">${permissions}${directory ? '' : ` · ${size} B`}</small>
    </span>
  </button>`
}
