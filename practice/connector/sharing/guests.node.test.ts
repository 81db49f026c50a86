/*
 * Tests sharing from the outside: guests join a practice host, call it with their own tokens, and
 * the replies are checked for status, reason and content. The tests cover the rights each call
 * needs, the limits of one shared session, the separation of tokens, the ways a login ends, and
 * the timing of seats. Each test starts its own host, and time moves only when a test changes the
 * clock object.
 */
import { assert, test } from 'vitest'
import type { CreatedShare } from '../../../src/sharing/records'
import { callHost, seedShare } from '../../harness/shares'
import { type PracticeHost, startHost } from '../../host'
import { pairedToken, refuseUnpaired } from '../system'

/**
 * The host reads the clock through a closure, so adding to clock.now moves its time without
 * waiting. Session s1 starts with one message of the owner in its queue, which later tests use as
 * the row a guest must not touch.
 */
function sharingHost() {
  const clock = { now: 1_800_000_000_000 }
  const host = startHost({
    now: () => clock.now,
    projects: [
      { id: 'p1', name: 'acme-web', path: '/srv/apps/acme-web' },
      { id: 'p2', name: 'billing', path: '/srv/apps/billing' },
    ],
    sessions: [
      { id: 's1', status: 'running', queue: ['主人的消息'] },
      { id: 's2', project_id: 'p2' },
    ],
  })
  return { host, clock }
}

/**
 * Joins a share and returns a function that calls the host as that guest. It puts the share's path
 * in front of the call: 'POST /heartbeat' becomes 'POST /share/<id>/heartbeat'. Asking for control
 * does not guarantee a seat; if none is free, the guest is still logged in.
 */
async function join(host: PracticeHost, { id, token }: CreatedShare, control = true, name = '小周') {
  const { body: login } = await callHost(host, `POST /share/${id}/join`, { token, name, control })
  const ask = (call: string, body?: unknown) =>
    callHost(host, call.replace(' /', ` /share/${id}/`), body, login.token)
  // The token hangs on the function itself, so a test can both call as the guest and use the token
  // elsewhere.
  return Object.assign(ask, { token: login.token as string })
}

const message = (id: string, more: object = {}) => ({ id, text: id, images: [], ...more })
const everything = {
  session_settings: true,
  permission_settings: true,
  goals: true,
  web_search: true,
  file_resources: true,
}

test('each call needs its seat and its capability, and nothing else', async () => {
  // Needs lists exactly what must be present. A missing entry and a superfluous one both make the
  // test fail.
  const cases: [call: string, body: object | undefined, needs: string[]][] = [
    ['GET history', undefined, []],
    ['POST goal-get', {}, []],
    ['POST context', {}, []],
    ['POST queue', message('m', { web_search_mode: 'auto' }), ['seat']],
    ['POST interrupt', {}, ['seat']],
    ['POST respond', { requestId: 1 }, ['seat']],
    ['POST queue', message('m', { goal: true }), ['seat', 'goals']],
    ['POST goal-clear', {}, ['seat', 'goals']],
    ['POST queue', message('m', { web_search_mode: 'off' }), ['seat', 'web_search']],
    ['POST mode', { mode: 'plan' }, ['seat', 'session_settings']],
    ['POST config', { model: 'x', effort: 'low' }, ['seat', 'session_settings']],
    ['POST config', { approval: 'never' }, ['seat', 'permission_settings']],
    [
      'POST config',
      { model: 'x', sandbox: 'read-only' },
      ['seat', 'session_settings', 'permission_settings'],
    ],
    ['POST linked-file', { href: 'README.md' }, ['file_resources']],
  ]
  for (const [call, body, needs] of cases) {
    // Each call runs once for every right, with that one withheld and the others granted. A new
    // host for each round keeps an interrupt or a queued message from affecting the next.
    for (const without of ['seat', ...Object.keys(everything)]) {
      const { host } = sharingHost()
      const share = seedShare(host, 's1', { capabilities: { ...everything, [without]: false } })
      // A seat is not a capability, so it is withheld by joining without control.
      const guest = await join(host, share, without !== 'seat')
      const { status } = await guest(call.replace(' ', ' /api/sessions/s1/'), body)
      // Works in both directions: 403 must come if the withheld right is needed, and must not come
      // otherwise. Any other status counts as passing the guest rules, even if the call then fails
      // for its own reasons.
      assert.equal(status === 403, needs.includes(without), `${call} without ${without}: ${status}`)
    }
  }
})

