/*
 * These tests check the wording and the offers for single tasks, then the order of several tasks
 * together with the text of a workflow step.
 */
import { assert, test } from 'vitest'
import type { AgentTask } from '../../shell/types'
import { claudeTaskFacts, mayContinue, mayMoveBack, shownTasks, stepText } from './claude-task-rules'

test('what a row says and offers follows from its task', () => {
  const command = { type: 'local_bash', status: 'running', toolUseId: 'u1' }
  const workflow = { type: 'local_workflow', workflowRunId: 'wf_1' }
  // Each expected text joins the facts with the offers that hold. The first three rows differ only
  // in what rules out a move: a missing `toolUseId`, or a task already stopping.
  const cases: [Omit<AgentTask, 'id'>, string][] = [
    [{ ...command, isBackgrounded: false }, '命令 运行中 前台 move'],
    [{ ...command, isBackgrounded: false, toolUseId: undefined }, '命令 运行中 前台'],
    [{ ...command, isBackgrounded: false, status: 'stopping' }, '命令 停止中 前台'],
    [command, '命令 运行中'],
    [{ ...workflow, status: 'running', isBackgrounded: true }, '工作流 运行中 后台'],
    [{ ...workflow, status: 'unknown' }, '工作流 状态待确认 continue'],
    [{ ...workflow, status: 'stopped', workflowRunId: undefined }, '工作流 已停止'],
    [{ type: 'remote', status: 'asleep' }, '原生任务 状态待确认'],
  ]
  for (const [fields, expected] of cases) {
    const task = { id: 't', ...fields }
    // An offer that does not hold yields false and is filtered out.
    const said = [...claudeTaskFacts(task), mayMoveBack(task) && 'move', mayContinue(task) && 'continue']
    assert.equal(said.filter(Boolean).join(' '), expected)
  }
})

test('what has not ended stands first, and a step of an ended workflow no longer runs', () => {
  // `old` has no `updatedAt`, which counts as 0 and puts it after `new`. The two ended tasks tie
  // at 9 and keep their given order.
  const tasks = [
    { id: 'stopped', status: 'stopped', updatedAt: 9 },
    { id: 'failed', status: 'failed', updatedAt: 9 },
    { id: 'old', status: 'running' },
    { id: 'new', status: 'running', updatedAt: 1 },
  ]
  assert.deepEqual(
    shownTasks(tasks).map(task => stepText(task, { label: task.id, state: 'start' })),
    ['new · 运行中', 'old · 运行中', 'stopped · 停止前运行中', 'failed · 结束前运行中'],
  )
})
