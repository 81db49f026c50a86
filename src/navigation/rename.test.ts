/*
 * Tests renaming by a long press in the sidebar. The first test covers a refused name, a dialog
 * closed before the answer, and the places that show a project's or session's name; the second
 * does the same work on another server's tree, through the practice native part, and then releases
 * that server's sessions.
 */
import { assert, test } from 'vitest'
import type { Frame } from '../../practice/harness/frame'
import { dialogClosed } from '../../practice/harness/navigation-steps'
import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { openApp } from '../../practice/open-app'

/**
 * The name is typed while the finger is still down, so the dialog must open during the press and
 * survive the lift.
 */
async function hold(app: Frame, selector: string, name: string): Promise<void> {
  const finger = await app.press(selector)
  await app.type('#rename-name', name)
  await finger.lift()
}

test('a long press renames, and the new name stands wherever the old one did', async () => {
  const host = startHost({
    sessions: [
      { id: 's1', title: '登录' },
      { id: 's2', title: '报告' },
    ],
  })
  const app = await openApp(host, { session: 's1', width: 1280 })
  host.hold('GET /sessions') // no refresh does the work

  await hold(app, '.session-row[data-id="s2"]', '周报')
  host.fail('POST /sessions/s2/rename', 409, '名称已被使用')
  await app.tap('保存名称')
  await app.sees('名称已被使用', '#form-error')
  // The dialog kept the typed name after the refusal, so saving again is enough.
  await app.tap('保存名称')
  await app.sees('周报', '#projects')
  assert.equal(app.text('#title'), '登录') // the press has not opened it

  await hold(app, '.project-title span', ' 商城 ')
  assert.isNull(app.document.querySelector('#project-path-preview'))
  // The answer is held until the dialog has been closed: the new name must reach the lists without
  // it.
  const release = host.hold('POST /projects/p1/rename')
  await app.tap('保存名称')
  await app.tap('#close-modal')
  release()
  await app.sees('商城', '#projects')
  // Search and home page find the project's name on its session, not only on the project.
  await app.type('#session-search', '商城')
  await app.sees('周报', '#projects')
  await app.tap('#nav-home')
  await app.sees('商城 · 就绪', '#recent-sessions')
})

test('the tree of another server renames and releases through the native part', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const native = practiceNative(host, {
    servers: [{ id: 'b', connector: { sessions: [{ id: 's9' }] } }],
  })
  const app = await openApp(host, { native, session: 's1', width: 1280 })
  const other = native.host('b')

  await hold(app, '.remote-session', '远端')
  assert.isNull(app.find('.server-branch').querySelector('.favorite, .session-menu, .project-menu'))
  await app.tap('保存名称')
  await dialogClosed(app)
  assert.include(app.text('.remote-session'), '远端')

  await app.tap('.server-branch .agent-menu')
  await app.tap('释放所有会话')
  await app.sees('b · Codex', '#modal')
  await app.tap('确认释放所有会话')
  await app.sees('已释放 1/1 个会话', '#modal')
  assert.include(other.session('s9').state, { title: '远端', tmux_alive: false })
  // The active server's session must be untouched by the release on `b`.
  assert.isTrue(host.session('s1').state.tmux_alive)
})
