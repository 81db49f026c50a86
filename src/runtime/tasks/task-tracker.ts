import { listOf } from '../../shell/border'
import { hooks, provide } from '../../shell/hooks'
import { isAppForeground } from '../../shell/host'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { historyVersion } from '../../shell/sync/revision'
import { api } from '../../shell/transport'
import type { AgentTask } from '../../shell/types'
import {
  emptyTracker,
  foldTaskEvent,
  replaceTasks,
  restingPause,
  type TaskActivityState,
  type TaskList,
} from './task-fold'
import { codexTaskStatus } from './task-status'

// Which sub-agents of the open session work. The tracker has no timer: the header asks it on every draw.

const remembered = 100
const trackers = new Map<string, TaskActivityState>()

export function initTaskTracker(): void {
  provide({
    codexTaskStatus,
    applyTaskActivity: event => foldTaskEvent(taskActivityState(), event, performance.now()),
    refreshTaskActivity() {
      taskActivityState().nextRefresh = 0
    },
  })
}

/** The tracker of the open session. A new thread, or a rewritten history, begins with an empty one. */
export function taskActivityState(): TaskActivityState {
  const { current } = store
  const key = `${current?.id}:${current?.thread_id}:${historyVersion(current)}`
  let tracker = trackers.get(key)
  if (!tracker) {
    tracker = emptyTracker(isClaude())
    trackers.set(key, tracker)
    const [oldest] = trackers.keys()
    if (trackers.size > remembered && oldest) trackers.delete(oldest)
  }
  return tracker
}

export const unseen = '暂时看不到进展'

export function childTaskStatus({ id, status }: AgentTask): string {
  return taskActivityState().unavailable.has(id) ? unseen : codexTaskStatus(status)
}

/** Reads the host's list if it is due. A failure is no message: the tasks then say that they can't be seen. */
export async function refreshTasksWhenDue(): Promise<void> {
  const sid = store.current?.id
  const tracker = taskActivityState()
  if (!sid || tracker.loading || performance.now() < tracker.nextRefresh) return
  if (store.appView !== 'chat' || !isAppForeground()) return
  tracker.loading = true
  tracker.nextRefresh = performance.now() + restingPause
  try {
    await trackList(() => readTasks(sid))
  } catch {
    tracker.unavailable = new Set(tracker.tasks.keys())
    hooks.renderHeader?.()
  } finally {
    tracker.loading = false
  }
}

/** Reads a list of the open session's tasks, and tells the tracker, unless that has heard something newer. */
export async function trackList(read: () => Promise<TaskList>): Promise<TaskList> {
  const tracker = taskActivityState()
  const { version } = tracker
  const list = await read()
  if (tracker.version !== version) {
    tracker.nextRefresh = 0 // the list may revive a sub-agent whose end has just been told
    return list
  }
  replaceTasks(tracker, list, performance.now())
  hooks.renderHeader?.()
  return list
}

/** `fresh` has the host look for itself first. */
export async function readTasks(sid: string, fresh = false): Promise<TaskList> {
  const { tasks, observation } = await unlessDead(
    api<{ tasks?: AgentTask[]; observation?: { unavailable?: string[] } }>(
      fresh ? route`/sessions/${sid}/tasks/refresh` : route`/sessions/${sid}/tasks`,
      fresh ? {} : undefined,
    ),
  )
  return { tasks: listOf(tasks).filter(({ id }) => id), unavailable: listOf(observation?.unavailable) }
}
