/*
 * Answers for a session's plan document and its goal. The plan is one fixed text, while the goal
 * belongs to the session and its running time is counted from runtime.goalSince. Setting the goal
 * active reports it first and then starts a turn of the agent.
 */
import { pursueGoal } from '../agents/planning'
import { startOwnTurn } from '../agents/work'
import { emit } from '../events'
import { type Answers, Refusal, sessionOf } from '../world'
import { currentGoal, reportGoal } from './goal'

// What the agent is after: its plan document and its lasting goal.

const planDocument = `# 整理导入脚本的错误码

## 目标

每个错误码只有一个含义，出错时能从提示里看出该找谁。

## 做法

1. 收集 \`import/\` 下所有错误码，按来源分组；
2. 合并重复的 **E204** 与 **E210**；
3. 把说明写进 \`docs/errors.md\`。

不改数据库结构，也不改已经发给客户的错误文案。
`

export const planAnswers: Answers = {
  'POST /sessions/:sid/native-plan': (world, { params }) => {
    const { items, state } = sessionOf(world, params.sid)
    // A session without items has no plan yet.
    if (!items.size) return { exists: false }
    return { exists: true, path: `/home/deploy/.claude/plans/${state.id}.md`, content: planDocument }
  },

  'POST /sessions/:sid/goal-get': (world, { params }) => ({
    supported: true,
    goal: currentGoal(world, sessionOf(world, params.sid)),
  }),

  'POST /sessions/:sid/goal-set': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { status, expected_thread_id: thread } = body
    if (!session.goal) throw new Refusal(409, '当前会话没有持续目标')
    // Only making the goal active starts work, so only that has to name the session's present
    // thread; other statuses pass without it.
    if (status === 'active' && thread !== session.state.thread_id) {
      throw new Refusal(409, '会话已经换到另一个线程，请重新打开目标')
    }
    reportGoal(world, session, { status })
    if (status === 'active') startOwnTurn(world, session, pursueGoal)
    return { goal: session.goal }
  },

  'POST /sessions/:sid/goal-clear': (world, { params }) => {
    const session = sessionOf(world, params.sid)
    // A start time left behind would be counted into the next goal, as currentGoal adds the time
    // since then.
    session.runtime.goalSince = undefined
    emit(world, session, 'thread/goal/cleared', { threadId: session.state.thread_id })
    return { goal: null }
  },
}
