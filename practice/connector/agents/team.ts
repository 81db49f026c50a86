/*
 * Plays two sub-agents that work side by side while the turn waits for them. The kind of agent
 * picks a Codex or a Claude Code version, and both offer the same steps and ending, so one loop
 * drives either. Whether a sub-agent still works is read from its task record in the session's
 * runtime, which lets a stop from elsewhere end the loop. Claude Code's conversations are kept
 * through a writer that the workflow script uses too.
 */
import type { TaskMessage } from '../../../src/runtime/tasks/child-messages'
import { pause } from '../../../src/shell/pause'
import type { TimelineItem } from '../../../src/shell/types'
import { emit } from '../events'
import { changeTask } from '../runtime/tasks'
import type { HostSession, World } from '../world'
import type { Turn } from './turn'

interface Job {
  /**
   * Serves as the sub-agent's prompt and as its row in the closing table.
   */
  name: string
  /** Steps that it has behind it when it is first seen, and steps that it then takes. */
  done: number
  steps: number
  /** The steps during which the host can't see it. */
  unseen?: [from: number, to: number]
  /**
   * Told only when the job runs to its end; a stopped one gives no finding.
   */
  finding: string
}

const jobs: Job[] = [
  { name: '核对回调日志', done: 80, steps: 30, finding: '失败集中在首次超时之后的 3 到 5 秒' },
  { name: '梳理重试路径', done: 1, steps: 22, unseen: [9, 15], finding: '只有登录回调会在重试时更换 state' },
]
/**
 * At speed 1 the jobs' 30 and 22 steps take 60 and 44 seconds.
 */
const stepTime = 2_000

/** A sub-agent of either kind, as its work changes the host's records. */
interface SubAgent {
  id: string
  /** Runs a command and says what has come of it. */
  step(number: number): void
  /**
   * A step leaves the task's status alone; this call reports the final one.
   */
  end(status: 'completed' | 'stopped', finding?: string): void
}

export async function subAgents(turn: Turn): Promise<void> {
  const { world, session } = turn
  const spawn = turn.agent === 'claude' ? claudeSubAgent : codexSubAgent
  const team = jobs.map(job => ({ job, agent: spawn(turn, job.name) }))
  const isWorking = ({ id }: SubAgent) => session.runtime.tasks.get(id)?.status === 'running'
  // Started but not awaited yet, so that the turn's own pause below can notice an interruption.
  const worked = Promise.all(team.map(({ job, agent }) => work(world, session, agent, job, isWorking)))
  try {
    while (team.some(({ agent }) => isWorking(agent))) await turn.pause(500)
  } finally {
    // Matters when the pause throws: sub-agents still at work are then ended as stopped. After a
    // normal end of the loop there are none left.
    for (const { agent } of team) if (isWorking(agent)) agent.end('stopped')
  }
  // A stopped sub-agent's loop may still be in its last pause; the table waits for it.
  await worked
  const rows = team.map(({ job, agent }) => {
    const completed = session.runtime.tasks.get(agent.id)?.status === 'completed'
    return `| ${job.name} | ${completed ? job.finding : '中途停止'} |`
  })
  await turn.say(`两个子代理都结束了：\n\n| 子代理 | 结论 |\n|---|---|\n${rows.join('\n')}`)
}

async function work(
  world: World,
  { runtime }: HostSession,
  agent: SubAgent,
  { done, steps, unseen, finding }: Job,
  isWorking: (agent: SubAgent) => boolean,
): Promise<void> {
  // The earlier steps are written without a pause, so the first job shows 80 of them at once.
  for (let number = 1; number <= done; number++) agent.step(number)
  for (let step = 1; step <= steps && isWorking(agent); step++) {
    // With [9, 15] the steps 9 to 14 go unobserved; the work itself continues, and step 15 is seen
    // again.
    if (step === unseen?.[0]) runtime.unobserved.add(agent.id)
    if (step === unseen?.[1]) runtime.unobserved.delete(agent.id)
    // Continues the numbering, so the first job goes on with 81 and ends with 110.
    agent.step(done + step)
    await pause(stepTime / world.speed)
  }
  // A stop between the two bounds would otherwise leave the id marked as unobserved.
  runtime.unobserved.delete(agent.id)
  // Checked again, so that a stop during the last pause isn't overwritten by a completion.
  if (isWorking(agent)) agent.end('completed', finding)
}

