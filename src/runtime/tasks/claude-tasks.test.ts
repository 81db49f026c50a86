/*
 * Drives the page of a Claude session's tasks against a practice host, from the taps of a person
 * to what the page shows. openTasks gives the host its tasks, opens the app and taps through to
 * the list. Each test then changes tasks on the host's side, or holds back or fails a request, and
 * waits for the page to follow. Much depends on the order of steps: a change has to fall between a
 * request and its answer, or a load has to be over before something is found absent.
 */
import { assert, test } from 'vitest'
import { claudeWriter } from '../../../practice/connector/agents/team'
import { changeTask } from '../../../practice/connector/runtime/tasks'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'
import type { AgentTask } from '../../shell/types'

const workflow = {
  type: 'local_workflow',
  status: 'completed',
  runId: 'r1',
  workflowRunId: 'wf_1',
  workflowName: 'audit',
  workflowProgress: [{ type: 'workflow_agent', label: '核对金额', state: 'done', agentId: 'a1' }],
}

/**
 * The tasks are set before the app opens, so the first list already has them. `change` goes on
 * working afterwards and plays the news that comes while the page is open.
 */
async function openTasks(tasks: Record<string, Partial<AgentTask>>) {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude', status: 'running' }] })
  const session = host.session('s1')
  const change = (id: string, fields: Partial<AgentTask>) => changeTask(host.world, session, id, fields)
  for (const [id, fields] of Object.entries(tasks)) change(id, fields)
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-tasks')
  return { host, app, change, outputs: session.runtime.outputs }
}

test('progress moves no row away under the finger, and a new task comes in below: a stop asks no question', async () => {
  const command = { type: 'local_bash', status: 'running' }
  const { app, change } = await openTasks({ t1: command, t2: command, w1: workflow })
  const rows = () => app.document.querySelectorAll<HTMLElement>('.task-row').values()
  const order = () => Array.from(rows(), row => row.dataset.task!)
  await app.waitFor(() => !app.document.querySelector('.toolbar .spin') && order().length === 3, 'the list')
  // The starting order is read from the page, so the test depends only on what happens to it
  // afterwards.
  const [upper, lower, last] = order()
  // This makes the lower command the latest one. Sorted rows would now swap, which the comparison
  // below rules out.
  change(lower!, { lastTool: 'npm test' })
  await app.sees('npm test', `[data-task="${lower}"]`)
  change('t3', command)
  await app.sees('4 个任务')
  assert.deepEqual(order(), [upper, lower, last, 't3'])

  await app.tap('刷新任务')
  // Only a refresh sorts: t3 changed last, then the lower command, and the completed workflow
  // still stands at the end.
  await app.waitFor(() => order().join() === ['t3', lower, upper, last].join(), 'the latest to stand first')
})

test('a command is moved to the background, followed to its last line, and the page is found as it was left', async () => {
  const command = { type: 'local_bash', status: 'running', isBackgrounded: false, toolUseId: 'u1' }
  const { host, app, change, outputs } = await openTasks({ t1: command, t2: command, w1: workflow })
  await app.tap('.workflow-progress summary')
  await app.tap('[data-task="t1"] [title="转到后台"]')
  await app.sees('命令 · 运行中 · 后台', '[data-task="t1"]')
  await app.tap('前台任务全部转入后台')
  await app.sees('命令 · 运行中 · 后台', '[data-task="t2"]')
  // Commands and a completed workflow are no working sub-agents, so the line about those stays
  // hidden.
  assert.isFalse(app.find('#active-children').checkVisibility())

  const write = (text: string) => outputs.set('t1', (outputs.get('t1') ?? '') + text)
  // 200 lines of 5 bytes make the 1000 B expected below. The 20 added later bring it to 1100
  // bytes, which is 1.07 KiB and shows as 1.1.
  write('line\n'.repeat(200))
  await app.tap('[data-task="t1"] [title="查看任务输出"]')
  await app.sees('1000 B', '#task-output-size')
  const output = app.find('#task-output')
  write('more\n'.repeat(20))
  await app.sees('1.1 KiB', '#task-output-size')
  // A view that rests at its end follows new output, to within one pixel.
  assert.closeTo(output.scrollTop, output.scrollHeight - output.clientHeight, 1)
  // Scrolled away from the end, the view must stay put, even though the last text still has to
  // arrive after the task has completed.
  output.scrollTop = 100
  write('the end')
  change('t1', { status: 'completed' })
  await app.sees('the end', '#task-output')
  assert.equal(output.scrollTop, 100)

  await app.tap('返回任务')
  await app.sees('命令 · 已完成', '[data-task="t1"]')
  // The section was unfolded before the visit to the output, and is still open on the page that
  // was opened anew.
  assert.include(app.text('.workflow-progress'), '核对金额 · 已完成')
  // The failure holds for one request: the same button works at the second tap.
  host.fail('POST /sessions/s1/task-stop', 500, '进程没有响应')
  await app.tap('停止 t2')
  await app.sees('进程没有响应', '#tasks-error')
  await app.tap('停止 t2')
  await app.sees('已停止', '[data-task="t2"]')
})

