import type { CreatedShare, NewShare } from '../../src/sharing/records'
import type { ShareCapabilities } from '../../src/shell/types'
import { addShare } from '../connector/sharing/shares'
import type { PracticeHost } from '../host'

interface ShareSeed extends Partial<Omit<NewShare, 'capabilities'>> {
  /** Those that are not named are off. */
  capabilities?: Partial<ShareCapabilities>
}

/** A share of a session, made without the owner's pages. */
export function seedShare(host: PracticeHost, sid: string, seed: ShareSeed = {}): CreatedShare {
  const usual = { name: '研究协作', role: 'collaborate', expires_hours: 24, max_controllers: 3 }
  return addShare(host.world, sid, { ...usual, ...seed } as NewShare)
}

/** One request, such as 'POST /share/<id>/heartbeat'; with a token it is a guest's. */
export function callHost(host: PracticeHost, call: string, body?: unknown, token?: string) {
  const [method = '', path = ''] = call.split(' ')
  const reply = host.handle({ method, path, body, authorization: token && `Bearer ${token}` })
  // biome-ignore lint/suspicious/noExplicitAny: a test knows the reply it looks at
  return reply as Promise<{ status: number; body: any }>
}
