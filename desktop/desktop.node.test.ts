/*
 * Drives the built app from outside. One started process and one Chromium are shared, and the
 * tests open pages through `open`, then tap, type or call the bridge directly. The shared process
 * also serves a connector, which the last test pairs its own second process with. Enter sent to
 * the shared process switches that connector off and on, so a test that switches it off must
 * switch it on again. The restart test stops the process and puts a new one into `app`, so
 * addresses have to be read from `app` when they are needed.
 */
import { once } from 'node:events'
import * as fs from 'node:fs'
import { get } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Download, type Page } from 'playwright-core'
import { afterAll, assert, beforeAll, expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { patiently } from '../practice/harness/core-page'
import { startOpenSsh } from '../practice/harness/node/openssh'
import { callBridge as call, connect, npmStart } from '../practice/harness/node/start'
import { findChromium } from '../scripts/programs'

// The whole way: the built page in Chromium, the process of `npm start`, OpenSSH and tmux.

const home = fs.mkdtempSync(join(tmpdir(), 'vantle-data-'))
let app: Awaited<ReturnType<typeof npmStart>>
let browser: Browser

beforeAll(async () => {
  ;[app, browser] = await Promise.all([npmStart(home), chromium.launch({ executablePath: findChromium() })])
}, 600_000) // it may have to build the app first

afterAll(async () => {
  // Both are still undefined if the start has failed. The folder goes only after the process that
  // writes into it has stopped.
  await Promise.all([browser?.close(), app?.stop()])
  fs.rmSync(home, { recursive: true })
})

/**
 * Opens an address in a page the size of a phone. The page belongs to the running test: at its end
 * the page is closed, and an uncaught error at any time before that fails the test, even if each
 * step went well.
 */
async function open(address: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  const errors: Error[] = []
  page.on('pageerror', error => errors.push(error)).setDefaultTimeout(patiently.timeout)
  onTestFinished(async () => {
    await page.close()
    assert.isEmpty(errors)
  })
  await page.goto(address)
  return page
}

/**
 * The trigger must directly follow `list` in the document. `words` may be a part of the option's
 * text, but must fit one option only, as a locator refuses to click when several match.
 */
async function choose(page: Page, list: string, words: string): Promise<void> {
  await page.click(`${list} + .select-trigger`)
  await page.locator('#option-picker .option-choice', { hasText: words }).click()
}

/**
 * The function runs in the page and cannot see variables of this process, so channel and text are
 * handed over as arguments.
 */
const type = (page: Page, channel: string, text: string) =>
  page.evaluate(([channel, text]) => Native?.sshInput?.(channel, text), [channel, text] as const)
const snapshot = (page: Page, channel: string) =>
  page.evaluate(channel => JSON.parse(Native!.sshSnapshot!(channel)).data as string, channel)

test('nothing gets through without the key, from another origin or under another name', async () => {
  const { host } = new URL(app.desktop)
  const own = { Host: host, Origin: `http://${host}` }
  // Each case but the first spoils one thing. The third key is wrong but as long as the right one,
  // so its length cannot give it away. In the last, Host and Origin agree with each other, so only
  // the check of the host's name can refuse it.
  const cases: [key: string, headers: object, admitted: boolean][] = [
    [app.key, own, true],
    ['', own, false],
    [`${app.key.slice(1)}x`, own, false],
    [app.key, { ...own, Origin: app.browser.slice(0, -1) }, false],
    [app.key, { ...own, Origin: 'null' }, false],
    [
      app.key,
      { Host: `rebound.example:${app.port + 1}`, Origin: `http://rebound.example:${app.port + 1}` },
      false,
    ],
  ]
  for (const [key, headers, admitted] of cases) {
    const what = JSON.stringify([key, headers])
    // `get` merely defaults to GET and ends the request by itself, so this sends a POST without a
    // body.
    const options = { method: 'POST', headers: { ...headers, Authorization: `Bearer ${key}` } }
    const [reply] = await once(get(`http://${host}/bridge/begin`, options), 'response')
    assert.equal(reply.resume().statusCode, admitted ? 200 : 403, what)
    // Without such headers the browser lets no page of another origin read a reply, and no key is
    // kept as a cookie.
    assert.notMatch(Object.keys(reply.headers).join(), /access-control|cookie/)

    // A socket offers the key as its subprotocol. An empty string is not a valid one and would
    // throw here, so the case without a key offers none.
    const socket = new WebSocket(`ws://${host}/bridge`, key || [], { headers: { ...headers } })
    assert.equal(await once(socket, 'open').then(Boolean, () => false), admitted, what)
    if (!admitted) continue
    // Every plain object inherits something called `constructor`. A lookup by name must not take
    // that for an operation, but answer with an error.
    socket.send('{"call":"constructor","id":"1","args":[]}')
    await new Promise(resolve =>
      socket.on('message', data => String(data).includes('InvalidArgument') && resolve(data)),
    )
    // This parses as JSON and yet is no message. The server has to close the socket and live on
    // for the next case.
    socket.send('null')
    await once(socket, 'close')
  }
  const [rebound] = await once(get(app.browser, { headers: { Host: 'rebound.example' } }), 'response')
  assert.equal(rebound.resume().statusCode, 403, 'the browser mode too')
  assert.equal((await fetch(app.desktop)).headers.get('Content-Security-Policy'), "frame-ancestors 'none'")
  // A plain `..` would be resolved before the request is sent. With the slash encoded it reaches
  // the server as written.
  assert.equal((await fetch(`http://${host}/..%2Fpackage.json`)).status, 404)
})

test('the app is paired from the start, sends and fetches files, and meets the connector of the browser mode', async () => {
  const page = await open(app.desktop)
  await page.locator('#recent-sessions .row-button').first().click()
  // The key must not remain in the address once the page runs.
  assert.notInclude(page.url(), app.key)

  const headers = { Authorization: 'Bearer practice' }
  const ask = async (path: string) => (await fetch(`${app.browser}vantle-api${path}`, { headers })).json()
  const [{ id: sid, project_id }] = await ask('/sessions')
  const buffer = await page.screenshot()
  // The listener has to be there before `pickMany` opens the file chooser. The screenshot serves
  // as the picture to send.
  page.once('filechooser', chooser => chooser.setFiles({ name: '截图.png', mimeType: 'image/png', buffer }))
  const { items } = await call(page, 'pickMany', sid, 'image', '10')
  const { dataUrl } = await ask(`/sessions/${sid}/image-data/${items[0]?.name}`)
  // Compared by hand, so that a failure does not print two whole pictures.
  assert.isTrue(dataUrl === `data:image/png;base64,${buffer.toString('base64')}`)

  // Without a folder picker the files come as ordinary downloads, which can be counted and read
  // here.
  await page.evaluate('showDirectoryPicker = undefined')
  const downloads: Download[] = []
  page.on('download', download => downloads.push(download))
  // Fifteen paths, of which the last does not exist: the missing one is reported by name and the
  // other 14 still arrive.
  const paths = JSON.stringify([...Array(14).fill('docs/login-timeout.csv'), 'missing'])
  assert.deepEqual(await call(page, 'downloadProjectFiles', 'practice', project_id, paths), {
    count: 14,
    errors: ['missing：文件不存在'],
  })
  await expect.poll(() => downloads.length, patiently).toBe(14)
  for (const download of downloads) assert.include(fs.readFileSync(await download.path(), 'utf8'), '失败率')

  const status = () =>
    call(page, 'requestForProfile', 'practice', 'GET', '/health', '{}').then(Boolean, () => false)
  // The first Enter takes the connector away, the second brings it back. It must end switched on,
  // as the last test pairs with it.
  for (const answers of [false, true]) {
    app.pressEnter()
    await expect.poll(status, patiently).toBe(answers)
  }
  const phone = await open(app.phone)
  assert.deepEqual(await phone.evaluate('[typeof VantleDesktop, typeof Native.copy]'), [
    'undefined',
    'function',
  ])
  assert.deepEqual(await page.evaluate('[typeof VantleDesktop, typeof Native.copy]'), ['object', 'undefined'])
})

test('a terminal on a real server outlives a reload and a broken line, and the server a new start', async () => {
  // An SSH server ignores the LANG that a client sends unless its configuration accepts it.
  const sshd = await startOpenSsh({ config: ['AcceptEnv LANG'] })
  onTestFinished(sshd.stop)
  const page = await open(app.desktop)
  const form = JSON.stringify({ name: '真实', ...sshd.form })
  // Relies on a new profile being the last of the list.
  const id = (await call(page, 'profiles', 'save', form)).profiles.at(-1)!.id
  const shows = (text: string) => page.locator('.xterm-rows', { hasText: text }).waitFor()
  await page.click('#nav-terminal')
  await page.click('#terminal-new')
  await page.click('#terminal-tmux')
  await page.locator('#modal .row', { hasText: '真实' }).click()
  await page.getByText('信任此主机并连接').click()
  await page.getByRole('button', { name: '新建 tmux 会话' }).click()
  await page.fill('#tmux-name', '构建')
  await page.keyboard.press('Enter')
  await shows('[构建]')
  // The typed line contains the sum and only the shell's answer contains 42, so `还在42` proves that
  // the command has run.
  await page.keyboard.type('echo 还在$((6*7)); cat -v\n') // it shows all that is typed from here on
  await shows('还在42')
  await page.click('#terminal-tabs button', { button: 'right' })
  await page.getByLabel('保持连接').check()
  const kept = () => page.evaluate('JSON.parse(Native.sshSessions())[0].keepConnection')
  await expect.poll(kept, patiently).toBe(true)

  // tmux has asked the first emulator what it is. The second must not answer again.
  await page.reload()
  await shows('还在42')
  await page.click('#terminal-keyboard')
  await page.keyboard.type('[end]')
  await shows('[end]')
  // Only white space may stand between the two. A second answer from the emulator would have been
  // typed into `cat -v` and be visible here.
  assert.match(await page.locator('.xterm-rows').innerText(), /还在42\s*\[end\]/)
  // The status must pass through reconnecting before it counts as connected. Waiting for the
  // latter alone could be satisfied by the state before the cut.
  sshd.cut()
  await page.locator('#terminal-status', { hasText: '正在重连' }).waitFor()
  await page.locator('#terminal-status', { hasText: '已连接' }).waitFor()
  await shows('[end]')

  // The shell of this computer is real too, in a folder that goes with the process.
  const own = await connect(page, 'this-computer')
  // Prepares three checks: a file to read back, a link that leads out of the home folder, and a
  // variable that the shell must not have inherited. `[]` appears only if it is empty, since the
  // typed line has the name between the brackets.
  await type(page, own, 'echo $((6*7)) >answer; ln -s / out; echo "[$VANTLE_HOME]"\n')
  await expect.poll(() => snapshot(page, own), patiently).toContain('[]')
  const files = (action: string, path: string) =>
    call(page, 'sshFiles', 'this-computer', JSON.stringify({ action, path }))
  const { path: folder = '' } = await files('list', '.')
  assert.equal((await files('read', 'answer')).text, '42\n')
  await expect(files('read', 'out/etc/passwd')).rejects.toThrow('临时主目录')

  // `app` is replaced below, but the old port, address and output are still needed.
  const old = app
  await app.stop()
  assert.isFalse(fs.existsSync(folder))
  await expect(call(page, 'profiles', 'list', '{}')).rejects.toThrow(/BridgeClosed|BridgeTimeout/)
  const written = fs.readdirSync(home).map(name => join(home, name))
  // The mask leaves the permission bits: only the owner may read and write.
  for (const file of written) assert.equal(fs.statSync(file).mode & 0o777, 0o600, file)
  const all = written.map(file => fs.readFileSync(file, 'utf8')).join() + old.said()
  // One line of the key is looked for, because JSON writes line breaks as `\n` and the whole key
  // would never be found, sealed or not. The output of the process is searched as well.
  assert.notInclude(all, sshd.form.privateKey.split('\n')[3]!)
  assert.notInclude(fs.readFileSync(join(home, 'servers.json'), 'utf8'), 'this-computer')

  // The same port, so that the old address reaches the new process. Each start makes a new key,
  // and the old one must be turned away.
  app = await npmStart(home, old.port)
  await page.goto(old.desktop)
  await page.getByText('请打开启动时显示的完整地址').waitFor()
  assert.equal(await page.locator('#input').count(), 0)
  await page.goto(app.desktop)
  await page.locator('#input').waitFor({ state: 'attached' })
  // The id was given before the restart, so this also shows that the stored profile and its sealed
  // key still work.
  expect(await call(page, 'sshTmux', id, 'list', '')).toMatchObject({ sessions: [{ name: '构建' }] })
})

test('a newcomer without any server gets to an answer and to a terminal, and a deleted server leaves nothing', async () => {
  const data = fs.mkdtempSync(join(tmpdir(), 'vantle-data-'))
  fs.writeFileSync(join(data, 'active-server.json'), '"practice"') // what a look at the practice servers has left
  const sshd = await startOpenSsh({ config: ['AcceptEnv LANG'] })
  let own = await npmStart(data, undefined, 'desktop')
  // `own` is read at the end of the test, so this stops whichever process was started last.
  onTestFinished(async () => {
    await Promise.all([own.stop(), sshd.stop()])
    fs.rmSync(data, { recursive: true })
  })
  const page = await open(own.desktop)
  async function pair(): Promise<void> {
    await page.getByRole('button', { name: '连接服务器' }).first().click()
    await page.keyboard.type(app.browser)
    await page.fill('#pair-code', '123456')
    await page.keyboard.press('Enter')
    // The address typed first lacks `vantle-api`, so the first try has to end in this hint. The
    // second address succeeds.
    await page.getByText('通常以 /vantle-api 结尾').waitFor()
    await page.fill('#pair-server', `${app.browser}vantle-api`)
    await page.keyboard.press('Enter')
    await page.locator('#recent-sessions .row-button').first().waitFor()
  }
  async function send(text: string): Promise<void> {
    await page.fill('#input', text)
    await page.click('#send')
  }
  // `[^]*` also spans line breaks, so the end of the answer may stand anywhere below its
  // beginning.
  const answer = (text: string) =>
    page.locator('#messages', { hasText: new RegExp(`收到：${text}[^]*已完成`) }).waitFor()
  // Enter only toggles. `on` is the state to wait for, not a command, so calls must alternate,
  // beginning with false.
  async function switchConnector(on: boolean): Promise<void> {
    app.pressEnter()
    const answers = () => fetch(`${app.browser}vantle-api/health`).then(Boolean, () => false)
    await expect.poll(answers, patiently).toBe(on)
  }

  await page.click('#nav-chat')
  await page.click('#menu')
  await page.click('#sidebar-groups')
  await page.getByText('暂无匹配群聊').waitFor()
  await page.locator('#group-sidebar').getByTitle('关闭').click()
  await page.click('#nav-home')
  await pair()
  await page.click('#home-new')
  await choose(page, '#home-session-agent', 'Codex')
  await page.click('#home-session-next')
  await choose(page, '#home-session-project', 'acme-web')
  await page.click('#home-project-next')
  await page.click('#create-session')
  await send('你好')
  await answer('你好')

  await switchConnector(false)
  await send('没寄出的话')
  await page.locator('#message-list', { hasText: '没寄出的话' }).waitFor()
  await page.click('#nav-server')
  await page.click('.server-menu')
  await page.locator('#server-delete').press('Enter')
  await page.locator('#confirm-delete-server').press('Enter')
  await page.getByText('暂无服务器').waitFor()
  await switchConnector(true)
  await page.click('#nav-home')
  await pair()
  await page.locator('#recent-sessions .row-button', { hasText: '你好' }).click()
  await send('第二句')
  await answer('第二句')
  // The same session is open again through a new pairing. The message left unsent at the deleted
  // server must neither show up nor be sent.
  assert.notInclude(await page.locator('#message-list').innerText(), '没寄出的话')

  await page.click('#nav-server')
  await page.click('#server-add')
  const { host, port, username, privateKey } = sshd.form
  for (const [field, text] of Object.entries({ name: '真实', host, port, user: username })) {
    await page.fill(`#profile-${field}`, String(text))
  }
  await choose(page, '#profile-auth', '私钥')
  await page.fill('#profile-key', privateKey)
  await page.click('#profile-save')
  await page.locator('.server-card', { hasText: '真实' }).waitFor()
  await page.click('#nav-terminal')
  await page.click('#terminal-new')
  await page.locator('#modal .row', { hasText: '真实' }).click()
  await page.getByText('信任此主机并连接').click()
  await page.locator('#terminal-status', { hasText: '已连接' }).waitFor()
  await page.keyboard.type('echo 得$((6*7))\n')
  await page.locator('.xterm-rows', { hasText: '得42' }).waitFor()

  // One process has the data. Killed, it leaves them to the next.
  await expect(npmStart(data)).rejects.toThrow(`端口是 ${own.port + 1}`)
  // SIGKILL leaves the process no chance to tidy up, so the next start has to cope with whatever
  // lies in the folder.
  await own.stop('SIGKILL')
  own = await npmStart(data, own.port)
  await page.goto(own.desktop)
  await page.click('#nav-server')
  for (const name of ['真实', '练习服务器']) await page.locator('.server-card', { hasText: name }).waitFor()
})
