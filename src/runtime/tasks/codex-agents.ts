/*
 * Lists the sub-agents of a Codex session, each with a button that opens its conversation. Every
 * load goes through readAgents(), whether an event, the pause between loads or the person has
 * caused it, and draw() shows the list, the failure or the waiting state. The flag `freshWanted`
 * carries the person's wish for a fresh look from refresh() to the next load.
 */
import { html } from 'lit-html'
import { openPage } from '../../shell/frame/dialog'
import { pageLoad, repeatLoad } from '../../shell/frame/loads'
import { emptyState, failureBanner, iconButton, loadingState } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { store } from '../../shell/store'
import type { AgentTask } from '../../shell/types'
import { afterBurst, listen } from '../news'
import { showCodexTaskMessages } from './codex-child'
import { taskLimit, workingPause } from './task-fold'
import { codeLine, summaryLine, taskRow } from './task-rows'
import { isUnderWay, taskName } from './task-status'
import { childTaskStatus, readTasks, trackList } from './task-tracker'

/** Every sub-agent of a Codex session, also those that have ended. */
export function showCodexTasks(sid: string): void {
  const page = openPage('codex-tasks', '原生子代理', { session: sid })
  const list = pageLoad(page.signal, readAgents, draw)
  /** The person has asked the host to look for itself. */
  let freshWanted = false

  async function readAgents(): Promise<AgentTask[]> {
    const fresh = freshWanted
    // Cleared before anything is awaited, so a wish that comes during this read is kept for the
    // next one.
    freshWanted = false
    const { tasks } = await trackList(async () => {
      // An empty first answer leads to a second, fresh read, but only if the session has a thread.
      // After a fresh read an empty list is taken as it is.
      const known = await readTasks(sid, fresh)
      // The host may not have looked into the thread yet.
      return !fresh && !known.tasks.length && store.current?.thread_id ? readTasks(sid, true) : known
    })
    return tasks.slice(0, taskLimit)
  }

  function refresh(): void {
    // Must be set before loadNow(), which chooses between reload and refresh by it, and passes it
    // on through readAgents().
    freshWanted = true
    loadNow()
  }

  const agentView = (task: AgentTask) =>
    taskRow(task, {
      name: taskName(task),
      facts: [childTaskStatus(task), task.model, task.effort],
      buttons: iconButton({
        icon: 'message-square',
        title: '查看子代理对话',
        click: () => showCodexTaskMessages(sid, task),
      }),
      more: [codeLine(task.agentPath), summaryLine(task)],
    })

  const agentsView = (tasks: AgentTask[]) => html`
    <div class="toolbar">
      <span class="note">${tasks.length} 个子代理</span>
      ${iconButton({ icon: 'refresh-cw', title: '刷新', spinning: list.loading, click: refresh })}
    </div>
    <div class="task-list">
      ${tasks.length ? repeat(tasks, task => task.id, agentView) : emptyState('network', '暂无子代理')}
    </div>`

  function draw(): void {
    const waiting = loadingState('正在加载子代理…', 1)
    // A failure hides even a list that was read before. The retry always asks for a fresh look.
    page.draw(list.error ? failureBanner(list.error, refresh) : list.view(agentsView, waiting))
  }

  draw()
  // While any agent in the last list is under way, the next load follows after workingPause, 5
  // seconds. Otherwise no pause is given.
  const loadNow = repeatLoad(page.signal, () => (freshWanted ? list.reload() : list.refresh()), {
    every: () => (list.value?.some(isUnderWay) ? workingPause : undefined),
  })
  // The event serves only as a reason to read the list again; its content isn't used here.
  listen('codexTasks', page.signal, afterBurst(loadNow))
}
