import { isLive, type SeatHolder, type SessionShare } from '../../../src/sharing/records'
import type { ShareCapabilities } from '../../../src/shell/types'
import type { World } from '../world'

/** A share as the host keeps it. Times are in seconds. */
export interface HostShare extends Omit<SessionShare, 'url' | 'participants'> {
  sessionId: string
  token: string
  settings_revision: number
  capabilities: ShareCapabilities
  /** All who have ever joined, by their own tokens. */
  guests: Map<string, Guest>
}

export interface Guest {
  id: string
  name: string
  seen: number
  control_until: number
  /** Why the login has ended. */
  ended?: string
}

/** A seat lasts so long after a heartbeat, and a guest is online so long after any call. */
export const lease = 60

export const seconds = (world: World) => world.now() / 1_000

/** Twice as many hex digits as bytes. */
export function randomHex(bytes: number): string {
  const digits = (byte: number) => byte.toString(16).padStart(2, '0')
  return Array.from(crypto.getRandomValues(new Uint8Array(bytes)), digits).join('')
}

export function sharesOf(world: World, sid: string): HostShare[] {
  return [...world.shares.values()].filter(share => share.sessionId === sid)
}

export function onlineGuests(world: World, share: HostShare): Guest[] {
  if (!isLive(share, world.now())) return []
  return [...share.guests.values()].filter(({ ended, seen }) => !ended && seen + lease > seconds(world))
}

export const isSeated = (world: World, guest: Guest) => guest.control_until > seconds(world)

/** Seats are counted for the session, over all its shares. */
export function seatHolders(world: World, sid: string): SeatHolder[] {
  return sharesOf(world, sid)
    .flatMap(share => onlineGuests(world, share))
    .filter(guest => isSeated(world, guest))
    .map(({ id, name }) => ({ id, name }))
}
