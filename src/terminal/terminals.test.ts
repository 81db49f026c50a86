/*
 * Drives the terminal page of the whole app against a practice host, from the first login to the
 * removal of a server. A test lets a practice shell print, types or taps in the app, and then
 * compares what the shell has received or what the screen shows. Calls to the native part can be
 * held back, made to fail or counted, which fixes the order of events that would otherwise race.
 * Steps within a test build on each other: shells, tabs and history rows left by one are counted
 * on by later ones.
 */
import { assert, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { resetModes } from '../../desktop/core/families/terminals'
import type { Frame } from '../../practice/harness/frame'
import { cardOf, chooseFromMenu } from '../../practice/harness/server-steps'
import {
  hold,
  openShell,
  pickServer,
  screenRows,
  tabNames,
  terminalShows,
  typeByThumb,
  typeText,
} from '../../practice/harness/terminal-steps'
import { startHost } from '../../practice/host'
import { type NativeOptions, practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

/**
 * Begins without sessions and waits for the empty terminal page, so that a test's first shell is
 * also its first tab.
 */
async function openPage(options?: NativeOptions) {
  const host = startHost({ sessions: [] })
  const native = practiceNative(host, options)
  const app = await openApp(host, { native })
  await app.tap('#nav-terminal')
  await app.sees('暂无终端连接')
  return { app, native, machine: native.machine('phone') }
}

test('a trusted server takes keys, the Ctrl latch and pastes, until its line is cut', async () => {
  const { app, native, machine } = await openPage({ server: { trusted: false } })
  // The login is held until a form is open elsewhere. The question about the fingerprint must then
  // not replace that form: a toast tells of it, and the name typed so far stays.
  const release = native.hold('sshConnect', 1)
  await pickServer(app)
  await app.tap('#nav-server')
  await app.tap('添加服务器')
  await app.type('#profile-name', '备用')
  release()
  await app.sees('请先确认服务器指纹', '#toast')
  assert.equal(app.find<HTMLInputElement>('#profile-name').value, '备用')
  await app.tap('#close-modal')
  await app.tap('继续编辑')
  assert.equal(app.document.activeElement?.id, 'profile-name')
  await app.tap('#close-modal')
  await app.tap('放弃修改')
  await app.tap('#nav-terminal')
  await pickServer(app)
  await app.sees(machine.hostKey, '#modal')
  // The first attempt to save the trust fails and leaves the question open with the error in it,
  // so the same button can be tapped again.
  native.fail('sshTrust', '无法保存')
  await app.tap('信任此主机并连接')
  await app.sees('无法保存', '#form-error')
  await app.tap('信任此主机并连接')
  await terminalShows(app, 'deploy@phone:~$')
  await app.waitFor(() => /已连接 · \d+ ms/.test(app.text('#terminal-status')))
  const shell = machine.shells[0]!
  // The shell must have been told the size that is really drawn, or programs would wrap their
  // lines at another width than the screen has.
  await app.waitFor(() => shell.rows === app.find('.xterm-rows').childElementCount && shell.columns < 80)
  const bottom = (selector: string) => app.find(selector).getBoundingClientRect().bottom
  assert.isAtMost(bottom('.xterm-screen'), bottom('#terminal-surface'))
  assert.isNull(app.find('.xterm-rows').closest('[aria-hidden="true"]'), 'a screen reader finds the text')

  // The latch holds for one single character: the first c becomes \x03, the second arrives as
  // itself, and so does the arrow key after it.
  await app.tap('#terminal-ctrl')
  await typeText('你好') // several characters leave the latch on
  await typeText('c')
  await typeText('c')
  await app.tap('向上')
  await app.waitFor(() => shell.received === '你好\x03c\x1b[A')
  assert.isTrue(app.document.activeElement?.matches('.xterm textarea'))

  await app.tap('#terminal-ctrl')
  await typeByThumb('', ['r']) // a keyboard that composes sees the beginning of a word
  await app.waitFor(() => shell.received.endsWith('\x12'))

  shell.received = ''
  // The keys reach the shell one by one, with < as a backspace (\x7f) and the line break as \r.
  // The word still being composed is sent as "ni" before the Tab, not after it.
  await typeByThumb('rm -r a1<2\nls', ['n', 'ni'])
  await app.tap('Tab')
  await app.waitFor(() => shell.received.includes('\t'))
  await typeByThumb('helo')
  app.find<HTMLTextAreaElement>('.xterm textarea').setSelectionRange(0, 4)
  await typeText('hello') // the keyboard corrects its word
  await app.waitFor(() => shell.received.endsWith('lo'))
  // Turning "helo" into "hello" keeps the common "hel": one \x7f takes away the o, then "lo"
  // follows.
  assert.equal(shell.received, 'rm -r a1\x7f2\rlsni\thelo\x7flo')

  shell.print('\x1b[?1h应用') // less and htop ask for their own form of the cursor keys
  await terminalShows(app, '应用')
  shell.received = ''
  await app.tap('向上')
  assert.equal(shell.received, '\x1bOA')
  shell.print('\x1b[?1l')

  shell.received = ''
  // Tab belongs to the shell, so there has to be another way out by keyboard: Ctrl+F6 moves the
  // focus to the navigation and sends nothing, which leaves \t and x.
  await userEvent.keyboard('{Tab}{Control>}{F6}{/Control}')
  assert.equal(app.document.activeElement?.id, 'nav-terminal')
  app.find('.xterm textarea').focus()
  await userEvent.keyboard('x')
  await app.waitFor(() => shell.received === '\tx')

  shell.received = ''
  shell.print('\x1b[999;999H\x1b[1J\x1b[H') // an erase that xterm doesn't survive by itself
  shell.print('\x1b[?2004h括号')
  await terminalShows(app, '括号')
  await app.tap('#terminal-paste')
  // The text carries the mark that ends a bracketed paste. Its escape character is taken out, so
  // "[201~" arrives as plain text and what follows it still belongs to the paste. The dialog and
  // the clipboard event are held to the same rule.
  await app.type('#terminal-paste-text', 'a\x1b[201~b')
  await app.tap('#modal .primary')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'c\x1b[201~d')
  app.find('.xterm textarea').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  await app.waitFor(() => shell.received.includes('d'))
  assert.equal(shell.received, '\x1b[200~a[201~b\x1b[201~\x1b[200~c[201~d\x1b[201~')

  // What a broken line leaves behind is cleared away, and nothing else: once at a prompt, once in an editor.
  shell.print('\x1b[H\x1b[J编译\r\n完成')
  // The second round leaves the alternate screen open with the cursor in row 9. After the reset
  // the normal screen is back with its text, and writing goes on where it had stopped.
  for (const program of ['', '\x1b[?1049h\x1b[9H编辑']) shell.print(`${program}${resetModes}又连上`)
  await terminalShows(app, '又连上又连上')
  assert.deepEqual(screenRows(app), ['编译', '完成', '又连上', '又连上'])

  machine.hostKey = 'SHA256:another' // before the cut: the app may log in again by itself at any moment
  machine.cut()
  await terminalShows(app, 'SSH 连接已中断')
  assert.equal(app.text('#terminal-status'), '已断开')
  // Counted before typing, because neither a keyboard key nor a button may reach the native part
  // over a broken line.
  const sent = native.called('sshInput').length
  await typeText('x')
  await app.tap('Tab')
  assert.lengthOf(native.called('sshInput'), sent)

  // The old text stays until there is a new terminal.
  machine.reachable = false
  await app.tap('#terminal-reconnect')
  await app.sees('SSH 连接失败', '#toast')
  await terminalShows(app, '完成')
  machine.reachable = true
  await app.tap('#nav-home')
  await app.tap('.ssh-card > button') // its card brings it back in its own tab
  await app.sees('与此前保存的指纹不一致', '#modal')
  // Trust given to the old key doesn't cover the new one: the question comes again and shows the
  // changed fingerprint.
  assert.include(app.text('#modal'), machine.hostKey)
  await app.tap('信任此主机并连接')
  await terminalShows(app, 'deploy@phone:~$')
  assert.deepEqual(tabNames(app), ['练习服务器 · 1'])
})

test('after a reload every terminal is back with its text, once, and nothing is typed into it', async () => {
  const { app, native, machine } = await openPage()
  const first = await openShell(app, native)
  const second = await openShell(app, native)
  second.print('\x1b[>c之前') // a question, as tmux asks it
  await app.waitFor(() => second.received)
  // Placed by the right edge: in another width it would stand elsewhere.
  second.print('\r\n\x1b[999C\x1b[3D右边\r\n')
  await terminalShows(app, '右边')
  // Kept for after the reload: the same rows must come back once, and the replayed question must
  // not add a second answer to what the shell has received.
  const [answered, rows] = [second.received, screenRows(app)]

  app.close()
  // Printed while no page is open: the native part keeps it until the reloaded app reads.
  first.print('无人看时')
  await app.reload()
  second.print('之后')
  await terminalShows(app, '之后')
  assert.deepEqual(screenRows(app), [...rows, '之后'])
  assert.deepEqual(tabNames(app), ['练习服务器 · 1', '练习服务器 · 2'])
  await app.tap('练习服务器 · 1')
  await terminalShows(app, '无人看时')
  assert.deepEqual([first.received, second.received], ['', answered])

  // One login is kept waiting, so that a second one meets it and is refused with a toast.
  const release = native.hold('sshConnect')
  await pickServer(app)
  await app.sees('连接中…', '#terminal-status')
  await app.tap('#nav-home')
  await app.tap('#home-ssh-add')
  await app.sees('连接 SSH', '#modal')
  await app.tap('#modal .row')
  await app.sees('另一个终端正在连接，请稍后重试', '#toast')
  await app.tap('#nav-terminal')
  await app.tap('练习服务器 · 2') // whoever has gone on to another terminal stays in it
  release()
  await app.sees('练习服务器 · 3', '#terminal-tabs')
  assert.include(app.text('#terminal-tabs [aria-current]'), ' · 2')

  const releaseNext = native.hold('sshConnect')
  await pickServer(app)
  await app.tap('.xterm-screen')
  await typeText('rm ') // whoever types on does so in the terminal that they see
  releaseNext()
  await app.sees('练习服务器 · 4', '#terminal-tabs')
  assert.include(app.text('#terminal-tabs [aria-current]'), ' · 2')
  await app.tap('练习服务器 · 4')
  const { performance } = app.window
  let now = performance.now()
  // Time moves by 0.01 ms for each look at the clock, so the pause of 1000 ms that would let
  // typing through again is never reached. The "rf " typed after the change therefore counts as
  // typed for the old shell.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 0.01)) // nobody pauses
  const releaseLast = native.hold('sshConnect')
  await app.tap('#terminal-reconnect') // the old one makes room for the new one
  await app.tap('.xterm-screen')
  await typeText('rm ')
  releaseLast()
  await app.waitFor(() => machine.shells[3]!.closed)
  await app.waitFor(() => app.document.activeElement?.matches('.xterm textarea'), 'the focus')
  await typeText('rf ')
  clock.mockRestore()
  assert.notInclude(machine.shells.at(-1)!.received, 'rf')
  assert.lengthOf(native.called('sshLogInAgain'), 1)
  await pickServer(app)
  await app.sees('最多同时打开 4 个终端，请先关闭一个', '#toast')
  // Four tabs are open, but five shells have been made, since the fourth tab's shell was replaced.
  // The refused attempt adds none.
  assert.lengthOf(machine.shells, 5)

  app.window.setAppForeground(false)
  const reads = native.called('sshRead').length
  // Both clicks come before the page can draw again. The first closes the tab in front and brings
  // number 3 forward, which the second must leave open.
  for (const _tap of ['double', 'tap']) app.find('#terminal-close').click()
  await app.sees('练习服务器 · 3', '#terminal-tabs [aria-current]')
  assert.lengthOf(native.called('sshRead'), reads)
  assert.isTrue(machine.shells[4]!.closed)
  const shown = machine.shells[2]!
  assert.isFalse(shown.closed)

  shown.received = ''
  shown.print('\x1b[>c回来') // asked while nobody looked: an answer would come as typed text
  app.window.setAppForeground(true)
  await terminalShows(app, '回来')
  await typeText('x') // the terminal in front has had the keyboard since the other was closed
  // What was printed in the background is replayed when the app returns, so the x is the first
  // thing the shell gets.
  await app.waitFor(() => shown.received)
  assert.equal(shown.received, 'x')
})

test('of two windows one answers a program, and whoever comes back to one finds it filled', async () => {
  const { app, native } = await openPage()
  const shell = await openShell(app, native)
  await app.waitFor(() => shell.columns < 80)
  const { columns } = shell
  const tab = await app.openTab()
  await terminalShows(tab, 'deploy@phone:~$')
  const frame = tab.window.frameElement as HTMLElement
  // Both windows show the same shell, which can have one width. The narrow window sets it when it
  // is resized, and a tap in the wide one takes it back.
  frame.style.width = '250px'
  await tab.waitFor(() => shell.columns < columns)
  await app.tap('.xterm-screen')
  await app.waitFor(() => shell.columns === columns)

  function setHidden({ document }: Frame, hidden: boolean): void {
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden)
    document.dispatchEvent(new Event('visibilitychange'))
  }

  let asked = 0
  // Waits until the question stands in each of the given windows before it reads the shell, as an
  // answer from either could come late. The number makes each text new, so an earlier question
  // can't be mistaken for it.
  async function answersSeenBy(...windows: Frame[]): Promise<string> {
    const question = `问${++asked}`
    shell.received = ''
    shell.print(`\x1b[>c${question}`)
    for (const window of windows) await terminalShows(window, question)
    return shell.received
  }
  const answer = '\x1b[>0;276;0c'
  // Two answers would make the string twice as long, and the program would take the second for
  // typed text. The role has to move when the answering window is hidden or closed, so the steps
  // below go through these changes in turn.
  assert.equal(await answersSeenBy(app, tab), answer)
  setHidden(app, true)
  assert.equal(await answersSeenBy(tab), answer)
  setHidden(app, false)
  assert.equal(await answersSeenBy(tab, app), answer)
  tab.close()
  assert.equal(await answersSeenBy(app), answer)
})

