import { afterEach, assert, expect, onTestFinished, test, vi } from 'vitest'
import { corePage, patiently } from '../../practice/harness/core-page'
import { startHost } from '../../practice/host'
import { madeUpMachine } from '../../practice/machine/machine'
import { memoryPlatform, withMadeUpMachines } from '../../practice/machine/platform'
import { profileOf, type ServerSeed } from '../../practice/machine/seed'
import { bareServer, windowsServer } from '../../practice/machine/seeds'
import type { ProfileForm, ServerProfile } from '../../src/shell/bridge'
import { createCore } from './core'
import { Failure, lineFailure } from './failure'
import { isQuiet } from './notice-settings'
import type { Platform } from './platform'

afterEach(() => void vi.useRealTimers())

/** A core whose servers are stored as the user's own are, so that it can be started again. */
function startCore(...seeds: ServerSeed[]) {
  const machines = seeds.map(seed => madeUpMachine(seed, options => startHost({ sessions: [], ...options })))
  for (const { setup } of machines) setup.lifelike = false
  const platform = { ...withMadeUpMachines(memoryPlatform(), machines), seal: String, unseal: String }
  platform.write(
    'servers',
    seeds.map(seed => ({ ...profileOf(seed), practice: false })),
  )
  const start = () => {
    const core = createCore(platform, {
      info: { version: '', connectorVersion: '' },
      openData() {},
      quit() {},
    })
    onTestFinished(core.close)
    return core
  }
  const core = start()
  return { core, page: corePage(core), machine: machines[0]!, platform, start }
}

test('a save keeps of trust, token and credentials only what still belongs to the address', async () => {
  const cases: [Partial<ProfileForm>, trusted: boolean, Partial<ServerProfile>][] = [
    [{ name: '改名' }, true, { paired: true, hasPassword: true }],
    [{ username: 'other' }, true, { paired: true }],
    [{ host: 'other.invalid' }, false, { paired: false }],
    [{ port: 2222 }, false, { paired: false }],
    [{ agentPort: 9 }, true, { paired: false }],
    [{ apiUrl: 'https://a.invalid/api//' }, true, { paired: false, apiUrl: 'https://a.invalid/api' }],
    [{ clearCredentials: true }, true, { paired: true, hasPassword: false }],
  ]
  for (const [change, trusted, expected] of cases) {
    const { page } = startCore({ id: 'a' })
    await page.save({ id: 'a', ...change })
    const [profile] = (await page.call('profiles', 'list', {})).profiles
    assert.deepInclude(profile, expected, JSON.stringify(change))
    assert.equal(profile?.fingerprint !== '', trusted, JSON.stringify(change))
    assert.equal(page.get('settings').paired, profile?.paired, 'the getter is new before the reply is there')
  }
})

test('bad input is refused and changes nothing', async () => {
  const { page } = startCore({ id: 'a' })
  const before = await page.call('profiles', 'list', {})
  const changes: object[] = [
    ...[{ id: 'nobody' }, { name: ' ' }, { host: '-oProxyCommand=x' }, { port: '22' }, { agentPort: 70_000 }],
    ...[
      { host: '127.0.0.1:22' },
      { wslDistribution: 'x & calc' },
      { apiUrl: 'file:///etc' },
      { apiUrl: 'https://me:secret@a.invalid' },
    ],
    { auth: 'key', privateKey: 'ssh-rsa AAAA' },
  ]
  for (const change of changes) await expect(page.save({ id: 'a', ...change })).rejects.toThrow('请')
  await expect(page.call('profiles', 'toString' as never, {})).rejects.toThrow('操作无效')
  await expect(page.call('profiles', 'pair', { id: 'a', code: '0' })).rejects.toThrow('配对码不正确')
  await expect(page.call('renameRemote', 'a', 'sessions', '..', '名')).rejects.toThrow('编号无效')
  assert.deepEqual(await page.call('profiles', 'list', {}), before)
})

test('a probe and a diagnosis tell what is the matter with a server', async () => {
  const cases: [Partial<ServerSeed>, probe: string, agentChecks: string][] = [
    [{ connector: { sessions: [{ id: 's1' }] } }, 'reachable online s1', 'passed passed'],
    [{ reachable: false }, 'unreachable offline', 'timeout dependency'],
    [{ paired: false }, 'reachable unpaired', 'passed pairing'],
    [{ profile: { secrets: { password: 'x', token: 'revoked' } } }, 'reachable unpaired', 'passed http-401'],
    [{ trusted: false }, 'reachable unknown', 'host-key dependency'],
    [{ profile: { secrets: { token: 'x' } } }, 'reachable offline', 'credentials dependency'],
    [{ connector: null }, 'reachable unconfigured', 'unconfigured'],
  ]
  for (const [seed, probe, agentChecks] of cases) {
    const { page } = startCore({ id: 'a', ...seed })
    const { ssh, agent, sessions } = await page.call('serverProbe', 'a')
    const { checks } = await page.call('serverDiagnose', 'a', 'agent')
    assert.equal([ssh, agent, ...sessions.map(({ id }) => id)].join(' '), probe)
    assert.equal(checks.map(({ code, state }) => code ?? state).join(' '), agentChecks)
  }
})

