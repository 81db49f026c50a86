/*
 * Lists a group's tasks page by page and boils the separate queue and work fields of each down to
 * one reported state. `reported` builds its attention flag and dependency on the result of
 * `taskState`.
 */
import type { GroupTask } from '../../../src/groups/types'
import type { Answers, World } from '../world'
import { isOpen } from './dispatch'
import { groupOf, type HostTask, pageBefore, sessionOfMember } from './records'

export const taskAnswers: Answers = {
  'GET /agent-groups/:gid/tasks': (world, { params, query }) => {
    const root = query.get('root_id')
    const tasks = groupOf(world, params.gid).tasks.filter(task => !root || task.root === root)
    // Newest first: of 45 tasks the first page holds places 25 to 44 and gives 25 as the next
    // cursor.
    const { items, next_before } = pageBefore(tasks, query.get('before'), Number(query.get('limit') ?? 20))
    return { items: items.map(task => reported(world, task)), next_before }
  },
}

/** What a member would report of a task. */
export function taskState({ status, work, awaits }: HostTask): string {
  // The order decides: the queue's verdict comes before the agent's work, and an approval before
  // an open dependency.
  if (status === 'cancelled') return 'cancelled'
  if (status === 'failed' || work === 'interrupted') return 'blocked'
  if (work === 'approval') return 'waiting_user'
  return awaits && isOpen(awaits) ? 'waiting_dependency' : (work ?? 'unreported')
}

function reported(world: World, task: HostTask): GroupTask {
  const { member, message, error, wake, awaits } = task
  const state = taskState(task)
  // Once the awaited task is no longer open, the dependency goes and the deadline falls to 0.
  // Until then the deadline is 1,800 seconds after the awaited message was created.
  const waits = awaits && state === 'waiting_dependency'
  return {
    name: member.name,
    session_id: member.session_id,
    runtime_status: sessionOfMember(world, member)?.state.status,
    message_seq: message.seq,
    state,
    attention: ['blocked', 'failed', 'waiting_user'].includes(state),
    reason: error ?? (task.work ? message.text.slice(0, 80) : ''),
    dependencies: waits ? [{ name: awaits.member.name }] : [],
    deadline: waits ? awaits.message.created! + 1_800 : 0,
    wake,
  }
}
