/*
 * Drives the core on the real platform against OpenSSH servers, small HTTP servers and a scripted
 * ssh2 server, and checks what its page gets to see. `onOpenSsh` supplies a server with a saved
 * and trusted profile. A test then calls actions through `page`, disturbs the server or its start
 * files, and polls until a text or a state appears. Helpers that start something register its
 * clean-up with `onTestFinished`, so they have to be called while a test runs. Expected words are
 * parts of the Chinese messages, so rewording one of those can break a test here.
 */
import { execFileSync, spawn } from 'node:child_process'
import dns from 'node:dns'
import { EventEmitter, once } from 'node:events'
import * as fs from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import {
  type AddressInfo,
  getDefaultAutoSelectFamilyAttemptTimeout,
  isIP,
  setDefaultAutoSelectFamilyAttemptTimeout,
} from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import ssh2 from 'ssh2'
import { afterEach, assert, expect, onTestFinished, test, vi } from 'vitest'
import { corePage, patiently } from '../../practice/harness/core-page'
import { freePorts, type SshdOptions, startOpenSsh, throwawayKey } from '../../practice/harness/node/openssh'
import { findProgram, findPython } from '../../scripts/programs'
import type { ProfileForm, SshChannelInfo, SshFileRequest, TmuxList } from '../../src/shell/bridge'
import { attachCommand } from '../../src/terminal/connect/tmux-targets'
import { createCore } from '../core/core'
import { resetModes } from '../core/families/terminals'
import { keptOutput } from '../core/output'
import { desktopApp } from './app'
import { foldersOf } from './data-folder'
import { listen } from './network'
import { nodePlatform } from './platform'
import { logIn } from './ssh'

// Also after a test that failed halfway, so that no later one runs on a stopped clock.
afterEach(() => void vi.useRealTimers())

/** The real core on the real platform, with a data folder of its own. */
function startCore() {
  const folders = foldersOf('', fs.mkdtempSync(join(tmpdir(), 'vantle-data-')))
  const core = createCore(nodePlatform(folders), desktopApp(folders, '1', '1'))
  // The core is closed before its folder goes, so that it has nothing left to write there.
  onTestFinished(() => {
    core.close()
    fs.rmSync(folders.data, { recursive: true })
  })
  // All that the core has stored or logged, as text. Tests search it for secrets that must not be
  // there.
  const written = () =>
    fs.readdirSync(folders.data).map(name => fs.readFileSync(join(folders.data, name), 'utf8'))
  return { core, page: corePage(core), written }
}

type Sshd = Awaited<ReturnType<typeof startOpenSsh>>

/**
 * The fingerprint is trusted here, since a login to an unknown host key stops before any
 * credential is sent.
 */
async function onOpenSsh(options?: SshdOptions) {
  const sshd = await startOpenSsh(options)
  onTestFinished(sshd.stop)
  const { core, page } = startCore()
  const id = await page.save(sshd.form)
  await page.trust(id)
  return { sshd, core, page, id }
}

/**
 * For tests that call `logIn` themselves, without a core or a saved profile.
 */
const loginOf = ({ form }: Sshd) => ({
  ...form,
  ...({ system: 'linux', wslDistribution: '' } as const),
  credentials: { privateKey: form.privateKey, passphrase: '' },
  // Any host key will do, so these tests say nothing about fingerprints.
  trusts: () => true,
})

async function serve(answer: RequestListener): Promise<number> {
  // Port 0 lets the system pick a free one, so tests can run side by side.
  const server = createServer(answer).listen(0, '127.0.0.1')
  // `close` alone would wait for connections that are kept alive.
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, 'listening')
  return (server.address() as AddressInfo).port
}

test('all that a server lets ssh do works at the same time, and the rest says why', async () => {
  // What each kind of work says when it succeeds. A case below names only the kinds that differ.
  const works = { terminals: '好', tmux: '好', files: '好', tools: '好' }
  const cases: [SshdOptions, Partial<typeof works>, bashrc?: string][] = [
    [{}, {}],
    [{ config: ['MaxSessions 1'] }, {}],
    [{ config: ['PermitTTY no'] }, { terminals: 'PermitTTY' }],
    [{ config: ['MaxSessions 10'] }, { files: '先输出了文字' }, 'echo 欢迎光临'],
    [
      { config: ['ForceCommand echo 维护中; exit 1'] },
      { terminals: '维护中', tmux: '只显示“维护中”', files: '先输出了文字', tools: '维护中' },
    ],
  ]
  // Each case has a server and a core of its own, so they can run at once.
  await Promise.all(
    cases.map(async ([options, expected, bashrc]) => {
      const { sshd, page, id } = await onOpenSsh(options)
      if (bashrc) fs.writeFileSync(join(sshd.home, '.bashrc'), bashrc)
      async function terminal(): Promise<string> {
        const shell = await page.terminal(id)
        // The terminal echoes what is typed. Only a shell that ran the line can show 42.
        shell.type('echo $((6*7))\n')
        // Ends with 42, or with whatever text a terminal shows once it is no longer connected.
        await expect
          .poll(
            () => /42/.test(shell.text()) || (shell.info()?.state !== 'connected' && shell.text()),
            patiently,
          )
          .toBeTruthy()
        return /42/.test(shell.text()) ? '好' : shell.text()
      }
      // A refusal becomes its message, so one kind of work that fails doesn't keep the others from
      // being checked.
      const said = (work: Promise<unknown>) => work.then(String, error => error.message)
      // The second terminal starts while the first is still open. Under `MaxSessions 1` it
      // therefore needs another connection, and so does the work after it.
      const found = {
        terminals: await said(terminal().then(terminal)),
        tmux: await said(page.call('sshTmux', id, 'list', '').then(() => '好')),
        files: await said(page.call('sshFiles', id, { action: 'list', path: '.' }).then(() => '好')),
        tools: await said(page.call('remoteSetup', id, 'performance', {}).then(({ error }) => error ?? '好')),
      }
      // The later spread wins: `{ terminals: 'PermitTTY' }` replaces the first 好 and leaves the
      // other three.
      for (const [name, words] of Object.entries({ ...works, ...expected })) {
        assert.include(found[name as keyof typeof works], words, JSON.stringify([options, name]))
      }
      assert.isEmpty(page.get('sshSessions').filter(({ error }) => error))
    }),
  )
})

