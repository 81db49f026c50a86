/*
 * Drives the app against a practice host to check how group chats and sessions share one chat
 * view. The tests cover read marks passing between a group and its members' sessions, the mode
 * that the chat button returns to, a start from a notification, and the first task of a new group.
 * Each test builds its own host and app. Within a test the steps lean on the page that the earlier
 * ones left open, so their order matters.
 */
import { assert, test } from 'vitest'
import { post } from '../../practice/connector/groups/records'
import {
  gid,
  groupHost,
  groupPath,
  openGroup,
  sendToGroup,
  syncNow,
} from '../../practice/harness/group-steps'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

const homeRow = `[data-id="group:${gid}"]`

test('an answer that is read in the group is read in its session, and the other way round', async () => {
  const said = [{ text: '完成了' }]
  const sessions = [
    { id: 's1', items: said },
    { id: 's2', items: said },
  ]
  const { host, group } = groupHost({}, { sessions })
  // Posts a member's answer to the group and links it to the present `seq` of that member's
  // session. The same reply then has two numbers, `seq` in the group and `event_seq` in the
  // session, and the link is what lets a read in one place count in the other.
  const answer = (at: number) => {
    const { session_id } = group.members[at]!
    const { seq } = post(host.world, group, group.members[at], { text: '完成了' })
    group.links.push({ seq, session_id, event_seq: host.session(session_id).seq })
  }
  answer(0)
  const native = practiceNative(host)
  const app = await openApp(host, { native })
  const dot = (side: string) => app.document.querySelector(`#sidebar-${side} .unread`)
  // Finds the read mark that the phone was given by a part of its key. With no such key it gives
  // undefined, and the comparison with a `seq` fails.
  const told = (id: string) =>
    Object.entries(native.phone.get('reads', {})).find(([key]) => key.includes(id))?.[1]
  await app.sees('群聊 · 有未读回复', homeRow)

  await app.tap('#recent-sessions [data-id="s1"]')
  await app.waitFor(() => !dot('groups'), 'the group to be read')
  // The mark is stored under the group's name, but its number is the session's `seq`, not that of
  // the group message.
  assert.equal(told(`group-${gid}`), host.session('s1').seq)

  answer(1)
  // The dot must be there first, or the wait below would pass on one that had never appeared.
  assert.exists(dot('sessions'))
  await app.tap('#nav-home')
  await app.tap(homeRow)
  await app.waitFor(() => !dot('sessions'), 'the second session to be read')
  assert.equal(told('s2'), host.session('s2').seq)
})

test('the chat button keeps opening groups over a reload, until a session is opened', async () => {
  const { app, host, group } = await openGroup()
  post(host.world, group, undefined, { text: '我说的话不算未读' })
  syncNow(app)
  // The mark has to be in storage before the reload, which drops what the page holds in memory. It
  // is 1 after the one message posted so far.
  await app.waitFor(() => localStorage.getItem(`group-read:legacy:${gid}`) === '1')
  await app.tap('#nav-home')
  await app.reload()
  assert.notInclude(app.text(homeRow), '有未读回复')
  assert.equal(app.text('#nav-chat'), '群聊')
  await app.tap('#nav-chat')
  await app.sees('发布小组', '#group-chat-title')

  await app.tap('群聊列表')
  await app.type('#group-search', '没有')
  await app.sees('暂无匹配群聊', '#group-list')
  await app.tap('#sidebar-sessions')
  assert.include(app.find('#messages').textContent, 's1')
  await app.tap('#sidebar [data-id="s1"]')
  // With `visibilityProperty` an element under `visibility: hidden` also counts as not shown.
  await app.waitFor(() => app.find('#input').checkVisibility({ visibilityProperty: true }))
  assert.equal(app.text('#nav-chat'), '会话')

  await app.tap('#menu')
  await app.tap('#sidebar-groups')
  await app.sees('发布小组', '#group-chat-title')
  await app.tap('#nav-home')
  await app.tap('#home-continue')
  await app.waitFor(() => app.find('#input').checkVisibility({ visibilityProperty: true }), 'the session')

  // Whoever writes and goes to a session at once has read their own words.
  await app.tap('#menu')
  await app.tap('#sidebar-groups')
  const send = `POST ${groupPath}/messages`
  // Holding the reply lets the user leave for the session while the message is still on its way.
  // The mark must reach 2 all the same, as this is the group's second message.
  const release = host.hold(send)
  await app.type('#group-text', '记一下')
  await app.tap('#group-submit')
  await host.received(send)
  await app.window.openSession('s1')
  release()
  await app.waitFor(() => localStorage.getItem(`group-read:legacy:${gid}`) === '2')
})

test('a notification opens its group on a cold start; one that the host has lost gives way to the list', async () => {
  const { host } = groupHost({ messages: ['早'] })
  const native = practiceNative(host, { direct: { targetSession: () => `group-${gid}` } })
  const app = await openApp(host, { native })
  await app.sees('早', '#group-feed')

  // The next sync finds the group gone. The page must fall back to the empty view with the list
  // open, and forget the group, so that the chat button doesn't lead back to it.
  host.fail(`GET ${groupPath}`, 404)
  syncNow(app)
  await app.waitFor(() => app.find('#sidebar.open'))
  assert.include(app.text('#group-chat-page'), '让不同角色一起研究')
  assert.isNull(localStorage.getItem('preferred-group:phone'))
})

test('the first task of a new group goes to the members that were added after it', async () => {
  const { host } = groupHost({}, { groups: [] })
  const app = await openApp(host, { width: 1280 })
  await app.tap('#nav-chat')
  await app.tap('#sidebar-groups')
  await app.tap('#group-create')
  await app.tap('创建并添加成员')
  await app.sees('请输入群名称', '#form-error')
  await app.type('#group-name', '新小组')
  // The host makes the group but its answer is lost. One tap must still lead on to adding members,
  // so the app has to find the group that was made.
  host.loseReply('POST /agent-groups')
  await app.tap('创建并添加成员')
  await app.sees('s1 · codex', '#modal')
  await app.type('#group-member-name', '阿青')
  await app.tap('#group-add-save')
  await app.sees('1 位成员', '#modal')
  await app.tap('#management-page-back')

  await sendToGroup(app, '开始吧')
  // The queued text may have other words before the task, so its end is matched.
  assert.match(host.queuedTexts('s1').join(), /开始吧$/)
})
