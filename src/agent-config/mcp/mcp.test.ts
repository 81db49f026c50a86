/*
 * Plays through the MCP pages in an open app: the session's servers, the configuration scopes, and
 * authorization in a browser and on the phone. The practice host can refuse a request, hold a
 * reply or lose it after the change was made; `practiceNative` stands for the phone's native part.
 * The order of steps matters, as a failure or hold is set up before the tap that runs into it.
 * Besides the visible text, the tests count requests, since a repeated save or a code sent twice
 * would not show on the page.
 */
import { assert, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { callbackAddress } from '../../../practice/connector/config/authorization-page'
import { claudeHost, count, fieldValue, sent } from '../../../practice/harness/config-pages'
import { practiceNative } from '../../../practice/native'
import { type App, openApp } from '../../../practice/open-app'
import { stayInBrowser } from '../../../practice/phone/mcp-oauth'

const server = (name: string) => `[data-server="${name}"]`

/**
 * Leaves the app on the authorization page with an attempt that waits for the browser. The later
 * tests find that attempt under `tickets`.
 */
async function beginAuthorization(app: App): Promise<void> {
  await app.tap('#quick-mcp')
  await app.tap('管理认证')
  await app.tap('开始服务认证')
  await app.sees('在浏览器中完成服务授权。')
}

test("a switch moves only with the host's reply, and a session's own server is added and deleted", async () => {
  // The turn is already running, which is what disables the switch until `endTurn`.
  const { host } = claudeHost('data-import', { status: 'running' })
  const app = await openApp(host, { session: 's1' })
  const isOn = () => app.find<HTMLInputElement>(`${server('wiki')} input`).checked
  host.fail('POST /sessions/s1/mcp-status', 502, 'CLI 没有应答')
  await app.tap('#quick-mcp')
  await app.tap('重试')

  await app.sees('5 个服务')
  assert.isTrue(app.find<HTMLInputElement>(`${server('legacy-erp')} input`).checked)
  assert.include(app.text(server('legacy-erp')), '连接失败')
  assert.isTrue(app.find('[aria-label="启用 wiki"]').matches(':disabled'), 'the agent works')
  host.endTurn('s1')
  const release = host.hold('POST /sessions/s1/mcp-toggle')
  await app.tap('[aria-label="启用 wiki"]')
  // The request is out but unanswered, so the switch still has to show the old state.
  assert.isTrue(isOn())
  release()
  await app.sees('已停用', server('wiki'))
  await userEvent.keyboard(' ') // whoever types on switches nothing
  assert.isFalse(isOn())

  await app.tap('添加会话 MCP 服务')
  host.fail('POST /sessions/s1/mcp-status', 502)
  await app.tap('返回服务列表')
  await app.sees('重试', '#modal')
  await app.tap('添加会话 MCP 服务') // nothing that still wants to go back closes it
  await app.type('#mcp-json', '{"command": "notes"}')
  await app.tap('保存配置')
  await app.sees('服务名称不能为空')
  // The spaces around the name must be gone by the time it is saved, or no card would be found
  // under `notes`.
  await app.type('#mcp-name', ' notes ')
  await app.tap('保存配置')
  await app.sees('已连接', server('notes'))

  await app.tap('编辑会话配置')
  const elsewhere = { name: 'notes', config: { command: 'notes', args: ['--all'] } }
  // Goes straight to the host, as another device would, after the editor has read the config. The
  // page doesn't know of it until it saves.
  await host.handle({ method: 'POST', path: '/sessions/s1/mcp-save', body: elsewhere })
  await app.type('#mcp-json', '{"command": "diary"}')
  // Going back with changes asks first, and going on keeps the draft for the save that follows.
  app.window.handleBack()
  await app.tap('继续编辑')
  await app.tap('保存配置')
  await app.sees('刚在别处被修改', '#form-error')
  await app.tap('服务器上现有的配置')
  await app.sees('--all', '#modal pre')
  // The same tap now overwrites, because the other text has been shown.
  await app.tap('保存配置')
  await app.sees('已连接', server('notes'))

  await app.tap('编辑会话配置')
  await app.tap('删除服务')
  // The question before the deletion leaves the field in place; its indented text also shows that
  // the second save reached the host.
  assert.equal(fieldValue(app, '#mcp-json'), '{\n  "command": "diary"\n}')
  // The server is gone but the page isn't told. It falls back on the list, which has five servers
  // again instead of six.
  host.loseReply('POST /sessions/s1/mcp-delete')
  await app.tap('确认删除服务')
  await app.sees('5 个服务')
})

test('a scope that is chosen during a read is the one that is listed and written to', async () => {
  const { host, project } = claudeHost()
  const app = await openApp(host, { session: 's1' })
  await app.tap('#quick-mcp')
  // Two holds for one path, a request each: the first catches the list of the local scope, the
  // second that of the shared one.
  const releaseLocal = host.hold('POST /sessions/s1/mcp-native-list', 1)
  const releaseShared = host.hold('POST /sessions/s1/mcp-native-list', 1)
  await app.tap('原生配置范围')
  await app.choose('#mcp-scope', '项目共享')
  releaseLocal()
  await host.received('POST /sessions/s1/mcp-native-list', 2)
  // The local reply has been let go by now, yet its servers must not appear under the other scope.
  assert.notInclude(app.text('#modal'), 'legacy-erp')
  releaseShared()

  await app.tap('编辑 wiki')
  // The text is typed after the failed read, so the retry must weigh it as it stands then, not as
  // it was at the first try.
  host.fail('POST /sessions/s1/mcp-native-config', 502)
  await app.tap('重新读取配置')
  await app.type('#mcp-json', '{"url": "https://wiki.example.net"}')
  await app.tap('重试')
  await app.sees('你的编辑仍保留')
  const shared = project.mcp.scopes.project
  shared.servers.set('wiki', { url: 'https://elsewhere.example.net' })
  // Without a new revision the host would have no ground to refuse the save below.
  shared.revision++
  await app.tap('保存原生配置')
  await app.sees('已在别处改动', '#form-error')
  await app.tap('重新读取配置')
  await app.tap('服务器上现有的配置')
  await app.sees('elsewhere', '#modal pre')
  host.loseReply('POST /sessions/s1/mcp-native-save')
  await app.tap('保存原生配置')
  await app.sees('已保存，重连会话后生效')
  assert.deepEqual(shared.servers.get('wiki'), { url: 'https://wiki.example.net' })

  await app.tap('添加原生服务')
  await app.type('#mcp-name', 'notes')
  await app.tap('保存原生配置')
  await app.waitFor(() => app.find('[aria-label="编辑 notes"]'))
  // Revision 1 was refused, 2 was carried out although its reply was lost, and 3 creates `notes`.
  // A fourth entry would mean that the lost save had been sent again.
  assert.deepEqual(
    sent(host, 'mcp-native-save').map(({ create, revision }) => [create, revision]),
    [
      [false, '1'],
      [false, '2'],
      [true, '3'],
    ],
  )
  await app.tap('重连会话')
  await app.tap('确认重连')
  await app.sees('正在重连会话，原生配置将在启动时加载', '#toast')
})

test('in a browser the callback is pasted, and an address that is no web page becomes no link', async () => {
  const { host, project } = claudeHost()
  const app = await openApp(host, { session: 's1' })
  // Looked up at each use, because starting over puts another attempt in its place.
  const attempt = () => project.mcp.attempts.get('tickets')!
  await beginAuthorization(app)
  assert.include(app.find<HTMLAnchorElement>('#modal a'), { href: attempt().authUrl, target: '_blank' })

  // The leading space and the script scheme must both fail to get past the check for a web
  // address.
  attempt().authUrl = ' javascript:alert(document.cookie)'
  await app.tap('刷新认证状态')
  await app.sees('授权地址无效，请重新开始认证。', '#form-error')
  assert.equal(count(app, '#modal a'), 0)

  await app.tap('开始服务认证')
  // The spaces imitate careless pasting; `submit` trims them before the address is sent.
  await app.type('#mcp-callback', ` ${callbackAddress(attempt().redirectUri!, attempt().callbackState!)} `)
  await app.tap('提交授权回调')
  await app.sees('已连接', server('tickets'))
  // Neither request names a `redirect_uri`, which is added only where the native part can take the
  // return.
  assert.deepEqual(sent(host, 'mcp-authenticate'), [{ name: 'tickets' }, { name: 'tickets' }])

  await app.tap('管理认证')
  await app.tap('清除服务认证')
  await app.tap('确认清除认证')
  await app.sees('需要认证', server('tickets'))
})

test('on the phone an authorization is taken up after a restart, in its own session', async () => {
  const { host } = claudeHost()
  const native = practiceNative(host)
  const comeBack = stayInBrowser(native.phone)
  const app = await openApp(host, { session: 's1', native })
  await beginAuthorization(app)
  await app.tap('打开授权页面')
  // The attempt must have reached the native part before the reload, as nothing else carries it
  // over.
  await native.received('mcpOAuth open')
  assert.equal(sent(host, 'mcp-authenticate')[0].redirect_uri, 'app.vantleagent.android://oauth/mcp')

  // The app comes up in another session, yet the attempt belongs to `s1` and has to be finished
  // there.
  await app.reload('s2')
  await app.sees('授权结果待处理，请刷新服务状态。')
  comeBack()
  await app.reload('s2')
  await app.sees('已连接', server('tickets'))
  // The first reload had no callback to hand over, so the code went to the host just once.
  assert.lengthOf(sent(host, 'mcp-auth-callback'), 1)
})

test('a code whose delivery is in doubt is not sent again, and an accepted one is never called failed', async () => {
  const { host, project } = claudeHost()
  const native = practiceNative(host)
  const comeBack = stayInBrowser(native.phone)
  const app = await openApp(host, { session: 's1', native })
  const resume = () => app.window.resumeMcpOAuth()
  await beginAuthorization(app)
  await app.tap('打开授权页面')
  await native.received('mcpOAuth open')

  comeBack()
  // After a timeout nobody knows whether the host has used the code, so the second `resume` must
  // not submit it again.
  host.fail('POST /sessions/s1/mcp-auth-callback', 504)
  await resume()
  await app.sees('授权结果待处理')
  await resume()
  await app.sees('不会重复提交授权码')
  assert.lengthOf(native.called('mcpOAuth submit'), 1)

  const { redirectUri, callbackState } = project.mcp.attempts.get('tickets')!
  // Forgetting the attempt fails, but the callback was accepted before that, and the page must
  // report the connection and not the failure.
  native.fail('mcpOAuth finish', '存储不可用')
  await app.type('#mcp-callback', callbackAddress(redirectUri!, callbackState!))
  await app.tap('提交授权回调')
  await app.sees('已连接', server('tickets'))
  // Tried a single time: the page drops its held attempt before it calls `finish`, whatever comes
  // of the call.
  assert.lengthOf(native.called('mcpOAuth finish'), 1)
})
