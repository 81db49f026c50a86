/*
 * Plays the owner of a session's shares against a practice host, from making a share through
 * copying and renewing its token to revoking and deleting it. Each test starts its own host, opens
 * the app on it and works the page by taps, then checks the screen, the records in host.world and
 * the place where tokens are kept. Many steps have a reply lost, held or refused, and that has to
 * be arranged before the request it is meant for. Tokens are looked for in the native part where a
 * test passes one, else in sessionStorage.
 */
import { assert, test } from 'vitest'
import { bodiesOf, dialogClosed, openSessionMenu, requestsOf } from '../../practice/harness/navigation-steps'
import { callHost, seedShare } from '../../practice/harness/shares'
import { type PracticeHost, startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'
import { type App, openApp } from '../../practice/open-app'
import { capabilitiesOf } from './share-capabilities'

const wide = { session: 's1', width: 1280 }
const kept = '令牌已保存在本机'

async function openSharing(app: App): Promise<void> {
  await openSessionMenu(app, 's1')
  await app.tap('#menu-share-session')
}

/** The page is read anew after each change, and the share's row comes back. */
const openShare = (app: App) => app.tap('button.share-row')
const hasBadge = (app: App) => app.document.querySelector('#projects .sharing-badge') !== null
/**
 * Looks at the host at the moment of the call, so after a renewal it gives the new token. It
 * throws while there is no share.
 */
const hostToken = (host: PracticeHost) => [...host.world.shares.values()][0]!.token

/** The phone's native part, with what was copied last. */
function phone(host: PracticeHost) {
  // An object and not a bare string, so that a test which has taken it out of the result still
  // sees later copies.
  const clipboard = { text: '' }
  const copy = (text: string) => void (clipboard.text = text)
  return { native: practiceNative(host, { direct: { copy } }), clipboard }
}

test('a share from its creation to its deletion', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const { native, clipboard } = phone(host)
  const app = await openApp(host, { ...wide, native })
  await openSharing(app)
  await app.sees('暂无共享')
  await app.tap('#share-create')
  await app.type('#share-name', ' <i>评审</i> ')
  // Only 24 gets as far as the host: the check of the bodies below finds one POST for it, one for
  // 48, and none for 721 or 1.5.
  for (const hours of ['721', '1.5', '24']) {
    await app.type('#share-hours', hours)
    if (hours === '24') {
      // The share is made, but its reply is lost and the read that would look for it fails too.
      // The 502 is set only once the POST has come in, so that no earlier read of the list uses it
      // up.
      host.loseReply('POST /sessions/s1/shares')
      void host.received('POST /sessions/s1/shares').then(() => host.fail('GET /sessions/s1/shares', 502))
      host.session('s1').maxControllers = 5 // another device sets it
    }
    await app.tap('#share-submit')
  }
  await app.sees('服务器连接暂时中断', '#form-error')
  await app.type('#share-hours', '48') // the share that is there already gives way to this one
  await app.tap('#share-submit')
  await app.tap('复制共享令牌')
  assert.equal(clipboard.text, hostToken(host))
  assert.equal(host.world.shares.size, 1)
  assert.isTrue(hasBadge(app))
  const usual = {
    session_settings: true,
    permission_settings: false,
    goals: true,
    web_search: true,
    file_resources: false,
  }
  // slice(1) passes over the POST for 24 hours. The name goes out trimmed with its tags untouched,
  // and the limit is the 5 that was set meanwhile.
  assert.deepEqual(bodiesOf(host, 'POST /sessions/s1/shares').slice(1), [
    { name: '<i>评审</i>', role: 'collaborate', expires_hours: 48, max_controllers: 5, capabilities: usual },
  ])

  const [share] = host.world.shares.values()
  await callHost(host, `POST /share/${share!.id}/join`, {
    token: clipboard.text,
    name: '小周',
    control: true,
  })
  await app.reload('s1')
  await openSharing(app)
  await openShare(app)
  await app.sees('<i>评审</i>')
  await app.sees(kept)
  const end = new Date(share!.expires * 1_000).toLocaleDateString('zh-CN')
  assert.include(app.text('.share-row'), `协作 · ${end}`)
  await app.tap('访客')
  await app.sees('协作中', '.share-guest')
  await app.tap('移除此访客')
  await app.sees('0 在线')

  await openShare(app)
  await app.tap('权限')
  assert.lengthOf(app.document.querySelectorAll('.share-capabilities :checked'), 3)
  await app.tap('目标模式')
  await app.tap('查看链接文件')
  // The host saves, but the page doesn't hear of it. capabilitySaves then reads the list and finds
  // the wanted capabilities there, which counts as saved.
  host.loseReply(`PUT /session-shares/${share!.id}`)
  await app.tap('保存开放能力')
  await openShare(app)
  assert.deepEqual(share!.capabilities, { ...usual, goals: false, file_resources: true })

  await app.tap('返回共享列表')
  await app.doubleTap('button.share-row')
  await app.tap('撤销共享')
  await openShare(app)
  await app.sees('共享已失效')
  assert.isFalse(hasBadge(app))
  // The one request comes from the press on 撤销共享; the double tap on the row has added none.
  assert.lengthOf(requestsOf(host, `DELETE /session-shares/${share!.id}`), 1)
  assert.equal(app.text('.share-actions :enabled'), '删除共享')
  assert.equal(app.window.Native!.shareToken!('phone', share!.id, 'get', ''), '')
  await app.tap('删除共享')
  // Neither the deletion nor the look at the list afterwards gets an answer, so the page must show
  // an error. At the second press the list can be read, and a share that is missing from it counts
  // as deleted.
  host.loseReply(`DELETE /session-shares/${share!.id}/record`)
  host.fail('GET /sessions/s1/shares', 502)
  await app.tap('确认删除共享')
  await app.sees('服务器连接暂时中断', '#form-error')
  await app.tap('确认删除共享')
  await app.sees('暂无共享')
})