function stepOf(number: number) {
  // Gives a repeatable count from 0 to 22: number 1 gives 7, and number 4 gives 28 % 23 = 5.
  const count = (number * 7) % 23
  return {
    command: `rg -c timeout logs/login-${number}.log`,
    output: `${count}\n`,
    words: `第 ${number} 份日志读完了，其中 **${count}** 次超时。`,
  }
}

/**
 * Keeps the conversation as a thread of timeline items, and reports the start and end of the work
 * as items of the parent's turn.
 */
function codexSubAgent(turn: Turn, prompt: string): SubAgent {
  const { world, session } = turn
  const { tasks, threads } = session.runtime
  const id = world.id('child')
  const agentPath = `/root/${id}`
  const thread: TimelineItem[] = []
  const write = (item: Omit<TimelineItem, 'id'>) =>
    thread.push({ id: `${id}-${thread.length + 1}`, completed: true, sentAt: world.now() / 1_000, ...item })

  threads.set(id, thread)
  write({ type: 'userMessage', content: [{ type: 'text', text: `${prompt}，做完告诉我结论。` }] })
  const facts = { agentPath, model: 'codex-small' }
  tasks.set(id, {
    ...facts,
    id,
    type: 'codex_agent',
    status: 'running',
    description: prompt,
    effort: 'medium',
  })
  const call = { ...facts, tool: 'spawnAgent', prompt, receiverThreadIds: [id] }
  // Completed at once: the call only spawns the sub-agent, which works on afterwards.
  turn.complete(turn.start('collabAgentToolCall', { ...call, agentsStates: { [id]: { status: 'running' } } }))
  return {
    id,
    step(number) {
      const { command, output, words } = stepOf(number)
      write({ type: 'commandExecution', command, aggregatedOutput: output, exitCode: 0 })
      write({ type: 'agentMessage', text: words })
    },
    end(status, summary) {
      if (summary) write({ type: 'agentMessage', text: `结论：${summary}。` })
      // What a sub-agent says belongs to its own thread, but comes through the same connection.
      turn.tell('item/completed', { threadId: id, item: thread.at(-1) })
      // Adds the summary and leaves the old status in place; the new one goes out with
      // `codex/childStatus` below.
      tasks.set(id, { ...tasks.get(id)!, summary })
      // The activity item says `interrupted` where the task status says `stopped`.
      const kind = status === 'stopped' ? 'interrupted' : status
      turn.complete(turn.start('subAgentActivity', { agentThreadId: id, agentPath, kind }))
      turn.tell('codex/childStatus', { childId: id, status, observedAt: world.now() / 1_000 })
    },
  }
}

function claudeSubAgent({ world, session }: Turn, description: string): SubAgent {
  const id = world.id('task')
  const write = claudeWriter(world, session, id)
  write('user', [{ type: 'text', text: `${description}，做完告诉我结论。` }])
  changeTask(world, session, id, {
    type: 'local_agent',
    status: 'running',
    description,
    model: 'claude-small',
    lastTool: 'Bash',
    isBackgrounded: false,
    toolUseId: world.id('tool'),
  })
  return {
    id,
    step(number) {
      const { command, output, words } = stepOf(number)
      write('assistant', [
        { type: 'thinking', text: '先数一数超时，再看它们前后的请求。' },
        { type: 'tool_use', name: 'Bash', text: command },
        { type: 'tool_result', text: output },
      ])
      write('assistant', [{ type: 'text', text: words }])
      // The writer only adds to the list, so the new messages are announced here, once for both
      // writes.
      emit(world, session, 'task/messages/updated', { taskId: id })
    },
    end(status, summary) {
      if (summary) write('assistant', [{ type: 'text', text: `结论：${summary}。` }])
      changeTask(world, session, id, { status, summary })
    },
  }
}

/** Begins the conversation of one of Claude Code's sub-agents, and gives the function that adds to it. */
export function claudeWriter(world: World, { runtime }: HostSession, key: string) {
  const messages: TaskMessage[] = []
  // Stored under the key at once, so a conversation exists before its first message; a second
  // writer for the same key would begin an empty one.
  runtime.taskMessages.set(key, messages)
  return (role: 'user' | 'assistant', blocks: TaskMessage['blocks']) => {
    // Counts from 1 within its conversation, and together with the key makes the message id.
    const seq = messages.length + 1
    messages.push({ id: `${key}-${seq}`, seq, role, blocks, sentAt: world.now() / 1_000 })
  }
}