test('a probe opens no connection of its own beside a login that answers', async () => {
  const { page, platform, machine } = startCore({ id: 'a' })
  const knock = vi.spyOn(platform, 'reach')
  const probe = async () => `${(await page.call('serverProbe', 'a')).ssh} ${knock.mock.calls.length}`
  assert.deepEqual([await probe(), await probe()], ['reachable 1', 'reachable 1'])
  machine.reachable = false
  assert.equal(await probe(), 'unreachable 2')
})

test('a refused login rests until the server is saved or the user asks, so that nobody is banned', async () => {
  const { page, platform } = startCore({ id: 'a', password: 'right' })
  const login = vi.spyOn(platform, 'login')
  const lookAround = () =>
    Promise.allSettled([
      page.call('serverProbe', 'a'),
      page.call('requestForProfile', 'a', 'GET', '/sessions', '{}'),
      page.call('remoteSetup', 'a', 'management-sync', {}),
    ])
  const causes = [
    () => page.save({ id: 'a', password: 'wrong' }),
    () => page.call('sshConnect', 'a', 80, 24),
    () => page.call('serverDiagnose', 'a', 'ssh-auth'),
    () => page.call('remoteSetup', 'a', 'detect', {}),
    () => page.call('portForward', 'a', 'save', { name: '服务', remoteHost: '::1', remotePort: 80 } as never),
  ]
  for (const cause of causes) {
    login.mockClear()
    await cause().catch(() => {})
    await lookAround()
    await lookAround()
    assert.lengthOf(login.mock.calls, 1, String(cause))
  }
  assert.include((await page.call('serverProbe', 'a')).navigationError, '已暂停自动重试')

  let refuse = () => {}
  login.mockImplementationOnce(
    () => new Promise((_, reject) => (refuse = () => reject(new Failure('', 'ssh-auth')))),
  )
  await page.save({ id: 'a', password: 'wrong' })
  const early = page.call('sshTmux', 'a', 'list', '')
  await page.save({ id: 'a', password: 'right' })
  assert.equal((await page.call('serverProbe', 'a')).agent, 'online')
  refuse()
  await expect(early).rejects.toMatchObject({ code: 'ssh-auth' })
})

/** What becomes of each login from now on. */
function loginsOn(platform: Platform): string[] {
  const { login } = platform
  const logins: string[] = []
  platform.login = async asked => {
    const number = logins.push('refused') - 1
    const made = await login(asked)
    logins[number] = 'open'
    void made.closed.then(() => (logins[number] = 'closed'))
    return made
  }
  return logins
}

test('beside a login that stands only the user takes another, and conversations go on whatever becomes of it', async () => {
  type Scene = ReturnType<typeof startCore> & { terminal: string }
  const close = ({ page, terminal }: Scene) => page.command('sshClose', terminal)
  const changePassword = ({ machine }: Scene) => void (machine.seed.password = 'new')
  const save =
    (form: Partial<ProfileForm>) =>
    ({ page }: Scene) =>
      page.save({ id: 'a', ...form })
  const cases: [steps: ((scene: Scene) => unknown)[], polled: string, asked: string][] = [
    [[close], 'open', 'closed open'],
    [[changePassword, close], 'open', 'open refused'],
    [[changePassword, close, save({ password: 'new' })], 'closed open', 'closed open'],
    [[changePassword, save({ password: 'new' })], 'open open', 'open open'],
    [[save({ password: 'wrong' })], 'open refused', 'open refused refused'],
    [[close, save({ name: '改名' })], 'open', 'closed open'],
    [[save({ username: 'other' })], 'closed open', 'closed open'],
    [[({ machine }) => machine.cut()], 'closed open', 'closed open'],
  ]
  for (const [steps, polled, asked] of cases) {
    const core = startCore({ id: 'a', password: 'old' })
    const { page, platform } = core
    const logins = loginsOn(platform)
    const poll = () => page.call('requestForProfile', 'a', 'GET', '/sessions', '{}')
    await poll()
    const { id: terminal } = await page.terminal('a')
    for (const step of steps) await step({ ...core, terminal })
    await Promise.all([poll(), page.call('serverProbe', 'a')])
    assert.equal(logins.join(' '), polled, steps.join())
    await page.call('sshTmux', 'a', 'list', '').catch(() => {})
    await poll()
    assert.equal(logins.join(' '), asked, steps.join())
  }
})

