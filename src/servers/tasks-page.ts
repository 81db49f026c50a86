/*
 * Shows the setup tasks of all servers on one page and keeps the list fresh while it is open. Each
 * refresh reads the tasks from the native part, marks them read and redraws. Beside that it asks
 * the hosts of tasks still awaiting a receipt, a few at a time and no more often than
 * receiptInterval. When their answers are in, it draws the server view and the list again.
 */
import './servers.css'
import { html, nothing } from 'lit-html'
import { backgroundTaskToolbar } from '../conversation/attachments/background-uploads'
import type { ServerTask } from '../shell/bridge'
import { dateAndTime } from '../shell/dates'
import { errorText } from '../shell/errors'
import { whileBusy } from '../shell/frame/busy'
import { openPage } from '../shell/frame/dialog'
import { icon } from '../shell/frame/icons'
import { repeatLoad } from '../shell/frame/loads'
import { toast } from '../shell/frame/notices'
import { emptyState, failureBanner, note } from '../shell/frame/parts'
import { labelOf } from '../shell/text'
import { nativeCall } from '../shell/transport'
import { awaitsReceipt, markTasksRead, readServerTasks, refreshServerTaskBadges } from './server-tasks'
import { renderServerView } from './server-view'
import { taskActionLabels } from './workspace/labels'
import { fetchReceipts, receiptInterval, reconcileWorkspaceOperation } from './workspace/receipts'
import { serverWorkspaces } from './workspace/state'

const serversAtOnce = 4

const statusLabels: Record<ServerTask['status'], string> = {
  running: '进行中',
  completed: '已完成',
  failed: '失败',
  interrupted: '已中断',
  needsTrust: '等待确认',
  remotePending: '等待任务结果',
  unknown: '结果待核实',
  cancelled: '已取消',
}

/** Follows the work on all servers, and asks the hosts for the end of what they do in the background. */
export function showBackgroundTasks(): void {
  const page = openPage('background-tasks', '后台任务')
  let nextFetch = 0
  let fetching = false
  let turn = 0

  // askHosts is not awaited, so the list appears at once with what is known. Tasks are marked read
  // before the badges are redrawn, or these would still count them. Unreadable tasks give a banner
  // that can retry.
  function refresh(): void {
    let list: unknown
    try {
      const rows = readServerTasks()
      void askHosts(rows)
      markTasksRead(rows)
      refreshServerTaskBadges(rows)
      // The rows come oldest first, and the page shows the newest on top.
      list = rows.length ? rows.map(taskCard).reverse() : emptyState('server-cog', '暂无服务器后台任务')
    } catch (error) {
      list = failureBanner(errorText(error), refresh)
    }
    page.draw(html`${backgroundTaskToolbar('server', 'tasks-clear', clear)}
      <div id="server-task-list" class="server-cards">${list}</div>`)
  }

  /** A few servers at a time, in turn. */
  async function askHosts(rows: ServerTask[]): Promise<void> {
    // A server with several waiting tasks is asked once.
    const servers = [...new Set(rows.filter(awaitsReceipt).map(row => row.profile))]
    if (fetching || performance.now() < nextFetch || !servers.length || !globalThis.Native?.remoteSetup)
      return
    // With six servers the first round takes 0 to 3 and leaves turn at 4. The next takes 4, 5, 0,
    // 1 and leaves 8, which wraps to 2, so the third takes 2 to 5.
    turn %= servers.length
    const taken = [...servers.slice(turn), ...servers.slice(0, turn)].slice(0, serversAtOnce)
    turn += taken.length
    fetching = true
    // Counted from the start of a round; `fetching` holds off the next if this one takes longer.
    nextFetch = performance.now() + receiptInterval
    await Promise.all(taken.map(fetchReceipts))
    fetching = false
    renderServerView()
    refreshNow()
  }

  async function clear(event: Event): Promise<void> {
    // A workspace that never sees its receipt would wait for it for ever.
    for (const state of serverWorkspaces.values()) if (state.remotePending) reconcileWorkspaceOperation(state)
    if (globalThis.Native?.clearGlobalServerTasks) {
      const clearing = () => nativeCall('clearGlobalServerTasks')
      // currentTarget is set only during dispatch, so it has to be read before any await. A
      // failure becomes a toast, and the redraw below follows either way.
      await whileBusy(event.currentTarget, clearing).catch(error => toast(errorText(error)))
    }
    renderServerView()
    refreshNow()
  }

  // Declared after its users, which is fine: askHosts and clear reach it only after an await or a
  // click.
  const refreshNow = repeatLoad(page.signal, refresh, { every: 1_200 })
}

function taskCard({ server, action, status, detail, percent, time }: ServerTask) {
  const running = status === 'running' || status === 'remotePending'
  const tone = status === 'completed' ? 'ok' : status === 'failed' ? 'bad' : 'wait'
  const mark = running
    ? icon('loader-circle', 'spin')
    : icon(status === 'completed' ? 'circle-check' : 'circle-alert', tone)
  // Without a finite number the attribute is left out and the bar shows no definite share. 0 is
  // kept.
  const share = Number.isFinite(percent) ? percent : nothing
  return html`<article class="sheet card server-task">
    <header>
      ${mark}<b>${server || '服务器'} · ${taskActionLabels[action] ?? '远端操作'}</b>
      <span class="badge">${labelOf(statusLabels, status)}</span>
    </header>
    ${note(detail)}
    ${running ? html`<progress max="100" value=${share} aria-label="任务进度"></progress>` : nothing}
    <time class="note mono">${dateAndTime(time, '—')}</time>
  </article>`
}
