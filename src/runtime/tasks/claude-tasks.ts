/*
 * Shows the tasks of a Claude session as rows, with buttons to view, stop, move to the background
 * or continue them. The state lives in one closure: the map of tasks, the names of actions under
 * way and the last error, from which draw() builds the whole page. Events and answers enter
 * through merge(), which keeps the newer record, while loads and actions run through act(), which
 * draws before and after. Rows are sorted only when the page opens and after a refresh; at other
 * times a known task keeps its place and a new one goes to the end.
 */
import { html, nothing } from 'lit-html'
import { writeText } from '../../conversation/composer/composer'
import { isWriting } from '../../conversation/messages/message-actions'
import { errorText } from '../../shell/errors'
import { closeModal, openPage, type Page } from '../../shell/frame/dialog'
import type { IconName } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { emptyState, errorLine, failureBanner, iconButton, loadingState } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { onReachChange } from '../../shell/sync/reach'
import { api } from '../../shell/transport'
import type { AgentTask } from '../../shell/types'
import { listen } from '../news'
import { showClaudeTaskMessages } from './claude-child'
import { claudeTaskFacts, mayContinue, mayMoveBack, shownTasks } from './claude-task-rules'
import { showClaudeTaskOutput } from './task-output'
import { codeLine, summaryLine, taskRow } from './task-rows'
import { isFinished } from './task-status'
import { readTasks, trackList } from './task-tracker'
import { workflowProgress } from './workflow-progress'

