/*
 * Plays whole visits of a guest against a practice host: joining, taking a seat, writing, being
 * put out and coming back. Each test starts its own host, seeds a share and opens the guest page
 * on it, sometimes with the owner's app alongside. The steps go through the page as a user's
 * would, while `callHost` acts for the owner or a rival behind its back. Checks look at what the
 * page shows, at what is left in its storage and at the requests that the host has recorded. Texts
 * beginning with `secret-` mark content that must be gone after a logout.
 */
import { assert, test } from 'vitest'
import type { SessionSeed } from '../../../practice/connector/connector'
import { bodiesOf, dialogClosed } from '../../../practice/harness/navigation-steps'
import { callHost, seedShare } from '../../../practice/harness/shares'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'
import { type GuestPage, openGuest } from '../../../practice/open-guest'

const approval = {
  method: 'item/commandExecution/requestApproval',
  payload: { requestId: 1, command: 'deploy --secret-flag' },
}
const talk: SessionSeed['items'] = [
  { type: 'userMessage', content: [{ type: 'text', text: 'secret-question' }] },
  { type: 'agentMessage', text: '见 [secret-answer](README.md)' },
]

const shows = (guest: GuestPage, selector: string) => guest.find(selector).checkVisibility()

test('a guest watches, takes a seat, and is heard under their name', async () => {
  const host = startHost({ sessions: [{ id: 's1', items: talk }, { id: 's2' }] })
  const share = seedShare(host, 's1')
  const owner = await openApp(host, { session: 's1' })
  // Values as the owner's app might have left them in the same storage. The end of the test checks
  // that the guest's page has not written over them.
  localStorage.setItem('view', 'home')
  localStorage.setItem('project', 'another')
  const guest = await openGuest(host, share.id)

  // Without its first two characters the token has the wrong form. The refusal has to leave the
  // typed text in the field for correction.
  await guest.join(share.token.slice(2), '仅查看', '<b>小周</b>')
  await guest.sees('共享令牌格式不正确')
  assert.equal(guest.find<HTMLInputElement>('#shared-token').value, share.token.slice(2))
  // The spaces around the token are trimmed when joining. The markup in the name is there to show
  // that it reaches the owner as written.
  await guest.join(` ${share.token} `, '仅查看', '<b>小周</b>')
  await guest.loggedIn()
  await owner.send('主人的下一句')
  await guest.sees('主人的下一句', '#messages')
  assert.isFalse(shows(guest, '.composer'))

  await guest.tap('取得协作名额')
  await guest.sees('1/3', '#shared-people')
  guest.picks.push([new File(['png'], '截图.png', { type: 'image/png' })])
  await guest.tap('#attach')
  guest.document.dispatchEvent(new guest.window.KeyboardEvent('keydown', { key: 'ArrowUp' }))
  assert.equal(guest.document.activeElement?.id, 'add-link')
  await guest.tap('#add-image')
  await guest.type('#input', '访客的话')
  await guest.tap('#send')
  await owner.sees('<b>小周</b>', '#messages')
  const [sent] = bodiesOf(host, `POST /share/${share.id}/api/sessions/s1/queue`)
  assert.deepEqual([sent.text, sent.images.length], ['访客的话', 1])

  // A kept login is completed only after its first heartbeat. Holding that one keeps the page in
  // between, where the form must not flash up.
  const release = host.hold(`POST /share/${share.id}/heartbeat`)
  await guest.reload()
  await guest.sees('正在连接…')
  assert.isNull(guest.document.querySelector('#shared-token'))
  release()
  await guest.loggedIn()
  host.change('s1', { status: 'running' })
  await callHost(host, 'POST /sessions/s1/queue', { id: 'later', text: '主人排着队的话' })
  await guest.waitFor(() => guest.text('#queue-count') === '1')
  // `dispatchEvent` gives false when a listener has prevented the default, so true means that the
  // page lets the guest go without a question.
  const mayLeave = () => guest.window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  // A message of the owner's waits in the queue, but that is no reason to hold the guest back.
  assert.isTrue(mayLeave())
  await guest.type('#input', '还没写完')
  assert.isFalse(mayLeave(), 'the device keeps no draft of a guest')
  host.offline = true
  await guest.sees('网络暂不可用', '#connection')
  host.offline = false
  await guest.waitFor(() => !shows(guest, '#connection'))
  // A lost connection neither logs the guest out nor touches the unsent text.
  assert.equal(guest.find<HTMLTextAreaElement>('#input').value, '还没写完')
  assert.deepEqual([localStorage.getItem('view'), localStorage.getItem('project')], ['home', 'another'])

  await guest.tap('退出共享')
  await guest.sees('加入协作')
  // Leaving has to free the seat at the host as well, and not just change the page.
  assert.isEmpty((await callHost(host, 'GET /sessions/s1/shares')).body.controllers)
})

