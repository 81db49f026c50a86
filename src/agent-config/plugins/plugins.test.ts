/*
 * Drives the plugin pages against a simulated Claude host: each test opens the plugin page, taps
 * buttons by their visible text or title, and checks what the page says and which requests reached
 * the host. Between taps the host is told to fail a request, lose a reply or change the flags in
 * its replies. Steps build on the state left by earlier ones, so their order within a test can't
 * be changed.
 */
import { assert, test } from 'vitest'
import {
  claudeHost,
  count,
  fieldValue,
  isDisabled,
  openLinkedPage,
  sent,
} from '../../../practice/harness/config-pages'

test('a plugin is switched after a question, and a reload that costs the cache needs a second yes', async () => {
  const { host } = claudeHost()
  const app = await openLinkedPage(host, '插件管理')
  await app.sees('35 个插件来源')
  assert.equal(count(app, '.plugin'), 30)
  assert.include(app.text('.plugin'), '2.3.0 · 已启用')

  await app.tap('[title="在此来源启用插件"]:enabled')
  await app.sees('启用 用户级 · 所有项目 的此插件？这会影响该用户的所有项目。')
  // The refused request leaves the question open, because the page clears it only after a good
  // reply; the same confirm button can then be tapped again.
  host.fail('POST /sessions/s1/plugin-toggle', 504, '请求超时')
  await app.tap('确认修改插件')
  await app.sees('请求超时', '#form-error')
  host.world.replyFlags = { scopeConfirmed: false, refreshFailed: true }
  await app.tap('确认修改插件')
  await app.sees('来源状态尚未确认或受其他来源覆盖；请重新加载到当前会话。列表刷新失败，请手动刷新核对。')

  await app.tap('重新加载到当前会话')
  await app.sees('原生暂停加载：新增 2 个 MCP、移除 0 个 MCP。继续会使缓存失效。')
  await app.tap('允许缓存失效并重新加载')
  await app.sees('原生已重新加载。')
  assert.deepEqual(
    sent(host, 'commands').map(({ force }) => force),
    [undefined, true],
  )

  await app.tap('[title="在此来源禁用插件"]:enabled')
  // The toggle is carried out but its answer never arrives, so the page has to find the saved
  // state by reading the catalog again.
  host.loseReply('POST /sessions/s1/plugin-toggle')
  await app.tap('确认修改插件')
  await app.sees('已保存来源设置')

  // The agent begins to work while the buttons still stand enabled.
  host.push('s1', 'turn/started', { turn: { id: 't1' } })
  await app.waitFor(() => !app.find('#stop').hidden)
  await app.tap('重新加载到当前会话')
  assert.isTrue(isDisabled(app, '重新加载到当前会话'))
  assert.lengthOf(sent(host, 'commands'), 2)
})

test('a command runs only with its consent, which is no double tap, and is spent by a failure', async () => {
  const { host, project } = claudeHost()
  const offer = project.plugins.offers.find(({ name }) => name === 'native-parser')!
  offer.commands = ['fetch <b>x</b>', 'make install']
  project.plugins.offers = [offer]
  const app = await openLinkedPage(host, '插件管理')
  /** Taps in one place follow each other faster here than a person reads: each says which of a series it is. */
  const agree = async (detail = 1) => {
    const button = await app.waitFor(() => app.find('[title="同意此命令并继续"]:enabled'))
    button.dispatchEvent(new app.window.MouseEvent('click', { detail }))
  }
  await app.tap('从已配置市场安装')
  await app.tap('选择安装')
  await app.choose('#plugin-scope', '用户级')

  await app.tap('确认安装')
  await app.sees('fetch <b>x</b>', '.plugin-consent')
  // A click with detail 2 is the second of a double tap and must not count as consent, so the
  // command stays unanswered and can still be cancelled.
  await agree(2)
  await app.tap('取消命令确认')
  await app.tap('确认安装')
  await app.sees('此操作需要')
  host.fail('POST /sessions/s1/plugin-install', 502, '下载失败')
  await agree()
  await app.sees('下载失败')
  await app.tap('确认安装')
  await agree()
  await app.sees('make install', '.plugin-consent')
  host.loseReply('POST /sessions/s1/plugin-install')
  await agree()
  await app.sees('安装已完成。')

  const tokens = sent(host, 'plugin-install').map(({ confirmation }) => confirmation)
  // The first offer is cancelled, so its token is never sent. The second goes out with the request
  // that fails and is spent by it. The third accepts the first command, and the reply then asks
  // about the second command, which the fourth accepts.
  assert.deepEqual(tokens, [undefined, undefined, 'consent-2', undefined, 'consent-3', 'consent-4'])
  assert.isTrue(isDisabled(app, '确认安装'))

  await app.tap('返回插件列表')
  await app.sees('36 个插件来源')
  await app.tap('[title="配置、更新或卸载插件"]')
  await app.tap('卸载')
  await app.tap('保留插件数据')
  await app.sees('从 用户级 · 所有项目 卸载此插件。同时删除插件持久数据')
  host.world.replyFlags.catalogConfirmed = false
  await app.tap('确认卸载')
  await app.sees('卸载已完成。请返回列表，重新加载到当前会话。原生列表尚未确认，请刷新核对。')
  assert.include(sent(host, 'plugin-uninstall')[0], { scope: 'user', keepData: false })
})