test('tmux sessions are attached by whatever name, kept over a cut line, and ended only when asked', async () => {
  const { app, native, machine } = await openPage()
  const names = async () => (await machine.terminal.tmuxSessions())!.map(({ name }) => name)
  await pickServer(app, '练习服务器', { tmux: true })
  await app.sees('构建\n2 个窗口 · 后台运行', '#modal')
  await app.tap('构建')
  await terminalShows(app, '[构建]')
  machine.cut()
  await terminalShows(app, 'SSH 连接已中断')
  // The connection isn't kept here, so the cut line stays broken, with the message below the last
  // picture of tmux.
  assert.includeMembers(screenRows(app), ['[构建] 模拟画面', 'SSH 连接已中断'])
  await app.tap('#terminal-close')
  await app.tap('仅断开连接')

  await pickServer(app, '练习服务器', { tmux: true })
  await app.tap('a b')
  await terminalShows(app, '[a b]')
  await app.tap('#terminal-close')
  await app.tap('仅断开连接')

  await pickServer(app, '练习服务器', { tmux: true })
  await app.tap('new')
  await terminalShows(app, '[new]')
  // Two terminals have been closed with "disconnect only", and their sessions still run on the
  // server.
  assert.deepEqual(await names(), ['构建', 'new', 'a b'])

  await hold(app, '#terminal-tabs button', () => app.text('#modal').includes('tmux · new'))
  // The system refuses once: the switch must fall back to off, as the connection is not being
  // kept. The second tap succeeds, and the cuts further down rely on it to reconnect by
  // themselves.
  native.fail('sshKeepConnection', '系统不允许')
  await app.tap('保持连接')
  await app.sees('系统不允许', '#toast')
  assert.isFalse(app.find<HTMLInputElement>('#terminal-keep').checked)
  await app.tap('保持连接')
  await app.tap('#close-modal')

  // What somebody types on over a broken line is not for whatever comes behind it, until they have looked.
  const { performance } = app.window
  let now = performance.now()
  // The clock stands still unless the test moves it, so time alone never lets the typing through.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  await app.tap('.xterm-screen')
  // Two ways to have looked: a pause of exactly 1000 ms, which is enough because a shorter one is
  // what blocks, or a press on the screen, which clears the mark at once.
  for (const look of [() => (now += 1_000), () => app.tap('.xterm-screen')]) {
    const before = machine.shells.length
    machine.cut()
    await app.sees('正在重连', '#terminal-status')
    await typeText('rm ')
    await app.tap('连字符')
    await app.waitFor(() => machine.shells.length > before && app.text('#terminal-status').includes('已连接'))
    await terminalShows(app, '[new]')
    const shell = machine.shells.at(-1)!
    // Answers of the emulator are not held back like typing. This one has to arrive before the
    // record is emptied, or it would stand in front of the character expected below.
    await app.waitFor(() => shell.received.endsWith('c'), 'the answer of the emulator')
    shell.received = ''
    await typeText('rf ')
    await app.tap('斜杠')
    await app.tap('向上') // with a line break it would run the last command again
    await look()
    await typeText('看')
    await app.waitFor(() => shell.received)
    assert.equal(shell.received, '看')
  }
  clock.mockRestore()

  const before = machine.shells.length
  await app.tap('#terminal-paste')
  await app.type('#terminal-paste-text', '粘贴的脚本')
  machine.cut()
  await app.waitFor(() => machine.shells.length > before && app.text('#terminal-status').includes('已连接'))
  await app.tap('#modal .primary')
  // The paste was prepared for the shell before the cut. The first press sends nothing and says
  // that the line is new; the second is a decision made with that knowledge.
  await app.sees('终端刚刚重新连接', '#form-error')
  assert.notInclude(machine.shells.at(-1)!.received, '脚本')
  await app.tap('#modal .primary')
  await app.waitFor(() => machine.shells.at(-1)!.received.endsWith('粘贴的脚本'))

  // What the host has done is taken in, also when the question is gone by then.
  const release = native.hold('sshTmux phone stop')
  await app.tap('#terminal-close')
  await app.sees('tmux · new', '#modal')
  await app.tap('终止远端 tmux')
  await app.tap('#close-modal')
  release()
  await app.sees('暂无终端连接')
  assert.deepEqual(await names(), ['构建', 'a b'])
  // The row goes with the session, or its card would offer something that no longer exists.
  assert.notInclude(localStorage.getItem('ssh-history'), '"new"')

  await pickServer(app, '练习服务器', { tmux: true })
  await app.tap('a b')
  await terminalShows(app, '[a b]')
  const row = { name: 'a b', target: '$7', windows: 1, attached: true }
  native.answers.sshTmux = () => ({ installed: true, sessions: [row] }) // this phone ends it by its id
  await app.tap('#terminal-close')
  await app.tap('终止远端 tmux')
  await app.sees('暂无终端连接')
  assert.deepEqual(native.called('sshTmux').at(-1), ['phone', 'stop', '$7'])
  // Gives the practice machine its own answers back, since the next steps need its real list of
  // sessions.
  delete native.answers.sshTmux

  await pickServer(app, '练习服务器', { tmux: true })
  await app.tap('构建')
  await terminalShows(app, '[构建]')
  await app.tap('#terminal-close')
  await machine.terminal.stopTmux('构建') // another device is faster
  await app.tap('终止远端 tmux')
  // The session is already gone, which is what was asked for: the toast says so, and the tab
  // closes all the same.
  await app.sees('没有找到 tmux 会话“构建”', '#toast')
  await app.sees('暂无终端连接')

  await pickServer(app, '练习服务器', { tmux: true })
  await app.tap('新建 tmux 会话')
  // A colon is refused because tmux uses it to separate session and window in a target. The later
  // name passes with blanks around it.
  await app.type('#tmux-name', 'a:b')
  await app.tap('创建并连接')
  await app.sees('名称限文字、数字、下划线和短横线')
  machine.setup.records.tools = {}
  await app.type('#tmux-name', ' 部署 ')
  await app.tap('创建并连接')
  await app.waitFor(() => screenRows(app).includes('[tmux 未安装，请在服务器环境页安装]'))
})

test("a server's card leads to its one terminal, which goes with the server", async () => {
  const { app, native } = await openPage({ servers: [{ id: 'b', name: '备用' }] })
  // The first round opens the connection, the second finds it in place. One shell after both shows
  // that the card led back to the same terminal.
  for (const state of ['可达', '已连接']) {
    await app.tap('#nav-server')
    await app.sees(`SSH · ${state}`, cardOf('b'))
    await hold(app, `${cardOf('b')} .server-card-main`, () => app.find('#choice-ssh').checkVisibility())
    await app.tap('#choice-ssh')
    await terminalShows(app, 'deploy@b:~$')
  }
  assert.lengthOf(native.machine('b').shells, 1)

  await app.tap('#nav-server')
  await chooseFromMenu(app, 'b', '删除')
  await app.tap('#confirm-delete-server')
  // Deleting the server takes its history row along, and its open terminal too, as the empty page
  // shows.
  await app.waitFor(() => localStorage.getItem('ssh-history') === '[]')
  await app.tap('#nav-terminal')
  await app.sees('暂无终端连接')
})