test('nothing of the conversation stays with a guest who is put out', async () => {
  const host = startHost({
    projects: [{ id: 'p1', name: 'secret-project', path: '/srv/apps/acme-web' }],
    sessions: [
      {
        id: 's1',
        title: 'secret-title',
        model: 'secret-model',
        items: talk,
        requests: [approval],
        queue: ['secret-row'],
      },
    ],
  })
  host.push('s1', 'thread/goal/updated', { goal: { objective: 'secret-goal', status: 'active' } })
  const share = seedShare(host, 's1', { capabilities: { goals: true, file_resources: true } })
  const guest = await openGuest(host, share.id, { width: 1280 })
  await guest.join(share.token)
  await guest.loggedIn()
  await guest.sees('deploy --secret-flag')
  await guest.type('#input', 'secret-draft')
  await guest.tap('#active-goal-bar')
  await guest.sees('secret-goal', '#modal')
  await guest.tap('#close-modal')
  await guest.tap('.bubble a')
  await guest.waitFor(() => shows(guest, '#document-reader'))

  // A new token makes the old one worthless, so the guest is put out while a draft, a goal and an
  // opened document are still on the page.
  const { body: renewed } = await callHost(host, `POST /session-shares/${share.id}/rotate`, {})
  await guest.sees('共享令牌已更新', '#shared-error')

  // This is the cache that the logout clears last, after the app has stopped, because leaving a
  // conversation saves it there.
  const { cache } = guest.window.VantleShare!
  const left = [guest.document.body.outerHTML, JSON.stringify([[...cache], localStorage, sessionStorage])]
  // The pattern takes in up to 80 characters before a find and 20 after it, so a failure shows
  // where the text was left. `vantle-share:` begins the storage key of a kept login, which has to
  // be gone too.
  assert.isNull(left.join().match(/.{0,80}(secret-|README|vantle-share:).{0,20}/))
  assert.isEmpty(await indexedDB.databases())
  assert.notInclude(guest.find('#messages').textContent, '最近会话')

  // The next login begins with nothing, and is not ready without its list.
  const list = `GET /share/${share.id}/api/sessions`
  host.fail(list, 503, undefined, 1_000)
  await guest.join(renewed.token)
  // The client gives this reason when the app reports that it could not open the chat, even though
  // the new token itself was accepted.
  await guest.sees('历史记录加载失败，请重试登录')
  // The draft typed before the logout must not come back with the next login.
  assert.equal(guest.find<HTMLTextAreaElement>('#input').value, '')
})

test('a login that a logout overtakes never gets ready', async () => {
  const host = startHost({ sessions: [{ id: 's1', items: talk }] })
  const share = seedShare(host, 's1')
  const history = `GET /share/${share.id}/api/sessions/s1/history`
  // With the history held, the login stays between its first heartbeat and being ready, which is
  // where the removal has to strike.
  const release = host.hold(history)
  const guest = await openGuest(host, share.id)
  await guest.join(share.token)
  await host.received(history)

  await callHost(host, `DELETE /session-shares/${share.id}/participants/guest-1`)
  // The removal shows itself to the page with its next request, so one is made here. Its failure
  // is expected; what matters is that it logs the guest out before the history arrives.
  await guest.window.VantleShare!.request('/projects').catch(() => {})
  release()
  // The login that now gets its history finds its token gone and stops as cancelled, so it can't
  // replace the reason for the removal in the form.
  await guest.sees('移出', '#shared-error')
  assert.notInclude(guest.document.body.outerHTML, 'secret-')

  // Nothing is typed again: the form keeps its token until a login gets ready, and this one never
  // did.
  await guest.tap('加入协作')
  await guest.loggedIn()
  await guest.sees('secret-question')
})

test('in a low window a request opens for a seat, and never hides the messages from a watcher', async () => {
  const host = startHost({
    sessions: [{ id: 's1', items: talk, requests: [approval], queue: ['主人的消息'] }],
  })
  const share = seedShare(host, 's1', { max_controllers: 1 })
  // The rival takes the only seat, so the guest can at first do no more than watch.
  const { body: rival } = await callHost(host, `POST /share/${share.id}/join`, {
    token: share.token,
    control: true,
  })
  const guest = await openGuest(host, share.id, { width: 844, height: 390 })
  await guest.join(share.token)
  await guest.loggedIn()
  assert.isTrue(shows(guest, '#messages'))
  await guest.tap('取得协作名额')
  await guest.sees('协作名额已满', '#shared-seats')
  // Going back closes the seat panel.
  guest.window.handleBack()
  assert.notExists(guest.document.querySelector('#shared-seats'))

  await callHost(host, `POST /share/${share.id}/leave`, {}, rival.token)
  // Taking, giving up and taking again gives `seated` as true, false, true. With a seat the
  // request stands in place of the messages, and without one the messages return.
  for (const button of ['取得协作名额', '释放协作名额', '取得协作名额']) {
    await guest.tap(button)
    const seated = button === '取得协作名额'
    await guest.waitFor(() => shows(guest, '#approvals') === seated && shows(guest, '#messages') !== seated)
  }
  await guest.tap('#quick-queue')
  await guest.sees('主人的消息', '#queue')
  // Even with a seat, a guest can see the owner's queued message but finds no button enabled on
  // it.
  assert.isEmpty([...guest.document.querySelectorAll('.queued-message button:enabled')])
})

