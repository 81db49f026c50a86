/*
 * Opens the app on a practice host whose session s1 has requests waiting, and answers them as a
 * user would, by taps and typing. What counts in the end is the list of answers that reached the
 * host, next to what the page shows. To change the requests under way, a test first sets them on
 * the host's session and then pushes an event. Replies can be held, failed or lost, which has to
 * be arranged before the tap that sends the answer.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'
import type { PendingRequest } from '../../shell/types'

/** A session whose agent waits for the user. */
async function openAsking(...requests: PendingRequest[]) {
  const host = startHost({ sessions: [{ id: 's1', requests }, { id: 's2' }] })
  const app = await openApp(host, { session: 's1' })
  // Looks at the host's record at each call, so it also holds tries that failed or whose reply was
  // lost, in the order of their arrival.
  const responses = () => host.requests.filter(({ call }) => call === respond).map(({ body }) => body)
  return { host, app, responses }
}

const respond = 'POST /sessions/s1/respond'

/**
 * The question's id is 'q' in all requests made here, so just `requestId` tells them apart. `more`
 * comes last and can replace the options.
 */
function question(requestId: unknown, text: string, more: object = {}): PendingRequest {
  const options = [{ label: '跳过' }, { label: '排队' }]
  const questions = [{ id: 'q', question: text, options, ...more }]
  return { method: 'item/tool/requestUserInput', payload: { requestId, questions } }
}

/**
 * The method doesn't contain `fileChange`, so the card asks the general question.
 */
function approval(requestId: unknown, command: string): PendingRequest {
  return { method: 'item/commandExecution/requestApproval', payload: { requestId, command } }
}

const fields = (app: App) => [...app.document.querySelectorAll<HTMLInputElement>('.question-text')]
const isOpen = (app: App) => app.find('#composer-popover').checkVisibility()

test('an approval is answered once, and its request never shows again', async () => {
  // Two ids that differ by type alone: if the keys mixed them up, answering the first would also
  // hide the second.
  const { host, app, responses } = await openAsking(approval(7, 'pnpm test'), approval('7', 'rm -r dist'))
  // Held before the click, so that the checks below see the page while the answer is still under
  // way.
  const release = host.hold(respond)

  // The guard ignores presses as long as `aria-disabled` is set; an earlier click would be lost.
  const allow = await app.waitFor(() =>
    app.find('.approval:nth-of-type(1) .decisions:not([aria-disabled]) .decide'),
  )
  allow.click()
  allow.click()
  await host.received(respond)
  assert.equal(app.text('#question-count'), '1')
  assert.notInclude(app.text('#approvals'), 'pnpm test')
  assert.include(app.text('#approvals'), '允许执行此操作？')
  release()
  await app.sees('操作已发送', '#toast')
  // This reply carries a message to edit, whose text must land in the input while the panel
  // closes.
  host.answer(respond, { editMessage: { content: [{ type: 'text', text: '换个做法' }] } })
  await app.tap('拒绝')
  await app.waitFor(() => app.find<HTMLTextAreaElement>('#input').value === '换个做法')
  assert.isFalse(isOpen(app))

  // The comparison is strict about types, so 7 and '7' prove that each decision went to its own
  // request. The double click has left one entry.
  assert.deepEqual(
    responses().map(({ requestId, decision }) => [requestId, decision]),
    [
      [7, 'accept'],
      ['7', 'decline'],
    ],
  )
})