test('a login that waits for its user holds up no conversation, and one that may not forward is replaced', async () => {
  const { page, machine, platform } = startCore({ id: 'a' })
  const logins = loginsOn(platform)
  const poll = () => page.call('requestForProfile', 'a', 'GET', '/sessions', '{}')
  const { logIn } = machine
  machine.logIn = () => ({ ...logIn(), request: () => Promise.reject(lineFailure('forwarding')) })
  const terminal = await page.terminal('a')
  await expect(poll()).rejects.toThrow('不允许 SSH 端口转发')
  machine.logIn = logIn // an expired password has been changed
  terminal.type('exit\r')
  await expect.poll(() => terminal.info()?.state, patiently).toBe('disconnected')
  await poll()
  assert.deepEqual(logins, ['closed', 'open'])

  const { login } = platform
  let tap = () => {}
  platform.login = asked => new Promise(resolve => (tap = () => resolve(login(asked))))
  page.command('sshLogInAgain', 'a')
  const opening = page.terminal('a')
  await poll()
  assert.deepEqual(logins, ['closed', 'open'])
  tap()
  await opening
  assert.deepEqual(logins, ['closed', 'closed', 'open'])
})

test('after a reconnect and after the last terminal the next login is new, and cuts nothing that runs', async () => {
  const { core, page, machine, platform } = startCore({ id: 'a' })
  const logins = loginsOn(platform)
  const lookAround = () =>
    Promise.all([
      page.call('sshTmux', 'a', 'list', ''),
      page.call('sshFiles', 'a', { action: 'list', path: '.' }),
      page.call('requestForProfile', 'a', 'GET', '/sessions', '{}'),
    ])
  const first = await page.terminal('a')
  const forward = { id: '', name: '服务', remoteHost: '::1', remotePort: 80 }
  const [rule] = (await page.call('portForward', 'a', 'save', forward)).rules
  delete machine.setup.records.tools.codex
  const release = machine.setup.hold()
  const run = vi.spyOn(machine.setup, 'run')
  const install = (asking = page) => asking.call('remoteSetup', 'a', 'install', { tool: 'codex' })
  const installed = [install()]
  await lookAround()
  assert.deepEqual(logins, ['open'])

  for (const _button of ['pressed', 'pressed again']) page.command('sshLogInAgain', 'a')
  installed.push(install(corePage(core)))
  await lookAround()
  const second = await page.terminal('a')
  assert.deepEqual(logins, ['open', 'open'])
  page.command('sshClose', first.id)
  await page.call('portForward', 'a', 'delete', { id: rule!.id })
  assert.deepEqual(logins, ['open', 'open'])
  release()
  assert.isTrue((await Promise.all(installed)).every(({ ok }) => ok))
  assert.lengthOf(run.mock.calls, 1)
  assert.deepEqual(logins, ['closed', 'open'])

  second.type('exit\r')
  await expect.poll(() => second.info()?.state, patiently).toBe('disconnected')
  await lookAround()
  assert.deepEqual(logins, ['closed', 'closed', 'open'])
  await page.call('remoteSetup', 'a', 'deploy', { update: false, forceSsh: true })
  assert.deepEqual(logins, ['closed', 'closed', 'closed', 'open'])
})

test('a deletion that has stopped halfway says so, and where', async () => {
  const { page, machine } = startCore({ id: 'a' })
  const { files } = machine
  const { removeFolder } = files
  const root = await files.resolve('.')
  for (const name of ['g', 'g/inner']) await files.makeFolder(`${root}/${name}`)
  async function removeWithout(kept: string): Promise<unknown> {
    files.removeFolder = async path => {
      if (path === `${root}/${kept}`) throw new Failure('没有权限')
      return removeFolder(path)
    }
    return page.call('sshFiles', 'a', { action: 'delete', path: 'g', recursive: true })
  }
  await expect(removeWithout('g/inner')).rejects.toThrow(/^没有权限$/)
  await expect(removeWithout('g')).rejects.toThrow('删除不完整，停在 g：没有权限')
})

