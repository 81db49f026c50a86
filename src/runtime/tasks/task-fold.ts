import type { AgentTask, TimelineEvent, TimelineItem } from '../../shell/types'
import { isWorking } from './task-status'

/** No list of tasks is longer. */
export const taskLimit = 100
/** How old the host's list may get, in ms: while sub-agents work, and else. */
export const workingPause = 5_000
export const restingPause = 15_000

/** What is known of the tasks of one session, from its events and from the host's list. */
export interface TaskActivityState {
  /** In the order in which they became known. */
  tasks: Map<string, AgentTask>
  /** +1 for every change: a list that was asked for under an older value may be out of date. */
  version: number
  /** When the host's list is due, on this device's clock. */
  nextRefresh: number
  loading: boolean
  /** Tasks whose progress can't be seen at the moment. */
  unavailable: Set<string>
  claude: boolean
}

export interface TaskList {
  tasks: AgentTask[]
  unavailable: string[]
}

export function emptyTracker(claude: boolean): TaskActivityState {
  return { tasks: new Map(), version: 0, nextRefresh: 0, loading: false, unavailable: new Set(), claude }
}

/** Claude Code's commands and workflows are tasks, but no sub-agents. */
export function workingAgents({ tasks, claude }: TaskActivityState): AgentTask[] {
  return [...tasks.values()].filter(task => isWorking(task) && (!claude || task.type === 'local_agent'))
}

export function replaceTasks(tracker: TaskActivityState, list: TaskList, now: number): void {
  tracker.tasks = new Map(list.tasks.slice(0, taskLimit).map(task => [task.id, task]))
  tracker.unavailable = new Set(list.unavailable)
  tracker.version++
  tracker.nextRefresh = now + (workingAgents(tracker).length ? workingPause : restingPause)
}

/** Takes in what an event says of tasks. An event that says nothing usable changes nothing. */
export function foldTaskEvent(tracker: TaskActivityState, event: TimelineEvent, now: number): void {
  if (event.method === 'codex/childStatus' && !tracker.tasks.has(event.payload.childId)) {
    tracker.nextRefresh = 0 // only the list knows what it is called
    return
  }
  const changed = changedTasks(tracker.tasks, event)
  if (!changed.length) return
  for (const task of changed) {
    tracker.tasks.set(task.id, task)
    tracker.unavailable.delete(task.id)
  }
  for (const oldest of tracker.tasks.keys()) {
    if (tracker.tasks.size <= taskLimit) break
    tracker.tasks.delete(oldest)
  }
  tracker.version++
  tracker.nextRefresh = Math.min(tracker.nextRefresh, now + workingPause)
}

function changedTasks(tasks: Map<string, AgentTask>, event: TimelineEvent): AgentTask[] {
  const { seq, method, payload } = event
  switch (method) {
    case 'task/updated':
      return payload.task?.id ? [payload.task] : []
    case 'codex/childStatus': {
      const old = tasks.get(payload.childId)!
      if (hasSeen(old, seq)) return []
      const status = payload.status === 'interrupted' ? 'stopped' : payload.status
      return [{ ...old, status, updatedSeq: seq, observedAt: payload.observedAt ?? observation(old, status) }]
    }
    default:
      return childIds(payload.item).flatMap(id => afterItem(tasks.get(id) ?? { id }, event))
  }
}

function childIds(item: TimelineItem | undefined): string[] {
  const ids = item?.type === 'subAgentActivity' ? [item.agentThreadId] : item?.receiverThreadIds
  const isAboutChildren = item?.type === 'subAgentActivity' || item?.type === 'collabAgentToolCall'
  return isAboutChildren && Array.isArray(ids)
    ? ids.slice(0, taskLimit).filter(id => typeof id === 'string')
    : []
}

const statusByKind = new Map<unknown, string>([
  ['started', 'running'],
  ['interacted', 'running'],
  ['completed', 'completed'],
  ['interrupted', 'stopped'],
  ['failed', 'failed'],
])
const statusByState = new Map<unknown, string>([
  ['pendingInit', 'pending'],
  ['running', 'running'],
  ['completed', 'completed'],
  ['errored', 'failed'],
  ['shutdown', 'stopped'],
  ['interrupted', 'stopped'],
  ['notFound', 'unknown'],
])

function afterItem(old: AgentTask, { seq, payload }: TimelineEvent): AgentTask | [] {
  // What the host has seen for itself beats a replay of the past, unless the agent's own record is newer.
  const outdated =
    payload.historyReplay && old.observedAt && !(payload.nativeUpdatedAtMs > old.observedAt * 1_000)
  if (outdated || hasSeen(old, seq)) return []
  const item: TimelineItem = payload.item
  const status =
    item.type === 'subAgentActivity'
      ? statusByKind.get(item.kind)
      : statusByState.get(item.agentsStates?.[old.id]?.status)
  return {
    ...old,
    type: 'codex_agent',
    status: status ?? old.status ?? 'unknown',
    updatedSeq: seq,
    description: old.description || item.prompt,
    agentPath: item.agentPath || old.agentPath,
    model: item.model || old.model,
    observedAt: observation(old, status),
  }
}

function hasSeen({ updatedSeq }: AgentTask, seq: number): boolean {
  return updatedSeq !== undefined && updatedSeq >= seq
}

/** A task that runs again is no longer as the host has seen it. */
function observation(old: AgentTask, status: string | undefined): number | undefined {
  return status === 'running' || status === 'pending' ? undefined : old.observedAt
}