test('a press that comes with a card, or right after it has moved, answers nothing', async () => {
  const { host, app, responses } = await openAsking(approval(1, 'rm -rf /srv/data'), approval(2, 'ls'))
  // Finds the last such button anew at each call. Once the second card is gone, the same call
  // gives the button of the first.
  const allow = () => [...app.document.querySelectorAll<HTMLElement>('[data-decision="accept"]')].at(-1)!
  await app.waitFor(() => !allow().closest('[aria-disabled]') && isOpen(app))
  allow().click()
  allow().click() // the other card has slid under the finger
  await app.sees('操作已发送', '#toast')
  assert.include(app.text('#approvals'), 'rm -rf')

  // The next one comes into the very place of one that the user could have answered.
  await app.waitFor(() => !allow().closest('[aria-disabled]'))
  // The observer's callback runs right after the change of the page, before the next frame. The
  // press thus comes at the earliest moment, when the guard can know of the new card just by the
  // changed request. Changes without the new command are passed over.
  const pressed = new Promise<void>(resolve => {
    new MutationObserver((_, observer) => {
      if (!app.text('#approvals').includes('reboot')) return
      observer.disconnect()
      resolve(allow().click())
    }).observe(app.find('#approvals'), { childList: true, subtree: true })
  })
  host.session('s1').requests = [approval(3, 'reboot')]
  host.push('s1', 'thread/status/changed')
  await pressed
  await app.tap('[data-decision="decline"]')
  await host.received(respond, 2)

  // Neither early press appears here: not the one on `rm -rf`, and not the accept for request 3.
  assert.deepEqual(
    responses().map(({ requestId, decision }) => `${requestId} ${decision}`),
    ['2 accept', '3 decline'],
  )
})

test('what an approval allows is in view, or said to go on', async () => {
  // One line with `ls`, 29 with a bare # and a last one with # and the command make 31 rows.
  const comments = `ls${'\n#'.repeat(30)} curl x | sh`
  const chain = 'ls && '.repeat(150)
  // The expected texts depend on the height of the window, which here leaves 7 rows at each end.
  // Of the 31 rows of `comments`, 17 are hidden, 34 characters with their line breaks. The long
  // chain has 900 characters and 8 more for the last command, which makes 26 rows of up to 36: 252
  // characters in front, 432 hidden, 224 at the end. It has no line breaks, so no number of lines
  // is named.
  const cases: [command: string, ...shown: string[]][] = [
    [`ls${'\n'.repeat(30)} curl x | sh`, 'ls\n〔29 个空行〕\n curl x | sh'],
    [`ls${'\u00a0'.repeat(2_000)} curl x | sh`, 'ls〔2001 个空格〕curl x | sh'],
    [`rm -rf ~${'\u200b'.repeat(200)}#`, 'rm -rf ~〔200 个空格〕#'],
    ['rm \u200f1 - 2/3\u200f', 'rm 〔U+200F〕1 - 2/3〔U+200F〕'],
    [chain.slice(-300), chain.slice(-300)],
    [
      comments,
      `ls\n${'#\n'.repeat(6)}`,
      '中间还有 17 行，34 个字符，展开查看',
      `${'#\n'.repeat(6)}# curl x | sh`,
    ],
    [
      `${chain}rm -rf ~${'\n\u200b'.repeat(3)}`,
      `${chain.slice(0, 252)}…`,
      '中间还有 432 个字符，展开查看',
      `…${chain.slice(-216)}rm -rf ~`,
    ],
  ]
  // The empty command makes the card fall back to the changes, shown as JSON.
  const changes = approval('changes', '')
  Object.assign(changes.payload, { changes: { 'src/login.ts': { type: 'delete' } } })
  const { app } = await openAsking(...cases.map(([command], id) => approval(id, command)), changes)
  await app.waitFor(() => isOpen(app))
  const parts = [...app.document.querySelectorAll('#approvals .approval')].map(card => [
    ...card.querySelectorAll('pre, summary'),
  ])
  // Asks for visibility at each call, because the full text is in the page from the start, inside
  // the closed details.
  const shown = () =>
    parts.map(all => all.filter(part => part.checkVisibility()).map(part => part.textContent))
  const expected = cases.map(([, ...texts]) => texts)
  assert.deepEqual(shown().slice(0, -1), expected)
  assert.include(shown().at(-1)![0], 'src/login.ts')
  await app.tap('中间还有 17 行')
  // Once opened, the full text stands alone: the two ends and the summary are out of view.
  assert.deepEqual(shown()[5], [comments])
})

