import type { RequestErrorDetails } from './bridge'
import type { DiagnosticEntry } from './types'

/** A request that failed, with a message to show. */
export class RequestError extends Error {
  diagnostics?: RequestErrorDetails
  /** The id under which the native part knew the request. */
  requestId?: string
  /** What the log keeps of it. */
  report?: DiagnosticEntry
  /** Set by the share client in place of `diagnostics`. */
  status?: number
  network?: boolean

  constructor(message: string, fields: { diagnostics?: RequestErrorDetails; requestId?: string } = {}) {
    super(message)
    Object.assign(this, fields)
  }
}

/** What a changed turn means for a queued message. */
export const turnChanged = '当前任务轮次已变化，消息已保留在原队列中，等待发送'

/** Raw words of the connector, the native part and the network, as the user should read them. */
export function userErrorMessage(message?: unknown): string {
  const words = typeof message === 'object' && message ? JSON.stringify(message) : String(message ?? '')
  const text = words || '请求未完成，请稍后重试'
  const plain = text.replace(/^(?:HTTP\s+)?[1-5]\d\d\s*[:：]\s*/i, '')
  if (/unexpected end of stream|connection reset|broken pipe|socket closed|ECONNRESET/i.test(plain)) {
    return '服务器连接暂时中断'
  }
  if (/expected active turn id|Current turn changed/.test(plain)) return turnChanged
  return plain
}

/** What to show of anything that was thrown. */
export function errorText(error: unknown): string {
  // A field was missing that we had counted on. The engine's words on that help nobody.
  if (error instanceof TypeError && /null|undefined|iterable/.test(error.message))
    return '响应数据不完整，请重试'
  return error instanceof Error ? error.message : userErrorMessage(error)
}

/** The wait was given up on purpose: nobody is told. */
export function isAbort(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError'
}

/** The user has dismissed a chooser of the native part: that needs no notice. */
export function isCancelled(error: unknown): boolean {
  return errorText(error).includes('cancelled')
}
