/*
 * Drives the file workspace through the whole app, against a practice host and its servers. The
 * first test follows files through making, copying, renaming, quoting and deleting, with a lost
 * reply and a broken connection at the end. The second holds replies back and lets a listing fail,
 * to see which rows and which typed path remain. Both tests are one long chain: each step needs
 * the folders and panes as the steps before have left them.
 */
import { assert, test } from 'vitest'
import { lineFailure } from '../../../desktop/core/failure'
import { hold, openShell, pickServer, terminalShows } from '../../../practice/harness/terminal-steps'
import { startHost } from '../../../practice/host'
import { type NativeOptions, practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

const [left, right] = ['.ssh-file-pane:first-child', '.ssh-file-pane:nth-child(2)']

async function openFiles(options?: NativeOptions) {
  const host = startHost({ sessions: [{ id: 's1', title: '登录' }] })
  const native = practiceNative(host, options)
  const app = await openApp(host, { native, session: 's1' })
  const rows = (pane: string) => [...app.document.querySelectorAll<HTMLButtonElement>(`${pane} .row`)]
  // Rows are disabled while their pane loads or a change runs, so this also waits until the row
  // can be tapped.
  const row = (pane: string, name: string) =>
    app.waitFor(
      () => rows(pane).find(one => !one.disabled && one.querySelector('b')?.textContent === name),
      name,
    )
  return { host, app, native, rows, row, disk: host.world.disk }
}

test('files are made, copied, read, renamed and deleted in two panes, and their paths quoted', async () => {
  const { host, app, native, rows, row, disk } = await openFiles()
  await app.type('#input', '请看')
  await app.tap('#nav-terminal')
  const shell = await openShell(app, native)
  await hold(app, '#nav-terminal', () => app.text('#nav-terminal') === '文件')
  await app.tap('切换双栏')
  await app.tap('新建目录')
  // The slash makes it a path and not a name, so it is refused before anything is sent.
  await app.type('#ssh-file-name', '../外面')
  await app.tap('确认')
  await app.sees('请输入有效名称', '#toast')
  await app.type('#ssh-file-name', 'current')
  await app.tap('确认')
  // This refusal comes from the server, and the dialog keeps the name that was typed.
  await app.sees('目标已存在', '#form-error')
  assert.equal(app.find<HTMLInputElement>('#ssh-file-name').value, 'current')
  await app.type('#ssh-file-name', '归档')
  await app.tap('确认')
  // The right pane goes into the new folder, so that copying from the left has another target than
  // the file itself.
  await app.tap(await row(right, '归档'))
  await app.sees('目录为空', right)

  await app.tap(await row(left, '会议 记录.txt'))
  await app.tap('复制到另一栏')
  await app.sees('/home/deploy/会议 记录.txt → /home/deploy/归档/会议 记录.txt', '#modal')
  await app.tap('确认复制')
  await app.tap(await row(right, '会议 记录.txt'))
  await app.tap('重命名')
  await app.type('#ssh-file-name', 'a;reboot')
  await app.tap('确认')
  // Markup as the content shows that the preview draws it as text.
  disk.write('/home/deploy/归档/a;reboot', '<b>原样</b>')
  await app.tap(await row(right, 'a;reboot'))
  await app.tap('文本预览')
  await app.sees('<b>原样</b>', '#modal pre')
  await app.tap('#close-modal')

  await app.tap(await row(right, 'a;reboot'))
  await app.tap('引用到终端')
  await terminalShows(app, 'reboot')
  // The semicolon makes pastedPath quote the path. The paste marks stand around it, and no Enter
  // follows.
  assert.equal(shell.received, "\x1b[200~'/home/deploy/归档/a;reboot'\x1b[201~")
  await app.tap('#nav-terminal')
  await app.tap(await row(right, 'a;reboot'))
  await app.tap('引用到 Agent 会话')
  // With the history held back, the toast can only come if the path is added without waiting for
  // it.
  const release = host.hold('GET /sessions/s1/history')
  await app.tap('#ssh-file-session-s1')
  await app.sees('路径已加入输入框，尚未发送', '#toast')
  // The composer gets the path unquoted, on a new line below what was typed at the start.
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '请看\n/home/deploy/归档/a;reboot')
  release()

  await app.tap('#nav-terminal')
  await hold(app, await row(left, 'current'), () => app.text('#modal').includes('删除文件'))
  await app.tap('删除文件')
  // The question says nothing of contents here, unlike the one for the folder below.
  await app.sees('删除 /home/deploy/current？此操作不可撤销。', '#modal')
  await app.tap('取消')

  await hold(app, await row(left, '归档'), () => app.text('#modal').includes('删除目录及内容'))
  await app.tap('删除目录及内容')
  await app.sees('及其中全部内容', '#modal')
  native.loseReply('sshFiles')
  await app.tap('确认删除')
  await app.sees('操作结果待确认，请刷新目录核对，不要重复提交', '#toast')
  // The reload after the lost reply shows that the folder went all the same.
  await app.waitFor(() => rows(left).length && !app.text(left).includes('归档'))
  // A change in doubt must not be sent a second time.
  assert.lengthOf(
    native.called('sshFiles').filter(([, request]) => String(request).includes('"delete"')),
    1,
  )

  // The connection to the server breaks under a change: that is no plain failure either.
  native.machine('phone').files.makeFolder = () => Promise.reject(lineFailure('connection'))
  // The last of the tools is the button for a new folder.
  await app.tap(`${left} .ssh-file-tools > :last-child`)
  await app.type('#ssh-file-name', '也许')
  await app.tap('确认')
  await app.sees('连接中断，操作结果待确认', '#form-error')
})