test('a share that another device has made in the same minute is not handed out as one’s own', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, wide)
  await openSharing(app)
  await app.tap('#share-create')
  await app.choose('权限', '只读')
  const wanted = { role: 'view' as const, capabilities: capabilitiesOf() }
  // These are made after the form was opened, so its list doesn't name them and each has to be
  // told apart by other means. The first has a guest; the others differ from what is wanted in
  // role, duration or capabilities. With 24 hours wanted, a share of 720 would seem to be made 696
  // hours from now.
  const entered = seedShare(host, 's1', wanted)
  await callHost(host, `POST /share/${entered.id}/join`, { token: entered.token, name: '小周' })
  seedShare(host, 's1', { ...wanted, role: 'collaborate' })
  seedShare(host, 's1', { ...wanted, expires_hours: 720 })
  seedShare(host, 's1', { ...wanted, capabilities: capabilitiesOf({ permission_settings: true }) })
  const tokens = () => [...host.world.shares.values()].map(({ token }) => token)
  const theirs = tokens()

  host.fail('POST /sessions/s1/shares', 503, '服务器繁忙')
  await app.tap('#share-submit')
  await app.sees('服务器繁忙', '#form-error')
  await app.tap('#share-submit')
  await app.sees('共享已创建', '#modal')
  // The new share comes last in the map. Had one of the others been taken for it, issueToken would
  // have renewed that token and the lists would differ.
  assert.deepEqual(tokens().slice(0, -1), theirs)
})

