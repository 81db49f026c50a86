/*
 * Works the settings pages of a server from outside, by taps and typed text, against simulated
 * machines whose records the tests read and change directly. A change written straight into those
 * records plays another device, which shows whether a save keeps what the form was never told.
 * Bridge calls are matched by text such as 'remoteSetup phone detect' and can be held, made to
 * fail or robbed of their reply, which fixes the order of events. The steps inside a test build on
 * one another, so moving one changes what the later ones prove.
 */
import { assert, test } from 'vitest'
import { fieldValue } from '../../../../practice/harness/config-pages'
import {
  chooseFromMenu,
  openServers,
  openWorkspace,
  runHasEnded,
  tapThrough,
} from '../../../../practice/harness/server-steps'
import { wellUsed } from '../../../../practice/machine/setup/well-used'

const server = { setup: wellUsed }
const codex = '#setup-config-list [aria-label="Codex"]'

test('what is typed stays with its own server until it is saved there', async () => {
  const { app, native } = await openServers({ server, servers: [{ id: 'b' }] })
  const { records } = native.machine('phone').setup
  const value = (selector: string) => fieldValue(app, selector)
  await openWorkspace(app, 'phone', '配置', codex)
  await app.type('#codex-model', 'atlas-6')
  await app.choose('#codex-effort', 'high')
  await tapThrough(app, '#setup-back', '#setup-back')
  await openWorkspace(app, 'b', '配置', codex)
  assert.equal(value('#codex-model'), '')
  await tapThrough(app, '#setup-back', '#setup-back')
  await openWorkspace(app, 'phone', '配置', codex)
  // The hold stops the save at its opening read, which leaves time to choose 'low' while 'high' is
  // already on its way. The host must end with 'high' and the field with 'low'.
  const release = native.hold('remoteSetup phone detect')
  await app.tap('保存 Codex 参数')
  await app.choose('#codex-effort', 'low')
  release()
  await runHasEnded(app)
  assert.include(records.codex, { model: 'atlas-6', model_reasoning_effort: 'high' })
  assert.equal(value('#codex-effort'), 'low', 'what is chosen during a save outlasts it')
  await tapThrough(app, '#setup-back', 'tmux')

  await app.type('#tmux-history', '500')
  await tapThrough(app, '保存 tmux 参数')
  // 500 lies under the form's minimum of 1,000, so the submit ends in the page and no call goes
  // out. 5,000 passes, and arrives as a number although the field holds text.
  assert.isEmpty(native.called('remoteSetup phone configure-tmux'))
  await app.type('#tmux-history', '5000')
  await tapThrough(app, '鼠标与触摸滚动', '保存 tmux 参数', '#setup-back', 'GitHub', '保存 Git 身份')
  assert.deepEqual(records.tmux, { history: 5_000, mouse: false, status: true, prefix: 'C-b' })

  await app.sees('配置未变更', '#toast')
  await app.type('#github-name', '小王')
  records.github.email = 'new@example.net' // another device sets it
  // Only the name was typed, and it has to survive the run that applies the key. The save then
  // pairs it with the host's present email, not the one the form first showed.
  await tapThrough(app, '备用 · 443', '应用密钥', '保存 Git 身份')
  assert.include(app.text('#server-content'), '已应用 GitHub SSH 配置 · 443 端口')
  assert.include(records.github, { name: '小王', email: 'new@example.net', port: 443 })
  records.github.name = '小李'
  await tapThrough(app, '#setup-back', 'GitHub')
  assert.equal(value('#github-name'), '小李', 'the page reads it each time')
})

