/*
 * Checks the session menu from three sides: which entries appear for which kind of session, how a
 * failed branch is reported, and how actions behave after a refusal or a closed menu. The last
 * test also goes through the runtime manager, because stopping and starting there should show in
 * its rows.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { addSession } from '../../../practice/connector/world'
import { bodiesOf, dialogClosed, openSessionMenu, textsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

test('the menu offers what fits the session', async () => {
  const host = startHost({
    sessions: [
      { id: 'codex', status: 'running' },
      { id: 'claude', agent: 'claude', status: 'running' },
      { id: 'new-claude', agent: 'claude', thread_id: undefined },
      { id: 'temporary', side_ephemeral: true, manually_stopped: true, daemon_socket: '/run/codex.sock' },
      { id: 'shared', management_mode: 'shared', manually_stopped: true },
      { id: 'archived', status: 'archived', manually_stopped: true },
    ],
  })
  const app = await openApp(host, { session: 'codex', width: 1280, stored: { showArchived: true } })
  await app.tap('未连接会话')
  // What stands in brackets is disabled.
  const cases: [sid: string, entries: string, words: string][] = [
    [
      'codex',
      'interrupt fork side share-session copy-link copy-thread reconnect stop (archive) delete',
      'tmux',
    ],
    ['claude', 'interrupt (fork) side share-session copy-thread reconnect stop (archive) delete', '侧边提问'],
    [
      'new-claude',
      '(interrupt) (fork) (side) share-session (copy-thread) reconnect stop archive delete',
      'Claude',
    ],
    ['temporary', '(interrupt) copy-thread takeover delete', '外部共享服务接入'],
    [
      'shared',
      '(interrupt) fork side share-session copy-link copy-thread reconnect repair takeover stop archive delete',
      '断开 App 连接',
    ],
    [
      'archived',
      '(interrupt) fork side share-session copy-link copy-thread reconnect stop archive delete',
      '恢复会话',
    ],
  ]
  // Two cases to note: 'temporary' counts as shared through its socket and so keeps the takeover
  // though most entries are hidden, and 'archived' gets no repair although it was stopped by hand.
  for (const [sid, entries, words] of cases) {
    await openSessionMenu(app, sid)
    assert.equal(app.text('#modal-title'), sid)
    // Turns the buttons into the notation used above: a disabled "menu-fork" becomes "(fork)".
    const shown = [...app.document.querySelectorAll<HTMLButtonElement>('.menu-sheet button')].map(
      ({ id, disabled }) => (disabled ? `(${id})` : id).replace('menu-', ''),
    )
    assert.equal(shown.join(' '), entries, sid)
    assert.include(app.text('#modal'), words)
    await app.tap('#close-modal')
  }
})

test('a session that another device begins is not taken for the branch that never came about', async () => {
  // The titles differ on purpose: one was given by a user, the other is a generic one that
  // unrelated sessions may share.
  const sessions = [
    { id: 's1', title: '登录' },
    { id: 's2', title: 'New conversation' },
  ]
  const host = startHost({ sessions })
  const app = await openApp(host, { session: 's1', width: 1280 })
  for (const { id, title } of sessions) {
    await openSessionMenu(app, id)
    host.fail(`POST /sessions/${id}/fork`, 503, `服务器繁忙 ${id}`)
    // A session with the same title turns up just before the branch is refused. For s1 it belongs
    // to another agent; for s2 title and agent both match, which makes it the harder case.
    addSession(host.world, { id: `other-${id}`, title, agent: id === 's1' ? 'claude' : 'codex' })
    await app.tap('#menu-fork')
    // The host's error has to reach the user; taking the newcomer for the branch would hide it.
    await app.sees(`服务器繁忙 ${id}`, '#toast')
    await app.tap('#close-modal')
  }
})

test('a refused entry works again, and what the host has done shows though the menu was closed', async () => {
  const host = startHost({ sessions: [{ id: 's1', title: '登录', status: 'running' }] })
  const app = await openApp(host, { session: 's1', width: 1280 })
  await openSessionMenu(app, 's1')
  host.fail('POST /sessions/s1/interrupt', 503, '进程没有应答')
  await app.tap('停止当前任务')
  await app.sees('进程没有应答', '#toast')
  await app.tap('停止当前任务')
  await dialogClosed(app)
  // The last request is the one that was accepted. It names the turn it means to stop.
  assert.deepEqual(bodiesOf(host, 'POST /sessions/s1/interrupt').at(-1), { expectedTurnId: 's1-turn-1' })

  await openSessionMenu(app, 's1')
  // Holding the reply leaves time to close the menu while the branch is still being made.
  const release = host.hold('POST /sessions/s1/fork')
  await app.tap('#menu-fork')
  await app.sees('正在处理…', '#menu-fork')
  await app.tap('#close-modal')
  release()
  await app.sees('登录 · 分支', '#projects')
  // The branch is listed, but the open session stays: with its menu closed, `fork` doesn't select
  // what it has made.
  assert.equal(app.text('#title'), '登录')

  await app.tap('#history-menu')
  await app.tap('tmux 会话管理')
  // The session is alive, so the row's button is the one that stops it.
  await app.tap('.runtime-entry[data-id="s1"] .icon')
  await app.sees('App 独立管理 · tmux · 进程已停止', '.runtime-entry[data-id="s1"]')
  await userEvent.keyboard(' ') // whoever types on starts nothing
  await app.tap('恢复 Agent 进程')
  await app.sees('进程运行中', '.runtime-entry[data-id="s1"]')
  await userEvent.keyboard(' ') // nor stops what has just started
  // One stop and, below, one restart: neither press of the space bar set off a further action.
  assert.lengthOf(bodiesOf(host, 'POST /sessions/s1/tmux-stop'), 1)
  // The rows are s1 and the branch made from it above.
  assert.lengthOf(textsOf(app, '.runtime-entry'), 2)
  assert.lengthOf(bodiesOf(host, 'POST /sessions/s1/restart'), 1)
})