/** A port of 127.0.0.1 that leaves a connection without any answer, until it is `opened`. */
async function silentPort() {
  // The script listens with no backlog and fills the queue with four connections of its own, so
  // that further ones get no answer. `input()` holds it there until a line arrives. From then on
  // it accepts whatever comes.
  const silent = spawn(findPython()!, [
    '-c',
    `if 1:
      import socket
      server = socket.create_server(('127.0.0.1', 0), backlog=0)
      crowd = [socket.socket() for _ in range(4)]
      for guest in crowd:
        guest.setblocking(False)
        guest.connect_ex(server.getsockname())
      print(server.getsockname()[1], flush=True)
      input()
      while True: server.accept()`,
  ])
  onTestFinished(() => void silent.kill())
  // `once` gives a list with one buffer. `Number` reads it through its text and ignores the line
  // break after the port.
  return { port: Number(await once(silent.stdout, 'data')), opened: () => silent.stdin.write('\n') }
}

/** Every name has these addresses. */
function resolveTo(addresses: string[], asked = () => {}): void {
  const lookUp = (_name: string, _options: object, found: (error: null, all: object[]) => void) => {
    found(
      null,
      addresses.map(address => ({ address, family: isIP(address) })),
    )
    // Called after the answer, so that a test can act once the addresses are known.
    asked()
  }
  const lookup = vi.spyOn(dns, 'lookup').mockImplementation(lookUp as typeof dns.lookup)
  onTestFinished(() => lookup.mockRestore())
}

test('a far server has time to answer, also where its name has a second address', async () => {
  const { page } = startCore()
  // It has no room for a connection at first, so that the system knocks again after a second.
  const { port, opened } = await silentPort()
  resolveTo(['127.0.0.1', '::1'], () => void setImmediate(opened))
  const id = await page.save({ host: 'far.invalid', port })
  const { checks } = await page.call('serverDiagnose', id, 'ssh-address')
  assert.deepInclude(checks[0], { state: 'passed' })
})

test('a dead address of a server is waited for once, not at each connection', async () => {
  const { page } = startCore()
  const { port } = await silentPort()
  const second = process.platform === 'darwin' ? '::1' : '127.0.0.2' // each system has but one of them for sure
  // On the same port as the silent one, but at the other address. For `ssh-address` it is enough
  // that it accepts a connection, while `agent` also gets a reply over HTTP.
  const server = createServer((_, response) => response.setHeader('Connection', 'close').end('{}'))
  await once(server.listen(port, second), 'listening')
  onTestFinished(() => void server.close())
  // The dead address comes first, so a connection that knows nothing yet starts with it.
  resolveTo(['127.0.0.1', second])
  const id = await page.save({ host: 'half.invalid', port, apiUrl: `http://half.invalid:${port}` })
  // This wait holds for the whole process, so it is put back afterwards.
  const usual = getDefaultAutoSelectFamilyAttemptTimeout()
  onTestFinished(() => setDefaultAutoSelectFamilyAttemptTimeout(usual))
  // With 50 ms, the first round soon moves on to the second address. With 60 seconds, the next
  // round can pass in time only if the dead address is no longer waited for first.
  for (const wait of [50, 60_000]) {
    setDefaultAutoSelectFamilyAttemptTimeout(wait)
    // One stage connects for SSH, the other for HTTP, so both ways of connecting are covered.
    for (const stage of ['ssh-address', 'agent'] as const) {
      const { checks } = await page.call('serverDiagnose', id, stage)
      assert.deepInclude(checks[0], { state: 'passed' }, `${stage}, ${wait} ms for each address`)
    }
  }
})

test('a login that only waits is given up after a minute', async () => {
  async function logInWith(...config: string[]) {
    const sshd = await startOpenSsh({ config: ['MaxSessions 10', ...config] })
    onTestFinished(sshd.stop)
    const machine = await logIn(loginOf(sshd))
    onTestFinished(machine.close)
    return { machine, home: sshd.home }
  }
  // The server runs this in place of whatever is asked for, so each channel opens and then stays
  // silent.
  const { machine } = await logInWith('ForceCommand sleep 5')
  const { machine: asking, home } = await logInWith()
  // Each run adds one line break to `runs`, then waits for an answer that nobody gives.
  fs.writeFileSync(join(home, '.bashrc'), 'echo >>"$HOME/runs"; read -r answer')
  // Only these two are replaced. The servers and the network go on in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The expectation is attached before the clock moves, so the rejection finds a handler.
  const files = expect(asking.files.resolve('.')).rejects.toThrow('SFTP 没有响应')
  // One byte a run: a size of 2 means that the start file has been run twice, and that the clock
  // may move on.
  await expect
    .poll(() => fs.existsSync(join(home, 'runs')) && fs.statSync(join(home, 'runs')).size, patiently)
    .toBe(2)
  // A command, a setup script and SFTP, all on the login that only sleeps.
  const asked = [machine.tmuxSessions(), machine.setup('detect', {}, () => {}), machine.files.resolve('.')]
  const refused = Promise.all(asked.map(work => expect(work).rejects.toThrow('不运行命令')))
  // Three pieces of work here and the SFTP start above make four waiting timers. Moving the clock
  // sooner would miss those that are not yet set.
  await expect.poll(vi.getTimerCount, patiently).toBe(asked.length + 1)
  // The same length as `patience`.
  vi.advanceTimersByTime(60_000)
  await Promise.all([refused, files])
})

