/*
 * Drives the gateway page as a user would, and checks the words on the screen as well as the
 * practice host's state and the requests it has recorded. The steps of a test build on each other:
 * names, revisions and models changed early are relied on further down. Failing, held or lost
 * replies are set up just before the tap that is to meet them.
 */
import { assert, test } from 'vitest'
import { dialogClosed, fieldValue } from '../../practice/harness/config-pages'
import { openServers, openWorkspace } from '../../practice/harness/server-steps'
import type { PracticeHost } from '../../practice/host'
import type { App } from '../../practice/open-app'

const gateway = '/host/model-gateway'

async function openGateway(app: App, server: string): Promise<void> {
  await openWorkspace(app, server, '配置')
  await app.sees('Vantle 模型聚合')
  await app.tap(buttonIn(app, '#setup-config-list', 'Vantle 模型聚合'))
}

/**
 * Searches the host's present list by name, so a renamed supplier has to be asked for by its new
 * name. The `!` only quiets the type checker: a deleted one gives undefined.
 */
const supplier = (host: PracticeHost, name: string) =>
  host.world.gateway.suppliers.find(row => row.name === name)!
/**
 * The selector holds the id, not the name. Once made, it still fits after a rename, but the
 * supplier must exist at the moment it is made.
 */
const cardOf = (host: PracticeHost, name: string) => `[data-gateway-source="${supplier(host, name).id}"]`
const posted = (host: PracticeHost, path: string) =>
  host.requests.filter(({ call }) => call === `POST ${gateway}/${path}`).map(({ body }) => body)

/**
 * Takes the first button whose text contains the words, so part of a label is enough.
 */
function buttonIn(app: App, selector: string, words: string): Element {
  const buttons = [...app.find(selector).querySelectorAll('button')]
  return buttons.find(button => button.textContent.includes(words))!
}

test('what is changed in the gateway of another server never reaches the active one', async () => {
  const { app, host, native } = await openServers({ servers: [{ id: 'b', name: '备用', trusted: false }] })
  const other = native.host('b')
  // Made up front, as this supplier is deleted further down and could not be looked up by then.
  const card = cardOf(other, '青杉')
  await openGateway(app, 'b')
  await app.tap('信任此主机')
  await app.sees('当前配置')

  // The picker inside this dialog asks a host by itself, for a name that is new.
  await app.tap(`${card} [title="配置独立原生搜索"]`)
  await app.choose('#search-route-source', '还没有模型')
  await app.type('#search-route-custom-model', 'seeker-1')
  await app.tap('保存')
  await app.sees('/seeker-1', card)

  await app.tap(`${card} [title="更新模型列表"]`)
  await app.sees('模型列表已更新并保存')
  await app.tap(buttonIn(app, card, '模型 2'))
  await app.tap('删除模型')
  // Read from the confirming dialog while it is open, to check afterwards that exactly this model
  // has left the list.
  const doomed = app.text('#modal .model-id')
  const models = `POST ${gateway}/sources/${supplier(other, '青杉').id}/models`
  // The deletion still has to be reported as done and the model has to leave the list, although
  // the reply is lost.
  other.loseReply(`${models}/delete`)
  await app.tap('#modal [type="submit"]')
  await app.sees('模型已从目录移除')
  assert.notInclude(app.text('#gateway-model-list'), doomed)
  await app.type('#gateway-model-name', 'spruce-5')
  await app.tap('添加')
  await app.sees('模型已保存到目录')
  assert.equal(app.document.querySelectorAll('.gateway-model').length, 1, 'the search finds the new one')
  await app.tap('编辑自定义模型')
  await app.type('#gateway-model-name', 'spruce-6')
  other.loseReply(`${models}/edit`)
  await app.tap('保存')
  await app.sees('自定义模型已修改')
  await app.sees('spruce-6', '#gateway-model-list')
  await app.tap('#close-modal')
  // The page behind the dialog reads the catalogue by itself. Its count goes from 2 to 1 with the
  // deletion and back to 2 with the addition; the rename leaves it there.
  await app.waitFor(() => buttonIn(app, card, '模型 2'), 'the page to know of it')

  await app.tap('迁移供应商')
  // Three of the four can be migrated and are ticked from the start. Two are reported in the end:
  // sources that exist already are skipped, as the dialog's note says.
  await app.sees('已选择 3 / 4')
  assert.lengthOf(app.document.querySelectorAll('#modal .tick:checked'), 3)
  await app.tap('迁移所选')
  await app.sees('已迁移 2 个供应商')
  await app.tap(buttonIn(app, card, '删除'))
  await app.sees('删除 青杉？')
  other.loseReply(`POST ${gateway}/configuration/delete`)
  await app.tap('删除供应商')
  await app.sees('供应商已删除')

  assert.isUndefined(supplier(other, '青杉'))
  // Filters by the gateway's path only, since the active server may well get other requests during
  // the test.
  assert.isEmpty(host.requests.filter(({ call }) => call.includes(gateway)))
})