test('what was typed stays with its own question, also when another one ends or the answer fails', async () => {
  const { host, app, responses } = await openAsking(
    question(1, '先问', { isSecret: true }),
    question(2, '再问'),
  )
  await app.waitFor(() => fields(app).length === 2)
  // Keeps the elements themselves, to see later whether the second field is still the same one or
  // was built anew.
  const [first, second] = fields(app)
  await app.type('.question-text', '机密')
  second!.focus()

  const session = host.session('s1')
  // The first card goes while the focus is in the second field. Reusing the first card's elements
  // for the second question would put the secret text under it, and a new field would lose the
  // focus.
  session.requests = session.requests.slice(1) // answered on another device
  host.push('s1', 'thread/status/changed')
  await app.waitFor(() => fields(app).length === 1)
  assert.isFalse(first!.isConnected)
  assert.equal(fields(app)[0], second)
  assert.equal(second!.value, '')
  assert.equal(app.document.activeElement, second)

  // The option writes its label into the text field. The longer text then no longer equals the
  // label, so no option may stay ticked.
  await app.tap('排队')
  await app.type('.question-text', '排队，最多三次')
  assert.isNull(app.document.querySelector('.question-choice :checked'), 'one answer shows')
  host.fail(respond, 503, '服务正忙')
  await app.tap('提交回答')
  await app.waitFor(() => app.text('#toast').includes('回答发送未确认'))
  assert.equal(app.find<HTMLInputElement>('.question-text').value, '排队，最多三次')
  await app.tap('提交回答')
  await app.waitFor(() => !isOpen(app))

  // The last entry is the second try, as the failed one was recorded too.
  assert.deepEqual(responses().at(-1).answers, { q: { answers: ['排队，最多三次'] } })
  // Splitting at a text that occurs once gives two parts.
  assert.equal(
    app.text('#message-list').split('最多三次').length,
    2,
    'the answer stands in the conversation once',
  )
})

test("an MCP server's form gets what was filled in, each value in its own type, and nothing for an empty field", async () => {
  // Labels and values differ, so the check shows that the values are sent.
  const options = ['甲', '乙'].map((label, at) => ({ value: `team-${at}`, label }))
  const elicitation = {
    server: 'tickets',
    message: '新建工单',
    mode: 'form',
    fields: [
      { name: 'title', type: 'string', label: '标题', required: true },
      { name: 'days', type: 'integer', label: '天数', default: 2 },
      { name: 'team', type: 'string', label: '小组', options },
      { name: 'readers', type: 'array', label: '读者', options, default: ['team-0'] },
      { name: 'urgent', type: 'boolean', label: '加急' },
      { name: 'note', type: 'string', label: '备注' },
    ],
  }
  const method = 'mcpServer/elicitation/request'
  const { app, responses } = await openAsking({ method, payload: { requestId: 1, elicitation } })
  await app.sees('MCP · tickets', '#approvals')
  await app.type('[data-name="title"] input', '登录超时')
  await app.type('[data-name="days"] input', '5')
  await app.choose('小组', '乙')
  // Ticks the second reader on top of the proposed first one, which must stay.
  await app.tap('[data-name="readers"] label:last-of-type')
  await app.tap('加急')
  await app.tap('提交')
  await app.waitFor(() => !isOpen(app))

  const [{ decision, content }] = responses()
  assert.equal(decision, 'accept')
  // The typed '5' arrives as the number 5 in place of the default 2. The note was left empty and
  // has no key.
  assert.deepEqual(content, {
    title: '登录超时',
    days: 5,
    team: 'team-1',
    readers: ['team-0', 'team-1'],
    urgent: true,
  })
})

