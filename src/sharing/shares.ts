import { listOf } from '../shell/border'
import { toast } from '../shell/frame/notices'
import { activeServerProfile } from '../shell/host'
import { route } from '../shell/route'
import { hostNow, store } from '../shell/store'
import { repeatableSave, unlessMade } from '../shell/sync/repeatable'
import { changeLists, readSinceLastChange } from '../shell/sync/sessions'
import { api } from '../shell/transport'
import type { ShareCapabilities } from '../shell/types'
import type { CreatedShare, IssuedToken, NewShare, SessionShare, ShareList } from './records'
import { capabilitiesOf } from './share-capabilities'
import { rememberShareToken, savedShareToken } from './share-tokens'

// The owner's calls. Each keeps or forgets its token and sets the badge itself: the page may be gone by then.

/** The shares of a session as they were read. */
export interface SessionSharing extends ShareList {
  sid: string
  /** The tokens that this device has, by share. */
  tokens: Map<string, string>
}

export async function readSharing(sid: string): Promise<SessionSharing> {
  // A list from before a renewal would make the new token look out of date.
  const reply = await readSinceLastChange(() => api<Partial<ShareList>>(route`/sessions/${sid}/shares`))
  if (!Array.isArray(reply.shares)) throw new Error('共享列表响应不完整，请稍后重试')
  const shares = reply.shares.filter(({ id }) => id).map(usableShare)
  updateSessionSharingBadge(sid, shares)
  return {
    ...reply,
    sid,
    shares,
    maxControllers: reply.maxControllers ?? 3,
    controllers: listOf(reply.controllers),
    tokens: new Map(shares.map(share => [share.id, savedShareToken(activeServerProfile, share)])),
  }
}

function usableShare(share: SessionShare): SessionShare {
  const { name = '', url = '', expires = 0, capabilities = {}, participants } = share
  return { ...share, name, url, expires, capabilities, participants: listOf(participants) }
}

/** How well the host's clock is known, in seconds. */
const clockError = 60

/** For one opening of the form. Nobody has the token of a share whose reply was lost: it gets a new one, or gives way. */
export function shareCreation({ sid, shares: listed }: SessionSharing) {
  let begun = 0

  async function post(wanted: NewShare, lost: string): Promise<CreatedShare> {
    begun ||= hostNow() / 1_000 - clockError
    if (lost) await api(route`/session-shares/${lost}/record`, undefined, 'DELETE')
    const created = await api<CreatedShare>(route`/sessions/${sid}/shares`, wanted)
    keepToken(created.id, created)
    const { shared_until = 0 } = store.sessions.find(({ id }) => id === sid) ?? {}
    updateSessionSharingBadge(sid, [{ expires: shared_until }, created])
    return created
  }
  const create = repeatableSave(post, async () => {
    const { shares, maxControllers } = await readSharing(sid)
    // Another device may have made one that looks alike. Whoever has let somebody in has the token.
    const made = shares.filter(
      ({ id, revoked, participants }) =>
        !(revoked || participants.length || listed.some(share => share.id === id)),
    )
    return made.map(share => ({
      is({ name, role, expires_hours, max_controllers, capabilities }) {
        const created = share.expires - expires_hours * 3_600
        return (
          share.name === name &&
          share.role === role &&
          created >= begun &&
          created <= hostNow() / 1_000 + clockError &&
          maxControllers === max_controllers &&
          JSON.stringify(capabilitiesOf(share.capabilities)) === JSON.stringify(capabilities)
        )
      },
      base: share.id,
      get reply() {
        return issueToken(share.id).then(issued => ({ ...share, ...issued }))
      },
    }))
  })
  return (wanted: NewShare) => create(wanted, '')
}

export async function renewToken({ sid, shares }: SessionSharing, id: string): Promise<void> {
  const { stored } = await issueToken(id)
  updateSessionSharingBadge(sid, shares) // counts as a change: a list on its way is read again
  if (stored) toast('已重新生成令牌，现有访客已退出') // else the warning must stay in view
}

async function issueToken(id: string) {
  const issued = await api<IssuedToken>(route`/session-shares/${id}/rotate`, {})
  return { ...issued, stored: keepToken(id, issued) }
}

function keepToken(id: string | undefined, { token, token_revision }: Partial<IssuedToken>): boolean {
  if (!id || !token) throw new Error('未收到共享令牌，操作结果尚未确认，请在共享列表中核对')
  return rememberShareToken(activeServerProfile, id, token, token_revision)
}

/** The share stays in the list, as one that has ended. */
export function revokeShare(sharing: SessionSharing, id: string): Promise<void> {
  return endShare(sharing, id, api(route`/session-shares/${id}`, undefined, 'DELETE'))
}

export function deleteShare(sharing: SessionSharing, id: string): Promise<void> {
  const request = api<unknown>(route`/session-shares/${id}/record`, undefined, 'DELETE')
  const look = async () => {
    const { shares } = await readSharing(sharing.sid)
    return shares.some(share => share.id === id) ? undefined : true
  }
  return endShare(sharing, id, unlessMade(request, look))
}

async function endShare({ sid, shares }: SessionSharing, id: string, end: Promise<unknown>): Promise<void> {
  await end
  rememberShareToken(activeServerProfile, id)
  const others = shares.filter(share => share.id !== id)
  updateSessionSharingBadge(sid, others)
}

/** For one opening of the page. It names the limit that was read. */
export function limitSaves(sid: string): (limit: number, read: SessionSharing) => Promise<unknown> {
  function post(limit: number, { settingsProtocol, maxControllers }: SessionSharing): Promise<unknown> {
    const expected = settingsProtocol === 1 && { expected_max_controllers: maxControllers }
    return api(route`/sessions/${sid}/shares/limit`, { max_controllers: limit, ...expected }, 'PUT')
  }
  return repeatableSave(post, async () => {
    const held = await readSharing(sid)
    return [{ is: limit => limit === held.maxControllers, base: held, reply: undefined }]
  })
}

/** For one opening of a share's page. It names the share as it was read. */
export function capabilitySaves({ sid, settingsProtocol }: SessionSharing, id: string) {
  function post(capabilities: ShareCapabilities, share: SessionShare): Promise<unknown> {
    const expected = settingsProtocol === 1 && {
      expected_session_id: sid,
      expected_token_revision: share.token_revision,
      expected_settings_revision: share.settings_revision,
    }
    return api(route`/session-shares/${share.id}`, { capabilities, ...expected }, 'PUT')
  }
  return repeatableSave(post, async () => {
    const held = (await readSharing(sid)).shares.filter(share => share.id === id)
    return held.map(share => {
      const text = JSON.stringify(capabilitiesOf(share.capabilities))
      return { is: wanted => JSON.stringify(wanted) === text, base: share, reply: undefined }
    })
  })
}

export function removeGuest(id: string, guestId: string) {
  return api(route`/session-shares/${id}/participants/${guestId}`, undefined, 'DELETE')
}

/** A session's row wears its badge until the last of these shares ends. */
export function updateSessionSharingBadge(
  sid: string,
  shares: Pick<SessionShare, 'expires' | 'revoked'>[],
): void {
  const shared_until = Math.max(0, ...shares.map(({ revoked, expires }) => (revoked ? 0 : expires || 0)))
  changeLists({ revise: session => (session.id === sid ? { ...session, shared_until } : session) })
}
