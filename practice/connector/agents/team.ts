import type { Turn } from './turn'

const jobs = ['核对回调日志', '梳理重试路径']

export async function subAgents(turn: Turn): Promise<void> {
  if (turn.agent === 'claude') await claudeTasks(turn)
  else await codexThreads(turn)
  await turn.say(`两个子代理都完成了：

| 子代理 | 结论 |
|---|---|
| 核对回调日志 | 失败集中在首次超时之后的 3 到 5 秒 |
| 梳理重试路径 | 只有登录回调会在重试时更换 \`state\` |`)
}

async function codexThreads(turn: Turn): Promise<void> {
  for (const [index, prompt] of jobs.entries()) {
    const child = `child-${index + 1}`
    const call = { tool: 'spawnAgent', agentPath: prompt, prompt, receiverThreadIds: [child] }
    const item = turn.start('collabAgentToolCall', {
      ...call,
      agentsStates: { [child]: { status: 'running' } },
    })
    await turn.pause(600)
    turn.complete(item)
  }
  // What a sub-agent says belongs to its own thread, but comes through the same connection.
  const item = { id: `${jobs[0]}-1`, type: 'agentMessage', text: '日志已读完，共 1,204 次登录。' }
  turn.tell('item/completed', { threadId: 'child-1', item })
  for (const childId of ['child-1', 'child-2']) {
    await turn.pause(5_000)
    turn.tell('codex/childStatus', { childId, status: 'completed' })
  }
}

async function claudeTasks(turn: Turn): Promise<void> {
  const tasks = jobs.map((description, index) => ({
    id: `task-${index + 1}`,
    type: 'local_agent',
    description,
  }))
  for (const task of tasks) turn.tell('task/updated', { task: { ...task, status: 'running' } })
  for (const task of tasks) {
    await turn.pause(5_000)
    turn.tell('task/updated', { task: { ...task, status: 'completed', summary: '已完成' } })
  }
}
