import { toast } from '../shell/frame/notices'
import { readTabText, writeTabText } from '../shell/host'
import { isLive, type SessionShare } from './records'

// The host gives a token once. The device that asked for it keeps it: in the native part, else for this tab.

interface ShareTokenEntry {
  token: string
  revision: string
}

/** All tokens that this page has been given, whatever the stores made of them. */
const createdShareTokens = new Map<string, ShareTokenEntry>()

/**
 * The token of a share, or empty text. One that has ended or was renewed elsewhere is forgotten: so ask only
 * about a share that has just come from the host.
 */
export function savedShareToken(profile: string, share: SessionShare): string {
  const { id, token_revision: revision } = share
  // The memory first: after a write that failed, the store still has the token before.
  const entries = [createdShareTokens.get(`${profile}:${id}`), storedEntry(profile, id)]
  const fitting = entries.find(entry => entry && (!revision || entry.revision === revision))
  if (fitting && isLive(share, Date.now())) return fitting.token
  if (entries.some(Boolean)) rememberShareToken(profile, id)
  return ''
}

/** Keeps a token, or without one forgets it. Says whether the device has stored that. */
export function rememberShareToken(profile: string, id: string, token = '', revision = ''): boolean {
  if (token) createdShareTokens.set(`${profile}:${id}`, { token, revision })
  else createdShareTokens.delete(`${profile}:${id}`)
  const stored = storeText(profile, id, token && JSON.stringify({ token, revision }))
  if (token && !stored) toast('令牌未能保存到本机，请先复制保管')
  return stored
}

const tabKey = (profile: string, id: string) => `share-token:${profile}:${id}`

function storedEntry(profile: string, id: string): ShareTokenEntry | undefined {
  try {
    const text = globalThis.Native?.shareToken?.(profile, id, 'get', '') ?? readTabText(tabKey(profile, id))
    const entry = JSON.parse(text)
    return typeof entry.token === 'string' ? entry : undefined
  } catch {
    return undefined // none, or damaged
  }
}

function storeText(profile: string, id: string, text: string): boolean {
  const bridge = globalThis.Native
  if (!bridge?.shareToken) return writeTabText(tabKey(profile, id), text || null)
  try {
    return bridge.shareToken(profile, id, 'set', text) === 'ok'
  } catch {
    return false
  }
}
