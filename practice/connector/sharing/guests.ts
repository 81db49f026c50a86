/*
 * Logs guests in to a share, checks their later calls and manages their seats. Joining trades the
 * share's token for a personal one, under which the guest is stored; admit then finds the guest by
 * that token and returns the Visit the other code works with. A seat is just a time in
 * control_until, which heartbeats push forward and which lapses by itself.
 */
import type { GuestRights, ShareLogin } from '../../../src/sharing/records'
import { isLive } from '../../../src/sharing/records'
import { type Answers, type Call, type HostSession, Refusal, type World } from '../world'
import { type Guest, type HostShare, isSeated, lease, randomHex, seatHolders, seconds } from './records'

// Guests come, stay and go. The share's token only opens the door: each gets a token of their own.

/** A guest whose login holds, and where they are. */
export interface Visit {
  world: World
  share: HostShare
  session: HostSession
  guest: Guest
}

export const guestAnswers: Answers = {
  'POST /share/:share/join': (world, { params, body }): ShareLogin => {
    // The length matches newToken, whose 32 bytes make 64 hex digits.
    if (typeof body.token !== 'string' || !/^[0-9a-f]{64}$/.test(body.token)) throw new Refusal(422, '')
    const { share, session } = openShare(world, params.share)
    if (body.token !== share.token) throw new Refusal(401, '共享令牌不正确，请核对后重试')
    const name =
      String(body.name ?? '')
        .trim()
        .slice(0, 40) || '访客'
    const guest = { id: world.id('guest'), name, seen: seconds(world), control_until: 0 }
    const token = randomHex(32)
    share.guests.set(token, guest)
    const visit = { world, share, session, guest }
    // A refused seat does not fail the join: the guest comes in as a reader and can ask again by
    // heartbeat.
    if (body.control === true && !seatRefusal(visit)) seat(visit)
    return { token, sessionId: share.sessionId, role: share.role }
  },

  'POST /share/:share/heartbeat': (world, call): GuestRights => {
    const visit = admit(world, call.params.share, call)
    const { share, session, guest } = visit
    const seated = isSeated(world, guest)
    // Without a control field the guest keeps what they have: a held seat is renewed, but a lapsed
    // one is not taken again.
    const control = typeof call.body.control === 'boolean' ? call.body.control : seated
    // A guest who is seated skips the check, as their own seat counts towards the limit. With one
    // seat in all, they could otherwise never renew it.
    const refusal = control && !seated && seatRefusal(visit)
    if (refusal) throw refusal
    if (control) seat(visit)
    else guest.control_until = 0
    const controllers = seatHolders(world, share.sessionId)
    return { control, controllers, maxControllers: session.maxControllers, capabilities: share.capabilities }
  },

  'POST /share/:share/leave': (world, call) => {
    // The guest is marked and not removed, so that a later call can still be told the reason.
    admit(world, call.params.share, call).guest.ended = '你已退出此共享'
    return {}
  },
}

/** Asked for every call. A 401 sends the guest back to the form, with its reason. */
export function admit(
  world: World,
  shareId: string | undefined,
  { authorization }: Pick<Call, 'authorization'>,
): Visit {
  const { share, session } = openShare(world, shareId)
  const guest = share.guests.get(authorization?.match(/^Bearer (.+)$/)?.[1] ?? '')
  if (!guest) throw new Refusal(401, '登录已失效，请重新输入共享令牌')
  if (guest.ended) throw new Refusal(401, guest.ended)
  // Set after the checks, so a refused call does not make a guest look online.
  guest.seen = seconds(world)
  return { world, share, session, guest }
}

function openShare(world: World, id = ''): Pick<Visit, 'share' | 'session'> {
  const share = world.shares.get(id)
  if (!share) throw new Refusal(401, '此共享不存在或已被删除')
  if (!isLive(share, world.now())) throw new Refusal(401, share.revoked ? '此共享已被撤销' : '此共享已过期')
  const session = world.sessions.get(share.sessionId)
  if (!session) throw new Refusal(401, '共享的会话已被删除')
  return { share, session }
}

function seatRefusal({ world, share, session }: Visit): Refusal | undefined {
  if (share.role !== 'collaborate') return new Refusal(403, '此共享为只读，不能参与协作')
  // More seats than the limit may be taken, since the owner can lower it while guests are seated.
  const full = seatHolders(world, share.sessionId).length >= session.maxControllers
  return full ? new Refusal(409, '协作名额已满，请等待其他访客释放') : undefined
}

function seat({ world, guest }: Visit): void {
  guest.control_until = seconds(world) + lease
}
