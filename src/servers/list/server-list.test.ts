import { assert, test } from 'vitest'
import {
  cardOf,
  chooseFromMenu,
  openServers,
  openWorkspace,
  probesHaveEnded,
} from '../../../practice/harness/server-steps'
import { startHost } from '../../../practice/host'
import { bareServer, windowsServer } from '../../../practice/machine/seeds'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

test('a refused form keeps what was typed, and a saved password is kept by the native part alone', async () => {
  const { app, native } = await openServers()
  const value = (id: string) => app.find<HTMLInputElement>(`#profile-${id}`).value
  await app.tap('#server-add')
  await app.choose('#profile-system', 'Windows · WSL2')
  assert.equal(value('agent-port'), '18867')
  await app.type('#profile-agent-port', '2222')
  await app.choose('#profile-system', 'Linux')
  const typed = { name: ' 构建机 ', host: 'build.invalid', port: '22.5', password: 'sesame 9' }
  for (const [id, text] of Object.entries(typed)) await app.type(`#profile-${id}`, text)
  await app.tap('#profile-save')
  await app.sees('请填写名称、主机、用户名和有效端口', '#profile-error')
  await app.type('#profile-port', '22')
  native.loseReply('profiles save')
  native.fail('profiles list', '本机服务未连接')
  await app.tap('#profile-save')
  await app.sees('请求超时', '#profile-error')
  await app.type('#profile-password', 'sesame 10')
  native.fail('profiles save', '存储已满')
  await app.tap('#profile-save')
  await app.sees('存储已满', '#profile-error')
  await app.tap('#profile-save')
  await app.sees('构建机', '#server-content')
  assert.lengthOf(app.document.querySelectorAll('.server-card'), 2)

  const saves = native.called('profiles save').map(([, body]) => JSON.parse(body as string))
  assert.lengthOf(saves, 3)
  assert.equal(saves[2].password, 'sesame 10')
  assert.include(saves[0], { id: '', name: '构建机', port: 22, agentPort: 2_222, password: 'sesame 9' })
  assert.notInclude(JSON.stringify([{ ...localStorage }, { ...sessionStorage }]), 'sesame')
})

test('the page loads anew only when its own way to the connector has changed, also behind a closed dialog', async () => {
  const { app, native } = await openServers({ servers: [{ id: 'b' }] })
  await chooseFromMenu(app, 'phone', '编辑')
  await app.type('#profile-name', '改了名')
  assert.equal(app.find<HTMLInputElement>('#profile-password').placeholder, '已保存，留空保留')
  await app.type('#profile-api', 'ssh://127.0.0.1:18866/')
  await app.tap('#profile-save')
  await app.sees('服务器已保存', '#toast')
  assert.equal(app.loads, 1)

  const lastSaved = () => JSON.parse(native.called('profiles save').at(-1)![1] as string)
  await chooseFromMenu(app, 'b', '编辑')
  const now = { host: 'b.invalid', username: 'deploy', apiUrl: 'https://b.example.net/vantle-api' }
  const elsewhere = JSON.stringify({ ...lastSaved(), id: 'b', name: '乙', ...now })
  app.window.Native!.profiles!('another window', 'save', elsewhere)
  await app.type('#profile-name', '丙')
  await app.tap('#profile-save')
  await app.sees('丙', cardOf('b'))
  assert.include(lastSaved(), { id: 'b', name: '丙', ...now })

  await app.tap(`${cardOf('phone')} .server-expand`)
  await app.sees('181.4 / 480.0 GiB', cardOf('phone'))
  await app.tap('配对 Agent')
  await app.sees('改了名', '#modal .facts')
  const release = native.hold('profiles unpair')
  await app.tap('#profile-unpair')
  await app.tap('#close-modal')
  await app.restartsAfter(release)
  await app.sees('Agent · 未配对', cardOf('phone'))

  for (const id of ['b', 'phone']) {
    await chooseFromMenu(app, id, '删除')
    await app.sees(`${id}.invalid`, '#modal .facts')
    if (id === 'b') await app.tap('#confirm-delete-server')
    else await app.restartsAfter(() => app.tap('#confirm-delete-server'))
  }
  await app.sees('暂无服务器')
  await app.tap('#server-add')
  await app.type('#profile-name', '第一台')
  await app.type('#profile-host', 'first.invalid')
  await app.restartsAfter(() => app.tap('#profile-save'))
  await app.sees('当前', '.server-card')
})