/** The commands, sub-agents and workflows that Claude Code runs in a session. */
export function showClaudeTasks(sid: string): void {
  // All of this outlasts a visit to a task's output, after which the page is opened anew.
  let page: Page
  /** In the order of the rows. What happens to a task moves none: "停止任务" asks no question. */
  let tasks = new Map<string, AgentTask>()
  /** What is under way, such as "stop <task>". */
  const underWay = new Set<string>()
  const unfolded = new Set<string>()
  // Any new action clears this, so it tells of the latest failure only.
  let error = ''

  // Runs again on the return from a task's output. `page` then stands for the new page, with a
  // signal of its own for the listeners, while tasks, unfolded sections and actions under way
  // carry over.
  function open(): void {
    page = openPage('claude-tasks', '原生任务', { session: sid })
    listen('task', page.signal, merge)
    listen('header', page.signal, draw) // which follows every batch of events
    onReachChange(reached => reached && load(), page.signal)
    // On the first visit the list must be sorted once it has arrived. On a return the rows are
    // sorted right here, so load() may only merge and must not move them again.
    const isNew = !tasks.size
    sort()
    void (isNew ? refresh() : load()) // news may come before the list, in any order
  }

  function sort(): void {
    // A Map iterates in the order of insertion, which is the order of the rows, so sorting means
    // building a new one.
    tasks = new Map(shownTasks(tasks.values()).map(task => [task.id, task]))
  }

  // Setting a known id keeps its place in the map, and a new id goes to the end. With 20 held, a
  // record of 15 is dropped and another of 20 is taken. A missing time counts as 0, so it never
  // replaces a dated record. Nothing is drawn here: that is left to the caller or to the next
  // event.
  function merge(task: AgentTask | undefined): void {
    if (task?.id && (task.updatedAt ?? 0) >= (tasks.get(task.id)?.updatedAt ?? 0)) tasks.set(task.id, task)
  }

  // The name is what draw() and buttons() look up, such as "stop t1", so it has to match theirs
  // exactly. A failure of the work ends here as the error on the page; callers needn't catch it.
  async function act(name: string, work: () => Promise<void>): Promise<void> {
    underWay.add(name)
    error = ''
    draw()
    try {
      await work()
    } catch (failure) {
      error = errorText(failure)
      // With the page gone its error line can't be seen, so an action reports by toast. A mere
      // load stays quiet.
      if (page.signal.aborted && name !== 'load') toast(error)
    }
    underWay.delete(name)
    draw()
  }

  async function read(): Promise<void> {
    const list = await trackList(async () => ({ ...(await readTasks(sid)), unavailable: [] }))
    // Tasks that already have a row are updated even if shownTasks would leave them out now; the
    // others come in only by way of shownTasks. A task in both lists is merged twice, which is
    // harmless, as an equal time is accepted. Rows that the list no longer names are not removed.
    const known = list.tasks.filter(({ id }) => tasks.has(id))
    for (const task of [...known, ...shownTasks(list.tasks)]) merge(task)
  }

  const load = () => act('load', read)
  // Shares its name with load(), so both show as loading. The sort must wait for the read, or new
  // tasks would stay at the end.
  const refresh = () => act('load', () => read().then(sort))

  const stop = ({ id }: AgentTask) =>
    act(`stop ${id}`, async () => {
      const { task } = await api<{ task?: AgentTask }>(route`/sessions/${sid}/task-stop`, { task_id: id })
      // The answer carries the new record, so the row changes without another read of the list. An
      // answer without a task is passed over.
      merge(task)
    })

  const moveBack = ({ id }: AgentTask) =>
    act(`move ${id}`, async () => {
      const path = route`/sessions/${sid}/task-background`
      const { task, backgrounded } = await api<{ task?: AgentTask; backgrounded?: boolean }>(path, {
        task_id: id,
      })
      merge(task)
      // Only an explicit true counts as moved. Otherwise the returned task tells whether it was in
      // the background already, and failing that the person is asked to refresh.
      if (backgrounded === true) toast('已转到后台')
      else toast(task?.isBackgrounded === true ? '任务已在后台' : '未能转入后台，请刷新任务状态')
    })

  const moveAllBack = () =>
    act('move-all', async () => {
      // The turn is read at the press, so the request names the one that was running then.
      const body = { turn_id: runningTurn(sid) }
      const { requested } = await api<{ requested?: boolean }>(route`/sessions/${sid}/tasks-background`, body)
      // An answer that doesn't confirm the request is treated like a failed one, and act() shows
      // it.
      if (requested !== true) throw new Error('未能确认后台请求，请刷新任务状态')
      toast('已请求转入后台')
      // The answer brings no tasks, so the rows need a new list. load() is an act() of its own and
      // keeps its failure to itself.
      if (!page.signal.aborted) await load()
    })

  /** Puts the request that continues a workflow into the composer. Sending it is up to the person. */
  function prepareContinuation({ id, runId, workflowRunId }: AgentTask): void {
    if (keepsDraft()) return
    // Taken at the press, because open() may put another page into `page` during the wait. The old
    // signal still tells that the person has left.
    const { signal } = page
    void act(`continue ${id}`, async () => {
      const { text } = await api<{ text?: string }>(route`/sessions/${sid}/tasks/${id}/resume-request`)
      if (signal.aborted) return
      const now = tasks.get(id)!
      // The text belongs to the run that was pressed. If that was r1 and the row has moved on to
      // r2 in the meantime, it must not reach the composer.
      if (now.runId !== runId || now.workflowRunId !== workflowRunId || !mayContinue(now)) {
        throw new Error('工作流状态已变化，请刷新后重试')
      }
      // Asked a second time, since a draft may have been started while the request was on its way,
      // and writeText would replace it.
      if (keepsDraft()) return
      if (typeof text !== 'string' || !text.trim()) throw new Error('未取得工作流继续请求')
      closeModal()
      store.goalInput = false
      writeText(text)
    })
  }

  function viewButton(task: AgentTask) {
    const { type, status, workflowRunId } = task
    const button = (icon: IconName, title: string, click: () => void) => iconButton({ icon, title, click })
    // Handing over `open` lets the output lead back to this same closure, with its rows and
    // unfolded sections as they were.
    const showOutput = () => showClaudeTaskOutput(sid, task, open)
    if (type === 'local_agent')
      return button('message-square', '查看子代理对话', () => showClaudeTaskMessages(sid, task))
    if (type === 'local_bash') return button('terminal', '查看任务输出', showOutput)
    // A workflow has a result to view only with a run id and after it completed or failed; a
    // stopped one gets no button.
    const hasResult =
      type === 'local_workflow' && workflowRunId && (status === 'completed' || status === 'failed')
    return hasResult ? button('file-text', '查看工作流结果', showOutput) : nothing
  }

  function buttons(task: AgentTask, name: string) {
    const stopping = underWay.has(`stop ${task.id}`)
    // Stopping, moving and moving all exclude each other for a task, so any of them disables its
    // stop button.
    const busy = stopping || underWay.has(`move ${task.id}`) || underWay.has('move-all')
    const continueButton = iconButton({
      icon: 'play',
      name: 'continue-workflow',
      title: '准备继续请求',
      spinning: underWay.has(`continue ${task.id}`),
      click: () => prepareContinuation(task),
    })
    const moveButton = iconButton({
      icon: 'send-to-back',
      name: 'task-control',
      title: '转到后台',
      spinning: busy,
      click: () => moveBack(task),
    })
    // The title is the same in every row, so the label adds the name to tell the buttons apart.
    const stopButton = iconButton({
      icon: 'square',
      name: 'task-control',
      title: '停止任务',
      label: `停止 ${name}`,
      danger: true,
      disabled: busy || task.status === 'stopping',
      click: () => stop(task),
    })
    return [
      viewButton(task),
      mayContinue(task) ? continueButton : nothing,
      mayMoveBack(task) ? moveButton : nothing,
      isFinished(task) ? nothing : stopButton,
    ]
  }

  function taskView(task: AgentTask) {
    const name = task.description || task.id
    const isWorkflow = task.type === 'local_workflow'
    return taskRow(task, {
      name,
      facts: claudeTaskFacts(task),
      buttons: buttons(task, name),
      more: [
        codeLine(isWorkflow && task.workflowName),
        codeLine(task.lastTool),
        summaryLine(task),
        isWorkflow ? workflowProgress(sid, task, unfolded) : nothing,
      ],
    })
  }

  function draw(): void {
    const rows = [...tasks.values()]
    const loading = underWay.has('load')
    const movingAll = underWay.has('move-all')
    // Preparing a continuation changes no task, so it doesn't block moving all: "continue w1"
    // alone is at rest, "stop t1" or "load" is not. With nothing under way this is true as well.
    const atRest = [...underWay].every(name => name.startsWith('continue'))
    const none = loading ? loadingState('正在加载任务…', 1) : emptyState('list-checks', '暂无原生任务')
    // An error goes below the rows if there are any; without rows a banner that offers a retry
    // takes the place of the empty or loading state.
    page.draw(html`
      <div class="toolbar">
        <span class="note">${rows.length} 个任务</span>
        ${iconButton({
          icon: 'send-to-back',
          name: 'task-control',
          title: '前台任务全部转入后台',
          disabled: !atRest || !runningTurn(sid),
          spinning: movingAll,
          click: moveAllBack,
        })}
        ${iconButton({ icon: 'refresh-cw', title: '刷新任务', disabled: movingAll, spinning: loading, click: refresh })}
      </div>
      <div class="task-list scrolling">
        ${repeat(rows, task => task.id, taskView)}
        ${rows.length || error ? nothing : none}
      </div>
      ${rows.length ? errorLine(error, 'tasks-error') : failureBanner(error, load, 'tasks-error')}`)
  }

  // Has to come last: open() uses `load` and `refresh`, which are constants and can't be read
  // before their lines have run.
  open()
}

function runningTurn(sid: string): string | undefined {
  const timing = store.turnTimes.get(sid)
  // The comparison with null is strict on purpose: a session without known times gives undefined,
  // which must not pass for a running turn.
  return store.current?.status === 'running' && timing?.end === null ? timing.turnId : undefined
}

/**
 * Also tells the person why nothing happens, so a caller has only to return.
 */
function keepsDraft(): boolean {
  const writing = isWriting()
  if (writing) toast('请先处理当前草稿，再继续工作流')
  return writing
}
