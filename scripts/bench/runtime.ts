/*
 * Times three parts of a chat on a running session: the drawing of its header, the arrival of a
 * message in an open sub-agent conversation, and typing into the search of a long list of
 * commands. Each measurement starts a host of its own, pushes its events there, opens the app on
 * it and closes the browser context at the end, so no page or host is shared between them. The
 * header is timed by a loop inside the page, in µs. The other two slow the processor down once the
 * page is prepared, and then take the heaviest frame around a single action.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { claudeWriter } from '../../practice/connector/agents/team'
import { type PracticeHost, startHost } from '../../practice/host'
import { heaviestFrame, slowDown } from './rig/frames'
import { openApp, openSession } from './rig/pages'
import { repeat, report } from './rig/report'

const answer = '日志读完了，结果在 `logs/summary.md`：\n\n- 超时集中在**首次重试**之后\n- 其余照旧\n'

export async function measure(): Promise<void> {
  await measureHeader()
  await measureSubAgent()
  await measureCatalog()
}

/**
 * Ids count from `t1`, which `measureSubAgent` relies on for its writer and its selectors. A count
 * of 0 pushes no task and leaves just the running session.
 */
function hostWithAgents(count: number): PracticeHost {
  const host = startHost({ sessions: [{ id: 's1', title: '日志', agent: 'claude', status: 'running' }] })
  for (let number = 1; number <= count; number++) {
    const task = {
      id: `t${number}`,
      type: 'local_agent',
      status: 'running',
      description: `核对第 ${number} 份日志`,
    }
    host.push('s1', 'task/updated', { task })
  }
  return host
}

async function openChat(host: PracticeHost) {
  const page = await openApp(host)
  await openSession(page, '日志')
  return page
}

async function measureHeader(): Promise<void> {
  const host = hostWithAgents(100)
  host.push('s1', 'thread/goal/updated', {
    goal: { objective: '全部通过', status: 'active', timeUsedSeconds: 5 },
  })
  host.push('s1', 'item/completed', { item: { id: 'plan', type: 'plan', text: answer.repeat(5) } })
  const plan = Array.from({ length: 12 }, (_, index) => ({ step: `第 ${index} 步`, status: 'pending' }))
  host.push('s1', 'turn/plan/updated', { plan })
  const page = await openChat(host)
  await page.waitForSelector('#active-children')
  await page.click('#quick-plan')
  await page.waitForSelector('#modal .steps')
  // A keystroke draws the header. In a hidden field, which has no height to fit, it does little else.
  const time = () =>
    page.locator('#input').evaluate((input: HTMLElement) => {
      input.hidden = true
      // Dispatched events run their listeners before `dispatchEvent` returns, so the loop holds
      // the whole synchronous cost. If 200 events take 80 ms, that is 0.4 ms each, given as 400
      // µs.
      const start = performance.now()
      for (let count = 0; count < 200; count++) input.dispatchEvent(new Event('input'))
      return ((performance.now() - start) / 200) * 1_000
    })
  report('The header, with 100 tasks, a goal and the plan', await repeat(11, time), '500 µs', 'µs')
  await page.context().close()
}

async function measureSubAgent(): Promise<void> {
  const host = hostWithAgents(1)
  const write = claudeWriter(host.world, host.session('s1'), 't1')
  const page = await openChat(host)
  await page.click('#active-children')
  await page.click('#modal .row')
  let written = 0
  // `written` lives outside and runs on from call to call, so texts and awaited ids never start
  // over. After 100 messages, `say(1)` writes the text that begins with 100, raises the count to
  // 101 and waits for `t1-101`.
  async function say(count: number): Promise<void> {
    for (const end = written + count; written < end; written++) {
      write('assistant', [
        { type: 'text', text: `${written}：${answer}` },
        { type: 'tool_use', name: 'Read' },
      ])
    }
    host.push('s1', 'task/messages/updated', { taskId: 't1' })
    await page.waitForSelector(`[data-item="t1-${written}"]`)
  }
  // Five batches of 20 fill the conversation at full speed, before the slowing and outside the
  // measurement.
  while (written < 100) await say(20)
  await slowDown(page)
  // The message is in the document when `say` resolves. The pause keeps the action going for 200
  // ms more, so that drawing which follows still falls within it.
  const newMessage = () => heaviestFrame(page, () => say(1).then(() => pause(200)))
  report(
    "A new message, 100 in a sub-agent's conversation",
    await repeat(11, newMessage),
    'no frame over 50 ms',
  )
  await page.context().close()
}

async function measureCatalog(): Promise<void> {
  const host = hostWithAgents(0)
  const commands = Array.from({ length: 500 }, (_, index) => ({
    name: `${index % 2 ? 'deploy' : 'test'}-${index}`,
    description: `第 ${index} 条命令：构建、运行测试，然后部署到预发布环境`,
  }))
  const page = await openChat(host)
  // Has to be in place before the click below, or the request for the commands would go to the
  // host and not get these 500.
  await page.route('**/commands', route => route.fulfill({ json: { commands } }))
  await page.click('#quick-commands')
  await page.focus('#claude-command-search')
  await slowDown(page)
  // The field goes through `d`, `d9`, `d` and empty, so every press changes the search. `pressed`
  // is kept between calls, and 12 runs make three whole rounds.
  const keys = ['d', '9', 'Backspace', 'Backspace']
  let pressed = 0
  const letter = () =>
    heaviestFrame(page, () => page.keyboard.press(keys[pressed++ % keys.length]!).then(() => pause(300)))
  report('A letter typed into a catalogue of 500 commands', await repeat(12, letter), 'no frame over 50 ms')
  await page.context().close()
}