test('a pane drops a late listing, keeps its rows at a failure, and loads a long folder in pages', async () => {
  // A second profile with the address of the first, for the host choice to join with it.
  const twin = { id: 'twin', name: '同一台', address: 'phone.invalid' }
  const { app, native, rows, row } = await openFiles({ servers: [twin] })
  const field = (pane: string) => app.find<HTMLInputElement>(`${pane} input`)
  await app.tap('#nav-terminal')
  await app.tap('#terminal-files')
  await app.sees('先连接 SSH 主机，即可浏览文件。')
  await app.tap('返回终端')
  await openShell(app, native)
  await pickServer(app, '同一台')
  await app.sees('同一台 · 1', '#terminal-tabs')
  await app.tap('#terminal-files')
  await app.tap(await row(left, 'private'))
  await app.waitFor(() => app.find(`${left} .form-error`).checkVisibility())
  // The folder that failed to open has left the earlier rows in place, and they can be tapped
  // again.
  await row(left, 'reports')
  // Two connected profiles of one login make one option.
  assert.lengthOf(app.find<HTMLSelectElement>('.ssh-file-host select').options, 1)

  // Two listings are held: the left pane's "handbook", and the first one of the right pane, which
  // the split asks for. The listing of "reports" comes after them and passes.
  const release = native.hold('sshFiles', 2)
  await app.tap(await row(left, 'handbook'))
  await app.tap('切换双栏')
  await app.type(`${left} input`, '~/reports')
  await app.tap(`${left} [type="submit"]`)
  await app.waitFor(() => rows(left).length === 200)
  await app.type(`${left} input`, '/正在输入')
  release()
  // The right pane's rows show that the held replies are in. The left one was older than
  // "reports", so its 200 rows must stand.
  await row(right, 'reports')
  assert.lengthOf(rows(left), 200)
  // A path that is being typed outlives the late reply as well.
  assert.equal(field(left).value, '/正在输入')

  await app.tap('加载更多')
  await app.waitFor(() => rows(left).length === 400)
  await app.tap('加载更多')
  // The offsets go 0, 200, 400. The last page brings 50 rows and no more to load, so the button
  // goes.
  await app.waitFor(() => rows(left).length === 450)
  assert.notInclude(app.text(left), '加载更多')

  // Both have to be cut: either one alone would keep the login connected.
  for (const id of ['phone', 'twin']) native.machine(id).cut()
  await app.sees('先连接 SSH 主机，即可浏览文件。')
})
