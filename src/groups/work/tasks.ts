/*
 * Shows the tasks of a group, or of one goal's round, as cards that are read again every five
 * seconds. `showGroupTasks` opens the page and loads one page of the list, and `taskView` makes a
 * card of each task. Turning a page opens the board anew with another trail but the same
 * objective, so the limit to a round is kept throughout.
 */
import { html, nothing } from 'lit-html'
import { cards } from '../../agent-config/config-views'
import { openPage } from '../../shell/frame/dialog'
import { pageLoad, repeatLoad } from '../../shell/frame/loads'
import { commandButton, note } from '../../shell/frame/parts'
import { groupTaskWakeLabel } from '../labels'
import { showGroupMemberConversation } from '../members/member-viewer'
import { backToChat, loadedView } from '../page-parts'
import type { GroupTask } from '../types'
import { cursorPager, type Trail } from './pager'
import { type ListPage, readTasks } from './work-host'
import { dateAndTime, taskBadge } from './work-labels'

/** Limits the board to the round of a goal, whose page it goes back to. */
export interface Objective {
  /**
   * Goes to the host as `root_id`; a goal's page passes its own `root_id` here.
   */
  round: string
  back(): void
}

/** What the members report of their tasks. */
export function showGroupTasks(gid: string, objective?: Objective, trail: Trail = []): void {
  // The way back does not follow the trail: from the third page of a round it leads straight to
  // the goal, and without an objective to the chat.
  const page = openPage('group-tasks', '群任务状态', { back: objective?.back ?? backToChat(gid), top: true })
  const tasks = pageLoad(page.signal, () => readTasks(gid, trail.at(-1), objective?.round), draw)

  const listView = (list: ListPage<GroupTask>) => html`
    <div class="group-cards" aria-live="polite">
      ${cards(list.items, taskView, 'list-checks', '还没有派发的协作任务')}
    </div>
    ${cursorPager(trail, list, next => showGroupTasks(gid, objective, next))}`

  function draw(): void {
    page.draw(html`
      ${note('成员明确报告的协作状态。会话结束不代表任务完成；恢复提醒状态显示在相应任务下方。')}
      ${loadedView(tasks, listView)}`)
  }

  draw()
  repeatLoad(page.signal, tasks.refresh, { every: 5_000 })
}

function taskView(task: GroupTask) {
  // Much of this may be empty. A sequence number of 0 or none shows a dash, and an empty reason
  // gives way to the waiting text.
  const { state, attention, message_seq, reason, dependencies, wait_mode, deadline, wake } = task
  const name = task.name || '成员'
  // Two dependencies, the second unnamed, give "阿青、成员". Without any, this is an empty string, and
  // the sentence about waiting is not built.
  const awaited = dependencies.map(other => other.name || '成员').join('、')
  const click = () => showGroupMemberConversation(task)
  return html`<article class="sheet card">
    <header><b class="cut" title=${name}>${name}</b>${taskBadge(task)}</header>
    ${note(`协作消息 #${message_seq || '—'}`)}
    <p class="group-prose">${reason || '等待成员报告进展'}</p>
    ${note(awaited && `等待${wait_mode === 'any' ? '任一' : '全部'}：${awaited}`)}
    ${note(deadline && `等待截止 ${dateAndTime(deadline)}`)}
    ${note(wake && groupTaskWakeLabel(wake))}
    ${state === 'working' && attention ? html`<p class="form-error">任务尚未完成，但成员当前未运行，请查看会话。</p>` : nothing}
    <footer>${commandButton({ text: '查看成员会话', small: true, disabled: !task.runtime_status, click })}</footer>
  </article>`
}