test('a shell speaks Chinese, follows the window, outlives a flood and says when it has ended', async () => {
  const { sshd, page, id } = await onOpenSsh({ config: ['AcceptEnv LANG'] })
  // What the profile has stored must be the server's real fingerprint, not just some value that
  // was accepted.
  assert.equal((await page.call('profiles', 'list', {})).profiles[0]?.fingerprint, sshd.fingerprint())
  const shell = await page.terminal(id)
  page.command('sshResize', shell.id, 77, 21)
  shell.type('stty size; echo $LANG $TERM\n')
  // `stty size` prints rows before columns, so a window of 77 by 21 reads 21 77.
  await expect.poll(shell.text, patiently).toMatch(/21 77\s+C.UTF-8 xterm-256color/)
  assert.isAtLeast((await page.call('sshLatency', shell.id)).ms, 0)

  // 17 bytes a line in UTF-8, so about 2.5 MB in all. Its characters take three or four bytes, and
  // packets may end in the middle of one.
  shell.type('yes 汉字😀汉字 | head -n 150000; echo 完$((6*7))\n')
  await expect.poll(shell.text, patiently).toContain('完42')
  // More than four times the kept amount has come through, yet the text that is held stays within
  // the limit.
  assert.isAbove(shell.output.count, 4 * keptOutput)
  assert.isAtMost(shell.text().length, keptOutput)
  // This character would show that one cut in two by a packet was decoded in halves.
  assert.notInclude(JSON.stringify(page.heard), '\ufffd')

  // Even a kept terminal must not come back after `exit`: the shell ended by itself, and the
  // network did not break.
  await page.call('sshKeepConnection', shell.id, true)
  shell.type('exit\n')
  await expect.poll(() => shell.info()?.state, patiently).toBe('disconnected')
  assert.isUndefined(shell.info()?.error)
})

test('when the network breaks, a kept terminal comes back into its tmux, and another says that it is lost', async () => {
  const { sshd, page, id } = await onOpenSsh()
  const names = (list: unknown) => (list as TmuxList).sessions.map(({ name }) => name)
  // No tmux server runs yet. That has to read as an empty list and not as an error.
  assert.deepEqual(await page.call('sshTmux', id, 'list', ''), { installed: true, sessions: [] })
  // Both lose the same server, but only the first is bound to a session and kept.
  const [kept, plain] = [await page.terminal(id), await page.terminal(id)]
  page.command('sshBindTmux', kept.id, '构建')
  await page.call('sshKeepConnection', kept.id, true)
  // 构建 is the beginning of 构建长, and `a b` has a space: both matter for the stops below. `cat`
  // keeps the last session open.
  kept.type(`tmux new -s 构建长 -d; tmux new -s 'a b' -d; tmux -u new -s 构建 'echo 还在$((6*7)); cat'\n`)
  await expect.poll(kept.text, patiently).toContain('还在42')

  // Marks the place in the output, so that the 42 from before the cut can't pass for the new one.
  const before = kept.output.count
  sshd.cut()
  await expect.poll(plain.info, patiently).toMatchObject({ state: 'disconnected', error: 'SSH 连接已中断' })
  // Until the cut arrives, tmux may draw its screen once more: only what follows the reset is the new connection's.
  await expect.poll(() => kept.text(before).split(resetModes)[1] ?? '', patiently).toContain('还在42')
  assert.equal(kept.info()?.state, 'connected')

  const stop = async (name: string) => names(await page.call('sshTmux', id, 'stop', name))
  // tmux by itself would also take the beginning of a name. Here 构建长 has to survive.
  assert.sameMembers(await stop('构建'), ['a b', '构建长'])
  // 构建 is gone by now, so a second stop must not fall back on 构建长.
  assert.lengthOf(await stop('构建'), 2, 'a name is no beginning of one')
  assert.deepEqual(await stop('a b'), ['构建长'])
})

