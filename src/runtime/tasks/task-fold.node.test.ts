/*
 * Checks how events and the host's list are folded into the tracker of a session: which word on a
 * task counts, when the next list is due, how many tasks are kept and which of them are working
 * sub-agents. Time is passed in as a plain number, so the expected due times can be worked out by
 * hand.
 */
import { assert, test } from 'vitest'
import type { AgentTask } from '../../shell/types'
import { emptyTracker, foldTaskEvent, replaceTasks, workingAgents } from './task-fold'
import { workingAgentLabel } from './task-status'

function trackerOf(tasks: AgentTask[], claude = false) {
  const tracker = emptyTracker(claude)
  // Every task starts out as unavailable, which shows later whose mark an event removes. The list
  // is taken in at time 0, so nextRefresh equals the pause itself.
  replaceTasks(tracker, { tasks, unavailable: tasks.map(({ id }) => id) }, 0)
  return tracker
}

const started = { item: { type: 'subAgentActivity', agentThreadId: 'a', kind: 'started' } }
const called = (status: string) => ({
  item: { type: 'collabAgentToolCall', receiverThreadIds: ['a', 7], agentsStates: { a: { status } } },
})

test('an event changes a task only when it is the newer word on it', () => {
  // The two marks that the cases play against: an event must have a number above 42, and a replay
  // must be later than 100 seconds, which is 100,000 ms. That is why 100,001 gets through.
  const ended = { id: 'a', status: 'completed', updatedSeq: 42, observedAt: 100 }
  const cases: [what: string, seq: number, method: string, payload: object, status: string][] = [
    ['an older status', 40, 'codex/childStatus', { childId: 'a', status: 'running' }, 'completed'],
    ['a newer status', 43, 'codex/childStatus', { childId: 'a', status: 'interrupted' }, 'stopped'],
    ['the same event again', 42, 'item/started', started, 'completed'],
    ['a new start', 43, 'item/started', started, 'running'],
    ['a replayed start', 43, 'item/started', { ...started, historyReplay: true }, 'completed'],
    [
      'a replay of something later',
      43,
      'item/started',
      { ...started, historyReplay: true, nativeUpdatedAtMs: 100_001 },
      'running',
    ],
    ['a call', 43, 'item/completed', called('errored'), 'failed'],
    ['a call with an unknown state', 43, 'item/completed', called('asleep'), 'completed'],
    ['a whole record, however old', 1, 'task/updated', { task: { id: 'a', status: 'pending' } }, 'pending'],
    ['no item', 43, 'item/completed', {}, 'completed'],
    ['no task', 43, 'task/updated', {}, 'completed'],
  ]
  for (const [what, seq, method, payload, status] of cases) {
    const tracker = trackerOf([ended])
    foldTaskEvent(tracker, { seq, method, payload, created: 0 }, 0)
    // Comparing the whole list of statuses also catches a task that an event should not have
    // added.
    assert.deepEqual(
      [...tracker.tasks.values()].map(task => task.status),
      [status],
      what,
    )
  }
})

test('the list is due sooner while something works, after an event, and at once for a stranger', () => {
  // A task that is stopping still counts as working, hence the shorter pause.
  assert.equal(trackerOf([{ id: 'a', status: 'stopping' }]).nextRefresh, 5_000)
  const tracker = trackerOf([{ id: 'a', status: 'completed' }, { id: 'b' }])
  // One task has ended and the other has no status, so neither works and the longer pause holds.
  assert.equal(tracker.nextRefresh, 15_000)

  foldTaskEvent(tracker, { seq: 1, method: 'item/started', payload: started, created: 0 }, 1_000)
  // The event at 1,000 allows 5,000 more, and 6,000 is sooner than the 15,000 set before.
  assert.equal(tracker.nextRefresh, 6_000)
  // Only the task that the event spoke of can be seen again.
  assert.deepEqual([...tracker.unavailable], ['b'])

  foldTaskEvent(
    tracker,
    { seq: 2, method: 'codex/childStatus', payload: { childId: 'c' }, created: 0 },
    1_000,
  )
  // The status of an unknown agent brings no name with it, so no task is made and the list is due
  // at once.
  assert.equal(tracker.nextRefresh, 0)
  assert.isFalse(tracker.tasks.has('c'))
})

test('the hundred and first task pushes the oldest out', () => {
  // The list is cut to its first hundred, t0 to t99. The event then adds `a` as number 101, and
  // t0, the first in the map, has to go.
  const tracker = trackerOf(Array.from({ length: 120 }, (_, index) => ({ id: `t${index}` })))
  foldTaskEvent(tracker, { seq: 1, method: 'item/started', payload: started, created: 0 }, 0)
  const ids = [...tracker.tasks.keys()]
  assert.deepEqual([ids.length, ids[0], ids.at(-2), ids.at(-1)], [100, 't1', 't99', 'a'])
})

test('in Claude Code a command is no sub-agent, and one that is called by a path goes by its last folder', () => {
  const tasks = [
    { id: 'a', type: 'local_bash', status: 'running', description: '核对 a/b' },
    { id: 'b', type: 'local_agent', status: 'pending', agentPath: '/root/logs/' },
    { id: 'c', type: 'local_agent', status: 'running', description: 'C:\\work\\retry' },
    { id: 'd', type: 'local_agent', status: 'failed' },
  ]
  // Without the Claude flag the running command counts too, and only the failed task is left out.
  // Its description keeps its slash, while the two paths are cut to their last folder, even with a
  // slash at the end.
  assert.deepEqual(workingAgents(trackerOf(tasks)).map(workingAgentLabel), ['核对 a/b', 'logs', 'retry'])
  assert.deepEqual(workingAgents(trackerOf(tasks, true)).map(workingAgentLabel), ['logs', 'retry'])
})
