/*
 * Taps links in the running app and checks where each one ends: a browser window, a file reader, a
 * temporary folder, a port forward or a toast. The practice host answers requests and keeps a
 * record of them, and a practice native part does the same where a forward is needed. Tests steer
 * the outcome midway by changing objects that those answers share, such as the share's
 * capabilities or the state of a rule.
 */
import { assert, test } from 'vitest'
import { projectRoot } from '../../practice/connector/disk/contents'
import { addSession } from '../../practice/connector/world'
import { hostWithLinks, openLinks } from '../../practice/harness/linked-files'
import { moduleOf } from '../../practice/harness/modules'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'
import type * as Links from './conversation-links'

test('each kind of link finds its way; without a native part a local service is a web page', async () => {
  // One link for each way out: two web pages, a scheme that is neither web nor file, and a path
  // without a scheme.
  const links = ['https://example.com/a', 'http://localhost:3000/b', 'mailto:a@example.com', '/var/log/acme']
  const { app } = await openLinks(links)
  const opened: unknown[] = []
  // Returns null as a real browser does with noopener, so the result can't tell whether a window
  // opened.
  app.window.open = (address, _target, features) => {
    opened.push([address, features])
    return null
  }
  for (const link of links) await app.tap(`[href="${link}"]`)

  assert.deepEqual(
    opened,
    links.slice(0, 2).map(link => [link, 'noopener,noreferrer']),
  )
  assert.equal(app.find('#toast').textContent, '暂不支持此链接类型')
  await app.sees('error.log', '#file-list')
  assert.equal(app.text('#modal-title'), '临时目录')
  assert.equal(app.text('.file-selection'), '临时访问 · 只读')
})

test('a guest reads a linked file through the share, and only where the share allows it', async () => {
  const href = 'src/cart/total.ts?raw'
  const { host, app } = await openLinks([href, 'docs/部署说明.md:12'])
  const capabilities = { file_resources: false }
  const request = async (path: string, body: unknown, method: string) =>
    (await host.handle({ method, path, body })).body
  Object.assign(app.window, { VantleShare: { sessionId: 's1', capabilities, request, cache: new Map() } })
  await app.tap(href)
  await app.sees('此共享未开放查看链接文件', '#toast')

  // The share holds this same object, so the change takes effect without opening the app again.
  capabilities.file_resources = true
  await app.tap(href)
  await app.sees('金额以分计', '#reader-content')
  await app.tap('#reader-back')
  await app.tap('docs/部署说明.md:12')
  await app.sees('部署说明.md', '#reader-title')
  // The first link was tapped twice but is listed once: the refused tap sent no request. The line
  // number ":12" is cut off before sending, while "?raw" goes along.
  assert.deepEqual(
    host.requests.filter(({ call }) => call.includes('file')).map(({ call, body }) => [call, body]),
    [href, 'docs/部署说明.md'].map(href => ['POST /sessions/s1/linked-file', { href, preview: false }]),
  )
})

test('a document of another project leads to files of its own', async () => {
  const other = { id: 'p2', name: 'billing', path: '/srv/apps/billing' }
  const host = hostWithLinks([], { projects: [{ id: 'p1', name: 'acme-web', path: projectRoot }, other] })
  addSession(host.world, { id: 's2', project_id: 'p2' })
  host.world.disk.write(`${other.path}/docs/计费.md`, '[发票](../invoice.go)')
  const app = await openApp(host, { session: 's1' })
  // The import above is of types only, so the function has to come from the module as the app
  // itself loads it.
  const { showConversationLink } = await moduleOf<typeof Links>(app, '/src/files/conversation-links.ts')
  // The app shows s1, but s2 is named as the writer, so the path must be looked up in p2. The link
  // inside the document climbs from "docs" and ends at "/srv/apps/billing/invoice.go".
  showConversationLink('docs/计费.md', 's2')
  await app.tap('发票')
  await app.sees('package billing', '#reader-content')
})