test('the rights of a share reach the page with a heartbeat, also into an open dialog', async () => {
  const own = { model: 'cedar-4', effort: '', claude_permission_mode: 'auto' }
  const host = startHost({ sessions: [{ id: 's1', agent: 'claude', items: talk, ...own }] })
  // `file_resources` is left out, which is why the link tapped below is refused.
  const capabilities = { session_settings: true, permission_settings: true, goals: true }
  const share = seedShare(host, 's1', { capabilities })
  const grant = (capabilities: object) => callHost(host, `PUT /session-shares/${share.id}`, { capabilities })
  const guest = await openGuest(host, share.id, { width: 1280 })
  await guest.join(share.token)
  await guest.loggedIn()
  await guest.tap('.bubble a')
  await guest.sees('此共享未开放查看链接文件')
  await guest.tap('#quick-goal')

  await guest.tap('#quick-model')
  await guest.type('#shared-model', ' cedar-5 ')
  // This happens while the dialog is open. The save below has to carry 'dontAsk' and not the
  // 'auto' that the dialog was opened with, or it would undo the owner's change.
  host.change('s1', { claude_permission_mode: 'dontAsk' }) // the owner does
  await guest.tap('保存并应用')
  await dialogClosed(guest)
  await guest.tap('#quick-model')
  await guest.sees('推理强度')
  await guest.beat()
  // A heartbeat with the same capabilities leaves an open dialog alone. Only a difference in them
  // makes the client tell the app to refresh, as the next grant does.
  assert.isTrue(shows(guest, '#shared-session-config'), 'nothing has changed')
  await grant({ permission_settings: true })
  await guest.beat()
  await dialogClosed(guest)
  assert.isFalse(['#quick-goal', '#mode-plan', '.rewind-conversation'].some(id => shows(guest, id)))
  // Goal mode was switched on before the right to it went, so the input must not go on asking for
  // a goal.
  assert.notInclude(guest.find<HTMLTextAreaElement>('#input').placeholder, '目标')

  await guest.tap('#quick-model')
  await guest.tap('权限模式：不询问，拒绝未授权工具')
  await guest.tap('自动接受编辑')
  await guest.tap('保存并应用')
  await dialogClosed(guest)

  await grant({ session_settings: true })
  await guest.beat()
  await guest.tap('#quick-model')
  await guest.tap('保存并应用')
  await dialogClosed(guest)
  // Each save sends just the fields that the rights of that moment allow: first both groups, then
  // the permission mode alone, then model and effort without it.
  assert.deepEqual(bodiesOf(host, `POST /share/${share.id}/api/sessions/s1/config`), [
    { model: 'cedar-5', effort: '', permission_mode: 'dontAsk' },
    { permission_mode: 'acceptEdits' },
    { model: 'cedar-5', effort: '' },
  ])

  // The page has asked for nothing that is the owner's.
  const asked = host.requests.map(({ call }) => call).filter(call => !call.startsWith('PUT /session-shares/'))
  // Lets through joining, heartbeats, the two lists and a single step below session `s1`. A path
  // such as `/sessions/s1/shares` lacks the share's prefix and would be caught.
  const guests = /\/share\/\w+\/(join|heartbeat|api\/(projects|sessions(\/s1\/[\w-]+)?))$/
  assert.isEmpty(asked.filter(call => !guests.test(call)))
})

test('the page knows a keyboard from a turned phone', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const guest = await openGuest(host, seedShare(host, 's1').id)
  const { body, documentElement: root } = guest.document
  // The order counts, since a size is judged against those before it. At width 390, a fall from
  // 844 to 500 is a keyboard, and 780 is not. The turn to 844 × 390 is lower still but changes the
  // width, so only the fall to 200 after it counts again.
  const steps: [width: number, height: number, keyboard: boolean][] = [
    [390, 844, false],
    [390, 500, true],
    [390, 780, false],
    [844, 390, false],
    [844, 200, true],
  ]
  for (const [width, height, keyboard] of steps) {
    const { style } = guest.window.frameElement as HTMLElement
    Object.assign(style, { width: `${width}px`, height: `${height}px` })
    // The property shows that the page has dealt with the new size. Without this wait the class
    // could still be that of the step before.
    await guest.waitFor(() => root.style.getPropertyValue('--shared-viewport-height') === `${height}px`)
    assert.equal(body.classList.contains('shared-keyboard-open'), keyboard, `${width} × ${height}`)
  }
})
