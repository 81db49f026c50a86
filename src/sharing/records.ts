import type { ShareCapabilities } from '../shell/types'

export type ShareRole = 'view' | 'collaborate'

/** One way into a session: an address, a token, and what they allow. Times are in seconds. */
export interface SessionShare {
  id: string
  name: string
  role: ShareRole
  expires: number
  revoked?: boolean
  url: string
  /** Changes with every new token. An older host has none. */
  token_revision?: string
  settings_revision?: number
  capabilities: Partial<ShareCapabilities>
  /** The guests who are online. */
  participants: ShareParticipant[]
}

export interface ShareParticipant {
  id: string
  name: string
  /** The guest holds a seat while this is ahead. */
  control_until?: number
}

export interface ShareList {
  shares: SessionShare[]
  /** The seats of the session, over all its shares. */
  maxControllers: number
  controllers: SeatHolder[]
  /** The connector's own address. */
  serviceUrl?: string
  /** Where guests come in from outside. */
  accessUrl?: string
  /** 1: the host refuses a change that was made on an older state. */
  settingsProtocol?: number
}

export interface SeatHolder {
  id: string
  name: string
}

export interface NewShare {
  name: string
  role: ShareRole
  expires_hours: number
  max_controllers: number
  capabilities: ShareCapabilities
}

/** The host gives a token this once. */
export interface IssuedToken {
  token: string
  token_revision?: string
}

export interface CreatedShare extends IssuedToken, Pick<SessionShare, 'id' | 'url' | 'expires'> {}

/** What a guest gets for the share's token. The `token` in it is the guest's own. */
export interface ShareLogin {
  token: string
  sessionId: string
  role?: ShareRole
}

/** The host's answer to a guest's heartbeat. */
export interface GuestRights {
  control: boolean
  controllers: SeatHolder[]
  maxControllers: number
  capabilities: Partial<ShareCapabilities>
}

export function isLive(
  { revoked, expires }: Pick<SessionShare, 'revoked' | 'expires'>,
  now: number,
): boolean {
  return !revoked && expires * 1_000 > now
}
