/*
 * Lists the sub-agents at work in the open session, with a way into the messages of each. Loads go
 * through `trackList`, which writes into the shared tracker, and `draw` takes its rows from there,
 * not from the load's own result. So a load and an event told to the tracker end up in the same
 * view.
 */
import { html, nothing } from 'lit-html'
import { openPage } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { pageLoad, repeatLoad } from '../../shell/frame/loads'
import { emptyState, failureBanner, iconButton, loadingState } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { isClaude } from '../../shell/store'
import { dotted } from '../../shell/text'
import type { AgentTask } from '../../shell/types'
import { listen } from '../news'
import { showClaudeTaskMessages } from './claude-child'
import { showCodexTaskMessages } from './codex-child'
import { workingAgents, workingPause } from './task-fold'
import { taskDot } from './task-rows'
import { taskName, workingAgentLabel } from './task-status'
import { childTaskStatus, readTasks, taskActivityState, trackList } from './task-tracker'

/** The sub-agents that work now. Its rows are the tracker's, so that an event shows at once. */
export function showWorkingAgents(sid: string): void {
  const page = openPage('working-agents', '子智能体', { session: sid })
  // Chosen once, when the page opens.
  const showMessages = isClaude() ? showClaudeTaskMessages : showCodexTaskMessages
  // Only `loading` and `error` of this load are used below. Its list may be older than what the
  // tracker has heard meanwhile, in which case `trackList` leaves the tracker alone.
  const list = pageLoad(page.signal, () => trackList(() => readTasks(sid)), draw)

  const agentView = (task: AgentTask) => html`
    <button class="row" type="button" title=${taskName(task)} data-full-path=${taskName(task)}
      @click=${() => showMessages(sid, task)}>
      ${taskDot(task)}
      <span class="words">
        <b class="cut">${workingAgentLabel(task)}</b>
        <small>${dotted(childTaskStatus(task), task.model)}</small>
      </span>
      ${icon('chevron-right')}
    </button>`

  // Reads the tracker anew at each draw. If it names even one task as unavailable, the status line
  // says so in place of the count. The empty state needs a load that has ended without error;
  // after a failure with no rows, just the banner is shown.
  function draw(): void {
    const tracker = taskActivityState()
    const agents = workingAgents(tracker)
    const { loading, error } = list
    const standing = tracker.unavailable.size ? '暂时看不到部分子智能体的进展' : `${agents.length} 个正在工作`
    const none = loading
      ? loadingState('正在加载子智能体…', 1)
      : emptyState('network', '暂无正在工作的子智能体')
    page.draw(html`
      <div class="toolbar">
        <span class="note" role="status">${loading && !agents.length ? '正在加载…' : standing}</span>
        ${iconButton({ icon: 'refresh-cw', title: '刷新子智能体', spinning: loading, click: () => loadNow() })}
      </div>
      ${failureBanner(error, () => loadNow())}
      <div class="task-list">
        ${repeat(agents, task => task.id, agentView)}
        ${agents.length || error ? nothing : none}
      </div>`)
  }

  // Asked of the tracker as it is at that moment, so the pace follows the agents: `workingPause`
  // while at least one works, no pause given when none does.
  const every = () => (workingAgents(taskActivityState()).length ? workingPause : undefined)
  const loadNow = repeatLoad(page.signal, list.reload, { every })
  // The tracker's functions call `renderHeader` after a change; this listener redraws the rows on
  // the header's news.
  listen('header', page.signal, draw)
}
