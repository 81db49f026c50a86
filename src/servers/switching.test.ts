/*
 * Runs the app against practice hosts and checks what happens when the user's aim lies on another
 * server. A switch reloads the page, so the steps that cause one are wrapped in restartsAfter, and
 * what must survive is looked up in storage or on the new page. Most scenarios use `phone` as the
 * first server and `spare`, with id `b`, as the other. They cover refused switches, actions handed
 * to the next page, a switch made by another tab, and the sidebar tree.
 */
import { assert, test } from 'vitest'
import { cardOf, chooseFromMenu, openServers, probesHaveEnded } from '../../practice/harness/server-steps'
import { startHost } from '../../practice/host'
import { windowsServer } from '../../practice/machine/seeds'
import { practiceNative } from '../../practice/native'
import { type App, openApp } from '../../practice/open-app'

const wide = { width: 1_280, height: 800 }
const spare = {
  id: 'b',
  name: '备用',
  connector: {
    projects: ['第一个', '第二个'].map((name, at) => ({ id: `b${at}`, name, path: `/srv/${at}` })),
    sessions: [{ id: 's9', title: '别处的会话' }],
  },
}
/**
 * Gives an empty text while the dialog is closed, so comparing with '' checks that none is open.
 */
const dialogTitle = (app: App) => (app.find<HTMLDialogElement>('#modal').open ? app.text('#modal-title') : '')

/**
 * Can still give undefined while the tree lacks the group, which is why inGroup goes on with `?.`
 * and waits.
 */
function group(app: App, name: string): Element {
  const groups = [...app.document.querySelectorAll('.server-group')]
  return groups.find(group => group.querySelector('.server-heading b')?.textContent === name)!
}
const inGroup = (app: App, name: string, selector: string) =>
  app.waitFor(() => group(app, name)?.querySelector(selector), `${selector} of ${name}`)

test('a session of another server opens there, "+" leads back, and half a message is still in its session', async () => {
  const { app, native } = await openServers({ servers: [spare] }, { ...wide, session: 's1' })
  await app.tap('#nav-chat')
  await app.type('#input', '写了一半')

  // With the activation refused, activateServer returns before handOver: the page stays, the
  // notice of switching goes away, and nothing is left for a next page.
  native.fail('profiles activate', '存储已满')
  await app.tap('.remote-session')
  await app.sees('存储已满', '#toast')
  assert.isFalse(app.find('#connection').checkVisibility())
  assert.isNull(sessionStorage.getItem('server-navigation'))

  await app.restartsAfter(() => app.tap('.remote-session'))
  await app.sees('别处的会话', '#title')
  // Each server remembers its own session under its own key, so going to s9 on b leaves s1 for the
  // way back.
  assert.deepEqual(
    ['b', 'phone'].map(id => localStorage.getItem(`server:${id}:session`)),
    ['s9', 's1'],
  )

  await app.restartsAfter(async () => app.tap(await inGroup(app, '练习服务器', '.project-new')))
  await app.waitFor(() => dialogTitle(app) === '新建会话')
  assert.equal(native.profileId, 'phone')
  // The action was taken by the page before, so this reload must not open the dialog again. The
  // unsent text has to be there after all the switches.
  await app.reload('s1')
  assert.equal(dialogTitle(app), '')
  assert.equal(app.find<HTMLTextAreaElement>('#input').value, '写了一半')

  // Matches a project that has another before it, here the second of two. The dialog must then
  // name that one, which shows that the project came along and not just the server.
  const second = () => inGroup(app, '备用', '.project ~ .project .project-new')
  await app.restartsAfter(async () => app.tap(await second()))
  await app.waitFor(() => dialogTitle(app) === '新建会话')
  assert.include(app.text('#modal'), '第二个')
})

test('a server that refuses the login says so, in place of promising to reconnect', async () => {
  const host = startHost()
  // The stored password differs from the one the host wants, so the login is refused.
  const native = practiceNative(host, {
    server: { password: 'right', profile: { secrets: { password: 'old', token: 'any' } } },
  })
  const app = await openApp(host, { native })
  await app.sees('SSH 登录失败', '#connection')
})

test("another server's notification opens its session there", async () => {
  const { app } = await openServers({ servers: [spare] })
  // `void` keeps the result from being awaited: a switch that succeeds ends in a promise that
  // never settles.
  await app.restartsAfter(() => void Reflect.get(app.window, 'openSession')('s9', 'b'))
  await app.sees('别处的会话', '#title')
})

test('a page stays with its own server when another tab switches', async () => {
  const { app, host, native } = await openServers({ servers: [spare] }, { session: 's1' })
  // Goes straight to the bridge, past this page's activateServer. The native part now has b as
  // active, while the page still belongs to phone.
  app.window.Native?.profiles?.('another tab', 'activate', '{"id":"b"}')
  await app.waitFor(() => native.profileId === 'b')
  await app.tap('#nav-chat')
  await app.tap('#nav-server')
  await probesHaveEnded(app)
  assert.include(app.text(cardOf('phone')), '当前')
  await chooseFromMenu(app, 'phone', '编辑')
  await app.type('#profile-name', '改了名')
  await app.tap('#profile-save')
  await app.sees('服务器已保存', '#toast')
  // Still the first load: neither the other tab's switch nor saving the profile has reloaded the
  // page.
  assert.equal(app.loads, 1)

  await app.tap('#nav-chat')
  await app.tap('#quick-model')
  await app.choose('#config-source', '还没有模型')
  await app.type('#config-custom-model', 'sprout-9')
  await app.tap('保存并应用')
  await app.waitFor(() => host.session('s1').state.model?.endsWith('/sprout-9'))
  // The model must be set up on the page's own server, though b is the active one in the native
  // part.
  assert.isEmpty(native.host('b').requests.filter(({ call }) => call.includes('model-gateway')))
})

