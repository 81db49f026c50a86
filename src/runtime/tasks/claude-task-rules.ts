/*
 * Holds the rules by which a Claude Code task is sorted, described and given its actions. They are
 * pure functions of the task's fields and change nothing.
 */
import type { AgentTask, WorkflowProgressEntry } from '../../shell/types'
import { taskLimit } from './task-fold'
import { isFinished } from './task-status'

// What the page of Claude Code's tasks says of a task, and what it offers for it.

const types: Record<string, string> = { local_bash: '命令', local_agent: '子代理', local_workflow: '工作流' }
const statuses: Record<string, string> = {
  running: '运行中',
  pending: '等待中',
  stopping: '停止中',
  completed: '已完成',
  failed: '失败',
  stopped: '已停止',
}
/**
 * A state that is not listed here is shown as it came.
 */
const stepStates: Record<string, string> = { start: '运行中', done: '已完成', error: '失败' }

/** What still runs comes first, and of that the latest. */
export function shownTasks(tasks: Iterable<AgentTask>): AgentTask[] {
  // Unfinished gives 0 and finished 1, so unfinished tasks sort first; `updatedAt` decides only
  // among equals.
  const byEnd = (one: AgentTask, other: AgentTask) => Number(isFinished(one)) - Number(isFinished(other))
  return [...tasks]
    .sort((one, other) => byEnd(one, other) || (other.updatedAt ?? 0) - (one.updatedAt ?? 0))
    .slice(0, taskLimit)
}

/**
 * Without `isBackgrounded` nothing is said of the place, rather than guessing the foreground.
 */
export function claudeTaskFacts({ type = '', status = '', isBackgrounded }: AgentTask): string[] {
  const place = isBackgrounded === undefined ? [] : [isBackgrounded ? '后台' : '前台']
  return [types[type] ?? '原生任务', statuses[status] ?? '状态待确认', ...place]
}

/**
 * Needs the id of the run to continue. A workflow of unknown status qualifies as well as a
 * finished one.
 */
export function mayContinue(task: AgentTask): boolean {
  const { type, workflowRunId, status } = task
  return type === 'local_workflow' && Boolean(workflowRunId) && (isFinished(task) || status === 'unknown')
}

/**
 * `isBackgrounded` must be exactly false: a task that does not report it gets no offer.
 */
export function mayMoveBack({ type, status, isBackgrounded, toolUseId }: AgentTask): boolean {
  const canMove = (type === 'local_agent' || type === 'local_bash') && Boolean(toolUseId)
  return canMove && isBackgrounded === false && (status === 'running' || status === 'pending')
}

/** A step that had begun when its workflow ended no longer runs. */
export function stepText(task: AgentTask, entry: WorkflowProgressEntry): string {
  const { phaseTitle, label, state = '', cached, lastToolName } = entry
  const cutOff = task.status === 'stopped' ? '停止前运行中' : '结束前运行中'
  const standing = state === 'start' && isFinished(task) ? cutOff : (stepStates[state] ?? state)
  // Empty parts drop out, so no separator is left hanging.
  return [phaseTitle, label, standing, cached && '复用缓存', lastToolName].filter(Boolean).join(' · ')
}
