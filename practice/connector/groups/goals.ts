/*
 * Answers the routes for a group's goals. A goal is bound to one round through `root_id`, and its
 * progress isn't stored: `reported` works it out from the tasks of that round at each read. A
 * change must name the goal's current revision, and completing it also the state of the work that
 * the user saw. The new state then reaches the members' queues through `cancelWaiting` and
 * `holdQueues`.
 */
import type { GroupGoal } from '../../../src/groups/types'
import { type Answers, type Call, Refusal, type World } from '../world'
import { cancelWaiting, holdQueues, rounds } from './dispatch'
import { groupOf, type HostGoal, type HostGroup, isOutdated, pageBefore } from './records'
import { taskState } from './tasks'

const perPage = 10

/** The first of these states that a task is in gives the phase of an active goal. */
const phases = [
  ['waiting_user', 'waiting_user'],
  ['failed', 'blocked'],
  ['blocked', 'needs_check'],
  ['working', 'working'],
  ['waiting_dependency', 'waiting_dependency'],
  ['unreported', 'awaiting_report'],
] as const

/**
 * An action that isn't listed here leaves the state of the goal as it is, so title and criteria
 * can be changed on their own.
 */
const stateAfter: Record<string, string> = {
  pause: 'paused',
  resume: 'active',
  cancel: 'cancelled',
  complete: 'completed',
}

export const goalAnswers: Answers = {
  'GET /agent-groups/:gid/goals': (world, call) => {
    const group = withGoals(world, call)
    return pageBefore(
      group.goals.map(goal => reported(group, goal)),
      call.query.get('before'),
      perPage,
    )
  },

  'GET /agent-groups/:gid/goal-rounds': (world, call) => {
    const group = withGoals(world, call)
    // Leaves out the rounds that already have a goal, as a second goal for the same round is
    // refused.
    const free = rounds(group)
      .filter(({ id }) => !group.goals.some(goal => goal.root_id === id))
      .map(({ id, seq, created, text }) => ({ id, seq, created, preview: text.slice(0, 120) }))
    return pageBefore(free, call.query.get('before'), perPage)
  },

  'POST /agent-groups/:gid/goals': (world, call) => {
    const group = withGoals(world, call)
    const { id, root_id, title, criteria } = call.body
    // Tested before the round, so that a repeated request gets its id back and isn't refused
    // because of the goal it made itself.
    if (group.goals.some(goal => goal.id === id)) return { id }
    if (group.goals.some(goal => goal.root_id === root_id)) throw new Refusal(409, '这一轮已经绑定了目标')
    group.goals.push({ id, root_id, title, criteria, state: 'active', revision: 1, resolution: '' })
    return { id }
  },

  'GET /agent-groups/:gid/goals/:id': (world, call) => {
    const group = withGoals(world, call)
    return reported(group, goalOf(group, call))
  },

  'PATCH /agent-groups/:gid/goals/:id': (world, call) => {
    const group = withGoals(world, call)
    const goal = goalOf(group, call)
    // This `id` names the request, not the goal, which comes from the path. A title or criteria
    // left out keeps its present value.
    const { id, revision, action, title = goal.title, criteria = goal.criteria, resolution } = call.body
    // Must precede the revision check: the first run has raised the revision, so a repeat of the
    // same request would be refused there.
    if (group.done.has(id)) return {}
    if (revision !== goal.revision) throw new Refusal(409, '目标已被修改，请返回查看最新状态')
    // The version is the list of task states, such as 'completed,working'. If a task has moved on
    // or been added since the user looked, it no longer matches.
    if (action === 'complete' && call.body.work_version !== reported(group, goal).work_version) {
      throw new Refusal(409, '本轮任务又有了变化，请返回查看后再验收')
    }
    // Noted only after the checks, so a refused request can be sent again under the same id.
    group.done.add(id)
    Object.assign(goal, {
      title,
      criteria,
      resolution,
      state: stateAfter[action] ?? goal.state,
      revision: revision + 1,
    })
    // Only waiting tasks are cancelled; a turn that has begun runs on.
    if (action === 'cancel') cancelWaiting(world, tasksOf(group, goal))
    // Has to follow the assignment above, because the holds are worked out from the goal's new
    // state.
    holdQueues(world, group)
    return {}
  },
}

function withGoals(world: World, { params }: Call): HostGroup {
  const group = groupOf(world, params.gid)
  if (isOutdated(world, group)) throw new Refusal(404, '此连接服务不支持群目标')
  return group
}

function goalOf({ goals }: HostGroup, { params }: Call): HostGoal {
  const goal = goals.find(({ id }) => id === params.id)
  if (!goal) throw new Refusal(404, '群目标不存在')
  return goal
}

const tasksOf = ({ tasks }: HostGroup, goal: HostGoal) => tasks.filter(({ root }) => root === goal.root_id)

function reported(group: HostGroup, goal: HostGoal): GroupGoal {
  const states = tasksOf(group, goal).map(taskState)
  // The order of `phases` decides, not that of the tasks: with 'working' and 'failed' both
  // present, the phase is 'blocked'. If none matches, as in a round without tasks, the goal awaits
  // review.
  const phase = phases.find(([state]) => states.includes(state))?.[1] ?? 'awaiting_review'
  return {
    ...goal,
    phase: goal.state === 'active' ? phase : goal.state,
    work_version: states.join(),
    counts: { completed: states.filter(state => state === 'completed').length },
    total: states.length,
  }
}
