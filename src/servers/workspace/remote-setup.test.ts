/*
 * Plays whole setups through the app's page against simulated hosts, and checks both what the user
 * reads and which native calls were made. The tests cover trust, installs, deploys, work in the
 * background, replies with gaps and lost connections. Order matters within a test, since later
 * steps build on the ticks, logs and reports that earlier ones left.
 */
import { assert, test } from 'vitest'
import {
  cardOf,
  chooseFromMenu,
  openServers,
  openWorkspace,
  runHasEnded,
  tapThrough,
} from '../../../practice/harness/server-steps'
import { bareServer, windowsServer } from '../../../practice/machine/seeds'
import type { App } from '../../../practice/open-app'

const all = (app: App, selector: string) => [...app.document.querySelectorAll<HTMLInputElement>(selector)]
const texts = (app: App, selector: string) => all(app, selector).map(({ textContent }) => textContent.trim())
const ticked = (app: App) => all(app, '.tick:checked').map(({ value }) => value)

test('a bare host becomes a paired server: trust, tools, the connector, and the log of it all', async () => {
  const { app, native } = await openServers({ servers: [bareServer] })
  const machine = native.machine('bare')
  await openWorkspace(app, 'bare', '安装')
  // A failure to store the key leaves the trust question open, so the same button can be tapped
  // again below.
  native.fail('sshTrust', '指纹无法保存')
  await app.tap('信任此主机')
  await app.sees('指纹无法保存', '#setup-error')
  await app.tap('.tick[value="cc-switch"]')
  await app.tap('信任此主机')
  await app.sees('环境检测完成')
  assert.deepEqual(ticked(app), ['python', 'tmux', 'codex'], 'the report has left the ticks alone')

  // The changed key stops the install before it is done. Trusting it runs the pending action with
  // the same body, which is why two equal calls are expected further down.
  machine.hostKey = 'SHA256:another'
  machine.cut()
  machine.setup.records.failingInstalls.tmux = '软件源不可用'
  await app.tap('安装并检验')
  await app.sees('SSH 指纹已变化')
  await app.tap('信任此主机')
  await app.sees('软件源不可用', '#setup-error')
  const installs = native.called('remoteSetup bare install').map(([, , body]) => body)
  assert.deepEqual(installs, Array(2).fill('{"tools":["python","tmux","codex"]}'))
  // An install that has run clears the user's ticks, so the selection now comes from what is still
  // missing, and cc-switch is back in it.
  assert.deepEqual(ticked(app), ['tmux', 'cc-switch'], 'what has been installed is known')
  assert.match(app.text('.setup-tools'), /tmux\s+系统软件包\s+未安装/)

  await app.tap('连接')
  const release = machine.setup.hold()
  let percent: unknown = 30
  native.direct.remoteSetupProgress = () => ({ percent })
  await app.tap('安装并连接')
  const shown: number[] = []
  // 30 is taken, 20 would let the bar fall, 'soon' is not a number, and 120 is capped at 95, since
  // only a verified deploy may reach 100.
  for (const reported of [30, 20, 'soon', 120]) {
    percent = reported
    // Waits for one more poll, so that the value read next comes after the new percentage was
    // asked for.
    await native.received('remoteSetupProgress', native.called('remoteSetupProgress').length + 1)
    shown.push(app.find<HTMLProgressElement>('.setup-progress progress').value)
  }
  assert.deepEqual(shown, [30, 30, 30, 95])
  release()
  await runHasEnded(app)

  assert.isEmpty(all(app, '#setup-log pre'))
  await app.tap('#setup-log summary')
  // Three entries only: a run that stops for the user's trust is not logged, so the interrupted
  // install leaves no trace of its own.
  assert.deepEqual(texts(app, '.setup-log-entry b'), ['环境检测', '安装 python、tmux、codex', '部署并连接'])
  assert.deepEqual(texts(app, '.setup-log-entry header .note span'), ['完成', '失败', '完成'])
  await app.tap('#setup-back')
  await app.sees('Agent · 在线', cardOf('bare'))
})

