import { errorText } from '../../shell/errors'
import { pause } from '../../shell/pause'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { api, failureStatus, waitsForUser } from '../../shell/transport'

const askPause = 1_000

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

/** Waits for the connection to return, if need be. */
export function rewindStatus(
  sid: string,
  { operationId, previewToken }: RewindState,
  signal: AbortSignal,
): Promise<RewindState> {
  const body = { operation_id: operationId || previewToken }
  return untilAnswered(() => api(route`/sessions/${sid}/conversation-rewind-status`, body), signal)
}

/**
 * Not safe to repeat. After a failure the host is asked in two ways whether it has rewound all the same.
 * `doubt` is called if it can't even be asked at the moment.
 */
export async function rewindOnce(
  sid: string,
  messageId: string,
  preview: RewindState,
  signal: AbortSignal,
  doubt: () => void,
): Promise<RewindState> {
  try {
    const body = { message_id: messageId, preview_token: preview.previewToken }
    return await unlessDead(api(route`/sessions/${sid}/conversation-rewind`, body))
  } catch (error) {
    if (!failureStatus(error)) doubt()
    const known = await rewindStatus(sid, preview, signal).catch(() => undefined)
    if (known) return known
    const found = await untilAnswered(() => previewRewind(sid, messageId), signal).catch(() => undefined)
    if (found?.operationId) return found
    // Whoever has left meanwhile hasn't waited for the answer.
    if (signal.aborted && !failureStatus(error)) throw new Error('回退结果尚未确认，连接恢复后以对话为准。')
    throw previewAgain(error)
  }
}

/** Asks again while there is no connection. A refusal is an answer. */
async function untilAnswered<T>(ask: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (;;) {
    try {
      return await unlessDead(ask())
    } catch (error) {
      if (failureStatus(error) || waitsForUser(error)) throw error
    }
    await pause(askPause, signal)
  }
}

/** A preview is good for one attempt. */
export function previewAgain(cause: unknown): Error {
  return new Error(`${errorText(cause).replace(/。$/, '')}。请关闭后重新预览。`, { cause })
}
