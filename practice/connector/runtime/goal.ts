import type { SessionGoal } from '../../../src/shell/types'
import { emit, sessionTime } from '../events'
import type { HostSession, World } from '../world'

/** The session's goal with the time that has gone into it until now. */
export function currentGoal(world: World, session: HostSession): SessionGoal | null {
  const { goal, runtime } = session
  if (!goal || runtime.goalSince === undefined) return goal
  const since = Math.max(0, sessionTime(world, session) - runtime.goalSince)
  return { ...goal, timeUsedSeconds: (goal.timeUsedSeconds ?? 0) + since }
}

/** Tells how the goal stands. Its time runs while it is active and the agent works. */
export function reportGoal(world: World, session: HostSession, fields: Partial<SessionGoal> = {}): void {
  const goal = { ...currentGoal(world, session), ...fields }
  if (!goal.objective) return
  const runs = goal.status === 'active' && session.state.status === 'running'
  session.runtime.goalSince = runs ? sessionTime(world, session) : undefined
  emit(world, session, 'thread/goal/updated', { threadId: session.state.thread_id, goal })
}
