import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { isNamed } from '../../shell/sync/replies'
import { api } from '../../shell/transport'
import type { GroupGoal, GroupGoalRound, GroupTask } from '../types'

// The tasks and goals of a group, as the host keeps them.

export type Cursor = string | number

/** A page of a list, newest first. The last one has no `next_before`. */
export interface ListPage<T> {
  items: T[]
  next_before?: Cursor
}

async function readPage<T>(path: string, shape: (row: T) => T): Promise<ListPage<T>> {
  const { items, next_before } = await unlessDead(api<ListPage<T>>(path))
  return { items: listOf(items).map(shape), next_before }
}

/** Of the whole group, or of one round. */
export function readTasks(gid: string, before?: Cursor, round?: string) {
  const path = route`/agent-groups/${gid}/tasks?limit=20&before=${before}&root_id=${round}`
  return readPage<GroupTask>(path, task => ({ ...task, dependencies: listOf(task.dependencies) }))
}

export function readGoals(gid: string, before?: Cursor) {
  return readPage(route`/agent-groups/${gid}/goals?before=${before}`, usableGoal)
}

export function readGoalRounds(gid: string, before?: Cursor) {
  return readPage<GroupGoalRound>(route`/agent-groups/${gid}/goal-rounds?before=${before}`, round => round)
}

export async function readGoal(gid: string, id: string): Promise<GroupGoal> {
  return usableGoal(await unlessDead(api<GroupGoal>(route`/agent-groups/${gid}/goals/${id}`)))
}

function usableGoal(goal: GroupGoal): GroupGoal {
  return { ...goal, title: String(goal.title ?? ''), criteria: String(goal.criteria ?? '') }
}

/** Safe to repeat under the same `id`. Gives the goal's. */
export async function createGoal(
  gid: string,
  body: Record<'id' | 'root_id' | 'title' | 'criteria', string>,
): Promise<string> {
  const reply = await unlessDead(api<{ id: string }>(route`/agent-groups/${gid}/goals`, body))
  if (!isNamed(reply)) throw new Error('创建结果未确认，可重试')
  return reply.id
}

export type GoalAction = 'edit' | 'pause' | 'resume' | 'cancel' | 'complete'

interface GoalOperation extends Partial<Pick<GroupGoal, 'revision' | 'title' | 'criteria' | 'work_version'>> {
  /** Of the operation: the host carries it out once. */
  id: string
  action: GoalAction
  resolution: string
}

export function changeGoal(gid: string, id: string, operation: GoalOperation): Promise<unknown> {
  return unlessDead(api(route`/agent-groups/${gid}/goals/${id}`, operation, 'PATCH'))
}