test('folders without end are not copied, and are given up with the page', async () => {
  const { page, machine } = startCore({ id: 'a' })
  const inner = [{ name: 'g', kind: 'folder' as const, size: 0, mode: 0o755 }]
  const copy = (path: string) => page.call('sshFiles', 'a', { action: 'copy', path, target: 'copy' })
  await page.call('sshFiles', 'a', { action: 'mkdir', path: 'g' })
  machine.files.list = async () => inner
  await expect(copy('g')).rejects.toThrow('层次过深')

  let answer = () => {}
  const list = vi.fn(() => new Promise<typeof inner>(resolve => (answer = () => resolve(inner))))
  machine.files.list = list
  void copy('g')
  await vi.waitUntil(() => list.mock.calls.length)
  page.leave()
  answer()
  await new Promise(setImmediate)
  expect(list).toHaveBeenCalledOnce()
})

test('a bare host is trusted, gets its tools and a connector, and the page never sees the token', async () => {
  const { page, machine } = startCore(bareServer)
  const run = (action: 'install' | 'deploy', body: object) => page.call('remoteSetup', 'bare', action, body)
  const { needsTrust, fingerprint = '' } = await run('install', { tool: 'python' })
  assert.isTrue(needsTrust)
  await page.call('sshTrust', 'bare', fingerprint)

  const { run: own } = machine.setup
  const begun: unknown[] = []
  machine.setup.run = async (action, body, progress) => {
    if ('tool' in body) begun.push(body.tool)
    return 'tool' in body && body.tool === 'tmux'
      ? { ok: false, error: '没有软件源' }
      : own(action, body, progress)
  }
  const install = () => run('install', { tools: ['codex', 'tmux', 'python'] })
  const [installed] = await Promise.all([install(), install()]) // as after a reload
  assert.deepEqual(begun, ['python', 'tmux', 'codex'])
  assert.deepInclude(installed, { ok: false, error: '没有软件源' })
  assert.deepEqual(
    installed.toolResults?.map(({ tool, ok }) => `${tool} ${ok}`),
    ['python true', 'tmux false', 'codex true'],
  )
  assert.isTrue(installed.tools?.codex?.installed)

  const { profiles } = await run('deploy', { update: true })
  assert.deepInclude(profiles?.profiles[0], { paired: true, apiUrl: 'ssh://127.0.0.1:18866' })
  assert.equal((await page.call('serverProbe', 'bare')).agent, 'online')
  assert.notInclude(JSON.stringify(page.heard), '"token"')
  assert.deepEqual(
    page.get('globalServerTasks').map(({ status }) => status),
    ['needsTrust', 'failed', 'failed', 'completed'],
  )

  machine.setup.run = async () => {
    throw new TypeError('unforeseen words')
  }
  await expect(run('deploy', { update: true })).rejects.toThrow(/^操作未能完成，请重试$/)
  assert.notInclude(JSON.stringify(page.heard), 'unforeseen')
})

test('every task row comes to an end: by its receipt, a lost line or a new start', async () => {
  const { page, machine, start } = startCore(windowsServer)
  const states = (of = page) =>
    of
      .get('globalServerTasks')
      .map(({ status }) => status)
      .join(' ')
  const sync = () => page.call('remoteSetup', 'windows', 'management-sync', {})
  assert.isTrue((await page.call('remoteSetup', 'windows', 'deploy', { update: true })).pending)
  await sync()
  await page.call('clearGlobalServerTasks')
  assert.equal(states(), 'remotePending')
  machine.setup.endUpdate('failed')
  await sync()
  assert.equal(states(), 'failed')

  machine.setup.hold()
  const cutOff = page.call('remoteSetup', 'windows', 'deploy', { update: true, forceSsh: true })
  await expect
    .poll(() => page.get('remoteSetupProgress'), patiently)
    .toMatchObject({ windows: { percent: 25 } })
  machine.cut()
  await expect(cutOff).rejects.toThrow('中断')
  void page.call('remoteSetup', 'windows', 'detect', {}).catch(() => {})
  await expect.poll(states, patiently).toBe('failed interrupted running')
  assert.equal(states(corePage(start())), 'failed interrupted interrupted')
})

test('a kept terminal tries ever more slowly, gives up at a changed host key, and feeds each page', async () => {
  vi.useFakeTimers()
  const { core, page, machine } = startCore({ id: 'a' })
  const terminal = await page.terminal('a')
  const slow = corePage(core)
  slow.state.behind = true
  const copy = slow.follow(terminal.id)
  await vi.advanceTimersByTimeAsync(1_000)
  assert.isNotEmpty(terminal.text())
  assert.isEmpty(copy.text())
  slow.state.behind = false
  await vi.advanceTimersByTimeAsync(20)
  assert.equal(copy.text(), terminal.text())

  await page.call('sshKeepConnection', terminal.id, true)
  machine.reachable = false
  machine.cut()
  await vi.advanceTimersByTimeAsync(62_000) // the sixth try was at 61 s
  Object.assign(machine, { reachable: true, hostKey: 'SHA256:another' })
  await vi.advanceTimersByTimeAsync(28_000)
  assert.equal(terminal.info()?.state, 'reconnecting')
  await vi.advanceTimersByTimeAsync(1_000)
  assert.deepInclude(terminal.info(), { state: 'disconnected', error: '请先连接 SSH 并确认服务器指纹' })
})