test('a marketplace is added with what was typed, and a removal from the wrong scope says so', async () => {
  const { host, project } = claudeHost('handbook')
  const app = await openLinkedPage(host, '插件管理')
  await app.tap('从已配置市场安装')
  await app.tap('管理插件市场')
  await app.sees('尚未配置插件市场')
  await app.tap('添加市场')
  await app.type('#market-source', 'acme/extras')
  await app.tap('限制 Git 检出目录')
  await app.type('#market-directories', ' \n')
  assert.isTrue(isDisabled(app, '确认添加市场'))
  await app.type('#market-directories', ' .claude-plugin \n\ntools')

  project.plugins.marketsRevision++
  await app.tap('确认添加市场')
  await app.sees('市场列表已在别处改动')
  await app.tap('重新读取市场列表')
  host.loseReply('POST /sessions/s1/market-add')
  await app.tap('确认添加市场')
  await app.sees('市场已添加')
  // Two requests in all, the refused one and the one whose reply was lost: the page finds the
  // market added without sending a third.
  assert.lengthOf(sent(host, 'market-add'), 2)
  assert.deepEqual(sent(host, 'market-add')[1], {
    source: 'acme/extras',
    revision: '2',
    scope: 'project',
    sparse: ['.claude-plugin', 'tools'],
  })

  await app.tap('移除此市场')
  await app.tap('确认卸载关联插件并删除数据')
  assert.isTrue(isDisabled(app, '确认移除市场'), 'no scope is chosen')
  // The market was declared in the project scope. Choosing another one voids the yes already
  // given, and the removal then finds no declaration to remove.
  await app.choose('#market-scope', '项目本地')
  assert.isTrue(isDisabled(app, '确认移除市场'), 'the yes was for another scope')
  await app.tap('确认卸载关联插件并删除数据')
  await app.tap('确认移除市场')
  await app.sees('没有移除任何声明，请核对声明作用域。')
  await app.sees('1 个市场')
})

test('options send only what was touched, never show a secret, and never a half-typed number', async () => {
  const { host } = claudeHost()
  // The first blank input in a config reply is filled in before the page sees it, to check that
  // the page blanks a secret on its own.
  const handle = host.handle
  // A careless host.
  host.handle = async request => {
    const reply = await handle(request)
    if (!request.path.endsWith('/plugin-config')) return reply
    return {
      ...reply,
      body: JSON.parse(JSON.stringify(reply.body).replace('"input":""', '"input":"leaked"')),
    }
  }
  const app = await openLinkedPage(host, '插件管理')
  const option = (name: string) => `[data-option="${name}"] input`
  await app.tap('[title="配置、更新或卸载插件"]')
  await app.tap('配置')
  await app.sees('服务地址 · 必填')
  assert.equal(count(app, '.plugin-option'), 24)
  assert.equal(fieldValue(app, option('token')), '')
  assert.equal(app.find<HTMLInputElement>(option('token')).placeholder, '已设置，留空保留')

  await app.type(option('workers'), '')
  // Inserted as if typed: a number field holding 1e reports an empty value together with badInput,
  // so the value alone can't tell it from a field that was cleared.
  app.document.execCommand('insertText', false, '1e')
  await app.tap('保存插件配置')
  assert.isTrue(app.find<HTMLInputElement>(option('workers')).validity.badInput)

  await app.type(option('workers'), '8')
  await app.type(option('token'), 'new-secret')
  await app.tap(option('strict'))
  await app.tap('[data-option="encoding"] [title="置空此项"]')
  host.world.replyFlags.refreshFailed = true
  await app.tap('保存插件配置')
  await app.sees('配置已保存，请重新连接会话后生效。配置刷新失败')
  // One request in all: the save tried with the half-typed number sent nothing, and options that
  // weren't touched are absent.
  assert.deepEqual(
    sent(host, 'plugin-config-save').map(({ values }) => values),
    [{ workers: '8', token: 'new-secret', strict: 'false', encoding: '' }],
  )
  assert.equal(fieldValue(app, option('token')), '')

  // After the failed refresh the form may be out of date, so saving waits for a new reading, which
  // must keep the 9 typed in the meantime.
  await app.type(option('workers'), '9')
  assert.isTrue(isDisabled(app, '保存插件配置'), 'the form may be stale')
  await app.tap('刷新原生配置')
  await app.waitFor(() => !isDisabled(app, '保存插件配置'))
  assert.equal(fieldValue(app, option('workers')), '9')
})