async function withForwards(link: string, desktop = false) {
  const host = hostWithLinks([link])
  // Each answer returns this very object, so a test that sets its state changes what the next
  // query sees. The bound port differs from any port asked for, which shows which of them the
  // opened address uses.
  const rule = { id: 'r1', state: 'connecting', boundPort: 41_000 }
  const portForward = () => ({ createdId: 'r1', rules: [rule] })
  const native = practiceNative(host, { desktop, answers: { portForward }, direct: { openBrowser() {} } })
  const app = await openApp(host, { session: 's1', native })
  const asked = () => JSON.parse(String(native.called('portForward phone temporary').at(-1)?.[2]))
  return { app, native, rule, asked }
}

test('a service on the host opens through a forward, once that listens', async () => {
  const link = 'http://0.0.0.0:8080/docs?a=1#b'
  const { app, native, rule, asked } = await withForwards(link)
  await app.tap(`[href="${link}"]`)
  await app.sees('练习服务器 · 远端端口 8080', '#modal')
  await app.tap('使用远端端口号')
  await app.tap('临时转发并打开')
  // Waits until the app has asked for the rules and found this one still connecting. Without that,
  // the check for an unopened browser would pass too early and prove nothing.
  await native.received('portForward phone list')
  assert.isEmpty(native.called('openBrowser'))
  rule.state = 'listening'
  await native.received('openBrowser')

  // Only host and port are exchanged; path, query and hash survive. The local port is 8,080
  // because the remote number was chosen by a tap.
  assert.deepEqual(native.called('openBrowser'), [['http://127.0.0.1:41000/docs?a=1#b']])
  assert.deepEqual(asked(), {
    name: '临时服务 · 8080',
    remoteHost: '127.0.0.1',
    remotePort: 8_080,
    localPort: 8_080,
    https: false,
    background: true,
  })
})

test('where the browser opens no window so long after the press, the next press opens the service', async () => {
  const link = 'http://localhost:3000/docs'
  const { app, native, rule } = await withForwards(link, true)
  rule.state = 'listening'
  await app.tap(`[href="${link}"]`)
  await app.tap('临时转发并打开')
  await app.sees('临时转发已开启')
  await app.tap('打开转发的链接')
  await app.waitFor(() => !app.document.querySelector('#modal[open]'))
  const forwarded = 'http://127.0.0.1:41000/docs'
  // The same address twice: the first call came by itself once the forward listened, the second
  // from the press.
  assert.deepEqual(native.called('openBrowser'), [[forwarded], [forwarded]])
})

test('any address can be forwarded to a target that is checked, and the waiting has an end', async () => {
  const link = 'https://wiki.internal/a'
  const { app, native, asked } = await withForwards(link)
  // The finger stays down until the menu stands, and is lifted only then.
  const finger = await app.press(`[href="${link}"]`)
  await app.waitFor(() => app.find('[aria-label="通过服务器转发"]'), 'the menu')
  await finger.lift()
  await app.tap('通过服务器转发')
  await app.type('#forward-host', 'me@10.0.0.5')
  await app.tap('临时转发并打开')
  await app.sees('请填写有效的目标地址和端口')

  await app.type('#forward-host', ' 10.0.0.5 ')
  await app.tap('临时转发并打开')
  await native.received('portForward phone list')
  // The spaces around the host are gone, 443 follows from https, and the local port is 0 because
  // no number was chosen.
  assert.deepInclude(asked(), { remoteHost: '10.0.0.5', remotePort: 443, localPort: 0, https: true })
  // Puts the app's clock 45,001 ms ahead, so the wait runs out at once. The rule is never set to
  // listening here.
  app.window.performance.now = () => performance.now() + 45_001
  await app.sees('连接仍未完成')
  await app.sees('查看端口转发')
  assert.isTrue(app.find('#forward-host').matches(':disabled'))
})