test('what was asked for on another server is done there when its lists have come, and nowhere else', async () => {
  const { app, native } = await openServers({ servers: [spare] })
  await app.tap('#nav-home')
  await app.tap('#home-projects')
  await app.choose('#home-session-server', '备用')
  await app.choose('#home-session-agent', 'Codex')
  // Holding back the project list shows that the dialog waits for it: none is open until the
  // release.
  const release = native.host('b').hold('GET /projects')
  await app.restartsAfter(() => app.tap('#home-session-next'))
  assert.equal(dialogTitle(app), '')
  release()
  await app.waitFor(() => dialogTitle(app) === '项目管理')

  // Written under the key that takeSidebarAction reads, as if a former page had left them. A
  // project that no longer exists must end in a message, not in a dialog.
  const cases: [action: object, shown: string, where: string][] = [
    [{ kind: 'home-session', agent: 'claude' }, '备用 · Claude Code', '#modal'],
    [{ kind: 'project', agent: 'codex' }, '添加', '#modal-title'],
    [{ kind: 'native', thread: null }, '原生会话', '#modal-title'],
    [{ kind: 'session', projectId: 'gone' }, '项目已不可用，请刷新侧栏', '#toast'],
  ]
  for (const [action, shown, where] of cases) {
    sessionStorage.setItem('sidebar-create', JSON.stringify({ serverId: 'b', ...action }))
    await app.reload()
    await app.sees(shown, where)
  }

  // Here the user has begun a form before the lists come. The late action must give way with a
  // message, and leave the typed name alone.
  const releaseLate = native.host('b').hold('GET /projects')
  sessionStorage.setItem('sidebar-create', JSON.stringify({ serverId: 'b', kind: 'project' }))
  await app.reload()
  await app.tap('#nav-server')
  await app.tap('添加服务器')
  await app.type('#profile-name', '第三台')
  releaseLate()
  await app.sees('刚才的操作没有继续', '#toast')
  assert.equal(app.find<HTMLInputElement>('#profile-name').value, '第三台')

  // One names a server other than the page's, the other is cut off and can't be parsed. Both are
  // dropped without a dialog, and the key is emptied so that they can't come up again.
  for (const stray of [JSON.stringify({ serverId: 'phone', kind: 'session', projectId: 'p1' }), '{"ser']) {
    sessionStorage.setItem('sidebar-create', stray)
    await app.reload()
    assert.deepEqual([dialogTitle(app), sessionStorage.getItem('sidebar-create')], ['', null])
  }
})

test("the tree keeps its folds through probes, follows other servers' changes, and leads to what one lacks", async () => {
  const servers = [{ id: 'dead', reachable: false }, { id: 'new', paired: false }, windowsServer, spare]
  const { app, native } = await openServers({ servers }, wide)
  await app.tap('#nav-chat')
  const groups = () =>
    [...app.document.querySelectorAll('.server-heading > .tree-toggle')].map(
      toggle =>
        `${toggle.querySelector('b')?.textContent.slice(0, 4)}${toggle.ariaExpanded === 'true' ? '' : ' closed'}`,
    )
  // By rank: the active one first (3), then the two online in profile order (2 each), then the
  // unreachable and the unpaired one (0 each), which start closed.
  assert.deepEqual(groups(), ['练习服务', 'Wind', '备用', 'dead closed', 'new closed'])

  // Closes the group by hand. The probes that follow must not open it again, though its server is
  // online.
  await app.tap(await inGroup(app, windowsServer.name!, '.server-heading b'))
  native.host('b').change('s9', { title: '改过的标题' })
  await app.tap('#nav-server')
  await app.tap('#server-refresh')
  await probesHaveEnded(app)
  await app.tap('#nav-chat')
  await app.sees('改过的标题', '#server-tree')
  // A closed group still counts its unread sessions in the heading, while its rows are not drawn.
  assert.equal((await inGroup(app, windowsServer.name!, '.completion-unread')).textContent, '1')
  assert.isNull(group(app, windowsServer.name!).querySelector('.session-row'))

  const finger = await app.press('.remote-session')
  await app.type('#rename-name', '新名字')
  await finger.lift()
  app.find<HTMLFormElement>('#modal form').requestSubmit()
  await app.sees('新名字', '#server-tree')
  // The tree shows the name from the revised snapshot, so the host is asked separately whether it
  // has it too.
  assert.equal(native.host('b').session('s9').state.title, '新名字')
  await app.tap(await inGroup(app, '备用', '.project-title > .tree-toggle'))
  assert.isNull(group(app, '备用').querySelector('.session-row'))

  await app.tap(await inGroup(app, 'new', '.server-new'))
  await app.waitFor(() => dialogTitle(app) === '配对 Agent')
  assert.equal(app.document.activeElement?.id, 'profile-pair-code')
  // An unpaired server leads to pairing on this page, without a switch.
  assert.isEmpty(native.called('profiles activate'))
})
