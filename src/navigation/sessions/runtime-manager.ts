/*
 * Lists the agent processes of the active server and lets the user stop or start each from its
 * row. The page load holds the rows and redraws the page; a click changes one session and then
 * refreshes that load, so the new state comes from the host and is not assumed. Wording and icons
 * depend on whether the app manages the process or merely holds a connection to a shared service.
 */
import '../dialogs.css'
import { html } from 'lit-html'
import { errorText } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { openPage } from '../../shell/frame/dialog'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { emptyState, iconButton, loadingSheets } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { catchUpLists } from '../../shell/sync/sessions'
import { sessionRuntimeLabels, sharedServiceSession } from '../session-status'
import { changeRuntime, type RuntimeEntry, readRuntimeEntries } from './session-runtime'

/** The agent processes of the active server, each with the button that stops or starts it. */
export function showTmuxManager(): void {
  const page = openPage('runtime-manager', '会话运行管理')
  const entries = pageLoad(page.signal, readRuntimeEntries, draw)

  function draw(): void {
    page.draw(entries.view(listView, loadingSheets(1)))
  }

  function listView(rows: RuntimeEntry[]) {
    if (!rows.length) return emptyState('messages-square', '暂无会话')
    return html`<div class="sheet menu-sheet">${repeat(rows, row => row.id, rowView)}</div>`
  }

  function rowView(entry: RuntimeEntry) {
    const { mode, stop, restart } = sessionRuntimeLabels(entry)
    // An unknown state is undefined and counts as not alive, so such a row offers the start
    // button.
    const alive = entry.tmux_alive
    const shared = sharedServiceSession(entry)
    const click = (event: Event) => whileBusy(event.currentTarget, () => toggle(entry))
    return html`<div class="row runtime-entry" data-id=${entry.id}>
      <i class="dot ${alive ? 'online' : 'muted'}"></i>
      <span class="words"><b class="cut">${entry.title}</b><small>${mode} · ${stateText(entry)}</small></span>
      ${
        alive
          ? iconButton({ icon: shared ? 'unplug' : 'square', title: stop, danger: true, click })
          : iconButton({ icon: 'rotate-cw', title: restart, click })
      }
    </div>`
  }

  async function toggle({ id, tmux_alive }: RuntimeEntry): Promise<void> {
    try {
      // Decided by the state that the row showed when it was drawn, so the click does what its
      // button said.
      await changeRuntime(id, tmux_alive ? 'tmux-stop' : 'restart')
      void catchUpLists()
      // Awaited, unlike the lists above, so the action lasts until the rows have been read again.
      await entries.refresh()
    } catch (error) {
      // After a refused change the refresh is skipped and the row keeps its old state.
      toast(errorText(error))
    }
  }

  // Called last: `draw` reads `entries`, which must be assigned first.
  void entries.reload()
}

function stateText(entry: RuntimeEntry): string {
  // For a shared service `tmux_alive` speaks of the app's connection, so a false value says
  // nothing about the native task.
  if (sharedServiceSession(entry)) return entry.tmux_alive ? 'App 已连接' : 'App 未连接，原生状态未知'
  return entry.tmux_alive ? '进程运行中' : '进程已停止'
}