test('two servers are probed at a time, no card waits for it, and a result from before a change is dropped', async () => {
  const host = startHost()
  const native = practiceNative(host, { servers: [{ id: 'b' }, { id: 'c' }] })
  const release = native.hold('serverProbe', 2)
  const app = await openApp(host, { native })
  await app.tap('#nav-server')
  await app.sees('Agent · 待检测', cardOf('c'))
  await chooseFromMenu(app, 'b', '编辑')
  await app.type('#profile-password', 'another') // the record that comes back is the same
  await app.tap('#profile-save')
  await app.sees('服务器已保存')
  assert.deepEqual(native.called('serverProbe').flat(), ['phone', 'b'])

  release()
  await probesHaveEnded(app)
  assert.include(app.text(cardOf('c')), 'Agent · 在线')
  assert.include(app.text(cardOf('b')), 'Agent · 待检测')

  await app.tap('#nav-server')
  await app.sees('Agent · 在线', cardOf('b'))
  assert.deepEqual(native.called('serverProbe').flat(), ['phone', 'b', 'c', 'b'])
  native.fail('serverProbe c', '内部错误')
  await app.tap('#server-refresh')
  await probesHaveEnded(app)
  assert.include(app.text(cardOf('c')), 'Agent · 在线')
})

test("a host key is never trusted for the host that has taken its server's place", async () => {
  const { app, native } = await openServers({ servers: [bareServer] })
  await openWorkspace(app, 'bare')
  await app.sees('确认 SSH 主机')
  await app.tap('#setup-back')
  await chooseFromMenu(app, 'bare', '编辑')
  await app.type('#profile-host', 'elsewhere.invalid')
  await app.tap('#profile-save')

  await openWorkspace(app, 'bare')
  assert.notInclude(app.text('#server-content'), native.machine('bare').hostKey)
  assert.lengthOf(native.called('remoteSetup bare detect'), 2)
})

test('a batch update counts what is pending as not completed, and its receipt outlives the clearing of tasks', async () => {
  const older = (id: string, version: string) => ({ id, connector: { version } })
  const { app, native } = await openServers({
    servers: [older('b', '1.3.0'), older('c', '9.0.0'), windowsServer],
  })
  const release = native.machine('b').setup.hold()
  await app.tap('#server-update')
  await app.waitFor(() => app.find(`${cardOf('b')} [title="正在配置连接服务"]:disabled`))
  await app.tap('#nav-home')
  release()
  await app.sees('连接服务：1 台已更新，1 台未完成，请查看执行日志', '#toast')
  assert.isTrue(app.find('#nav-server-badge').checkVisibility())
  assert.isEmpty(native.called('remoteSetup c'))

  native.machine('windows').setup.endUpdate('failed')
  await app.tap('#home-menu')
  await app.tap('后台任务')
  await app.sees('更新未完成，仍在运行原连接服务', '#server-task-list')
  await app.sees('失败', '.server-task:has(.bad[data-lucide="circle-alert"]) .badge')
  await app.tap('#tasks-clear')
  await app.sees('暂无服务器后台任务')
  await app.tap('#management-page-back')
  assert.isFalse(app.find('#nav-server-badge').checkVisibility())

  await app.tap('#nav-server')
  await openWorkspace(app, 'windows')
  await app.sees('环境检测完成')
})