test('neither a wrong version, a lost answer nor an old probe passes for a success', async () => {
  const { app, native } = await openServers({ servers: [{ id: 'b', connector: { version: '1.1.0' } }] })
  // The host will report 1.2.0 after the update, which is not the bundled version, so a reply that
  // claims success still ends as a failure.
  native.machine('b').setup.carried = '1.2.0'
  await openWorkspace(app, 'b', '连接', '更新连接服务')
  assert.match(
    app.text('#setup-feedback'),
    /^连接服务更新未生效：预期 [\d.]+，远端返回 1\.2\.0，请查看执行日志$/,
  )
  assert.include(app.text('.setup-connection'), '待重新检验')

  await app.tap('检验连接')
  await app.sees('Agent 连接已验证')
  assert.match(app.text('.setup-connection'), /远端版本\s+1\.2\.0\s/)
  // The connection has just been verified. A failing probe must replace that result, not leave it
  // standing.
  native.fail('serverProbe b', '内部错误')
  await app.tap('检验连接')
  await app.sees('Agent 未连接，请检查服务与 SSH 转发')

  await app.tap('安装')
  // With the reply lost there are neither tool results nor a success, so the steps and the log
  // entry must both read as unconfirmed, not as failed.
  native.loseReply('remoteSetup b install')
  await app.tap('安装并检验')
  await app.sees('结果待确认', '#setup-feedback .steps')
  await app.tap('#setup-log summary')
  assert.equal(texts(app, '.setup-log-entry header .note span').at(-1), '结果待确认')
})

test('an update in the background holds other work up until its receipt has come', async () => {
  const { app, native } = await openServers({ servers: [windowsServer] })
  await openWorkspace(app, 'windows', '连接', '更新连接服务')
  assert.equal(app.text('#setup-feedback'), '更新进行中，等待连接恢复')
  assert.equal(app.text('#setup-deploy:disabled'), '等待任务结果')
  await app.tap('性能')
  // Opening the tab would normally read the missing report, but mayRun refuses it while the host's
  // receipt is outstanding.
  assert.isEmpty(native.called('remoteSetup windows performance'))

  native.machine('windows').setup.endUpdate()
  await app.sees('远端任务已完成，请检验最新状态')
  await app.tap('刷新性能统计')
  await app.sees('系统运行')
})

// A deploy to the active server marks the app as paired and loads its sessions, so they can be
// opened without starting the app again.
test('a page that began without a connector gets its sessions when one has been deployed', async () => {
  const { app, host } = await openServers({ paired: false })
  await openWorkspace(app, 'phone', '连接', '重新连接')
  await app.tap('#nav-home')
  await app.tap('#recent-sessions .row-button')
  await host.received('GET /sessions/s1/events')
})

test('replies with holes draw empty lists and dashes', async () => {
  const holes = { ok: true, logs: null, system: null, performance: { cpuPercent: null, disks: [{}, null] } }
  const more = { docker: { status: { daemon: true } }, github: {}, managementJobs: [{ id: '<b>' }] }
  const { app } = await openServers({
    answers: {
      remoteSetup: () => ({ ...holes, ...more }),
      serverProbe: () => ({ agent: 'dancing', status: { storage: {} } }),
    },
  })
  const steps = [
    '.server-expand',
    '.server-card-main',
    '安装',
    '连接',
    '性能',
    '配置',
    'GitHub',
    '#setup-back',
  ]
  // The first back leaves the configuration page for its list, the second leaves the workspace for
  // the servers, where the menu leads on to Docker.
  const further = ['服务端任务', '#setup-back', '#setup-back', '.server-menu', '高级', 'Docker 管理', '编排']
  for (const step of [...steps, ...further]) {
    await tapThrough(app, step)
    // The step is passed as the message, so a failure names the tap after which the bad text
    // appeared.
    assert.notMatch(app.text('#server-content'), /NaN|undefined|null|Invalid|不完整/, step)
  }
  await app.sees('暂无 Compose 编排')
})

test('a workspace says that its server is gone, and reads again when it is back', async () => {
  const { app, native } = await openServers()
  const machine = native.machine('phone')
  await openWorkspace(app, 'phone')
  machine.reachable = false
  await tapThrough(app, '性能')
  await app.sees('服务器暂时不可达', '#setup-outage')

  machine.reachable = true
  for (const inFront of [false, true]) app.window.setAppForeground(inFront)
  // Nobody taps refresh here: the first draw that finds the server reachable again repeats the
  // failed read.
  await app.sees('累计收 / 发')
  for (const words of ['12 天 5 小时', '298.6 GiB / 480.0 GiB', '96.0 GiB / 21.0 GiB'])
    assert.include(app.text('#server-content'), words)
  assert.isEmpty(all(app, '#setup-outage, #setup-error'))

  // Counted beforehand because performance has been read already. The held detection keeps the
  // server busy while the user leaves and returns, and the new read must wait for it and then
  // still happen.
  const samples = native.called('remoteSetup phone performance').length
  const release = native.hold('remoteSetup phone detect')
  await app.tap('环境')
  await app.tap('重新检测')
  await app.tap('#setup-back')
  await chooseFromMenu(app, 'phone', '性能统计')
  release()
  await native.received('remoteSetup phone performance', samples + 1)
})