test('a tmux session is entered and ended by its name from any login shell, and in any tmux', async () => {
  // Enters a tmux session of its own unless the shell is in one already. Without that test it
  // would start itself again inside.
  const startFile = '[ "$TMUX" ] || exec tmux new -A -s own\n'
  // Refuses any call that has `=` or `mouse` in its words, and passes the others to the real tmux.
  const oldTmux = `#!/bin/sh
    case "$*" in *=*|*mouse*) echo 'unknown' >&2; exit 1; esac
    exec ${findProgram('tmux')} "$@"\n`
  // In turn: another shell, a login that is replaced by tmux, a start file that goes on after tmux
  // has ended, and a tmux that knows less.
  const hosts: [shell: string, prepare?: (home: string) => void][] = [
    ['fish'],
    ['bash', home => fs.appendFileSync(join(home, '.profile'), startFile)],
    [
      'bash',
      home =>
        fs.writeFileSync(join(home, '.bashrc'), `[ -z "$SSH_TTY" ] || ${startFile.replace('exec ', '')}`),
    ],
    [
      'bash',
      home => {
        // The mode given below counts only for a new file, so the old one has to go first.
        fs.rmSync(join(home, '../bin/tmux'))
        fs.writeFileSync(join(home, '../bin/tmux'), oldTmux, { mode: 0o755 })
      },
    ],
  ]
  // A quote, a space, an exclamation mark and Chinese: what a shell might take apart or replace.
  const name = "it's 构建!"
  async function enter([shell, prepare]: (typeof hosts)[number]): Promise<void> {
    const { sshd, page, id } = await onOpenSsh({ shell })
    prepare?.(sshd.home)
    const terminal = await page.terminal(id)
    await expect.poll(terminal.text, patiently).not.toBe('') // from here on, the shell's editor takes the keys
    terminal.type(`${attachCommand(name, { create: true })}\n`)
    // One line for each client, with the session that it is in. A single line with the name means
    // that the terminal moved there and left no second client.
    const shown = () => sshd.tmux('list-clients', '-F', '#{session_name}')
    await expect.poll(shown, patiently).toBe(`${name}\n`)
    const { sessions } = (await page.call('sshTmux', id, 'stop', name)) as TmuxList
    assert.notInclude(JSON.stringify(sessions), name)
    const typed = join(sshd.home, 'typed')
    // In raw mode Ctrl+C is a plain byte for `cat` to write down. Otherwise it would end `cat`.
    sshd.tmux('new', '-d', '-s', name, `stty raw; cat >${typed}`)
    // The shell opens the file when `cat` starts, so once it exists, `stty raw` is done.
    await expect.poll(() => fs.existsSync(typed), patiently).toBe(true)
    const { id: chosen } = (await page.call('sshConnectTmux', id, 100, 30, name, true)) as SshChannelInfo
    // Ctrl+C, two letters and Enter, as an agent's terminal might get them.
    page.command('sshInput', chosen, '\x03ls\r')
    // An exact match: keys that were typed to enter the session would show up here as well.
    await expect.poll(() => fs.readFileSync(typed, 'utf8'), patiently).toBe('\x03ls\r')
    assert.include(shown(), name)
  }
  await Promise.all(hosts.map(enter))
})

test('tmux is found where only the login shell looks, and nothing is typed into what a start file opens', async () => {
  const { sshd, page, id } = await onOpenSsh()
  const at = (path: string) => join(sshd.home, path)
  // The start file moves the sockets into the home folder, so the test has to name that one to
  // reach the same tmux server.
  const tmux = (...words: string[]) =>
    execFileSync('tmux', ['-S', at(`tmux-${process.getuid?.()}/default`), ...words])
  fs.mkdirSync(at('tools'))
  // From here on, only a shell that has read `.profile` finds tmux.
  fs.renameSync(at('../bin/tmux'), at('tools/tmux'))
  // The start file leaves a process running behind it, extends the path, and opens `own`, where
  // `cat` writes down whatever is typed.
  fs.appendFileSync(
    at('.profile'),
    'sleep 40 & export PATH=$PATH:~/tools TMUX_TMPDIR=~\n[ "$TMUX" ] || tmux -u new -A -s own "echo 代理; cat >~/typed"\n',
  )
  // A tmux server outlives the login that started it, so it is ended by hand.
  onTestFinished(() => void tmux('kill-server'))
  const plain = await page.terminal(id)
  await expect.poll(plain.text, patiently).toContain('代理')

  const enter = (name: string, create: boolean) => page.call('sshConnectTmux', id, 100, 30, name, create)
  const kept = page.follow(((await enter('构建', true)) as SshChannelInfo).id)
  // tmux shows the session's name in brackets in its status line, so this proves which one was
  // entered.
  await expect.poll(kept.text, patiently).toContain('[构建]')
  page.command('sshBindTmux', kept.id, '构建')
  await page.call('sshKeepConnection', kept.id, true)
  const before = kept.output.count
  sshd.cut()
  await expect.poll(() => kept.text(before).split(resetModes)[1] ?? '', patiently).toContain('[构建]')
  // Neither the first entry nor the return after the cut went through the keyboard of `own`.
  assert.equal(fs.readFileSync(at('typed'), 'utf8'), '')

  const names = ({ sessions }: TmuxList) => sessions.map(({ name }) => name)
  const ask = (action: 'list' | 'stop', name = '') =>
    page.call('sshTmux', id, action, name) as Promise<TmuxList>
  assert.sameMembers(names(await ask('list')), ['own', '构建'])
  assert.deepInclude(await ask('stop', '构建'), { missing: false })
  // Stopping what is already gone is reported, not thrown.
  assert.deepInclude(await ask('stop', '构建'), { missing: true })
  assert.deepEqual(names(await ask('list')), ['own'])
})

