/*
 * Checks the feed in a real page against a practice host: the reader's place, gaps after an
 * absence, replies, links, and the dialogs for questions and tasks. Messages are numbered in their
 * text, so a list of numbers shows at once what is missing, doubled or out of order. A test
 * changes the host's records directly and then calls syncNow, so the page learns of the change at
 * a chosen moment.
 */
import { assert, test } from 'vitest'
import { post } from '../../../practice/connector/groups/records'
import {
  gid,
  groupHost,
  groupPath,
  openGroup,
  sendToGroup,
  syncNow,
} from '../../../practice/harness/group-steps'
import { type App, openApp } from '../../../practice/open-app'

/**
 * A length of 3 gives the texts numbered 1, 2 and 3.
 */
const many = (length: number) => Array.from({ length }, (_, at) => `消息 ${at + 1}`)
const rows = (app: App) => [...app.document.querySelectorAll<HTMLElement>('[data-group-message]')]
/**
 * The slice drops the two characters and the space before the number. A row whose text is not
 * filled in yet gives Number(''), which is 0, so waiting until no 0 is left means waiting for the
 * texts.
 */
const numbers = (app: App) =>
  rows(app).map(row => Number(row.querySelector('.group-text')!.textContent.slice(3)))

test('the reader keeps their place through older and newer rows, and a silent host leaves them the copy', async () => {
  const { app, host, group } = await openGroup({ messages: many(120) })
  const feed = app.find('#group-feed')
  await app.waitFor(() => !numbers(app).includes(0), 'all texts')
  const first = rows(app)[0]!
  // Holds the request for older rows, so that the loading notice stays long enough to be seen and
  // the row's place can be measured while it shows.
  const release = host.hold(`GET ${groupPath}`)
  feed.scrollTop = 0
  await app.sees('正在加载更早消息', '#group-older')
  const top = first.getBoundingClientRect().top
  release()
  // The 50 rows at first and one older batch of 50: messages 21 to 120.
  await app.waitFor(() => rows(app).length === 100)
  // With idle callbacks never run, the copy shown further down must have been saved in some other
  // way.
  app.window.requestIdleCallback = () => 0 // a busy device saves nothing by the way
  post(host.world, group, group.members[0], { text: '消息 121' })
  syncNow(app)
  await app.waitFor(() => numbers(app).at(-1) === 121 && !numbers(app).includes(0), 'all texts')
  await app.tap('#nav-home')
  await app.tap('#nav-chat')
  await app.waitFor(() => app.find('#scroll-down').checkVisibility(), 'the way to the end')
  assert.closeTo(first.getBoundingClientRect().top, top, 2)
  // Message 121 has arrived, but the reader is still further up, so the read mark stays at 120
  // until they go to the end.
  assert.equal(localStorage.getItem(`group-read:legacy:${gid}`), '120')
  await app.tap('#scroll-down')
  await app.waitFor(() => localStorage.getItem(`group-read:legacy:${gid}`) === '121')

  host.hold(`GET ${groupPath}`)
  await app.tap('#group-members')
  await app.tap('#management-page-back')
  await app.sees('已显示缓存')
  // The copy may hold more, but the first paint takes its last 50 rows: 72 to 121.
  assert.deepEqual([rows(app).length, numbers(app).at(-1)], [50, 121])
})

test('a reply leads to its parent in the feed, and fetches one that lies before it', async () => {
  const { app, host, group } = await openGroup({ messages: many(60) })
  // Replies to messages 1 and 21. Of 60 messages the feed begins with the last 50, from 11 on, so
  // the first parent has to be fetched and the second is on screen.
  for (const at of [0, 20]) post(host.world, group, group.members[1], { reply_to: group.messages[at]!.id })
  syncNow(app)
  await app.tap('回复：较早的群消息 · 点击查看')
  await app.sees('消息 1', '#modal .bubble')
  assert.equal(app.find('#modal .bubble').dataset.writer, 's1')
  await app.tap('#close-modal')

  await app.tap('回复：消息 21')
  const parent = app.find(`[data-group-message="${group.messages[20]!.id}"]`)
  await app.waitFor(
    () => Math.abs(parent.getBoundingClientRect().top - 350) < 100,
    'the parent in the middle',
  )
})

test('a file link opens in the project of the member who wrote it, not in that of the session behind', async () => {
  const projects = ['web', 'billing'].map(id => ({ id, name: id, path: `/srv/apps/${id}` }))
  const sessions = [
    { id: 's1', project_id: 'billing' },
    { id: 's2', project_id: 'web' },
  ]
  // The message is written by s1, whose project is billing, while the app is opened on s2, whose
  // project is web. The last line shows which of the two the link followed.
  const { host } = groupHost({ messages: ['见 [说明](README.md)'] }, { projects, sessions })
  const app = await openApp(host, { session: 's2' })
  await app.window.openSession(`group-${gid}`)
  await app.tap('#group-feed a')
  await host.received('GET /projects/billing/files')
})

