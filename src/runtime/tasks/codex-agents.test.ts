/*
 * Follows the sub-agents of a Codex session through the line of progress, the page that lists them
 * and the conversation of a single one. hostWithAgent sets up one running agent, c1, with as many
 * messages as a test needs. Requests are counted, held and released so that an event falls at a
 * chosen point of a load, and leaveAndReturn brings the next load on without waiting out its
 * pause.
 */
import { assert, test } from 'vitest'
import { deadRequests } from '../../../practice/harness/dead-requests'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'

const list = 'GET /sessions/s1/tasks'

function hostWithAgent(messages = 0) {
  const host = startHost({ sessions: [{ id: 's1', items: [{ text: '交给子代理了' }] }] })
  const { runtime } = host.session('s1')
  const say = (number: number) => ({
    id: `m${number}`,
    type: 'agentMessage' as const,
    text: `第 ${number} 条。`,
  })
  // The host holds this very array, so grow() adds to what the next read of the thread returns.
  const thread = Array.from({ length: messages }, (_, index) => say(index + 1))
  runtime.tasks.set('c1', { id: 'c1', type: 'codex_agent', status: 'running', description: '核对日志' })
  runtime.threads.set('c1', thread)
  const end = () => host.push('s1', 'codex/childStatus', { childId: 'c1', status: 'completed' })
  return { host, runtime, end, grow: () => thread.push(say(thread.length + 1)) }
}

/** Makes everything due that waits for the return of the app. */
function leaveAndReturn(app: App): void {
  const { setAppForeground } = app.window
  setAppForeground(false)
  setAppForeground(true)
}

test('a list that fails hides the progress, and one that crosses the end of a sub-agent does not revive it', async () => {
  const { host, end } = hostWithAgent()
  const app = await openApp(host, { session: 's1' })
  const working = () => app.find('#active-children').checkVisibility()
  const lists = () => host.requests.filter(({ call }) => call === list).length
  await app.sees('1 个子智能体正在工作', '#activity')
  assert.equal(app.text('#activity'), '1 个子智能体正在工作 · 核对日志')
  assert.equal(app.text('.is-working #task-active-count'), '1')

  const giveUp = deadRequests(app.window)
  // Counted before the return to the app, so that one more means the request which that return
  // caused.
  const answered = lists()
  host.hold(list, 1) // for ever
  leaveAndReturn(app)
  await host.received(list, answered + 1)
  giveUp()
  // The name of the agent stays, but the count of working ones gives way to the notice that
  // nothing can be seen.
  await app.sees('暂时看不到进展 · 核对日志', '#activity')
  assert.equal(app.find('#quick-tasks').title, '子智能体管理 · 暂时无法更新')

  const asked = lists()
  const release = host.hold(list, 1)
  leaveAndReturn(app)
  // The request has to be out before the agent ends: its answer is then older than the event.
  await host.received(list, asked + 1)
  end()
  await app.waitFor(() => !working(), 'the end of the sub-agent')
  // The next list is held as well, so nothing but the event and the outdated answer can decide
  // what shows.
  host.hold(list)
  release()
  // That the host is asked once more shows that the outdated answer has been dealt with, so the
  // check after it means something.
  await host.received(list, asked + 2)
  assert.isFalse(working())
})

test('the page of the sub-agents asks the host to look when it knows none, and follows the events', async () => {
  const { host, runtime, end } = hostWithAgent()
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-tasks')
  await app.sees('运行中', '.task-row')
  end()
  await app.sees('已完成', '.task-row')

  // With an empty list the page goes on to ask the host for a fresh look, and it is this second
  // request that fails.
  runtime.tasks.clear()
  host.fail(`POST /sessions/s1/tasks/refresh`, 500, '读不到线程')
  leaveAndReturn(app)
  await app.sees('读不到线程', '#modal')
  await app.tap('重试')
  await app.sees('暂无子代理', '#modal')
})

test('a working sub-agent is read back to its start without a jump, and to its last answer', async () => {
  const { host, runtime, end, grow } = hostWithAgent(155)
  const history = 'GET /sessions/s1/subagents/c1/history'
  // An agent that has ended must not be counted among the working ones.
  runtime.tasks.set('c0', { id: 'c0', type: 'codex_agent', status: 'completed', description: '旧的' })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#active-children')
  await app.sees('1 个正在工作', '#modal')
  await app.tap('#modal .row')
  await app.sees('第 155 条。', '#child-feed')
  const feed = app.find('#child-feed')
  const first = () => app.find('#child-feed .message')

  // The host now returns the cursor it was given, which would have the page read the same stretch
  // for ever.
  runtime.stuckCursor = true
  feed.scrollTop = 0
  await app.sees('原生历史分页未前进，请刷新重试', '#modal')
  runtime.stuckCursor = false
  await app.tap('重试')
  await app.waitFor(() => first().dataset.item === 'm96', 'an older page') // its text soon rests out of view
  while (first().dataset.item !== 'm1') {
    feed.scrollTop = 0
    const read = first()
    // The message that stood first must stay where it is on the screen, to within one pixel, when
    // older ones are put above it.
    const { top } = read.getBoundingClientRect()
    await app.waitFor(() => first() !== read, 'an older page')
    assert.closeTo(read.getBoundingClientRect().top, top, 1)
  }
  // Of 155 messages 120 are held, and the first is m1, so the newest have been let go on the way
  // up.
  assert.lengthOf(feed.querySelectorAll('.message'), 120)

  // At the end of what is held, the way to what has been left out still shows.
  feed.scrollTop = feed.scrollHeight
  const reads = host.requests.filter(({ call }) => call === history).length
  const release = host.hold(history, 1)
  await app.tap('.child-scroll-down')
  await host.received(history, reads + 1)
  // Message 156 and the end both come while the load is held. That load began with the agent
  // running, so one more read is due after it, although the agent has ended.
  grow()
  end()
  await app.waitFor(() => app.find('#active-children').hidden, 'the end of the sub-agent')
  release()
  await app.sees('第 156 条。', '#child-feed')
  assert.isFalse(app.find('.child-scroll-down').checkVisibility())

  await app.tap('返回父对话')
  assert.isFalse(app.find('#modal').checkVisibility())
})