test('a start file gets the answer that it waits for, and the chosen tmux session all else that is typed', async () => {
  // `cat` records all that reaches this session, so that stray keys can be found.
  const other = 'exec tmux new -A -s other "cat >~/other"'
  // Leaves the start file early for a login without a terminal, and inside tmux. Only the terminal
  // itself meets the question.
  const inBash = (script: string) => `[ "$SSH_TTY" ] && [ -z "$TMUX" ] || return\n${script}\n`
  // Three ways to wait: for a hidden line with a pause after it, for a single key after a prompt,
  // and for a line in fish.
  const hosts: [shell: string, file: string, script: string][] = [
    ['bash', '.bashrc', inBash(`read -rs answer; echo "$answer" >~/answer; sleep 1; stty sane; ${other}`)],
    ['bash', '.bashrc', inBash(`echo 欢迎; read -rn 1 -p 继续？ answer; echo "$answer" >~/answer; ${other}`)],
    [
      'fish',
      '.config/fish/config.fish',
      'test -n "$SSH_TTY" -a -z "$TMUX"; and read answer; and echo $answer >~/answer',
    ],
  ]
  async function enter([shell, file, script]: (typeof hosts)[number]): Promise<void> {
    const { sshd, page, id } = await onOpenSsh({ shell })
    const read = (name: string) => fs.readFileSync(join(sshd.home, name), 'utf8')
    fs.appendFileSync(join(sshd.home, file), script)
    const { id: chosen } = (await page.call('sshConnectTmux', id, 100, 30, '构建', true)) as SshChannelInfo
    const terminal = page.follow(chosen)
    // The `y` and Enter go out apart from the command. The empty quotes vanish only when a shell
    // runs it, so `atonce` can't be an echo of the keys.
    for (const text of ['y', '\r', 'echo typed at""once\r']) terminal.type(text)
    await expect.poll(terminal.text, patiently).toContain('atonce')
    // An exact match, so no client may be left in `other`.
    assert.equal(sshd.tmux('list-clients', '-F', '#{session_name}'), '构建\n')
    // `echo` adds the line break. The start file got the `y` and nothing of the command.
    assert.equal(read('answer'), 'y\n')
    // The file exists only if `other` was really started, and being empty shows that no key went
    // there.
    if (script.includes(other)) assert.equal(read('other'), '')
  }
  await Promise.all(hosts.map(enter))
})

test('a login on a line that has fallen silent ends with its server, and so does what waits on it', async () => {
  const { sshd, page, id } = await onOpenSsh()
  // Makes sure that a login is open before its line falls silent.
  await page.call('sshTmux', id, 'list', '')
  sshd.stall()
  // The expectation is attached first, since the deletion below is what makes this work fail.
  const waiting = expect(page.call('remoteSetup', id, 'detect', {})).rejects.toThrow('中断')
  await page.call('profiles', 'delete', { id })
  await waiting
})

test('files are listed, copied and deleted without ever following a link', async () => {
  const { sshd, page, id } = await onOpenSsh()
  const at = (path: string) => join(sshd.home, path)
  const files = (action: SshFileRequest['action'], path: string, more = {}) =>
    page.call('sshFiles', id, { action, path, ...more })
  for (const folder of ['项目/src', 'precious', 'many']) fs.mkdirSync(at(folder), { recursive: true })
  // 205 are too many for one answer. From offset 204 a single one is left, so nothing more
  // follows.
  for (let number = 0; number < 205; number++) fs.writeFileSync(at(`many/${number}`), '')
  fs.writeFileSync(at('precious/keep'), '重要')
  // About 210 KB, so that a copy has to carry more than a small first piece.
  fs.writeFileSync(at('项目/run.sh'), '你好\n'.repeat(30_000), { mode: 0o750 })
  fs.writeFileSync(at('项目/src/binary'), Buffer.from([1, 0, 2]))
  // One byte over the limit.
  fs.writeFileSync(at('项目/src/large'), 'a'.repeat(2 ** 20 + 1))
  fs.symlinkSync('../precious', at('项目/link'))

  // The answer has the full path, with the dots already worked out.
  const { path, entries = [] } = await files('list', './many/../项目')
  assert.equal(path, at('项目'))
  // Folders come first. A link to a folder counts as one of them, but its permissions still begin
  // with `l`.
  assert.deepEqual(
    entries.map(({ name, directory, link, permissions }) => [name, directory, link, permissions.slice(0, 4)]),
    [
      ['link', true, true, 'lrwx'],
      ['src', true, false, 'drwx'],
      ['run.sh', false, false, '-rwx'],
    ],
  )
  assert.isTrue((await files('list', 'many')).more)
  assert.deepInclude(await files('list', 'many', { offset: 204 }), { more: false })
  // A link within a path is followed for reading. Copying and deleting must not do so.
  assert.equal((await files('read', '项目/link/keep')).text, '重要')

  // The less plain ones: `/dev/zero` would never end, `项目/link/inner` lies in `precious` itself by
  // way of the link, and `项目/..` is the home folder.
  const refusals: [Parameters<typeof files>, string][] = [
    [['read', '项目/src/binary'], '不是 UTF-8 文本'],
    [['read', '项目/src/large'], '超过 1 MB'],
    [['read', '/dev/zero'], '普通文件'],
    [['list', 'nowhere'], '不存在'],
    [['mkdir', 'many'], '目标已存在'],
    [['rename', 'precious/keep', { target: '项目/run.sh' }], '目标已存在'],
    [['copy', 'precious', { target: '项目/link/inner' }], '它自己里面'],
    [['delete', '项目/..', { recursive: true }], '不能对这个路径'],
  ]
  for (const [request, words] of refusals) await expect(files(...request)).rejects.toThrow(words)

  await files('copy', '项目', { target: '副本' })
  // The copy has a link with the same text, not the files behind it.
  assert.equal(fs.readlinkSync(at('副本/link')), '../precious')
  assert.equal(fs.readFileSync(at('副本/run.sh'), 'utf8'), '你好\n'.repeat(30_000))
  assert.equal(fs.statSync(at('副本/run.sh')).mode & 0o777, 0o750)
  // The slash at the end would let a plain system call reach through the link. Only the link may
  // go.
  await files('delete', '项目/link/', { recursive: true })
  // Deleting has no use for a target, so `precious` must stay even though it is named here.
  await files('delete', '副本', { recursive: true, target: 'precious' })
  assert.deepEqual([at('副本'), at('项目/link'), at('precious/keep')].map(fs.existsSync), [
    false,
    false,
    true,
  ])
})