// The columns are the name, whether the connector is an older one, how many messages were missed,
// and the first and last number expected. Ten are held before. With 130 missed, an incremental
// reply joins them to 1 to 140; a full read of the last 50 begins at 91, far beyond 11, so the
// held rows are dropped.
test.each([
  ['a backlog is caught up', false, 130, [1, 140]],
  ['a cursor that is too old begins anew', false, 400, [361, 410]],
  ['an older connector’s full read leaves no hole', true, 130, [91, 140]],
])('after a long absence %s', async (_, outdated, missed, [first, last]) => {
  const { app, host, group } = await openGroup({ messages: many(10), outdated })
  // The texts go on from 11, so numbers and order agree with the ten already there.
  for (const text of many(10 + missed).slice(10)) post(host.world, group, group.members[0], { text })
  syncNow(app)
  await app.waitFor(() => numbers(app).at(-1) === last && !numbers(app).includes(0), 'all texts')
  // Comparing the whole run, and not just its ends, is what would reveal a hole.
  assert.deepEqual(
    numbers(app),
    Array.from({ length: last! - first! + 1 }, (_, at) => first! + at),
  )
})

test('a sync that brings nothing changes no element and writes nothing, also on an older connector', async () => {
  const { app, host, bodies } = await openGroup({ messages: many(3), outdated: true })
  // The read mark is written once after opening. Waiting for it keeps that write out of the
  // changes counted below.
  await app.waitFor(() => localStorage.getItem(`group-read:legacy:${gid}`))
  const changes: unknown[] = []
  const watched = { subtree: true, childList: true, attributes: true, characterData: true }
  new MutationObserver(records => changes.push(...records)).observe(app.find('#group-chat-page'), watched)
  // From here on storage calls are noted and not carried out, with the key as the trace of what
  // was written.
  app.window.Storage.prototype.setItem = key => void changes.push(key)
  app.window.IDBObjectStore.prototype.put = (_, key) => changes.push(key) as never
  for (let round = 0; round < 2; round++) {
    // Counted anew in each round, since the requests from opening are in the list too.
    const count = bodies(`GET ${groupPath}`).length
    syncNow(app)
    await host.received(`GET ${groupPath}`, count + 1)
  }
  assert.deepEqual(changes, [])
})

test('a member’s question is answered in the group, and what was begun survives closing the dialog', async () => {
  const { app, host, group } = await openGroup()
  await sendToGroup(app, '@阿青 先提问')
  await app.waitFor(() => host.session('s1').requests.length)
  syncNow(app)
  await app.sees('阿青 · 等待回答', '#group-alerts')
  await app.tap('#group-alerts button')
  await app.type('.question-text', '都行')
  await app.tap('#close-modal')
  // The button that has the focus goes away once the question is answered; the focus must then end
  // in the draft and not be lost.
  app.find('#group-alerts button').focus()
  await app.tap('#group-alerts button')
  await app.tap('提交回答')
  await app.sees('请先选择或输入回答', '#form-error')
  await app.tap(app.document.querySelectorAll('.question-choice')[2]!)
  // Fails once, so the next tap on the same button gets through with the answer as it was.
  host.fail(`POST ${groupPath}/members/s1/respond`, 503, '成员暂时连不上')
  await app.tap('提交回答')
  await app.sees('成员暂时连不上', '#form-error')
  await app.tap('提交回答')
  await app.waitFor(() => group.messages.length === 2, 'the answer')
  // The typed words date from before the dialog was closed, the choice from after. The s flag lets
  // the pattern run across line breaks.
  assert.match(group.messages[1]!.text, /都行.*值班群/s)
  await app.waitFor(() => app.document.activeElement?.id === 'group-text', 'the focus in the draft')
  // The answer appears in the group but gives the other member no work.
  assert.deepEqual(host.queuedTexts('s2'), [])
})

test('a task is stopped, a queued one cancelled, and a failed delivery recovered', async () => {
  const { app, host } = await openGroup()
  // The first message leaves the member waiting for an approval, so the second stays queued and
  // can still be cancelled.
  await sendToGroup(app, '@阿青 审批')
  await sendToGroup(app, '@阿青 然后')
  await app.tap('取消尚未派发的任务')
  await app.tap('#group-confirm')
  await app.sees('阿青：已取消')
  await app.tap('停止当前群任务')
  await app.tap('#group-confirm')
  await app.sees('阿青：已停止')

  // An archived session cannot take the message, which gives a delivery to recover. The first
  // attempt is refused and the dialog stays open; once the session is idle, the same button
  // succeeds.
  host.change('s2', { status: 'archived' })
  await sendToGroup(app, '@阿白 看看')
  await app.tap('核对投递并恢复')
  await app.tap('#group-confirm')
  await app.sees('尚不能确认是否已接收', '#form-error')
  host.change('s2', { status: 'idle' })
  await app.tap('#group-confirm')
  await app.sees('阿白：执行结束 · 已回复')
})
