/*
 * Drives the practice app in a browser, against a practice host and native side, to check the view
 * that replaces a session's messages with its agent's command line. openChat starts all three and
 * opens session a; the tests then tap through the page and compare what it shows with the requests
 * the host recorded and the bytes the shells received. Three of the tests hold a reply or a
 * channel, move elsewhere meanwhile and release it later, so their order of hold, move and release
 * matters.
 */
import { assert, test } from 'vitest'
import type { ConnectorOptions } from '../../practice/connector/connector'
import { gid } from '../../practice/harness/group-steps'
import { openShell, tabNames, terminalShows, typeText } from '../../practice/harness/terminal-steps'
import { startHost } from '../../practice/host'
import { type NativeOptions, practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

const [a, b] = ['a'.repeat(32), 'b'.repeat(32)]
const notice = '#session-terminal-notice'
const answer = (text: string) => ({ type: 'agentMessage' as const, text })

async function openChat(connector: ConnectorOptions = {}, options?: NativeOptions) {
  const sessions = [
    { id: a, title: '甲', items: [answer('甲的回答')] },
    { id: b, title: '乙', items: [answer('乙的回答')] },
  ]
  // Spread last, so a test that passes its own sessions replaces both defaults.
  const host = startHost({ sessions, ...connector })
  const native = practiceNative(host, options)
  const app = await openApp(host, { native, session: a })
  // Waits for the title as well, so the next step acts on the new session. A test that needs a
  // switch left unfinished calls openSession itself.
  const open = async (sid: string) => {
    await app.window.openSession(sid)
    await app.sees(sid === a ? '甲' : '乙', '#title')
  }
  return { host, native, app, open, shells: native.machine('phone').shells }
}

test('a session is seen and driven through its CLI, which comes back with the session and with the page', async () => {
  const { host, native, app, open, shells } = await openChat()
  await app.tap('#quick-work-view')
  await terminalShows(app, '甲的回答')
  await app.sees('tmux 终端', '#quick-work-view')
  await app.tap('.xterm-screen')
  await typeText('你好')
  await app.tap('#work-key-enter')
  await app.waitFor(() => host.session(a).messages.size === 1)
  assert.isTrue(app.document.activeElement?.matches('.xterm textarea'))

  await open(b)
  await app.sees('乙的回答', '#messages')
  await open(a)
  await terminalShows(app, '› 你好')
  await app.reload(a)
  await terminalShows(app, '› 你好')
  // Going to b and back and then reloading must reuse the first terminal, so the host is asked for
  // one just once.
  assert.lengthOf(
    host.requests.filter(({ call }) => call.endsWith('/terminal')),
    1,
  )
  assert.lengthOf(shells, 1)

  // It has no tab, and never takes the place of one.
  await app.tap('#nav-terminal')
  await openShell(app, native)
  // The number is 1 although the view's shell was opened first: that shell isn't counted among the
  // tabs.
  assert.deepEqual(tabNames(app), ['练习服务器 · 1'])
  await app.tap('#terminal-close')
  await app.sees('暂无终端连接')
  assert.isFalse(shells[0]!.closed)
  // The string serves as a counter: its four letters open four shells. Closing a tab spared the
  // view's shell, but these further ones displace it.
  for (const _ of 'four') await openShell(app, native)
  assert.isTrue(shells[0]!.closed)
})

test('a CLI that was to come back with a slow history does not come over the group opened meanwhile', async () => {
  const { host, app, open } = await openChat({ groups: [{ id: gid }] })
  await app.tap('#quick-work-view')
  await terminalShows(app, '甲的回答')
  await open(b)
  const release = host.hold(`GET /sessions/${a}/history`)
  // Awaited only after the release, so that the group can be opened while a's history is still
  // outstanding.
  const opening = app.window.openSession(a)
  await app.sees('甲', '#title')
  await app.window.openSession(`group-${gid}`)
  release()
  await opening
  assert.isFalse(app.find('#terminal-page').checkVisibility())
  await app.tap('#group-members')
})

test('an opening that is overtaken shows neither its error nor its terminal in another session', async () => {
  const { host, native, app, open, shells } = await openChat({}, { desktop: true })
  const releaseTarget = host.hold(`POST /sessions/${a}/terminal`)
  host.change(a, { thread_id: 'another' }) // so it is refused
  await app.tap('#quick-work-view')
  await app.sees('正在连接当前会话的 Codex CLI…', notice)
  await app.tap('#work-key-up')
  // No connected terminal belongs to a yet, so sendWorkViewKey shows this instead of sending the
  // key.
  await app.sees('请等待当前会话终端连接', '#toast')
  await open(b)
  await app.tap('#quick-work-view')
  await terminalShows(app, '乙的回答')
  releaseTarget()
  // The refused opening of a got no shell, so the first one is b's. The escape sequence moves the
  // cursor to the top left before printing.
  shells[0]!.print('\x1b[H仍在')
  await terminalShows(app, '仍在')

  const releaseChannel = native.hold('sshConnectTmux')
  host.change(a, { thread_id: `thread-${a}` })
  await app.reload(a)
  // b's channel was the first call; the second comes from the reload, without a tap, because a's
  // wish was stored.
  await native.received('sshConnectTmux', 2)
  await open(b)
  await terminalShows(app, '仍在')
  releaseChannel()
  await app.waitFor(() => host.session(a).workView)
  // By now a's late channel is attached, yet the key must still reach b, the session on screen.
  await app.tap('#work-key-slash')
  await app.waitFor(() => shells[0]!.received.endsWith('/'))
  assert.notInclude(shells[0]!.received, 'tmux') // another program might have been on the screen
  await open(a)
  await terminalShows(app, '甲的回答')
})

test('settings that wait for the view close it, also a channel on its way and after a hasty leave', async () => {
  const { host, native, app, shells } = await openChat()
  const release = native.hold('sshConnect')
  await app.tap('#quick-work-view')
  await native.received('sshConnect')
  // The second tap leaves the view while its channel is still held.
  await app.tap('#quick-work-view')
  host.session(a).workView = true
  await app.tap('#quick-model')
  const releaseSave = host.hold(`POST /sessions/${a}/config`)
  await app.tap('.settings-save .primary')
  await host.received(`POST /sessions/${a}/config`)
  await app.tap('#management-page-back')
  const wish = Object.keys(localStorage).find(key => key.includes('terminal-view'))!
  // With the key gone, only a new write can end the wait below. setWorkView(false) stores the text
  // 'false', which is truthy as a string.
  localStorage.removeItem(wish)
  releaseSave()
  await app.waitFor(() => localStorage.getItem(wish)) // the header may know of the settings before their reply is there
  release()
  await app.waitFor(() => shells[0]!.closed)
  // The late channel has to be closed before anything is typed into it.
  assert.equal(shells[0]!.received, '')
})

test('on Windows a cut-off session is restarted, a failure offers another try, and the CLI has its own channel', async () => {
  const sessions = [{ id: a, status: 'disconnected' as const, items: [answer('甲的回答')] }]
  const { host, native, app, shells } = await openChat(
    { sessions, cli: 'windows' },
    { server: { system: 'windows' } },
  )
  native.fail('sshConnectCli', '通道被拒绝')
  await app.tap('#quick-work-view')
  await app.sees('通道被拒绝', notice)
  assert.lengthOf(
    host.requests.filter(({ call }) => call.endsWith('/restart')),
    1,
  )
  await app.tap('重试连接')
  await terminalShows(app, '甲的回答')
  assert.notInclude(shells[0]!.received, 'tmux')

  await app.tap('.xterm-screen')
  // The terminal was tapped just before the cut, so the last assertion shows that focus survives
  // the reconnection.
  native.machine('phone').cut()
  await app.sees('正在恢复会话终端…', notice)
  await app.waitFor(() => !app.document.querySelector(notice), 'the terminal')
  await terminalShows(app, '甲的回答')
  assert.isTrue(app.document.activeElement?.matches('.xterm textarea'), 'one types on')
})