test('a change that would be cut short is refused first, and one that was says so', async () => {
  const { sshd, page, id } = await onOpenSsh()
  const at = (path: string) => join(sshd.home, path)
  const change = (action: SshFileRequest['action'], path: string, target?: string) =>
    page.call('sshFiles', id, { action, path, target, recursive: action === 'delete' })
  // No UTF-8 text contains the byte 0xff, so it can't be turned into text and back.
  const notUtf8 = Buffer.from([0xff])
  fs.mkdirSync(at('g/inner'), { recursive: true })
  // The second name holds a real U+FFFD. The raw name `a` with 0xff reads the same once decoded,
  // so the two can't be told apart.
  for (const name of ['g/file', 'a\ufffd']) fs.writeFileSync(at(name), '')
  for (const name of ['g/inner/', 'a']) fs.writeFileSync(Buffer.concat([Buffer.from(at(name)), notUtf8]), '')

  // First such a name itself, then a folder that has one further down.
  for (const path of ['a\ufffd', 'g']) {
    await expect(change('delete', path)).rejects.toThrow('不是 UTF-8 编码')
    await expect(change('copy', path, 'copy')).rejects.toThrow('不是 UTF-8 编码')
  }
  // `file` could have been deleted, but the folder is checked as a whole before anything goes.
  assert.deepEqual(fs.readdirSync(at('g')), ['file', 'inner'])
  await expect(change('rename', 'g', '/dev/vantle')).rejects.toThrow('另一个文件系统')
  // Renaming moves the folder without naming what is inside, so the odd name does no harm.
  await change('rename', 'g', '改名')
  const left = fs.readdirSync(sshd.home).filter(name => !name.startsWith('.'))
  // Both files named `a` are still there and decode alike. No `copy` was begun.
  assert.sameMembers(left, ['改名', 'a\ufffd', 'a\ufffd'])

  fs.mkdirSync(at('links'))
  // The name of this link is fine, only its text is not. That shows up when the copying has
  // already begun, so the message has to say where it stopped.
  fs.symlinkSync(notUtf8, at('links/link'))
  await expect(change('copy', 'links', 'half')).rejects.toThrow('复制不完整，停在 links/link：')
})

test('a connector is reached through the tunnel, and a forward comes back on its port', async () => {
  const { sshd, page, id } = await onOpenSsh()
  // A million characters, or 3 MB in UTF-8: far more than one packet of the tunnel holds.
  const large = '数据'.repeat(500_000)
  const agentPort = await serve(({ url, headers }, response) => {
    if (url === '/pair') response.end('{"token":"t0ken"}')
    else if (url === '/large') response.end(large)
    else
      response
        .setHeader('Content-Encoding', 'gzip')
        .end(gzipSync(JSON.stringify([url, headers.authorization, large])))
  })
  // Nothing listens on this port, so the tunnel itself opens but finds no connector at its end.
  await page.save({ id, apiUrl: 'ssh://tunnel', agentPort: await freePorts() })
  assert.deepInclude((await page.call('serverDiagnose', id, 'agent')).checks[0], { code: 'agent-tunnel' })
  await page.save({ id, agentPort })
  await page.call('profiles', 'pair', { id, code: '1' })
  // One reply proves three things: the query arrived whole, the token from pairing was sent, and
  // the compressed body was unpacked.
  assert.deepEqual(await page.call('requestForProfile', id, 'GET', '/a?b=1', '{}'), [
    '/a?b=1',
    'Bearer t0ken',
    large,
  ])

  const form = { id: '', name: '服务', remoteHost: '127.0.0.1', remotePort: agentPort }
  const rules = async () => (await page.call('portForward', id, 'list', {})).rules
  // A failed request becomes its text too, so it can be compared like a reply.
  const fetched = (url = '') => fetch(`${url}large`).then(reply => reply.text(), String)
  await page.call('portForward', id, 'save', form)
  // The local port is one on which the test's own HTTP server already listens, so this rule has to
  // fail while the first goes on.
  await page.call('portForward', id, 'save', { ...form, localPort: agentPort })
  await expect
    .poll(rules, patiently)
    .toMatchObject([
      { state: 'listening' },
      { state: 'failed', error: `本机端口 ${agentPort} 已被占用，请换一个端口` },
    ])
  const [rule] = await rules()
  // Compared to a plain `true`, so that a failure doesn't print megabytes.
  assert.isTrue((await fetched(rule?.url)) === large)
  assert.include((await page.call('portForward', id, 'test', rule!)).test?.message, '可以连接')

  sshd.cut()
  await expect.poll(async () => (await rules())[0]?.state, patiently).toBe('reconnecting')
  // Still the address from before the cut: a forward that came back on another port would never
  // pass.
  await expect.poll(async () => (await fetched(rule?.url)) === large, patiently).toBe(true)
  await page.call('profiles', 'delete', { id })
  // Deleting the profile has to close the local port as well.
  assert.include(await fetched(rule?.url), 'fetch failed')
})

test('a forward that the server forbids says so, and one that it allows is open', async () => {
  const remotePort = await serve((_, response) => response.end())
  // The server forwards to this one destination only.
  const { page, id } = await onOpenSsh({ config: [`PermitOpen 127.0.0.1:${remotePort}`] })
  const form = { id: '', name: '服务', remoteHost: '127.0.0.1', remotePort }
  await page.call('portForward', id, 'save', form)
  // The same host but another port, which the server turns down.
  await page.call('portForward', id, 'save', { ...form, remotePort: 9 })
  await expect
    .poll(async () => (await page.call('portForward', id, 'list', {})).rules, patiently)
    .toMatchObject([{ state: 'listening' }, { state: 'failed', error: expect.stringContaining('不允许') }])
})

