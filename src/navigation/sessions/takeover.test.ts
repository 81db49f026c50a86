/*
 * Drives the takeover dialog against a practice host that loses replies, refuses or fails. What
 * matters is the command id in each submitted body: it decides whether the host sees a repeated
 * request or a new command. The first test follows one command through a lost reply and a closed
 * dialog; the second compares the ids of three submissions.
 */
import { assert, test } from 'vitest'
import type { SessionQuirks } from '../../../practice/connector/world'
import { bodiesOf, dialogClosed, openSessionMenu } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

const submit = 'POST /sessions/s1/takeover'

/**
 * Both fields mark the session as one run by a shared service, the case in which a takeover may be
 * sent.
 */
async function openTakeover(quirks: SessionQuirks) {
  const shared = { management_mode: 'shared', daemon_socket: '/run/codex.sock' }
  const host = startHost({ sessions: [{ id: 's1', ...shared, quirks }] })
  const app = await openApp(host, { session: 's1', width: 1280 })
  await openSessionMenu(app, 's1')
  await app.tap('#menu-takeover')
  return { host, app }
}

test('a takeover whose reply is lost starts no second command, and is picked up after the dialog was closed', async () => {
  const { host, app } = await openTakeover({ takeover: 'stays' })
  host.loseReply(submit)
  await app.tap('接管此会话')
  await app.sees('接管仍在服务端处理中', '#modal')
  assert.isTrue(app.find('#form-error').hidden)
  await app.tap('#close-modal')

  await openSessionMenu(app, 's1')
  await app.tap('#menu-takeover')
  await app.tap('接管此会话')
  await app.sees('正在启动独立进程…', '#modal')
  // Finishing does not depend on these readings: the moved session from the receipt is written
  // into the lists directly, and the catching up is not waited for.
  host.fail('GET /sessions', 503, '列表暂不可用', 9) // it is done all the same
  host.session('s1').quirks = {}
  host.change('s1', {})
  await app.sees('连接已恢复，可以继续使用此会话', '#toast')
  await dialogClosed(app)

  // An empty rest proves that reopening the dialog and tapping again followed the running command
  // instead of submitting another.
  const [{ thread_id, confirmed_cwd }, ...others] = bodiesOf(host, submit)
  assert.deepEqual([thread_id, confirmed_cwd, others], ['thread-s1', '/srv/apps/acme-web', []])
  await openSessionMenu(app, 's1')
  assert.include(app.text('#modal'), 'App 独立管理')
})

test('a doubtful attempt is repeated under its id, a failed one under a new id', async () => {
  const { host, app } = await openTakeover({ takeover: 'fails' })
  const attempt = async (...texts: string[]) => {
    // The button is busy until the previous attempt has settled, its check of the outcome
    // included.
    await app.waitFor(() => !app.document.querySelector('#modal [aria-busy]'))
    await app.tap('接管此会话')
    for (const text of texts) await app.sees(text, '#modal')
  }
  host.world.outdated = true
  await attempt('请更新此服务器的连接服务后使用一键接管；尚未断开会话')
  host.world.outdated = false
  host.session('s1').state.thread_id = 'other'
  await attempt('原生会话已变化，请重新打开接管窗口')
  host.session('s1').state.thread_id = 'thread-s1'
  // Both refusals came from the check of the runtime, which runs before anything is submitted.
  assert.deepEqual(bodiesOf(host, submit), [])
  await app.reload('s1')
  await openSessionMenu(app, 's1')
  await app.tap('#menu-takeover')

  host.fail(submit, 504, '网关超时')
  await attempt('网关超时', '接管未确认完成')
  const release = host.hold(submit, 1)
  await attempt()
  await host.received(submit, 2)
  // The check after the failure fails too, yet the next id is new: the failed receipt alone has
  // already dropped the old one.
  host.fail('GET /sessions/s1/runtime', 503, '暂不可用')
  release()
  await app.sees('共享服务没有释放此会话', '#modal')
  await app.sees('接管结果暂未确认', '#modal')
  await attempt('自动发送已暂停')

  const [first, second, third] = bodiesOf(host, submit).map(({ id }) => id)
  assert.equal(second, first)
  assert.notEqual(third, first)
})