test('a native part that cannot reach another server says so, and asks the active one nothing', async () => {
  const { app, host } = await openServers({ servers: [{ id: 'b', name: '备用' }], without: ['modelGateway'] })
  await openGateway(app, 'b')
  await app.sees('请先连接此服务器', '#gateway-config-root')
  // The message alone would not do: a request that fell back to the active server would act on the
  // wrong configuration.
  assert.isEmpty(host.requests.filter(({ call }) => call.includes(gateway)))
})

test('two refreshes side by side are both heard, and the list stays where it is', async () => {
  const { app, host } = await openServers()
  await openGateway(app, 'phone')
  // Selectors and paths are worked out for both before the host's list is changed below, and both
  // replies are held so that the refreshes overlap.
  const [first, second] = ['远帆', '旧的中转站'].map(name => {
    const card = cardOf(host, name)
    const release = host.hold(`POST ${gateway}/sources/${supplier(host, name).id}/refresh`)
    return { card, button: `${card} [title="更新模型列表"]`, release }
  })
  await app.tap(first!.button)
  await app.tap(second!.button)
  const place = () => app.find(second!.card).getBoundingClientRect().top
  // Measured with both refreshes under way, when the notices of the page have already been
  // cleared.
  const before = place()
  // The next read brings a list without this card, so everything below it would move up if the
  // page did not make up for it.
  host.world.gateway.suppliers.shift() // another device has deleted one, far above

  first!.release()
  await app.sees('供应商只返回了部分模型')
  assert.isTrue(app.find(second!.button).matches(':disabled'), 'it is still under way')
  second!.release()
  // A supplier's name stands before its notice only if there are several, so the two prefixes also
  // prove that neither notice has replaced the other.
  await app.sees('旧的中转站：供应商没有应答')
  await app.sees('远帆：供应商只返回了部分模型')
  assert.closeTo(place(), before, 1)
  assert.isAtLeast(app.find('.gateway-notice').getBoundingClientRect().top, 0, 'the notice is in view')

  host.fail(`GET ${gateway}/configuration`, 502, '连接服务没有应答')
  await app.tap('重新检测')
  await app.sees('连接服务没有应答，已保留当前列表，可重新检测。')
  // Works only if the cards are still there after the failed read, which is what the message
  // before has promised.
  await app.tap(second!.button)
  await app.sees('供应商没有应答')
})

