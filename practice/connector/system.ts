import type { HostReply, HostRequest } from './connector'
import { randomHex } from './sharing/records'
import { type Answers, Refusal } from './world'

export let pairingCode = '123456'

/** The same after each start, so that a browser stays paired. */
export let pairedToken = 'practice'

/** Where the files are real, others who use this computer must not know the code, nor find it by trying. */
export function pairAnew(): void {
  pairingCode = randomHex(6)
  pairedToken = randomHex(16)
}

export const connectorVersion = '1.4.2'

export const systemAnswers: Answers = {
  'GET /health': ({ version, outdated }) => ({ ok: true, version, groupToolJobs: !outdated }),

  'POST /pair': (_world, { body }) => {
    if (body.code !== pairingCode) throw new Refusal(403, '配对码不正确')
    return { token: pairedToken }
  },

  'GET /system/status': world => {
    const sessions = [...world.sessions.values()]
    return {
      version: world.version,
      uptimeSeconds: Math.floor((world.now() - world.started) / 1_000),
      storage: { freeBytes: 181.4 * 2 ** 30, totalBytes: 480 * 2 ** 30 },
      sessions: { running: sessions.filter(({ state }) => state.status === 'running').length },
      pendingRequests: sessions.reduce((sum, { requests }) => sum + requests.length, 0),
      queuedMessages: sessions.reduce((sum, { queue }) => sum + queue.length, 0),
    }
  },
}

/** A call below a share's address. It keeps its whole path, and needs no pairing. */
export const isGuestCall = (url: string) => /^\/share\/[^/?]+\/[^?]/.test(url)

/** What a browser gets that has not been paired. */
export function refuseUnpaired(
  { method, path }: HostRequest,
  authorization?: string | null,
): HostReply | null {
  const open = ['POST /pair', 'GET /health'].includes(`${method} ${path}`)
  if (open || authorization === `Bearer ${pairedToken}`) return null
  return { status: 401, body: { detail: '尚未配对，请输入配对码' } }
}
