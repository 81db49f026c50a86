/*
 * Answers the calls about a session's tasks: listing them, stopping one, moving them to the
 * background, and reading their output. Each handler finds the session first, and those for a
 * single task go through taskOf, which refuses an unknown id with 404. Changes are built in
 * changeTask, which passes the merged task to emit; no code here writes to runtime.tasks directly.
 */
import { pause } from '../../../src/shell/pause'
import type { AgentTask } from '../../../src/shell/types'
import { emit } from '../events'
import { type Answers, type Call, type HostSession, Refusal, sessionOf, type World } from '../world'

// Sub-agents, and the commands and workflows that Claude Code runs beside its conversation.

const outputTail = 8_192
/**
 * Counted in UTF-16 units. A result is cut from its start, while task-output keeps the end of the
 * text.
 */
const resultLength = 65_536

export const taskAnswers: Answers = {
  'GET /sessions/:sid/tasks': taskList,
  'POST /sessions/:sid/tasks/refresh': taskList,

  'POST /sessions/:sid/task-stop': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { id, status } = taskOf(session, body.task_id)
    if (status === 'completed' || status === 'failed' || status === 'stopped') {
      throw new Refusal(409, '任务已经结束')
    }
    // Stopping takes two steps. The reply says 'stopping' at once, and 'stopped' follows after the
    // pause: 800 at speed 1, 200 at speed 4.
    void pause(800 / world.speed).then(() => changeTask(world, session, id, { status: 'stopped' }))
    return { task: changeTask(world, session, id, { status: 'stopping' }) }
  },

  'POST /sessions/:sid/task-background': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const task = taskOf(session, body.task_id)
    if (!isInForeground(task)) return { task, backgrounded: false }
    return { task: changeTask(world, session, task.id, { isBackgrounded: true }), backgrounded: true }
  },

  'POST /sessions/:sid/tasks-background': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    // Guards against a late click: a request made for an earlier turn must not move the tasks of
    // the current one.
    if (body.turn_id !== session.state.turn_id) throw new Refusal(409, '这一轮已经结束，请刷新任务状态')
    for (const task of session.runtime.tasks.values()) {
      if (isInForeground(task)) changeTask(world, session, task.id, { isBackgrounded: true })
    }
    return { requested: true }
  },

  'GET /sessions/:sid/tasks/:id/resume-request': (world, { params }) => {
    const { workflowName, workflowRunId } = taskOf(sessionOf(world, params.sid), params.id)
    if (!workflowRunId) throw new Refusal(409, '这个任务不是可以继续的工作流')
    return { text: `请继续工作流 ${workflowName}（运行编号 ${workflowRunId}），已完成的步骤沿用缓存。` }
  },

  'POST /sessions/:sid/task-output': (world, { params, body }) =>
    output(sessionOf(world, params.sid), body.task_id, text => text.slice(-outputTail)),

  'GET /sessions/:sid/tasks/:id/result': (world, { params }) =>
    output(sessionOf(world, params.sid), params.id, text => text.slice(0, resultLength)),
}

function taskList(world: World, { params }: Call) {
  const { tasks, unobserved } = sessionOf(world, params.sid).runtime
  return { tasks: [...tasks.values()], observation: { unavailable: [...unobserved] } }
}

export function taskOf(session: HostSession, id = ''): AgentTask {
  const task = session.runtime.tasks.get(id)
  if (!task) throw new Refusal(404, '任务不存在')
  return task
}

/** Changes or adds a task of Claude Code, and tells of it. */
export function changeTask(
  world: World,
  session: HostSession,
  id: string,
  fields: Partial<AgentTask>,
): AgentTask {
  // The id comes after the fields, so they cannot rename the task. For an unknown id the first
  // spread adds nothing, which is how a task is added.
  const task = { ...session.runtime.tasks.get(id), ...fields, id, updatedAt: world.now() / 1_000 }
  emit(world, session, 'task/updated', { task })
  return task
}

function isInForeground({ status, isBackgrounded }: AgentTask): boolean {
  // An undefined isBackgrounded does not count as foreground; only an explicit false does.
  return isBackgrounded === false && (status === 'running' || status === 'pending')
}

function output(session: HostSession, id: string | undefined, cut: (text: string) => string) {
  // An unknown task is refused, but a known one without output yields empty text.
  const whole = session.runtime.outputs.get(taskOf(session, id).id) ?? ''
  const shown = cut(whole)
  // The size is that of the whole text in UTF-8. For 10,000 Chinese characters of three bytes
  // each, task-output shows the last 8,192 and reports 30,000 bytes, truncated.
  return { output: shown, total_bytes: new TextEncoder().encode(whole).length, truncated: shown !== whole }
}
