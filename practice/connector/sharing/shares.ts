/*
 * Lets the owner list, create, change, rotate, revoke and delete shares, and remove guests.
 * Handlers find a share through shareOf, or through liveShare where it must still be valid.
 * Changes to a share's existence or lifetime are followed by markSession, which copies the latest
 * expiry to the session. Settings can be saved with the revisions the owner last saw, so that an
 * outdated form is refused.
 */
import type { CreatedShare, NewShare, SessionShare, ShareList } from '../../../src/sharing/records'
import { isLive } from '../../../src/sharing/records'
import type { ShareCapabilities } from '../../../src/shell/types'
import { type Answers, Refusal, sessionOf, update, type World } from '../world'
import { type HostShare, onlineGuests, randomHex, seatHolders, seconds, sharesOf } from './records'

// The owner's side of sharing. A token leaves the host once, when it is made: no list holds one.

export const shareAnswers: Answers = {
  'GET /sessions/:sid/shares': (world, { params }): ShareList => {
    const { state, maxControllers } = sessionOf(world, params.sid)
    // The map keeps the order in which shares were made; reversing puts the newest first.
    return {
      shares: sharesOf(world, state.id)
        .map(share => listed(world, share))
        .reverse(),
      maxControllers,
      controllers: seatHolders(world, state.id),
      serviceUrl: world.origin,
      accessUrl: world.publicUrl || undefined,
      settingsProtocol: 1,
    }
  },

  'POST /sessions/:sid/shares': (world, { params, body }) => addShare(world, params.sid ?? '', body),

  'PUT /sessions/:sid/shares/limit': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    // Must come before the assignment below, or an outdated form would overwrite a newer limit.
    expect(body.expected_max_controllers, session.maxControllers)
    session.maxControllers = seatLimit(body.max_controllers)
    return {}
  },

  'PUT /session-shares/:id': (world, { params, body }) => {
    const share = liveShare(world, params.id)
    // All comparisons come before the first change, so a refused save leaves the share as it was.
    // Rotating changes the token revision; saving here raises the settings revision.
    expect(body.expected_session_id, share.sessionId)
    expect(body.expected_token_revision, share.token_revision)
    expect(body.expected_settings_revision, share.settings_revision)
    share.capabilities = granted(body.capabilities)
    share.settings_revision++
    return {}
  },

  'POST /session-shares/:id/rotate': (world, { params }) => {
    const share = liveShare(world, params.id)
    const issued = newToken()
    Object.assign(share, issued)
    // Everyone who joined with the old token has to join again. A guest who had already left or
    // been removed keeps that earlier reason.
    for (const guest of share.guests.values()) guest.ended ??= '共享令牌已更新，请向分享者索取新令牌'
    return issued
  },

  'DELETE /session-shares/:id': (world, { params }) => {
    // Uses shareOf, not liveShare, so a share that has expired can still be revoked.
    const share = shareOf(world, params.id)
    share.revoked = true
    markSession(world, share.sessionId)
    return {}
  },

  'DELETE /session-shares/:id/record': (world, { params }) => {
    const { id, sessionId } = shareOf(world, params.id)
    // Deleted before markSession runs, so that its expiry no longer counts for the session.
    world.shares.delete(id)
    markSession(world, sessionId)
    return {}
  },

  'DELETE /session-shares/:id/participants/:guestId': (world, { params }) => {
    // Guests are keyed by their tokens, which the owner never gets, so the id has to be searched
    // for among the values.
    const guest = [...shareOf(world, params.id).guests.values()].find(({ id }) => id === params.guestId)
    if (!guest) throw new Refusal(404, '访客不存在')
    guest.ended ??= '你已被分享者移出此共享'
    return {}
  },
}

/**
 * Checks the request, stores the share and returns its token with the address. The remaining
 * checks that can refuse come before or within the change of the seat limit, so a bad request
 * changes nothing.
 */