test('a supplier is added, tested and used, and the configuration restored after a change from outside', async () => {
  const { app, host } = await openServers()
  const state = host.world.gateway
  const original = state.file
  await openGateway(app, 'phone')
  await app.tap('添加')
  await app.type('#supplier-name', '新来源')
  await app.type('#supplier-endpoint', 'file:///etc/passwd')
  await app.type('#supplier-key', 'key-4711')
  await app.type('#supplier-model', 'fresh-1')
  await app.choose('#supplier-protocol', 'Anthropic Messages')
  await app.tap('保存供应商')
  await app.sees('接口基础地址需以 http:// 或 https:// 开头')
  // The address is turned down before anything is sent, so the host has no record of a save.
  assert.isEmpty(posted(host, 'configuration/save'))

  await app.type('#supplier-endpoint', 'https://new.example.net/v1')
  host.fail(`POST ${gateway}/configuration/save`, 503, '稍后再试')
  await app.tap('保存供应商')
  await app.sees('稍后再试')
  assert.equal(fieldValue(app, '#supplier-key'), 'key-4711')
  // `outerHTML` holds attributes but not what was typed into a field. The key may therefore be in
  // the field, as checked above, and still must not turn up here or in the storage.
  assert.notInclude(app.document.body.outerHTML + JSON.stringify(localStorage), 'key-4711')
  host.loseReply(`POST ${gateway}/configuration/save`)
  await app.tap('保存供应商')
  await app.sees('新来源', '.gateway-suppliers')
  assert.equal(app.document.querySelectorAll('#supplier-key').length, 0, 'the key is still in the page')

  // An edit that leaves the key empty keeps it.
  const { id } = supplier(host, '新来源')
  await app.tap(buttonIn(app, cardOf(host, '新来源'), '编辑'))
  await app.type('#supplier-name', '改过名')
  await app.tap('保存供应商')
  await app.sees('改过名', '.gateway-suppliers')
  // Id and protocol must survive the edit too, not just the key.
  assert.deepInclude(supplier(host, '改过名'), { id, key: 'key-4711', protocol: 'anthropic' })

  // A test costs money: two taps, also after one that has failed.
  const card = cardOf(host, '改过名')
  assert.include(app.text(card), '密钥已保存')
  const probes = () => posted(host, `sources/${id}/probe`).length
  await app.tap(buttonIn(app, card, '模型 1'))
  host.fail(`POST ${gateway}/sources/${id}/probe`, 502, '供应商超时')
  // The index doubles as the number of requests expected before the confirming tap: 0 in the first
  // round, which then fails, and 1 in the second, which passes.
  for (const [sent, words] of ['测试', '重试'].entries()) {
    await app.tap(words)
    await app.sees('再次点击确认')
    assert.equal(probes(), sent)
    await app.tap('确认测试')
    await app.sees(sent ? '实测通过' : '供应商超时')
  }
  await app.tap('#close-modal')

  await app.tap('使用 Vantle')
  await app.type('#modal .search', '北辰') // a supplier: it hides the chosen model, which stays chosen
  assert.include(app.find('#gateway-default-model').textContent, 'polaris')
  host.loseReply(`POST ${gateway}/configuration/use`)
  await app.tap('备份并使用')
  await app.sees('原始配置已备份')
  await app.sees('Vantle', '.gateway-status .badge')
  // The search for another supplier's models has not changed the choice: the model added above is
  // the one written.
  assert.deepEqual(state.file, { provider: 'vantle', model: `${id}/fresh-1` })

  // Changes the host behind the page's back. The page still holds the old revision and knows of no
  // drift, so its first restore carries no confirmation and is refused.
  Object.assign(state, { drift: true, revision: state.revision + 1 })
  await app.tap('还原配置')
  await app.tap('确认还原')
  await app.sees('配置已被其他设备修改', '#form-error')
  await app.tap('取消')
  await app.tap('重新检测')
  await app.sees('检测到外部修改，暂停再次覆盖')
  assert.isTrue(buttonIn(app, '.gateway-status', '使用 Vantle').matches(':disabled'))
  await app.tap('还原配置')
  await app.sees('当前文件中的新设置不会合并')
  host.loseReply(`POST ${gateway}/configuration/restore`)
  await app.tap('确认还原')
  await dialogClosed(app)
  assert.deepEqual(state.file, original)
  // Two requests in all: the refused one without the confirmation, and the one made after reading
  // again with it. A restore sent twice because of the lost reply would show up as a third entry.
  assert.deepEqual(
    posted(host, 'configuration/restore').map(body => body.confirm_external_changes),
    [undefined, true],
  )
})