test('a form begins with what the host has set, and waits until that is read', async () => {
  const codex = { model: 'atlas-6', sandbox_mode: 'read-only' }
  const { app, native } = await openServers({ server: { setup: { ...wellUsed, codex } } })
  const { records } = native.machine('phone').setup
  records.tmux = { history: 50_000, mouse: false, status: true, prefix: 'C-a' }
  // A run already under way is held, so the page's own read has to wait behind it. That read is
  // then made to fail, which must leave a report in place of the form.
  const release = native.hold('remoteSetup phone performance')
  native.fail('remoteSetup phone detect', '连不上')
  await chooseFromMenu(app, 'phone', '性能统计')
  await app.tap('配置')
  await app.tap('Codex')
  release()
  await app.sees('连不上', '#setup-error')
  await app.sees('尚未读取配置')
  await app.tap('重新读取配置')
  await app.sees('只读', '#codex-permission + .select-trigger')
  await app.choose('#codex-effort', 'high')
  const changed = { model: 'atlas-7', sandbox_mode: 'workspace-write' } // by another device, or by Codex itself
  records.codex = changed
  await tapThrough(app, '保存 Codex 参数')
  // Only the effort was touched. Model and permission come from the read that opens the save, so
  // atlas-7 and workspace-write stand and high is added to them.
  assert.deepEqual(records.codex, { ...changed, model_reasoning_effort: 'high' })
  assert.equal(fieldValue(app, '#codex-model'), 'atlas-7')

  await tapThrough(app, '#setup-back', 'tmux', '状态栏')
  records.tmux.history = 70_000
  await tapThrough(app, '保存 tmux 参数')
  assert.deepEqual(records.tmux, { history: 70_000, mouse: false, status: false, prefix: 'C-a' })
})

test('a save of settings is one piece of work: its failure stays in sight, and nothing comes between', async () => {
  const { app, native } = await openServers({ server })
  const machine = native.machine('phone')
  const { records } = machine.setup
  await openWorkspace(app, 'phone', '配置', codex)

  await app.type('#codex-model', 'atlas-6')
  machine.reachable = false
  await tapThrough(app, '保存 Codex 参数')
  const failure = await app.waitFor(() => app.text('#setup-error'))
  await app.sees('服务器暂时不可达', '#setup-outage')
  machine.reachable = true
  for (const inFront of [false, true]) app.window.setAppForeground(inFront)
  await app.waitFor(() => !app.document.querySelector('#setup-outage'), 'the server')
  await runHasEnded(app)
  assert.equal(app.text('#setup-feedback'), failure, 'no read by itself takes it away')

  // A new host key and a broken connection make the next save stop for trust. Trusting the host
  // must finish that save without a second tap on the save button.
  machine.hostKey = 'SHA256:another'
  machine.cut()
  await tapThrough(app, '保存 Codex 参数', '信任此主机')
  assert.equal(records.codex.model, 'atlas-6', 'it goes on once the key is trusted')
  records.codex = { ...records.codex, model: 'atlas-7' }
  await tapThrough(app, '保存 Codex 参数')
  assert.equal(records.codex.model, 'atlas-7', 'what has been saved is no wish any more')

  await app.type('#codex-model', 'atlas-8')
  // The save is held at its read while the person moves on to GitHub, so its failure arrives under
  // another page. The read for GitHub must not wipe it away.
  const release = native.hold('remoteSetup phone detect')
  native.fail('remoteSetup phone configure-codex', '磁盘已满')
  await app.tap('保存 Codex 参数')
  await app.tap('#setup-back')
  await app.tap('GitHub')
  release()
  await app.sees('当前服务器用户 · 全局配置')
  await runHasEnded(app)
  assert.equal(app.text('#setup-feedback'), '磁盘已满')
})