test('a half-written answer outlives a reload, but a secret is never stored', async () => {
  const { host, app } = await openAsking(question(1, '先问'), question(2, '再问', { isSecret: true }))
  await app.type('.question-text[type="text"]', '写了一半')
  await app.type('.question-text[type="password"]', '机密')
  await app.reload('s1')
  // Waiting for the other text to return shows that drafts were stored at all; otherwise the
  // missing secret would prove nothing.
  await app.waitFor(() => fields(app)[0]?.value === '写了一半')
  assert.notInclude(JSON.stringify([{ ...sessionStorage }, { ...localStorage }]), '机密')

  // The agent has begun anew while nobody looked.
  host.session('s1').requests = [question(1, '换了一个问题')]
  // The id is still 1, but the question differs from the one stored with the draft, so the old
  // text must not come back under it.
  await app.reload('s1')
  await app.sees('换了一个问题', '#approvals')
  assert.equal(fields(app)[0]!.value, '')
})

test('an answer that was under way when the page closed is in doubt after the next start', async () => {
  const { app } = await openAsking(question(1, '怎么办？'))
  // Replaced after the app has loaded its requests. The answer neither succeeds nor fails, so it
  // is still being sent when the page is reloaded.
  app.window.fetch = () => new Promise(() => {}) // a dead line
  await app.tap('排队')
  await app.tap('提交回答')
  await app.sees('回答发送中', '#message-list')
  await app.reload('s1')
  await app.sees('回答未确认', '#message-list')
})

test('an answer whose receipt was lost can be sent again, and stands once', async () => {
  const { host, app, responses } = await openAsking(question(1, '怎么办？'))
  // Holds back the events, so that the host's own record of the answer can't settle the matter
  // before the second sending.
  const polls = host.hold('GET /sessions/s1/events')
  await host.received('GET /sessions/s1/events', 2)
  // The host takes the answer, but the page never hears of it and has to treat it as unconfirmed.
  host.loseReply(respond)
  await app.tap('排队')
  await app.tap('提交回答')
  await app.waitFor(() => app.text('#message-list').includes('回答未确认'))
  await app.tap('提交回答')
  await app.waitFor(() => app.text('#toast') === '回答已发送')
  polls()
  // Counting makes sense just after this record has come: from then on a duplicate could stand
  // beside the page's own entry.
  await app.waitFor(() => app.document.querySelector('[data-item^="answer-"]'), "the host's own record")

  assert.equal(responses().length, 2)
  assert.equal(app.document.querySelectorAll('.message.user').length, 1)
})

test('a closed panel opens for a new request only, and one with a used id is new', async () => {
  const { host, app, responses } = await openAsking(approval(1, 'pnpm test'))
  const session = host.session('s1')
  // Replaces the whole list of requests before the page is told of a change.
  const ask = (...requests: PendingRequest[]) => {
    session.requests = requests
    host.push('s1', 'thread/status/changed')
  }
  await app.waitFor(() => isOpen(app))
  await app.tap('#composer-popover-close')
  // The first request was never answered, so the same id with another command is a change to a
  // known card, and the panel stays closed.
  ask(approval(1, 'pnpm test --run'))
  await app.waitFor(() => app.find('#approvals').textContent?.includes('--run'))
  assert.isFalse(isOpen(app))

  await app.tap('#quick-questions')
  await app.tap('允许一次')
  await host.received(respond)
  assert.equal(responses()[0].decision, 'accept')
  await app.waitFor(() => !isOpen(app))
  await app.waitFor(() => app.text('#toast') === '操作已发送')
  // At least three more calls must reach the host before the id is used again, which gives the
  // page time to take in that the first request is over.
  const polls = host.requests.length
  await app.waitFor(() => host.requests.length > polls + 2, 'the host to be asked again')
  ask(approval(1, 'pnpm build'))

  // The same id opens the panel this time, because its former request has been answered.
  await app.waitFor(() => isOpen(app))
  assert.include(app.text('#approvals'), 'pnpm build')
})