test('a guest with every right sees one session, and changes only what is their own', async () => {
  const { host } = sharingHost()
  const share = seedShare(host, 's1', { capabilities: everything })
  const guest = await join(host, share)
  const file = { name: 'a.png', type: 'image/png', bytes: new Uint8Array(1) }
  // The same file goes to both sessions, so the two uploads differ in where they belong and not in
  // their content.
  const { body: foreign } = await callHost(host, 'POST /sessions/s2/upload', { file })
  const { body: own } = await guest('POST /api/sessions/s1/upload', { file })
  const { body: receipt } = await guest(
    'POST /api/sessions/s1/queue',
    message('mine', { images: [own.name] }),
  )
  const editable = receipt.queue.map((row: { sharedEditable: boolean }) => row.sharedEditable)
  // The owner's message comes first and the guest's second, and only the latter may be edited.
  assert.deepEqual(editable, [false, true])

  // The link lies inside the shared project but leads out of it. The last call in the table tries
  // to read through it.
  host.world.disk.link('/srv/apps/acme-web/outside', '/etc')
  // The guest has a seat and all capabilities here, so none of these refusals can be put down to a
  // missing right.
  const refused: [call: string, body?: object][] = [
    ['GET /api/sessions/s2/history'],
    ['GET /api/sessions/s1/../s2/history'],
    ['POST /api/sessions/s2/queue', message('m')],
    ['GET /api/sessions/s1/shares'],
    [`POST /api/session-shares/${share.id}/rotate`, {}],
    ['GET /api/projects/p1/files'],
    ['DELETE /api/sessions/s1'],
    ['POST /api/sessions/s1/rename', { title: '我的' }],
    ['POST /api/sessions/s1/commands', { refresh: true }],
    ['POST /api/sessions/s1/config', { output_style: 'x' }],
    ['POST /api/sessions/s1/linked-file', { href: '/srv/apps/billing/README.md' }],
    ['DELETE /api/sessions/s1/queue/message-1'],
    ['POST /api/sessions/s1/queue/message-1/edit', {}],
    ['POST /api/sessions/s1/queue/mine/cancel-unsubmitted', { confirmed: true }],
    [`GET /api/sessions/s1/image-data/${foreign.name}`],
    ['POST /api/sessions/s1/queue', message('m', { images: [foreign.name] })],
    ['POST /api/sessions/s1/queue', message('m', { skills: [{ name: 'x', path: foreign.name }] })],
    ['POST /api/sessions/s1/queue', message('m', { text: { length: 1 } })],
    ['PUT /api/sessions/s1/queue/mine', { text: '没有图片字段' }],
    ['POST /api/sessions/s1/linked-file', { href: 'outside/hosts' }],
  ]
  for (const [call, body] of refused) {
    const reply = await guest(call, body)
    assert.equal(reply.status, 403, call)
    // Each refusal must carry a reason in Chinese, since a bare status would leave the guest
    // without an explanation.
    assert.match(reply.body.detail, /\p{Script=Han}/u)
  }
  for (const [list, only] of Object.entries({ sessions: 's1', projects: 'p1' })) {
    const { body: rows } = await guest(`GET /api/${list}?include_archived=true`)
    assert.deepEqual([rows.length, rows[0].id], [1, only])
  }
  // What belongs to the guest still works after all the refusals. Once their own message is
  // deleted, just the owner's is left, which also shows that no refused call queued anything.
  assert.equal((await guest(`GET /api/sessions/s1/image-data/${own.name}`)).status, 200)
  assert.equal((await guest('DELETE /api/sessions/s1/queue/mine')).status, 200)
  assert.deepEqual(host.queuedTexts('s1'), ['主人的消息'])
})

