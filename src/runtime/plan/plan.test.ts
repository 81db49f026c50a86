/*
 * Plays whole stories of plans and goals in the app against a practice host. Requests are held
 * back or refused, and changes pushed in between two taps, to bring about the overlaps that the
 * code must survive. The checks look both at what the person sees and at what reached the host.
 * Within a story each step relies on the ones before, and the waits are needed because the app
 * hears from the host asynchronously.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

const proposal = { type: 'plan', text: '1. 放宽超时\n2. 补测试' } as const

test('a plan is carried out from its page, never over a draft, and its steps tick in the open page', async () => {
  // Both sessions hold the same proposal, so a difference between their buttons can come only from
  // the state of the session.
  const host = startHost({
    sessions: [
      { id: 's1', items: [proposal] },
      { id: 's2', items: [proposal] },
    ],
  })
  const app = await openApp(host, { session: 's1' })
  const input = () => app.find<HTMLTextAreaElement>('#input').value
  const mode = () => app.text('#mode-switch [aria-pressed="true"]')
  assert.equal(mode(), '执行')
  await app.tap('计划')
  await app.waitFor(() => mode() === '计划')
  assert.equal(host.session('s1').state.collaboration_mode, 'plan')

  // Holding the change of mode stops the plan halfway: it has been tapped, but not yet written
  // into the composer.
  const release = host.hold('POST /sessions/s1/mode')
  await app.tap('.implement-plan')
  await app.window.openSession('s2')
  // The first session is still waiting, yet this button works, since the plans under way are noted
  // per session.
  await app.waitFor(() => app.find('.implement-plan:enabled'), 'a plan that waits for no other')
  // A session stopped by hand is not at rest for `planAction`, whatever its status.
  host.change('s2', { manually_stopped: true })
  await app.waitFor(() => app.find('.implement-plan:disabled'), 'the stop')
  await app.window.openSession('s1')
  // Typed after the tap, so the check before the change of mode has passed already; the one after
  // it must catch the draft.
  await app.type('#input', '等一下')
  release()
  await app.sees('请先处理输入框中的草稿', '#toast')
  assert.equal(input(), '等一下')

  // A lone space doesn't count as a draft, and the plan may go ahead.
  await app.type('#input', ' ')
  await app.tap('#quick-plan')
  await app.tap('#modal .implement-plan')
  await app.sees('2/2', '#plan-progress')
  // Exactly one message: the first attempt was given up without sending anything.
  assert.deepEqual(host.queuedTexts('s1'), [`请按以下已确认的计划实施：\n\n${proposal.text}`])
  assert.equal(host.session('s1').state.collaboration_mode, 'default')
  assert.equal(mode(), '执行')

  await app.tap('#quick-plan')
  // Held on to, so that the end of the test can tell whether this very element outlived the
  // redraw.
  const step = await app.waitFor(() => app.find('#modal .steps li'))
  host.push('s1', 'turn/plan/updated', { plan: [{ step: '再测一次', status: 'in_progress' }] })
  await app.sees('再测一次', '#modal .now')
  assert.isTrue(step.isConnected, 'the page is drawn into, not built anew')
})

test('a plan is not saved over a queued message that is being edited', async () => {
  const host = startHost({
    sessions: [{ id: 's1', items: [proposal], status: 'running', queue: ['原来的话'] }],
  })
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-queue')
  await app.tap('.queue-edit')
  await app.waitFor(() => app.find<HTMLTextAreaElement>('#input').value)
  // The box is empty now, but the queued message is still being edited; a plan sent here would
  // replace its text.
  await app.type('#input', '')
  // The button is disabled while the turn runs, so the turn has to end before the tap.
  host.endTurn('s1')

  await app.tap('.implement-plan')

  await app.sees('请先处理输入框中的草稿', '#toast')
  assert.deepEqual(host.queuedTexts('s1'), ['原来的话'])
})

test('a goal is paused, resumed in its own thread and finished; a long press only shows it', async () => {
  const host = startHost({ sessions: [{ id: 's1', status: 'running' }] })
  const objective = '弱网下登录成功率回到 99.5%'
  host.push('s1', 'thread/goal/updated', { goal: { objective, status: 'active', timeUsedSeconds: 3_600 } })
  const app = await openApp(host, { session: 's1' })
  await app.sees('目标进行中', '#active-goal-bar')

  // The first pause is refused, which must leave the dialog open with the reason and a button that
  // can be tapped again.
  host.fail('POST /sessions/s1/goal-set', 409, '目标正在保存')
  await app.tap('#active-goal-bar')
  await app.tap('暂停目标')
  await app.sees('目标正在保存', '#modal')
  await app.tap('暂停目标')
  await app.sees('目标已暂停', '#active-goal-bar')
  await app.tap('#active-goal-bar')
  await app.tap('继续目标')
  // This page remembers the thread of its opening; the change of thread that follows makes it
  // outdated.
  await app.tap('#active-goal-bar')
  host.change('s1', { thread_id: 'thread-2', title: '新的线程' })
  await app.sees('新的线程', '#session-title')
  await app.tap('#finish-goal')
  await app.sees('目标已经变化，请关闭后重新打开', '#modal')
  await app.tap('#close-modal')
  await app.tap('#active-goal-bar')
  const goal = { objective, timeUsedSeconds: 3_600 }
  // Completed on the host while the dialog still shows it as active: the page stays open, as it
  // doesn't follow the goal.
  host.push('s1', 'thread/goal/updated', { goal: { ...goal, status: 'complete' } })
  await app.waitFor(() => !app.find('#active-goal-bar').checkVisibility())
  await app.tap('暂停目标') // which would take it up again
  await app.sees('目标已经变化，请关闭后重新打开', '#modal')
  // The same goal is active again, so it matches what the open page has seen, and finishing it is
  // allowed without reopening.
  host.push('s1', 'thread/goal/updated', { goal: { ...goal, status: 'active' } })
  await app.waitFor(() => app.find('#active-goal-bar').checkVisibility())
  await app.tap('#finish-goal')
  await app.waitFor(() => !app.find('#active-goal-bar').checkVisibility(), 'the end of the goal')

  // The refused first pause is cut off by the slice. The two taps on outdated pages left no trace
  // here, which shows that they were stopped before any request.
  assert.deepEqual(
    host.requests
      .filter(({ call }) => call.endsWith('/goal-set'))
      .slice(1)
      .map(({ body }) => body),
    [{ status: 'paused' }, { status: 'active', expected_thread_id: 'thread-s1' }, { status: 'complete' }],
  )

  host.push('s1', 'thread/goal/updated', { goal: { objective, status: 'active', timeUsedSeconds: 3_600 } })
  // Lifting the finger after the long press must not count as a tap, hence the check at the end
  // that no dialog is open.
  const finger = await app.press('#active-goal-bar')
  await app.sees(objective, '#goal-preview')
  await finger.lift()
  // The host counted 3 600 s, which is 01:00:00; other seconds can appear only if the clock goes
  // on by itself.
  await app.waitFor(() => /^已用时 01:00:(?!00)/.test(app.text('#active-goal-elapsed')), 'a running clock')
  assert.isFalse(app.find('#modal').checkVisibility())
})

test("Claude Code's plan document stays through a failed read, and its goal waits until it is stopped", async () => {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude', items: [{ text: '你好' }] }] })
  host.push('s1', 'thread/goal/updated', { goal: { objective: '全部通过', status: 'active' } })
  const app = await openApp(host)
  // The session is opened out of reach of the host first, and the rest begins once the connection
  // is back.
  host.offline = true
  await app.window.openSession('s1')
  await app.sees('正在重试', '#connection')
  host.offline = false
  await app.waitFor(() => app.find('#quick-goal'), 'what only a session in reach can tell')

  await app.tap('#quick-plan')
  await app.sees('整理导入脚本的错误码', '#plan-document')
  // The document has been read once by now, so the failure must add its reason without taking the
  // text away.
  host.fail('POST /sessions/s1/native-plan', 500, '读不到计划文件')
  await app.tap('刷新计划文档')
  await app.sees('读不到计划文件', '#plan-document')
  assert.include(app.text('#plan-document'), '整理导入脚本的错误码')
  await app.tap('#close-modal')

  // The goal is active but no turn runs, so it waits. It came without a count of seconds, so the
  // clock has nothing to show yet.
  assert.match(app.text('#active-goal-bar'), /目标待继续\s+全部通过\s+已用时 待同步/)
  await app.tap('#active-goal-bar')
  // The objective is replaced under the open dialog; stopping now would end a goal that the person
  // hasn't seen there.
  host.push('s1', 'thread/goal/updated', { goal: { objective: '先修登录', status: 'active' } })
  await app.sees('先修登录', '#active-goal-bar')
  await app.tap('停止目标')
  await app.sees('目标已经变化，请关闭后重新打开', '#modal')
  await app.tap('#close-modal')
  await app.tap('#active-goal-bar')
  await app.tap('停止目标')
  await app.waitFor(() => !app.find('#active-goal-bar').checkVisibility(), 'the end of the goal')
  assert.isNull(host.session('s1').goal)
})
