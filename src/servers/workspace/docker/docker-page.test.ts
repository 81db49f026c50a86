/*
 * Drives the Docker page as a user would, against a simulated host whose records can be read and
 * changed. The first test is one long sitting, from stopping a container to saving a draft, and
 * each step builds on the state the last one left. The second starts from a host without tools and
 * follows the installation through its failures.
 */
import { assert, test } from 'vitest'
import { chooseFromMenu, openServers, tapThrough } from '../../../../practice/harness/server-steps'
import { wellUsed } from '../../../../practice/machine/setup/well-used'

test("a Compose draft outlasts leaving the page, and is saved with the file's own line ends", async () => {
  const { app, native } = await openServers({ server: { setup: wellUsed } })
  const { records } = native.machine('phone').setup
  const project = records.composeProjects[0]!
  const text = project.content
  // The host's file gets \r\n while text keeps \n, which is what the text area works with.
  project.content = text.replaceAll('\n', '\r\n')
  const running = () => records.containers.filter(({ running }) => running).map(({ name }) => name)
  await chooseFromMenu(app, 'phone', '高级')
  await tapThrough(app, 'Docker 管理', '[data-name="redis"] [title="停止"]')
  assert.equal(app.text('#modal .facts b'), 'redis')
  // The question alone must stop nothing: redis still runs until it is confirmed.
  assert.include(running(), 'redis')
  await tapThrough(
    app,
    '#docker-confirm',
    '编排',
    '.compose-project .row-button',
    '[data-id="worker"] [title="部署 / 启动"]',
  )
  // After the confirmation redis has left the list, and worker is in it.
  assert.deepEqual(running(), ['acme-web-1', 'acme-db-1', 'acme-worker-1'])

  const { path } = project
  project.path = '/srv/other/compose.yaml' // another folder's project has the name by now
  // The row still sends the path it was drawn with, which no longer fits the host's. The stop must
  // be refused, with all three containers left running.
  await tapThrough(app, '[data-id="worker"] [title="停止"]', '#docker-confirm')
  await app.sees('编排已变化，请刷新 Docker 状态', '#setup-error')
  assert.lengthOf(running(), 3)
  project.path = path

  await tapThrough(app, '[title="编辑 Compose 文件"]')
  // The text equals the file but for its line ends. That is no change, so closing must not ask and
  // the next tap can open the file again.
  await app.type('#compose-content', text) // typed and taken back
  await tapThrough(app, '关闭编辑器', '[title="编辑 Compose 文件"]')
  await app.type('#compose-content', `${text}# 草稿\n`)
  await tapThrough(app, '容器')
  await app.sees('请先保存或关闭 Compose 草稿', '#toast')
  // dispatchEvent returns false when a listener has prevented the default, which is how a page
  // asks before a reload.
  assert.isFalse(app.window.dispatchEvent(new Event('beforeunload', { cancelable: true })), 'a reload asks')
  // Compared again after the return to the page: neither the report nor the file may be fetched
  // anew while the draft is held.
  const asked = native.called('remoteSetup').length
  await tapThrough(app, '#setup-back', '#setup-back')
  await chooseFromMenu(app, 'phone', '编辑') // what it saves may need a reload
  await app.tap('#profile-save')
  assert.isEmpty(native.called('profiles save'))
  await app.tap('#close-modal')
  await chooseFromMenu(app, 'phone', '高级')
  await tapThrough(app, 'Docker 管理')
  assert.lengthOf(native.called('remoteSetup'), asked)

  // The host saves but its answer is lost, so the editor has to find its text by reading back and
  // still report success.
  native.loseReply('remoteSetup phone docker')
  await tapThrough(app, '保存 Compose 文件')
  await app.sees('已保存，重新部署后生效')
  await app.type('#compose-content', `${text}# 定稿\n`)
  // This save fails outright. The draft has to survive it, as the next tap saves without any
  // typing.
  native.fail('remoteSetup phone docker', '磁盘已满')
  await tapThrough(app, '保存 Compose 文件')
  await app.sees('磁盘已满', '#setup-error')
  await tapThrough(app, '保存 Compose 文件')
  const saved = `${text}# 定稿\n`.replaceAll('\n', '\r\n')
  await app.waitFor(() => project.content === saved, 'the file, with its own line ends')
})

test('what Docker lacks is installed after Python, and not at all if that fails', async () => {
  const setup = { tools: {}, failingInstalls: { python: '软件源不可用' } }
  const { app, native } = await openServers({ server: { setup } })
  native.fail('remoteSetup phone docker', '连不上')
  await chooseFromMenu(app, 'phone', '高级')
  await app.tap('Docker 管理')
  await app.sees('连不上', '#setup-error')
  assert.notInclude(app.text('#server-content'), '正在加载')

  await app.tap('刷新 Docker 状态')
  await app.sees('待补齐', '.setup-tools')
  await app.tap('安装缺失项')
  await app.sees('软件源不可用', '#setup-error')
  // The two calls are the failed first load and the refresh. A third would mean that Docker's
  // installation went ahead without Python.
  assert.lengthOf(native.called('remoteSetup phone docker'), 2)
  native.machine('phone').setup.records.failingInstalls = {}
  await app.tap('安装缺失项')
  await app.sees('暂无容器')
})