test("a sharing address is saved over the one that was read, and the host's refusal keeps it", async () => {
  const { app, native, host } = await openServers()
  native.fail('sharingConfig', '连接服务没有应答')
  await openWorkspace(app, 'phone', '配置', '会话共享')
  await app.sees('连接服务没有应答', '#sharing-error')
  assert.notInclude(app.text('#server-content'), '正在读取')
  await app.tap('重新读取共享配置')
  await app.tap('公网入口')
  await app.tap('保存共享配置')
  await app.sees('请输入公网访问地址')

  await app.type('#sharing-public-url', 'https://share.example.com')
  // The host changes after the page has read an empty address. The PUT still names the empty one
  // as its base, so it is refused and the host's address stands.
  host.world.publicUrl = 'https://meanwhile.example.com'
  await app.tap('保存共享配置')
  await native.received('sharingConfig phone PUT')
  await app.waitFor(() => app.text('#sharing-error'))
  assert.equal(host.world.publicUrl, 'https://meanwhile.example.com')
  await app.tap('重新读取共享配置')
  await app.tap('保存共享配置')
  await app.sees('共享配置已生效', '#toast')
  assert.equal(host.world.publicUrl, 'https://share.example.com')

  host.world.publicUrl = 'https://later.example.com'
  await app.tap('重新读取共享配置')
  await app.waitFor(() => fieldValue(app, '#sharing-public-url') === host.world.publicUrl)
  await app.tap('仅本机')
  // The host carries out this change but its answer is lost. The next save has to succeed all the
  // same, with no new read asked for by hand.
  native.loseReply('sharingConfig phone PUT')
  await app.tap('保存共享配置')
  await app.waitFor(() => host.world.publicUrl === '')
  await app.tap('公网入口')
  await app.type('#sharing-public-url', 'https://next.example.com')
  await app.tap('保存共享配置')
  await app.waitFor(() => host.world.publicUrl === 'https://next.example.com')

  await app.tap('#setup-back')
  host.world.publicUrl = ''
  await app.tap('会话共享')
  await app.waitFor(
    () => app.text('.segmented [aria-pressed="true"]') === '仅本机',
    'what another device has set',
  )
})

test('open jobs are followed without losing the older pages, and a refused cancel stays a refusal', async () => {
  const { app, native } = await openServers({ server })
  const [queued] = native.machine('phone').setup.records.jobs
  const rows = () => app.document.querySelectorAll('#management-jobs .row').length
  await openWorkspace(app, 'phone', '配置', '服务端任务', '加载更多')
  // The job changes on the host alone, so the row shows it only through the repeated look at open
  // jobs. That look brings the newest page and must keep the older rows, hence still 27.
  queued!.progress = { label: '等待空闲', percent: 5 }
  await app.sees('排队中 · 等待空闲 5%')
  assert.equal(rows(), 27)

  native.fail('remoteSetup phone management-cancel', '任务已开始，无法取消')
  await app.tap('取消排队任务')
  // After a cancel the list is read from its start, so 20 of the 27 rows remain. The refusal has
  // to outlive that read.
  await app.waitFor(() => rows() === 20)
  await runHasEnded(app)
  assert.equal(app.text('#setup-feedback'), '任务已开始，无法取消')

  await app.tap('取消排队任务')
  await app.sees('已取消', '[data-id="job-27"]')
  assert.include(app.text('[data-id="job-24"]'), '失败')
  await app.tap('[data-id="job-24"] [title="查看结果"]')
  await app.sees('下载超时，请检查软件源', '#modal')
})

test("the gateway's page is left alone by redraws, and is read anew for each opening", async () => {
  const { app, native } = await openServers()
  const release = native.hold('remoteSetup phone detect')
  await app.tap('.server-card-main')
  await app.tap('配置')
  await app.tap('Vantle 模型聚合')
  await app.sees('当前配置')
  // This node serves as a witness: it must stay in the document through redraws and a change of
  // tab, and be gone after a new opening.
  const [content] = app.find('#gateway-config-root').children
  release()
  await runHasEnded(app)
  await app.tap('#nav-home')
  await app.tap('#nav-server')
  assert.isTrue(content!.isConnected)

  await app.tap('#setup-back')
  await app.tap('Vantle 模型聚合')
  await app.sees('当前配置')
  assert.isFalse(content!.isConnected)
})
