/*
 * Shows the goals of a group as a paged list of cards, and a single goal as a page that is read
 * again every five seconds. The list opens the goal's page, which leads on to the tasks of its
 * round, to the action forms or to the chat. Each page hands its `draw` to `pageLoad` and draws
 * from the load's state. The way back travels along as a callback, so a page reached through
 * several others still returns to where the user began.
 */
import { html, nothing } from 'lit-html'
import { openPage } from '../../shell/frame/dialog'
import { disclosure } from '../../shell/frame/disclosure'
import { pageLoad, repeatLoad } from '../../shell/frame/loads'
import { commandButton, emptyState, note } from '../../shell/frame/parts'
import { changeDraft } from '../drafts'
import { backToChat, loadedView } from '../page-parts'
import type { GroupGoal } from '../types'
import { showGroupGoalAction, showGroupGoalCreate } from './goal-forms'
import { cursorPager, type Trail } from './pager'
import { showGroupTasks } from './tasks'
import { type GoalAction, type ListPage, readGoal, readGoals } from './work-host'
import { goalBadge, groupGoalProgress } from './work-labels'

// A goal ties a round of work to what the user will accept.

const longTitle = 60
/**
 * Both limits count string length: criteria of 180 start unfolded, those of 181 start folded.
 */
const longCriteria = 180

/**
 * The last cursor of `trail` selects the page to read. An empty trail gives no cursor and so reads
 * the first page.
 */
export function showGroupGoals(gid: string, trail: Trail = [], top = true): void {
  const page = openPage('group-goals', '群目标', { back: backToChat(gid), top })
  const goals = pageLoad(page.signal, () => readGoals(gid, trail.at(-1)), draw)
  // Leaving the form for the list starts at the first page, as that callback passes no trail.
  const create = () =>
    showGroupGoalCreate(
      gid,
      () => showGroupGoals(gid),
      id => showGroupGoal(gid, id),
    )

  // The way back keeps this trail, so the user returns to the page of the list that the goal was
  // opened from.
  const open = ({ id }: GroupGoal) => showGroupGoal(gid, id, () => showGroupGoals(gid, trail, false))

  const cardView = (goal: GroupGoal) => html`<article class="sheet card">
    <header><b>${goal.title}</b>${goalBadge(goal)}</header>
    ${note(groupGoalProgress(goal))}
    <footer>${commandButton({ text: '查看目标', small: true, click: () => open(goal) })}</footer>
  </article>`

  const none = emptyState('target', '还没有群目标。', '先在群里派发任务，再为该轮任务设置验收条件。')
  const listView = (list: ListPage<GroupGoal>) =>
    html`${list.items.length ? list.items.map(cardView) : none}
      ${cursorPager(trail, list, next => showGroupGoals(gid, next))}`

  function draw(): void {
    page.draw(html`
      <section class="section">
        <header>
          <h2>本群协作目标</h2>
          ${commandButton({ text: '新建目标', icon: 'plus', small: true, click: create })}
        </header>
        ${note('目标绑定已有任务轮次。成员工作结束后，由你根据验收条件确认完成。')}
      </section>
      ${loadedView(goals, listView, '未能读取群目标')}`)
  }

  // No timer repeats this read, unlike the one on the goal's own page.
  void goals.reload()
}

function showGroupGoal(gid: string, id: string, back = () => showGroupGoals(gid)): void {
  const page = openPage('group-goal-detail', '群目标详情', { back, place: `${gid}:${id}` })
  const load = pageLoad(page.signal, () => readGoal(gid, id), draw)
  // Passes `back` on, so that the goal still returns to the same list page after a form or the
  // task board.
  const reopen = () => showGroupGoal(gid, id, back)

  function addRequirement({ title }: GroupGoal): void {
    // Nothing is sent here. The goal is noted in the group's draft, and the requirement is the
    // message that the user then writes in the chat.
    changeDraft(gid, { goal: { id, title } })
    backToChat(gid)()
  }

  function actionsView(goal: GroupGoal) {
    const { state, phase } = goal
    // In any other state the goal can still be looked at and refreshed, but no longer changed.
    if (state !== 'active' && state !== 'paused') return nothing
    const action = (name: GoalAction, text: string) =>
      commandButton({
        text,
        danger: name === 'cancel',
        primary: name === 'complete',
        // The form gets the goal as it stood in this draw, including its revision, so the user
        // decides on what was on screen.
        click: () => showGroupGoalAction(gid, goal, name, reopen),
      })
    // An active goal takes further requirements and can be paused; a paused one can be resumed
    // instead. Acceptance depends on `phase`, not on `state` alone: it is offered only while the
    // goal awaits the user's review.
    return html`
      ${state === 'active' ? commandButton({ text: '追加要求', click: () => addRequirement(goal) }) : nothing}
      ${action('edit', '编辑目标')}
      ${state === 'paused' ? action('resume', '恢复本轮派发') : action('pause', '暂停本轮派发')}
      ${action('cancel', '取消目标')}
      ${phase === 'awaiting_review' ? action('complete', '验收目标') : nothing}`
  }

  const goalView = (goal: GroupGoal) => html`
    <article class="sheet card">
      <header>${headingView(goal.title)}${goalBadge(goal)}</header>
      ${note(groupGoalProgress(goal))}
      ${disclosure({
        summary: '验收条件',
        open: goal.criteria.length <= longCriteria,
        content: () => prose(goal.criteria),
      })}
      ${goal.resolution ? html`<h3 class="group-label">处理结论</h3>${prose(goal.resolution)}` : nothing}
    </article>
    ${note('暂停仅停止本轮的新派发，已运行的成员可继续工作。取消不会终止成员的原生会话。')}
    <div class="button-pairs group-buttons">
      ${commandButton({
        text: '查看本轮任务',
        click: () => showGroupTasks(gid, { round: goal.root_id, back: reopen }),
      })}
      ${commandButton({ text: '刷新状态', spinning: load.loading, click: load.reload })}
      ${actionsView(goal)}
    </div>`

  function draw(): void {
    page.draw(loadedView(load, goalView, '未能读取目标'))
  }

  // Draws before the first reply, so that the page has content while it loads. The page's signal
  // goes to the repeated read as well, which ties it to the life of the page.
  draw()
  repeatLoad(page.signal, load.refresh, { every: 5_000 })
}

const prose = (text: string) => html`<p class="group-prose">${text}</p>`

function headingView(title: string) {
  if (title.length <= longTitle) return html`<h2>${title}</h2>`
  // A title of 75 shows its first 60 and an ellipsis, and unfolds to the whole text. One of
  // exactly 60 stays a plain heading.
  return disclosure({
    name: 'group-long-title',
    summary: `${title.slice(0, longTitle)}…`,
    content: () => prose(title),
  })
}
