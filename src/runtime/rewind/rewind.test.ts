/*
 * Plays rewinds and file restores through the real pages against a practice host. openConversation
 * sets up the same short conversation for each test: a user message, a file change and a reply.
 * The tests then make the host refuse, fall silent or go offline, and check what the user is told
 * and how many requests were made.
 */
import { assert, test } from 'vitest'
import { deadRequests } from '../../../practice/harness/dead-requests'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

const rewind = 'POST /sessions/s1/conversation-rewind'

async function openConversation(stored = {}) {
  // One line removed and two added: the "+2 / -1" that the preview of the files shows below.
  const changes = [{ path: 'src/login.ts', diff: '-旧\n+新\n+新' }]
  const host = startHost({
    sessions: [
      {
        id: 's1',
        agent: 'claude',
        items: [
          { type: 'userMessage', text: '改一下登录' },
          { type: 'fileChange', changes },
          { text: '改好了' },
        ],
      },
    ],
  })
  const app = await openApp(host, { session: 's1', stored })
  // The whole call must match, so the requests for status and preview aren't counted as rewinds.
  const count = (call: string) => host.requests.filter(request => request.call === call).length
  return { host, app, count }
}

test('a rewind whose reply is lost with the connection is found by its status, and is not sent again', async () => {
  const { host, app, count } = await openConversation()
  await app.type('#input', '写到一半')
  await app.tap('.rewind-conversation')
  await app.sees('及之后的 1 条消息', '#modal')
  assert.equal(app.text('.rewind-quote'), '改一下登录')
  // The host goes offline once the request has reached it, so the rewind is known there while the
  // reply is lost.
  const offline = host.received(rewind).then(() => (host.offline = true))

  await app.tap('确认回退对话')
  await offline
  await app.sees('回退结果仍在核对', '#modal')
  // The page is still asking for the status and gets its answer at the next try, without a click.
  host.offline = false

  await app.sees('对话已回退', '#modal')
  await app.waitFor(() => !app.text('#messages').includes('改好了'), 'the rewound conversation')
  await app.tap('填入输入框')
  // The draft is kept, and the old message follows after a blank line.
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '写到一半\n\n改一下登录')
  assert.equal(count(rewind), 1)
})

test('who leaves a rewind while it is in doubt is told that it is', async () => {
  const { host, app } = await openConversation()
  const giveUp = deadRequests(app.window)
  host.hold(rewind) // for ever
  await app.tap('.rewind-conversation')
  await app.tap('确认回退对话')
  await host.received(rewind)
  host.offline = true
  // The held request would never end by itself. Giving it up is what brings rewindOnce to its
  // doubt.
  giveUp()
  await app.sees('回退结果仍在核对', '#modal')
  await app.tap('#close-modal')
  // With the page closed, its error line is gone, so the words arrive as a toast.
  await app.sees('回退结果尚未确认', '#toast')
})

test('a refusal is shown only after two looks, and a rewind in doubt is followed until it is known', async () => {
  const { host, app, count } = await openConversation()
  host.fail(rewind, 409, '会话正忙')
  await app.tap('.rewind-conversation')
  await app.tap('确认回退对话')
  await app.sees('会话正忙。请关闭后重新预览。', '#rewind-error')
  // One look at the status and one more preview. The other preview is the one that opened the
  // page.
  assert.deepEqual([count(`${rewind}-status`), count(`${rewind}-preview`)], [1, 2])
  assert.isTrue(app.find('#confirm-conversation-rewind').matches(':disabled'))
  await app.tap('#close-modal')

  // The pause between two rounds passes at once.
  const wait = app.window.setTimeout.bind(app.window)
  // Only timers of exactly 1,000 ms are cut to 0; the others keep their time.
  Object.assign(app.window, { setTimeout: (run: () => void, ms: number) => wait(run, ms === 1_000 ? 0 : ms) })
  const { runtime } = host.session('s1')
  runtime.rewindTrouble = 'pending'
  await app.tap('.rewind-conversation')
  await app.tap('确认回退对话')
  await app.waitFor(() => app.find('#rewind-check:enabled'))
  // The 1 is left from the refusal above. The 15 are the rounds of verify, which then gives up and
  // enables the button.
  assert.equal(count(`${rewind}-status`), 1 + 15)
  await app.tap('#close-modal')

  Object.assign(app.window, { setTimeout: wait })
  runtime.rewindTrouble = 'reconnect'
  // Nothing is confirmed this time: the preview reports the rewind that is already under way, and
  // the page goes straight to its doubt.
  await app.tap('.rewind-conversation')
  await app.tap('恢复会话连接')
  await app.sees('对话已回退', '#modal')
  // One was refused and one left pending. Reconnecting sends no third.
  assert.equal(count(rewind), 2)
})

test('a message that may still arrive blocks a rewind, but no answer that nobody can send again', async () => {
  // It has failed, yet as an answer it doesn't hold up the rewind.
  const answer = { id: 'local-a1', messageId: 'a1', type: 'userMessage', optimistic: true, answer: true }
  const { host, app } = await openConversation({
    'outbox:s1': [
      [
        'a1',
        {
          ...answer,
          state: 'failed',
          historyRevision: 0,
          body: { text: '用第二种', images: [] },
          text: '用第二种',
        },
      ],
    ],
  })
  await app.sees('用第二种', '#messages')
  await app.tap('.rewind-conversation')
  await app.sees('确认回退对话', '#modal')
  await app.tap('#close-modal')

  // The queue refuses the message, so it stays unconfirmed in the outbox.
  host.fail('POST /sessions/s1/queue', 503, '稍后再试', 100)
  await app.send('还有一件事')
  await app.tap('.rewind-conversation')
  await app.sees('请先处理尚未确认的本地消息，再回退对话。', '#modal')
  assert.isNull(app.document.querySelector('#confirm-conversation-rewind'))
})

test('files are restored only as they were previewed', async () => {
  const { host, app } = await openConversation()
  await app.tap('.restore-message-files')
  await app.sees('1 个文件 · +2 / -1', '#modal')
  assert.equal(app.text('.restore-paths'), '/srv/apps/acme-web/src/login.ts')
  // A change after the preview makes it outdated, and the host refuses to restore by it.
  host.push('s1', 'item/completed', { item: { id: 'later', type: 'fileChange' } })
  await app.tap('#restore-checkpoint-files')
  await app.sees('预览之后文件又有变化。请关闭后重新预览。', '#checkpoint-error')
  assert.isTrue(app.find('#restore-checkpoint-files').matches(':disabled'))

  await app.tap('#close-modal')
  await app.tap('.restore-message-files')
  await app.tap('#restore-checkpoint-files')
  await app.sees('文件已恢复，聊天记录保持不变。', '#modal')
})