test('the request that continues a workflow replaces no draft, and is for the run that was pressed', async () => {
  const { host, app, change } = await openTasks({ w1: workflow })
  const input = app.find<HTMLTextAreaElement>('#input')
  const call = 'GET /sessions/s1/tasks/w1/resume-request'
  const prepare = async (meanwhile: () => unknown) => {
    // The answer is held until `meanwhile` is done, so the change always falls after the press and
    // before the answer.
    const release = host.hold(call)
    await app.tap('准备继续请求')
    await meanwhile()
    release()
  }

  // The composer was empty at the press, so it is the second look for a draft that has to catch
  // this one.
  await prepare(() => (input.value = '草稿'))
  await app.sees('请先处理当前草稿，再继续工作流', '#toast')
  assert.equal(input.value, '草稿')
  input.value = ''
  await prepare(() => {
    change('w1', { runId: 'r2', summary: '第二次' })
    // Waiting for the new summary makes sure that the page knows of run r2 before the answer for
    // r1 is let through.
    return app.sees('第二次', '#modal')
  })
  await app.sees('工作流状态已变化，请刷新后重试', '#tasks-error')

  // Pressed again, the button stands for r2, and nothing changes on the way.
  await app.tap('准备继续请求')
  await app.waitFor(() => input.value.includes('wf_1'))
  assert.isFalse(app.find('#modal').checkVisibility())
})

test("a sub-agent's conversation grows around an open section, and waits for a selection to end", async () => {
  const { host, app, change } = await openTasks({ w1: workflow })
  const write = claudeWriter(host.world, host.session('s1'), 'w1/a1')
  const say = (text: string) => {
    write('assistant', [{ type: 'text', text }])
    host.push('s1', 'task/messages/updated', { taskId: 'w1' })
  }
  write('assistant', [{ type: 'tool_result', error: true, text: '没有这个文件' }])
  await app.tap('.workflow-progress summary')
  await app.tap('查看工作流子代理对话')
  await app.tap('工具执行失败')
  assert.equal(app.text('#modal-title'), '核对金额')
  say('换一个文件')
  await app.sees('换一个文件', '#child-feed')
  // The opened section keeps its text while a message is added to the feed.
  assert.equal(app.text('.task-block pre'), '没有这个文件')

  const call = 'GET /sessions/s1/tasks/w1/children/a1/messages'
  // The selection lies inside the feed, so drawing the new message now would disturb it.
  app.window.getSelection()!.selectAllChildren(app.find('.task-block pre'))
  const release = host.hold(call)
  say('金额一致')
  // The sign of a load must come and go before the text is found missing. Otherwise the check
  // could pass merely because nothing had been read yet.
  await app.waitFor(() => app.find('.child-progress > span'))
  release()
  await app.waitFor(() => !app.document.querySelector('.child-progress > span'))
  assert.notInclude(app.text('#child-feed'), '金额一致')
  // No further message is sent: the end of the selection alone brings in what was held back.
  app.window.getSelection()!.removeAllRanges()
  await app.sees('金额一致', '#child-feed')

  change('w1', { workflowRunId: 'wf_2' })
  await app.sees('工作流运行已变化，请返回任务列表重新打开子代理。', '#modal')
})