test('each token opens its own door alone, and no list holds one', async () => {
  const { host } = sharingHost()
  const [share, other] = [seedShare(host, 's1'), seedShare(host, 's1')]
  const guest = await join(host, share)
  const stranger = await join(host, other)
  // None of these is a login to this share: its own share token, a guest's token from another
  // share of the same session, the owner's pairing token, and no token.
  for (const token of [share.token, stranger.token, pairedToken, undefined]) {
    assert.equal((await callHost(host, `GET /share/${share.id}/api/sessions`, undefined, token)).status, 401)
  }
  // The reverse holds too: a guest's token does not pass the check on the owner's side.
  assert.equal(refuseUnpaired({ method: 'GET', path: '/sessions' }, `Bearer ${guest.token}`)?.status, 401)

  const joinWith = (token: string) => callHost(host, `POST /share/${share.id}/join`, { token })
  // One digit short fails the format check, before any comparison, and gives 422. Well-formed but
  // wrong tokens give 401.
  assert.deepEqual(await joinWith(share.token.slice(1)), { status: 422, body: {} })
  assert.equal((await joinWith(other.token)).status, 401)
  assert.equal((await joinWith(guest.token)).status, 401)

  const list = JSON.stringify(await callHost(host, 'GET /sessions/s1/shares'))
  for (const token of [share.token, guest.token]) assert.notInclude(list, token)
})

test('whatever ends a login frees the seat, and the next call says why', async () => {
  const endings: [call: string, reason: string][] = [
    ['POST /session-shares/:id/rotate', '令牌已更新'],
    ['DELETE /session-shares/:id', '已被撤销'],
    ['DELETE /session-shares/:id/record', '已被删除'],
    ['DELETE /session-shares/:id/participants/guest-1', '移出'],
    ['POST /share/:id/leave', '已退出'],
    ['DELETE /sessions/s1', '会话已被删除'],
    ['', '已过期'],
  ]
  // The empty call stands for expiry: the clock moves 3,600,000 ms, the full hour for which the
  // share was made. The guest's token goes along with every call because leaving needs it.
  for (const [call, reason] of endings) {
    const { host, clock } = sharingHost()
    const share = seedShare(host, 's1', { expires_hours: 1 })
    const guest = await join(host, share)
    if (call) await callHost(host, call.replace(':id', share.id), {}, guest.token)
    else clock.now += 3_600_000
    // Two calls are made so that the reason is shown to last, and is not given just once.
    for (const { status, body } of [await guest('POST /heartbeat', {}), await guest('GET /api/sessions')]) {
      assert.equal(status, 401, call)
      assert.include(body.detail, reason)
    }
    // A deleted session has no list of controllers to return, hence the fallback to an empty one.
    assert.isEmpty((await callHost(host, 'GET /sessions/s1/shares')).body.controllers ?? [], call)
  }
})

test('seats are counted over all shares of a session, and last a minute after a heartbeat', async () => {
  const { host, clock } = sharingHost()
  const seats = { max_controllers: 1 }
  const first = await join(host, seedShare(host, 's1', seats))
  const second = await join(host, seedShare(host, 's1', seats), true, '小李')
  const reader = await join(host, seedShare(host, 's1', { ...seats, role: 'view' }))
  const take = { control: true }

  // The first guest holds the only seat, so the second joined without one. A plain heartbeat does
  // not claim it.
  assert.isFalse((await second('POST /heartbeat', {})).body.control)
  assert.equal((await reader('POST /heartbeat', take)).status, 403)
  // The first guest's seat, taken at 0 s, would last until 60 s. The heartbeat at 59 s extends it
  // to 119 s.
  clock.now += 59_000
  assert.isTrue((await first('POST /heartbeat', {})).body.control)
  clock.now += 59_000
  // At 118 s the seat is still held, although the second guest comes through another share.
  assert.equal((await second('POST /heartbeat', take)).status, 409)
  // At 120 s the seat has run out without anyone giving it up, and the second guest gets it.
  clock.now += 2_000
  assert.deepEqual((await second('POST /heartbeat', take)).body.controllers, [
    { id: 'guest-2', name: '小李' },
  ])
  // The login outlives the seat: the answer is 403 for the missing seat, not 401.
  assert.equal((await first('POST /api/sessions/s1/queue', message('late'))).status, 403)
})
