import { errorText } from '../../shell/errors'
import { route } from '../../shell/route'
import { api } from '../../shell/transport'

/** How the rewind to a message stands. */
export interface RewindState {
  /** "preview": there is none yet. Any word but these three: its outcome is still being verified. */
  status: 'preview' | 'finalized' | 'rejected' | (string & {})
  previewToken?: string
  operationId?: string
  /** The chosen message counts too. */
  removedMessages?: number
  /** The text of the chosen message. */
  prefillText?: string
  /** The outcome can't be verified before the agent is connected again. */
  reconnectRequired?: boolean
}

export function isFinal({ status }: RewindState): boolean {
  return status === 'finalized' || status === 'rejected'
}

export function previewRewind(sid: string, messageId: string): Promise<RewindState> {
  return api(route`/sessions/${sid}/conversation-rewind-preview`, { message_id: messageId })
}

export function rewindStatus(sid: string, { operationId, previewToken }: RewindState): Promise<RewindState> {
  return api(route`/sessions/${sid}/conversation-rewind-status`, {
    operation_id: operationId || previewToken,
  })
}

/** Not safe to repeat. After a failure the host is asked in two ways whether it has rewound all the same. */
export async function rewindOnce(sid: string, messageId: string, preview: RewindState): Promise<RewindState> {
  try {
    const body = { message_id: messageId, preview_token: preview.previewToken }
    return await api(route`/sessions/${sid}/conversation-rewind`, body)
  } catch (error) {
    const known = await rewindStatus(sid, preview).catch(() => undefined)
    if (known) return known
    const found = await previewRewind(sid, messageId).catch(() => undefined)
    if (found?.operationId) return found
    throw previewAgain(error)
  }
}

/** A preview is good for one attempt. */
export function previewAgain(cause: unknown): Error {
  return new Error(`${errorText(cause).replace(/。$/, '')}。请关闭后重新预览。`, { cause })
}