test('a token is kept although its page was closed before the reply, until it is renewed elsewhere', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, wide)
  const stored = () => Object.values(sessionStorage).some(text => text.includes(hostToken(host)))
  // Leaves the page while the host holds the reply, then lets it go. The token must still be
  // stored, the dialog must stay closed, and the share opened afterwards must show the token as
  // kept.
  async function leaveDuring(call: string, button: string, exit: string): Promise<void> {
    const release = host.hold(call)
    await app.tap(button)
    await host.received(call)
    await app.tap(exit)
    await dialogClosed(app)
    release()
    await app.waitFor(stored)
    assert.isFalse(app.find<HTMLDialogElement>('#modal').open)
    await openSharing(app)
    await openShare(app)
    await app.sees(kept)
  }

  await openSharing(app)
  await app.tap('#share-create')
  // With this reply lost, the token can only come from finding the share in the list and renewing
  // it, all after the page has closed.
  host.loseReply('POST /sessions/s1/shares')
  await leaveDuring('POST /sessions/s1/shares', '#share-submit', '#close-modal')
  assert.isTrue(hasBadge(app))
  const [id] = host.world.shares.keys()
  const rotate = `POST /session-shares/${id}/rotate`
  await leaveDuring(rotate, '重新生成令牌', '#management-page-back')

  // A list that the host wrote before a renewal arrives after it.
  const list = 'GET /sessions/s1/shares'
  const release = host.hold(list, 1)
  await app.tap('#management-page-back')
  await openSharing(app)
  await app.tap('#management-page-back')
  await openSharing(app)
  await openShare(app)
  await app.tap('重新生成令牌')
  await openShare(app)
  const reads = requestsOf(host, list).length
  release()
  await app.waitFor(() => requestsOf(host, list).length > reads, 'the old list to be read again')
  // The old list names the revision before the renewal. If it were used, savedShareToken would
  // take the new token for an outdated one and forget it.
  assert.isTrue(stored())

  // The host has renewed the token and nobody has received it. The list now names a revision that
  // the stored token doesn't fit, so the page stops offering it until the next renewal.
  host.loseReply(rotate)
  await app.tap('重新生成令牌')
  await openShare(app)
  await app.sees('本机未保存令牌')
  await app.tap('重新生成令牌')
  await openShare(app)
  await app.sees(kept)

  await callHost(host, rotate, {})
  await app.tap('#management-page-back')
  await openSharing(app)
  await openShare(app)
  await app.sees('本机未保存令牌')
  assert.isNull(sessionStorage.getItem(`share-token:legacy:${id}`))
})

test('a token that cannot be stored is said so, and can still be copied', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const { token, token_revision: revision } = seedShare(host, 's1')
  const { native, clipboard } = phone(host)
  // Every write fails, since only "ok" counts as stored, and every read still gives the token from
  // before the renewal. The new one is therefore only in the page's memory, which savedShareToken
  // asks first.
  native.direct.shareToken = (_profile, _id, operation) =>
    operation === 'get' ? JSON.stringify({ token, revision }) : 'full'
  const app = await openApp(host, { ...wide, native })
  await openSharing(app)
  await openShare(app)
  await app.tap('重新生成令牌')
  await app.sees('令牌未能保存到本机，请先复制保管', '#toast')
  await openShare(app)
  await app.tap('复制共享令牌')
  assert.equal(clipboard.text, hostToken(host))
  assert.notEqual(clipboard.text, token)
})

test('what was changed elsewhere meanwhile is not overwritten', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const { id } = seedShare(host, 's1')
  const app = await openApp(host, wide)
  host.fail('GET /sessions/s1/shares', 500, '读不出来')
  await openSharing(app)
  await app.sees('读不出来')
  await app.tap('重试')

  await app.tap('.share-settings summary')
  await app.sees('在线协作 0 / 3')
  await app.type('#share-limit', '5')
  // The page has read 3 and will name that as the expected limit, so the host can refuse the 5.
  // The typed value stays in the field.
  host.session('s1').maxControllers = 2
  await app.tap('保存人数上限')
  await app.sees('已在别处修改', '#form-error')
  assert.equal(app.find<HTMLInputElement>('#share-limit').value, '5')

  await openShare(app)
  await app.tap('权限')
  await callHost(host, `PUT /session-shares/${id}`, { capabilities: { goals: true } })
  await app.tap('保存开放能力')
  await app.sees('已在别处修改', '#form-error')
  assert.deepEqual(
    [host.session('s1').maxControllers, host.world.shares.get(id)!.capabilities.goals],
    [2, true],
  )
  // The refused save has also made the page read the list again. Opening the share anew takes the
  // current revision from there, so this save goes through.
  await app.tap('返回共享列表')
  await openShare(app)
  await app.tap('权限')
  await app.tap('[name="goals"]')
  await app.tap('保存开放能力')
  await app.waitFor(() => host.world.shares.get(id)!.capabilities.goals === false, 'the second try to count')
})