test('an upload and a download pass through the tunnel as they come, and a file that is cut short fails', async () => {
  const { core, page, id } = await onOpenSsh()
  const { signal } = new AbortController()
  const piece = Buffer.alloc(2 ** 20)
  // Carries signals between the HTTP server and the client side, so that each can wait for what
  // the other has received.
  const arrivals = new EventEmitter()
  const agentPort = await serve(async (request, response) => {
    if (request.method === 'GET') {
      // Promises two pieces and sends one. The connection is then broken off, but not before the
      // client has taken something.
      response.writeHead(200, { 'Content-Length': 2 * piece.length }).write(piece)
      await once(arrivals, 'down')
      return response.destroy()
    }
    let size = 0
    // Counts while the bytes come in, so the first signal goes out long before the upload is
    // complete.
    for await (const bytes of request) arrivals.emit('up', (size += bytes.length))
    response.end(JSON.stringify({ size }))
  })
  await page.save({ id, apiUrl: 'ssh://tunnel', agentPort })

  async function* body() {
    // Listens before the piece is handed over, or its arrival could be missed.
    const arrived = once(arrivals, 'up')
    yield piece
    await arrived // never, if the first piece waited for the second
    // A new login takes over in the middle of the upload, and another call uses it. The second
    // piece must still arrive by the way of the first.
    page.command('sshLogInAgain', id)
    await page.call('sshTmux', id, 'list', '')
    yield piece
  }
  const form = { contentType: 'multipart/form-data', length: 2 * piece.length, body: body() }
  assert.deepEqual(await core.upload({ profile: id, sid: 's1', kind: 'file' }, form, signal), {
    value: { size: form.length },
  })

  // The first bytes to come through let the server break off. If the download were held back until
  // complete, both sides would wait for each other.
  const take = async (bytes: AsyncIterable<unknown>) => {
    for await (const _ of bytes) arrivals.emit('down')
  }
  const { error } = await core.download({ profile: id, project: 'p1', path: 'a' }, take, signal)
  assert.equal(error?.message, '服务器连接暂时中断')
})

test('a key is installed once, on a line of its own, and is used only after it has logged in', async () => {
  const { sshd, page, id } = await onOpenSsh()
  const { keys, createdId } = await page.call('sshKeys', 'generate', { name: '笔记本', passphrase: '口令' })
  const use = () => page.call('sshKeys', 'use', { id: createdId, profileId: id })
  // The server doesn't know the key yet, so the trial login fails.
  await expect(use()).rejects.toThrow('SSH 登录失败')
  // After that failure the profile must not point to the new key.
  assert.equal((await page.call('profiles', 'list', {})).profiles[0]?.keyId, '')

  // The three rounds go to the same server, the middle one treated as Windows. The second and
  // third find the key in place and must add nothing.
  for (const system of ['linux', 'windows', 'linux'] as const) {
    const machine = await logIn({ ...loginOf(sshd), system })
    await machine.authorize(keys[0]!.publicKey)
    machine.close()
  }
  // The first line is the key that the server was started with. Behind it there must be one new
  // entry, and the empty text after the last line break.
  const lines = fs.readFileSync(join(sshd.home, '.ssh/authorized_keys'), 'utf8').split('\n')
  assert.deepEqual(lines.slice(1), [`${keys[0]?.publicKey} vantle-agent`, ''])

  assert.equal((await use()).profiles?.profiles[0]?.keyId, createdId)
  // Only the new key can open a connection from here on.
  fs.writeFileSync(join(sshd.home, '.ssh/authorized_keys'), keys[0]!.publicKey)
  assert.deepInclude(await page.call('sshTmux', id, 'list', ''), { installed: true })
  await expect(page.call('sshKeys', 'delete', { id: createdId })).rejects.toThrow('正在使用此密钥')
})

test('remote setup runs on the host, and a deploy says what it cannot do', async () => {
  const { sshd, page, id } = await onOpenSsh()
  await page.save({ id, agentPort: await freePorts() })
  assert.isTrue((await page.call('remoteSetup', id, 'detect', {})).tools?.tmux?.installed)
  assert.include((await page.call('remoteSetup', id, 'deploy', { update: true })).error, '未做任何更改')
  // The failed deploy is listed as a task as well, after the detection that succeeded.
  assert.deepEqual(
    page.get('globalServerTasks').map(({ status }) => status),
    ['completed', 'failed'],
  )
  // Neither detecting nor the refused deploy may leave a file behind.
  assert.deepEqual(fs.readdirSync(sshd.home), ['.profile', '.ssh', '.zprofile'])

  // fish takes the place of the shell that was to run the setup script.
  fs.writeFileSync(join(sshd.home, '.bashrc'), `exec ${findProgram('fish')}`)
  assert.include((await page.call('remoteSetup', id, 'detect', {})).error, '请检查登录 Shell 和 .bashrc')
})

