/*
 * Runs the app against a practice host and follows side chats from the list page to their end. The
 * first test covers the four states a row can show, deletion from the list, and chats that vanish
 * on the host while they are open. The second covers the opposite risk: a list reading already on
 * its way when a chat was made must not remove that chat or its draft.
 */
import { assert, test } from 'vitest'
import { addSession } from '../../../practice/connector/world'
import { openSessionMenu, textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

/**
 * Expiry is given in seconds since the epoch. 5,400 seconds ahead is 1.5 hours, which the page
 * rounds up to 2; a negative number puts the expiry in the past.
 */
const sideChat = (id: string, secondsLeft: number) => ({
  id,
  side_chat: true,
  side_ephemeral: true,
  parent_id: 'main',
  side_expires_at: Date.now() / 1_000 + secondsLeft,
})

test('the list says how each side chat stands, and deleting the open one leads back to the main session', async () => {
  const host = startHost({
    sessions: [
      { id: 'main', title: '登录' },
      sideChat('young', 5_400),
      sideChat('old', -60),
      { ...sideChat('busy', -60), status: 'running' },
      { ...sideChat('lost', 5_400), tmux_alive: false },
    ],
  })
  const app = await openApp(host, { session: 'young', width: 1280 })
  await app.tap('侧边对话 · 4')
  await app.sees('lost', '#modal')
  assert.sameMembers(textsOf(app, '.side-chat small'), [
    '就绪 · 2 小时后过期',
    '就绪 · 待清理',
    '执行中',
    '已失效，请重新创建',
  ])

  // Cancelling leads back to the list page, so the same icon can be tapped again without opening
  // the page anew.
  await app.tap('.side-chat[data-id="young"] .icon')
  await app.tap('取消')
  await app.tap('.side-chat[data-id="young"] .icon')
  await app.tap('确认删除')
  await app.waitFor(() => textsOf(app, '.side-chat').length === 3)
  assert.equal(app.text('#title'), '登录')
  assert.isFalse(host.world.sessions.has('young'))

  await app.tap('.side-chat[data-id="busy"] .row-button')
  await app.sees('busy', '#title')
  await app.tap('#nav-terminal')
  // Removed on the host alone: the app learns of it only from its next reading of the lists.
  host.world.sessions.delete('busy')
  app.window.setAppForeground(false)
  app.window.setAppForeground(true) // it asks for the lists
  await app.waitFor(() => app.text('#toast') === '侧边对话已过期')
  assert.equal(app.document.body.dataset.view, 'terminal')

  await app.window.openSession('old')
  host.world.sessions.delete('old')
  addSession(host.world, { id: 'later' })
  await app.window.openSession('later') // from a notification: the lists that name it tell of the end as well
  assert.equal(app.text('#title'), 'later')
})

test('a list that was on its way does not end a new side chat; the host does, and its draft with it', async () => {
  const host = startHost({ sessions: [{ id: 'main', title: '登录' }] })
  const app = await openApp(host, { session: 'main' })
  const release = host.hold('GET /sessions', 1)
  await app.tap('#menu') // it asks for the lists
  await openSessionMenu(app, 'main')
  host.loseReply('POST /sessions/main/fork')
  await app.tap('侧边聊天')
  await app.sees('登录 · 侧边对话', '#title')
  await app.type('#input', '草稿')
  // Counted before the release, so that the wait below is for one request beyond these.
  const asked = host.requests.filter(({ call }) => call === 'GET /sessions').length
  release()
  await host.received('GET /sessions', asked + 1)
  await app.tap('主会话')
  await app.tap('侧边对话 · 1')
  await app.tap('.side-chat .row-button')
  await app.waitFor(() => app.find<HTMLTextAreaElement>('#input').value === '草稿')

  await app.tap('侧边对话 · 1')
  host.world.sessions.delete('session-1')
  await app.tap('刷新')
  await app.sees('侧边对话已过期，已返回主会话', '#toast')
  await app.sees('暂无侧边对话', '#modal')
  assert.equal(app.text('#title'), '登录')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '')
  // After the reload only the browser's storage could still hold the draft, so both storages are
  // searched.
  await app.reload()
  assert.notInclude(JSON.stringify({ ...sessionStorage, ...localStorage }), '草稿')
})
