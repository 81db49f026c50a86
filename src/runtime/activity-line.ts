/*
 * Draws the line at the end of the open conversation: the sub-agents at work, what is happening
 * now, and the time used. Everything comes from the shared store and the task tracker, and nothing
 * is kept here between calls. renderActivity first gathers flags about the run, the queue and
 * sending, hides the line if none of them applies, and then passes the flags to activityLabel,
 * where the order of the checks decides which text wins. The time is worked out apart from the
 * label and left blank while something still waits.
 */
import { turnOutcome } from '../conversation/messages/message-list'
import { openRequests } from '../conversation/requests/request-markup'
import { $, update } from '../shell/frame/elements'
import { provide } from '../shell/hooks'
import { hostNow, isRunning, store } from '../shell/store'
import { orderedRecords } from '../shell/sync/records'
import { elapsedDuration, statuses } from '../shell/text'
import type { QueueStatus, SessionStatus } from '../shell/types'
import { showWorkingAgents } from './pages'
import { chatRunStatus, hasStopped } from './run-status'
import { workingAgents } from './tasks/task-fold'
import { workingAgentLabel } from './tasks/task-status'
import { taskActivityState, unseen } from './tasks/task-tracker'

export function initActivityLine(): void {
  provide({ renderActivity })
  $('active-children').addEventListener('click', () => store.current && showWorkingAgents(store.current.id))
}

/** The line at the end of the conversation: what the agent is doing, and for how long. */
export function renderActivity(): void {
  const { current } = store
  const sid = current?.id ?? ''
  const sending = store.sending.has(sid)
  const busy = isRunning(chatRunStatus())
  // The queue is not filtered by session here, so its rows are taken to belong to the open one.
  const hasRow = (...wanted: QueueStatus[]) =>
    store.messageQueue.some(({ status }) => wanted.includes(status))
  const queued = hasRow('queued', 'sending', 'interrupting')
  const doubtful = hasRow('failed')
  const pending = store.pendingTurnTimes.has(sid)
  // Called ahead of the early return below, so that the button is brought up to date even when the
  // line ends up hidden.
  const children = renderWorkingAgents()
  const shown =
    children ||
    busy ||
    sending ||
    queued ||
    doubtful ||
    pending ||
    store.turnTimes.has(sid) ||
    store.requests.length > 0
  update($('activity'), { hidden: !current || !shown })
  // Without a session the old texts are emptied as well. With a session that has nothing to show,
  // they stay in the hidden line until the next draw that shows it.
  if (!current) for (const id of ['activity-label', 'elapsed']) update($(id), { textContent: '' })
  if (!current || !shown) return

  // A row that is merely queued gives no dots: nothing moves until it is being sent or interrupts
  // the turn.
  update($('waiting-dots'), { hidden: !busy && !sending && !hasRow('sending', 'interrupting') })
  update($('activity-label'), { textContent: activityLabel(busy, queued, doubtful, children) })
  // Keeps the time of the last turn from standing beside a message that waits. With a finished
  // turn in turnTimes and one queued row, busy is false and queued true, so the time is blank;
  // once the turn runs, it counts again.
  const waits = (children || queued || sending || doubtful) && !busy
  update($('elapsed'), { textContent: pending || waits ? '' : elapsed() })
}

/** Names the sub-agents that work, and says whether there are any. */
function renderWorkingAgents(): boolean {
  const tracker = taskActivityState()
  const agents = workingAgents(tracker)
  const button = $('active-children')
  update(button, { hidden: !agents.length })
  if (!agents.length) {
    update(button, { textContent: '', title: '' })
    return false
  }
  // If some tasks can't be seen, a count could be too low, so a general text takes its place; the
  // known names still follow.
  const uncertain = tracker.unavailable.size > 0
  const names = agents.map(workingAgentLabel).join('、')
  const text = `${uncertain ? unseen : `${agents.length} 个子智能体正在工作`} · ${names}`
  update(button, { textContent: text, title: text })
  button.classList.toggle('is-unavailable', uncertain)
  return true
}

/**
 * The first match wins, so the order is the rule: open requests come before sending, and a failed
 * row only shows when no turn runs. Needs an open session, which renderActivity has checked.
 */
function activityLabel(busy: boolean, queued: boolean, doubtful: boolean, children: boolean): string {
  const sid = store.current!.id
  const requests = openRequests()
  if (requests.length)
    return requests.some(({ payload }) => payload.questions) ? '等待你的回答' : '等待你的审批'
  if (store.sending.has(sid)) return '正在发送'
  if (doubtful && !busy) return '消息可能还没发出去'
  if (store.pendingTurnTimes.has(sid)) return waitingReason() || settingsReason() || '等待执行'
  if (busy) return currentStep()
  if (queued) return waitingReason() || '等待发送'
  // The button already names the sub-agents; a label would say it twice.
  if (children) return ''

  const status = chatRunStatus()
  const timing = store.turnTimes.get(sid)
  // A null end means that the turn is still open on record, so no outcome is claimed for it even
  // if the status reads idle.
  if (timing && timing.end !== null && (status === 'idle' || status === 'completed')) {
    return outcome(timing.turnId)
  }
  return statuses[status as SessionStatus] ?? ''
}

function waitingReason(): string {
  return store.messageQueue.find(({ waiting }) => waiting)?.waiting?.message ?? ''
}

function settingsReason(): string {
  const status = store.current?.pending_config?.status
  if (status === 'failed') return '会话设置未生效，请查看会话设置'
  return status === 'pending' || status === 'applying' ? '等待会话设置生效' : ''
}

/** Read from the newest entry of the conversation. */
function currentStep(): string {
  const item = orderedRecords().findLast(({ optimistic }) => !optimistic)
  // After a completed entry the next one has not begun, which counts as thinking, as does an empty
  // conversation.
  if (!item || item.completed) return '正在思考'
  switch (item.type) {
    case 'userMessage':
    case 'reasoning':
      return '正在思考'
    case 'webSearch':
      return '正在搜索网页'
    case 'plan':
      return '正在生成计划'
    case 'agentMessage':
      return '正在回复'
    default:
      return '正在执行'
  }
}

function outcome(turnId: string): string {
  const planned = orderedRecords().some(
    item => item.type === 'plan' && item.completed && item.turnId === turnId,
  )
  return turnOutcome(store.turnMetrics.get(turnId)?.status ?? '', planned)
}

/** Counted on the host's clock, which may differ from this device's. */
function elapsed(): string {
  const { id, updated } = store.current!
  const timing = store.turnTimes.get(id)
  // An open turn whose times are still being synced shows none; one with a known end is not
  // affected.
  if (!timing || (timing.end === null && store.timingSyncPending.has(id))) return ''
  // The record counts in seconds, the clock in milliseconds: 1_060 becomes 1_060_000. It freezes
  // the time of a stopped run that has no end of its own; otherwise hostNow keeps it counting.
  const stoppedAt = hasStopped(chatRunStatus()) && updated ? updated * 1_000 : null
  const end = timing.end ?? stoppedAt ?? hostNow()
  return `已用时 ${elapsedDuration(timing.start, end)}`
}