export function addShare(world: World, sid: string, wanted: NewShare): CreatedShare {
  const session = sessionOf(world, sid)
  const { role } = wanted
  const name = String(wanted.name ?? '').trim()
  if (!name || name.length > 60) throw new Refusal(400, '名称应为 1 至 60 个字符')
  if (role !== 'view' && role !== 'collaborate') throw new Refusal(400, '权限应为协作或只读')
  const hours = wholeNumber(wanted.expires_hours, 720, '有效期')
  // The limit belongs to the session: a new share with 2 seats also lowers it to 2 for the older
  // shares.
  session.maxControllers = seatLimit(wanted.max_controllers)
  const id = randomHex(12)
  // Whole seconds: 24 hours add 86,400 to the current second.
  const expires = Math.floor(seconds(world)) + hours * 3_600
  const issued = newToken()
  const settings = { capabilities: granted(wanted.capabilities), settings_revision: 1 }
  world.shares.set(id, { id, sessionId: sid, name, role, expires, ...issued, ...settings, guests: new Map() })
  markSession(world, sid)
  return { id, url: addressOf(world, id), expires, ...issued }
}

/** One share that has run out, and one that lasts. Nobody has their tokens. */
export function demonstrateShares(world: World, sid: string): void {
  const usual = {
    expires_hours: 24,
    max_controllers: 3,
    capabilities: granted({ goals: true, web_search: true }),
  }
  const { id } = addShare(world, sid, { ...usual, name: '周会演示', role: 'view' })
  // An expired share cannot be requested, as at least one hour is demanded. So 24 hours are
  // granted and 72 taken off, which puts the end 48 hours in the past. The next addShare marks the
  // session anew with the right time.
  shareOf(world, id).expires -= 3 * 24 * 3_600
  addShare(world, sid, { ...usual, name: '和数据组一起核对', role: 'collaborate' })
}

const newToken = () => ({ token: randomHex(32), token_revision: randomHex(8) })
const addressOf = (world: World, id: string) => `${world.publicUrl || world.origin}/share/${id}`
const seatLimit = (value: number) => wholeNumber(value, 10, '协作人数上限')

function listed(world: World, share: HostShare): SessionShare {
  // Fields are picked by name so that the token and the guests map, whose keys are tokens, stay
  // out of the list.
  const { id, name, role, expires, revoked = false, token_revision, settings_revision, capabilities } = share
  const participants = onlineGuests(world, share).map(({ id, name, control_until }) => ({
    id,
    name,
    control_until,
  }))
  const url = addressOf(world, id)
  return {
    id,
    name,
    role,
    expires,
    revoked,
    url,
    token_revision,
    settings_revision,
    capabilities,
    participants,
  }
}

/**
 * A share whose session is gone counts as missing, even if its record is still in the map.
 */
function shareOf(world: World, id = ''): HostShare {
  const share = world.shares.get(id)
  if (!share || !world.sessions.has(share.sessionId)) throw new Refusal(404, '共享不存在')
  return share
}

function liveShare(world: World, id?: string): HostShare {
  const share = shareOf(world, id)
  if (!isLive(share, world.now())) throw new Refusal(409, '共享已失效')
  return share
}

/** The session's record says how long it is shared: the badge lasts through every reading of the lists. */
function markSession(world: World, sid: string): void {
  // Revoked shares count as 0. With ends of 1,000 and 2,000 and one revoked share, the session
  // gets 2,000. The extra 0 covers a session without shares, for which Math.max would give
  // -Infinity.
  const ends = sharesOf(world, sid).map(({ revoked, expires }) => (revoked ? 0 : expires))
  update(sessionOf(world, sid), { shared_until: Math.max(0, ...ends) })
}

/** What is not granted in so many words is not granted. */
function granted(wanted?: Partial<ShareCapabilities>): ShareCapabilities {
  // Only a literal true grants a capability; 1, 'true' or a missing field gives false. Unknown
  // keys are dropped.
  return {
    session_settings: wanted?.session_settings === true,
    permission_settings: wanted?.permission_settings === true,
    goals: wanted?.goals === true,
    web_search: wanted?.web_search === true,
    file_resources: wanted?.file_resources === true,
  }
}

function wholeNumber(value: number, most: number, what: string): number {
  // Number.isInteger does not convert, so the text '3', NaN and a missing value are refused like 0
  // or 2.5.
  if (Number.isInteger(value) && value >= 1 && value <= most) return value
  throw new Refusal(400, `${what}应为 1 至 ${most} 的整数`)
}

function expect(expected: unknown, actual: unknown): void {
  // A caller that sends no expected value skips the comparison.
  if (expected !== undefined && expected !== actual) {
    throw new Refusal(409, '共享设置已在别处修改，请重新打开后再保存')
  }
}
