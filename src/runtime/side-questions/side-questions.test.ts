/*
 * These tests drive the side question panel through the app against a practice host. The first
 * follows one draft through failed sends and a reload until it is answered. The second lets news
 * arrive while a load is held back, then scrolls up for older entries.
 */
import { assert, test } from 'vitest'
import { startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'

const ask = 'POST /sessions/s1/side-question'

async function openPanel(app: App): Promise<void> {
  await app.tap('#menu')
  await app.tap('.session-menu')
  await app.tap('侧边提问')
  await app.waitFor(() => app.find('#side-question'))
  // Choosing the menu entry must also have closed the sidebar.
  assert.isFalse(app.find('#sidebar').classList.contains('open'))
}

test('a question keeps its id through a failure and a new start, and gets another with another text', async () => {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude' }] })
  const app = await openApp(host, { session: 's1' })
  const field = () => app.find<HTMLTextAreaElement>('#side-question').value
  // Both sends in the loop below fail, and the one after the reload goes through.
  host.fail(ask, 502, '连不上 Agent', 2)
  host.fail('GET /sessions/s1/side-questions', 500, '读不到提问')
  await openPanel(app)
  await app.sees('读不到提问', '#modal-body')
  assert.notInclude(app.text('#modal-body'), '暂无侧边提问')
  await app.tap('重试')
  await app.sees('暂无侧边提问')
  for (const [index, text] of ['能用吗？', ' state 能用两次吗？ '].entries()) {
    // The second text has blanks around it, which `send` trims, so the field and the request body
    // later hold the trimmed form.
    await app.type('#side-question', text)
    await app.tap('发送侧边问题')
    await host.received(ask, index + 1)
    await app.sees('连不上 Agent', '#side-question-error')
  }

  await app.reload('s1')
  await openPanel(app)
  // The host lists nothing, so this row is built from the stored draft alone.
  await app.sees('结果未确认', '#side-question-list')
  assert.equal(field(), 'state 能用两次吗？')
  await app.tap('发送侧边问题')
  await app.sees('已回答', '#side-question-list')
  assert.notInclude(app.text('#side-question-list'), '已截断')

  const [first, second, third] = host.requests.filter(({ call }) => call === ask).map(({ body }) => body)
  assert.notEqual(first.id, second.id)
  // The whole body must match, so that the host sees the repeated send as the same question.
  assert.deepEqual(third, second)
  // The host's entry has taken the place of the local one with the same id, and the first
  // question, replaced in the draft, did not outlive the reload.
  assert.lengthOf(app.document.querySelectorAll('.side-question'), 1)
  assert.equal(field(), '')
})

test('an answer that arrives while the list is read anew is kept, and older questions come in above', async () => {
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude' }] })
  const tell = (seq: number, fields: object = {}) =>
    host.push('s1', 'claude/sideQuestion', {
      item: { id: `q${seq}`, seq, question: `问题 ${seq}。`, status: 'completed', updatedAt: 1, ...fields },
    })
  // A page carries 20 questions, so the panel opens with 11 to 30 and leaves 1 to 10 for the
  // scroll upwards.
  for (let seq = 1; seq < 30; seq++) tell(seq)
  tell(30, { status: 'running' })
  const app = await openApp(host, { session: 's1' })
  await openPanel(app)
  await app.sees('问题 30。', '#side-question-list')
  await app.type('#side-question', '下一个')
  // There is text in the field, so only the running question 30 can be what blocks the button.
  assert.isTrue(app.find('#side-question-send').matches(':disabled'))

  const release = host.hold('GET /sessions/s1/side-questions')
  await app.tap('刷新到最新')
  await host.received('GET /sessions/s1/side-questions', 2)
  // The answer comes while the reset is under way; it must survive the emptying of the list when
  // the reply is taken in.
  tell(30, { response: '可以。', updatedAt: 2 })
  await app.sees('可以。', '#side-question-list')
  release()
  await app.waitFor(() => !app.text('#modal').includes('加载中'))
  assert.include(app.text('#side-question-list'), '可以。')
  assert.isTrue(app.find('#side-question-send').matches(':enabled'))

  app.find('#side-question-list').scrollTop = 0
  const top = () => app.find('[data-item="q11"]').getBoundingClientRect().top
  const before = top()
  await app.sees('问题 1。', '#side-question-list')
  // Ten entries went in above question 11, which may not move by more than a pixel.
  assert.closeTo(top(), before, 1)
})
