/*
 * Plays two kinds of background work: a workflow that is in the background from its start, and a
 * long command that holds the turn until it is moved there. Each runs as its own loop beside the
 * turn. They share the task records of the session's runtime: a loop ends itself as soon as its
 * record no longer says `running`, so changing the record is how a task is stopped from elsewhere.
 */
import { pause } from '../../../src/shell/pause'
import type { WorkflowProgressEntry } from '../../../src/shell/types'
import { changeTask } from '../runtime/tasks'
import { claudeWriter } from './team'
import type { Turn } from './turn'

/** Starts a workflow, and a long command for which the turn waits until it is moved to the background. */
export async function backgroundWork(turn: Turn): Promise<void> {
  if (turn.agent !== 'claude') return turn.say('后台任务是 Claude Code 的功能，请在它的会话里再试一次。')
  const { world, session } = turn
  await turn.say('我启动一个工作流检查数据，同时重新导入订单。在「任务」里可以看到它们。', 'commentary')
  // Not awaited, so the workflow can outlast the turn.
  void runWorkflow(turn)
  const id = world.id('task')
  // Looked up afresh at each call, because others change the record; the first call comes after
  // changeTask has set it up.
  const task = () => session.runtime.tasks.get(id)!
  const command = 'python import.py --all'
  const item = turn.start('commandExecution', { command, status: 'inProgress' })
  changeTask(world, session, id, {
    type: 'local_bash',
    status: 'running',
    description: command,
    isBackgrounded: false,
    toolUseId: item.id,
  })
  void runCommand(turn, id)
  try {
    // Ends when the command is over or when something outside this function marks the task as
    // backgrounded.
    while (task().status === 'running' && !task().isBackgrounded) await turn.pause(300)
  } catch (error) {
    // An error from the pause stops the command as well: runCommand finds the new status at its
    // next check.
    changeTask(world, session, id, { status: 'stopped' })
    throw error
  }
  // For a command moved to the background this is the output so far; the loop keeps adding to the
  // task's own output.
  turn.complete(item, { status: 'completed', aggregatedOutput: session.runtime.outputs.get(id) })
  await turn.say(task().status === 'running' ? '导入已转到后台，你可以继续和我对话。' : '导入结束了。')
}

async function runCommand({ world, session }: Turn, id: string): Promise<void> {
  const { tasks, outputs } = session.runtime
  const batches = 300
  for (let batch = 1; batch <= batches; batch++) {
    // Batch 1 gives `[  1/300]` and 437 rows; the remainder keeps the rows between 400 and 599.
    const line = `[${String(batch).padStart(3)}/${batches}] orders-${batch}.csv  ${400 + ((batch * 37) % 200)} rows  ok\n`
    outputs.set(id, (outputs.get(id) ?? '') + line)
    // At speed 1 the 300 batches take three minutes.
    await pause(600 / world.speed)
    // Leaving here keeps a stopped task from being marked as completed below.
    if (tasks.get(id)?.status !== 'running') return
  }
  changeTask(world, session, id, { status: 'completed', summary: `${batches} 个文件全部导入` })
}

const phases = { 收集: ['列出数据源', '抽样订单'], 核对: ['核对金额', '核对编码'], 汇总: ['写出结论'] }

const result = `数据检查完成

金额  12,408 笔订单全部一致
编码  37 笔不是 UTF-8，集中在 2019 年 3 月

建议：先转换这 37 笔，再重新导入。
`

async function runWorkflow({ world, session }: Turn): Promise<void> {
  const id = world.id('task')
  const runId = world.id('run')
  let progress: WorkflowProgressEntry[] = []
  const report = (...entries: WorkflowProgressEntry[]) => {
    progress = entries
    changeTask(world, session, id, { workflowProgress: progress })
  }
  changeTask(world, session, id, {
    type: 'local_workflow',
    status: 'running',
    description: '检查历史订单',
    workflowName: 'audit-orders',
    isBackgrounded: true,
    runId,
    workflowRunId: `wf_${runId}`,
  })
  for (const [index, [title, labels]] of Object.entries(phases).entries()) {
    report(...progress, { type: 'workflow_phase', title, index: index + 1 })
    for (const label of labels) {
      const agentId = world.id('agent')
      // Task and agent id together form the key, so each agent of the workflow has its own
      // conversation.
      const write = claudeWriter(world, session, `${id}/${agentId}`)
      const step = { type: 'workflow_agent', phaseTitle: title, label, agentId, lastToolName: 'Read' }
      write('user', [{ type: 'text', text: `${label}，只读，不要改动数据。` }])
      report(...progress, { ...step, state: 'start' })
      await pause(4_000 / world.speed)
      if (session.runtime.tasks.get(id)?.status !== 'running') return
      write('assistant', [{ type: 'text', text: `${label}：已完成。` }])
      // Replaces the `start` entry added last, so an agent has one entry in the list and not two.
      report(...progress.slice(0, -1), { ...step, state: 'done', cached: label === '列出数据源' })
    }
  }
  session.runtime.outputs.set(id, result)
  changeTask(world, session, id, { status: 'completed', summary: '金额一致，37 笔订单的编码有问题' })
}