test('a terminal opens also where the standing login turns out to be dead', async () => {
  const { page, machine } = startCore({ id: 'a' })
  await page.call('sshTmux', 'a', 'list', '')
  const { terminal } = machine
  const { shell } = terminal
  terminal.shell = () => {
    terminal.shell = shell
    machine.cut()
    return new Promise(() => {})
  }
  assert.equal((await page.terminal('a')).info()?.state, 'connected')
})

test('a temporary forward ends, a foreground one rests without a page, and lasting ones come back', async () => {
  vi.useFakeTimers()
  const { core, page, machine, start } = startCore({ id: 'a' })
  const open = new Set<number>()
  machine.listen = async port => ({ port, close: open.add(port).delete.bind(open, port) })
  const form = (localPort: number, background = true) => ({
    name: '服务',
    remoteHost: '::1',
    remotePort: 80,
    localPort,
    background,
  })
  await page.call('portForward', 'a', 'save', form(1))
  await page.call('portForward', 'a', 'save', form(2, false))
  await page.call('portForward', 'a', 'temporary', form(3))
  const { createdId } = await page.call('portForward', 'a', 'temporary', form(4))
  await page.call('portForward', 'a', 'promote', { id: createdId })
  assert.sameMembers([...open], [1, 2, 3, 4])

  page.leave()
  await vi.advanceTimersByTimeAsync(11 * 60_000)
  assert.sameMembers([...open], [1, 4])
  const states = async (of = core) =>
    (await corePage(of).call('portForward', 'a', 'list', {})).rules.map(({ state }) => state)
  assert.equal((await states())[2], 'expired')

  core.close()
  const again = start()
  await vi.advanceTimersByTimeAsync(0)
  assert.sameMembers([...open], [1, 4])
  assert.lengthOf(await states(again), 3)
})

test('news of a session is told once, by the switches, and only while nobody looks', async () => {
  vi.useFakeTimers()
  const sessions = [{ id: 's1', title: '修复登录', completion_seq: 5 }]
  const { core, page, machine } = startCore({ id: 'a', name: '甲', connector: { sessions } })
  const otherTab = corePage(core)
  async function toldAfter(change: object) {
    page.heard.length = otherTab.heard.length = 0
    machine.connector?.change('s1', change)
    await vi.advanceTimersByTimeAsync(8_000)
    const notices = [...page.heard, ...otherTab.heard].flatMap(message =>
      'notice' in message ? message.notice : [],
    )
    return notices.map(({ kind, body }) => `${kind} ${body}`)
  }
  core.block('monitor', [true])
  assert.isEmpty(await toldAfter({}), 'the first read only sets the marks')
  assert.deepEqual(await toldAfter({ completion_seq: 9 }), ['complete 修复登录 · 甲'])
  assert.deepEqual(await toldAfter({ completion_seq: 12, status: 'failed' }), ['failure 修复登录 · 甲'])
  machine.connector?.session('s1').requests.push({ key: 'k', method: 'm', payload: {} } as never)
  assert.deepEqual(await toldAfter({}), ['attention 修复登录 · 甲'])

  otherTab.command('focusChanged', true)
  assert.isEmpty(await toldAfter({ completion_seq: 20, status: 'completed' }))
  otherTab.leave()
  assert.isEmpty(await toldAfter({}))
  core.block('notificationOption', ['complete', false])
  assert.isEmpty(await toldAfter({ completion_seq: 30 }))
})

test('quiet hours may pass midnight', () => {
  const cases: [start: string, end: string, hour: number, quiet: boolean][] = [
    ['23:00', '08:00', 23, true],
    ['23:00', '08:00', 7, true],
    ['23:00', '08:00', 8, false],
    ['12:00', '14:00', 13, true],
    ['12:00', '14:00', 23, false],
  ]
  for (const [quietStart, quietEnd, hour, quiet] of cases) {
    assert.equal(isQuiet({ quietEnabled: true, quietStart, quietEnd }, new Date(2026, 0, 1, hour)), quiet)
  }
})