test('a password goes to a trusted host key only, and is neither told, stored nor logged', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { page, written } = startCore()
  const password = 'hunter2-秘密'
  // Each password that reaches the server, by either method. While it is empty, none has left the
  // client.
  const got: string[] = []
  // Read anew for each connection, so a test can change the server's identity between two logins.
  let hostKey = throwawayKey().private
  const { port, close } = await listen(0, socket =>
    new ssh2.Server({ hostKeys: [hostKey] }, client =>
      client
        .on('error', () => {})
        .on('authentication', login => {
          // As many servers do, it takes a password only by asking for it. It thinks it over, and hangs up on a wrong one.
          if (login.method === 'password') got.push(login.password)
          if (login.method === 'none') return login.reject(['keyboard-interactive'])
          if (login.method !== 'keyboard-interactive') return client.end()
          // Longer than the 20 seconds that a connection may take to be made, and shorter than the
          // 120 that a login has.
          vi.advanceTimersByTime(60_000)
          login.prompt([{ prompt: 'Password:', echo: false }], ([answer = '']) => {
            got.push(answer)
            if (answer === password) login.accept()
            else client.end()
          })
        }),
    ).injectSocket(socket),
  )
  onTestFinished(close)
  const id = await page.save({ host: '127.0.0.1', port, password })
  const login = async () => (await page.call('serverDiagnose', id, 'ssh-auth')).checks[0]

  assert.deepInclude(await login(), { code: 'host-key' })
  // Only a fingerprint that the server has really shown can be trusted, so a made-up one is turned
  // down.
  await expect(page.call('sshTrust', id, 'SHA256:any')).rejects.toThrow('重新连接')
  await page.trust(id)
  // The host key was still unknown, so the login had to end before the password.
  assert.isEmpty(got)
  assert.deepInclude(await login(), { state: 'passed' })

  got.length = 0
  // From now on the server shows another key, as if a different machine had taken the address.
  hostKey = throwawayKey().private
  assert.deepInclude(await page.call('sshConnect', id, 80, 24), { needsTrust: true, changed: true })
  await expect(page.call('sshFiles', id, { action: 'list', path: '.' })).rejects.toThrow(
    '请先连接 SSH 并确认服务器指纹',
  )
  // Two attempts at the changed server, and the saved password went to neither.
  assert.isEmpty(got)

  await page.trust(id)
  await page.save({ id, password: `${password}!` })
  // The server hangs up without a word on a wrong password. The first time this counts as a lost
  // connection, the second time as a refused login.
  assert.deepInclude(await login(), { code: 'connection' }, 'once, it may be the network')
  assert.deepInclude(await login(), { code: 'ssh-auth' })
  await expect(page.call('remoteSetup', id, 'management-sync', {})).rejects.toThrow('已暂停自动重试')
  // The log does record the logins, so finding no password there means something.
  assert.include(written().join(), `sshFiles ${id} host-key`)
  // The wrong password begins in the same way, so this one search covers both.
  assert.notInclude(written().join() + JSON.stringify(page.heard), 'hunter2')
})

test('a refused login says what was wrong, or what the server wants besides', async () => {
  const wrong = { auth: 'password', password: 'wrong' } as const
  // In turn: a server that hangs up after one failed try, one that takes the key and then wants a
  // password besides, and one that accepts no key at all.
  const cases: [config: string, form: Partial<ProfileForm>, words: string][] = [
    ['MaxAuthTries 1', wrong, '请核对用户名、密码或密钥'],
    ['AuthenticationMethods publickey,password', {}, '还要求“password”'],
    ['AuthorizedKeysFile none', {}, '用户证书'],
  ]
  for (const [line, form, words] of cases) {
    const { page, id } = await onOpenSsh({ config: [line, 'PasswordAuthentication yes'] })
    await page.save({ id, ...form })
    await expect(page.call('sshTmux', id, 'list', '')).rejects.toThrow(words)
  }
})

test('a token goes to its own connector only', async () => {
  const { page, written } = startCore()
  // The path of each request and the token that came with it, to be compared as a whole at the
  // end.
  const seen: string[] = []
  const port = await serve(({ url, headers }, response) => {
    seen.push(`${url} ${headers.authorization ?? ''}`.trim())
    if (url?.endsWith('/moved')) response.writeHead(307, { Location: '/elsewhere' }).end()
    else if (url?.endsWith('/refused')) response.writeHead(409).end('{"detail":"不行"}')
    else if (url?.endsWith('/deep')) response.end('['.repeat(100_000) + ']'.repeat(100_000))
    else response.end('{"token":"t0ken"}')
  })
  // The address ends in a slash and each path begins with one. The server must still see
  // `/api/pair`.
  const id = await page.save({ host: 'example.invalid', apiUrl: `http://127.0.0.1:${port}/api/` })
  const get = (path: string) => page.call('requestForProfile', id, 'GET', path, '{}')
  await page.call('profiles', 'pair', { id, code: '1' })
  assert.notInclude(written().join() + JSON.stringify(page.heard), 't0ken')

  // The text comes out of the connector's own `detail`.
  await expect(get('/refused')).rejects.toMatchObject({ status: 409, message: '不行' })
  // The redirect is handed back and not followed.
  await expect(get('/moved')).rejects.toMatchObject({ status: 307 })
  // Each could lead out of `/api`: up by dots, plain, encoded or with a backslash, sideways to
  // `/api-other/x`, or to another host, since `@` may end a user name.
  for (const path of ['/../admin', '/%2e%2e/admin', '/..\\admin', '-other/x', '@evil.invalid/']) {
    await expect(get(path)).rejects.toThrow('请求路径无效')
  }
  // The same host and port, but another path, so it counts as another connector.
  await page.save({ id, apiUrl: `http://127.0.0.1:${port}/other` })
  await get('/x')
  // The last entry has no token, as the address has changed. Nor is there a trace of `/elsewhere`
  // or of the refused paths.
  assert.deepEqual(seen, ['/api/pair', '/api/refused Bearer t0ken', '/api/moved Bearer t0ken', '/other/x'])
  // The reply is valid JSON, but 100,000 lists deep. It has to end in an error for this call.
  await expect(get('/deep')).rejects.toThrow('无法处理')

  // The port speaks plain HTTP, so the handshake can't succeed and the check has to name that as
  // the cause.
  await page.save({ id, apiUrl: `https://127.0.0.1:${port}` })
  assert.deepInclude((await page.call('serverDiagnose', id, 'agent')).checks[0], { code: 'tls' })
})
