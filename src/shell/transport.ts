import { withoutNulls } from './border'
import type { Calls, Method, RequestErrorDetails } from './bridge'
import { recordRequestFailure } from './diagnostics'
import { isAbort, RequestError, userErrorMessage } from './errors'
import { publish } from './hooks'
import { activeServerProfile, readTabText } from './host'
import { messageId } from './text'

/**
 * The HTTP status of a failure, 0 where the host has not answered. A reply that is no JSON isn't the host's: a
 * train's network answers with its own page until its terms are accepted.
 */
export function failureStatus(error: unknown): number {
  const { status, diagnostics } = (error ?? {}) as RequestError
  if (diagnostics?.exception === 'InvalidResponse') return 0
  return status ?? diagnostics?.status ?? 0
}

/** The host has refused a request, or never got it, and done nothing of it. After any other failure it may have. */
export function hadNoEffect(error: unknown): boolean {
  const status = failureStatus(error)
  return neverLeft(error) || (status >= 400 && status < 500 && status !== 408 && status !== 429)
}

/** The native part has found no way to the host. A browser can't tell. */
export function neverLeft(error: unknown): boolean {
  const { diagnostics } = (error ?? {}) as RequestError
  return ['dns', 'route', 'refused'].includes(diagnostics?.exception ?? '')
}

/** The native part can't get through until the user has done something, and its message says what. */
export function waitsForUser(error: unknown): boolean {
  const { diagnostics } = (error ?? {}) as RequestError
  return ['ssh-auth', 'host-key', 'credentials', 'BridgeClosed'].includes(diagnostics?.exception ?? '')
}

/**
 * Asks the connector of the active server. Without a body it reads, with one it posts. The reply holds no
 * `null`, except inside the fields that `own` names.
 */
export async function api<T>(
  path: string,
  body?: unknown,
  method: Method = body === undefined ? 'GET' : 'POST',
  own: readonly string[] = [],
): Promise<T> {
  const writes = body !== undefined && (method === 'POST' || method === 'PUT')
  const background = writes && /^\/sessions\/[^/?]+\/(config|model-gateway)$/.test(path)
  const route = background ? `${path}?background=true` : path
  const context = { method, path: route, started: performance.now(), id: messageId() }
  try {
    const share = globalThis.VantleShare
    if (globalThis.Native && !share)
      return await bridgeRequest<T>(activeServerProfile, method, route, body, own)
    const reply = await (share ? share.request(route, body, method) : browserRequest(method, route, body))
    return withoutNulls(reply ?? {}, own) as T
  } catch (error) {
    if (isAbort(error)) throw error
    throw recordRequestFailure(error as RequestError, context)
  }
}

/** Asks the connector of any server through the native part, past the log of failed requests. */
export async function bridgeRequest<T>(
  profile: string,
  method: Method,
  path: string,
  body?: unknown,
  own?: readonly string[],
): Promise<T> {
  const text = JSON.stringify(body ?? {})
  // An older native part reaches the active server alone.
  const older = !globalThis.Native?.requestForProfile && profile === activeServerProfile
  const reply = await (older
    ? nativeCall('request', method, path, text)
    : nativeCall('requestForProfile', profile, method, path, text))
  return withoutNulls(reply ?? {}, own) as T
}

async function browserRequest<T>(method: Method, path: string, body: unknown): Promise<T> {
  const end = new AbortController()
  const { signal } = end
  // Nobody waits any more for the requests of a page that is being left, and they have not failed.
  const leave = () => end.abort()
  addEventListener('pagehide', leave)
  const timer = setTimeout(() => end.abort(tooLate()), patience)
  try {
    const response = await fetch(`/vantle-api${path}`, {
      method,
      headers: {
        'Content-Type': 'application/json',
        Authorization: `Bearer ${readTabText('token')}`,
      },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal,
    }).catch(unreachable)
    return await replyOf<T>(response)
  } catch (error) {
    signal.throwIfAborted()
    throw error
  } finally {
    clearTimeout(timer)
    removeEventListener('pagehide', leave)
  }
}

async function replyOf<T>(response: Response): Promise<T> {
  const { status, ok } = response
  const diagnostics = { status, contentType: response.headers.get('Content-Type') }
  let reply: { detail?: unknown } | null
  try {
    reply = await response.json()
  } catch {
    const kind = ok ? '无法解析的响应' : '错误'
    throw new RequestError(`连接服务返回${kind}（HTTP ${status}）`, {
      diagnostics: { ...diagnostics, exception: 'InvalidResponse' },
    })
  }
  if (!ok) {
    throw new RequestError(userErrorMessage(reply?.detail ?? `连接服务返回错误（HTTP ${status}）`), {
      diagnostics: { ...diagnostics, exception: 'HttpError' },
    })
  }
  return reply as T
}

/** The browser's own words on a dead connection are for the log. */
function unreachable({ name: exception, message }: Error): never {
  throw new RequestError('网络暂不可用', { diagnostics: { exception, message } })
}

/** A request ends after so long, in ms: on a dead connection it would never. */
const patience = 125_000

function tooLate(requestId?: string): RequestError {
  return new RequestError('请求超时，请重试', { requestId, diagnostics: { exception: 'BridgeTimeout' } })
}

interface PendingCall {
  resolve(value: unknown): void
  reject(error: Error): void
  timer: ReturnType<typeof setTimeout>
  chunks: string[]
}

/** These wait for a person or for long work on the host. */
const slowActions = new Set<keyof Calls>([
  'pick',
  'pickMany',
  'pickUploadDestination',
  'upload',
  'remoteSetup',
  'sshFiles',
  'saveTextDocument',
  'downloadProjectFiles',
  'shareProjectFiles',
])
const pendingNative = new Map<string, PendingCall>()
// A reply to a call of an earlier page must not match one of this page.
const requestPrefix = `${Math.random().toString(36).slice(2)}:`
let requestNumber = 0

/** Calls an asynchronous operation of the native part. */
export function nativeCall<Name extends keyof Calls>(
  action: Name,
  ...args: Parameters<Calls[Name]>
): Promise<ReturnType<Calls[Name]>> {
  const id = requestPrefix + ++requestNumber
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => timeOut(id, action), slowActions.has(action) ? 1_200_000 : patience)
    // A connector's reply may hold a person's own JSON: `bridgeRequest` knows where.
    const answer = (value: unknown) => resolve((asksConnector(action) ? value : withoutNulls(value)) as never)
    pendingNative.set(id, { resolve: answer, reject, timer, chunks: [] })
    try {
      const bridge = globalThis.Native as Record<Name, ((id: string, ...args: unknown[]) => void) | undefined>
      if (!bridge?.[action]) throw new TypeError(`Native.${action} is not a function`)
      bridge[action](id, ...args)
    } catch (error) {
      settle(id)
      reject(error)
    }
  })
}

const asksConnector = (action: keyof Calls) => action === 'request' || action === 'requestForProfile'

function settle(id: string): PendingCall | undefined {
  const call = pendingNative.get(id)
  clearTimeout(call?.timer)
  pendingNative.delete(id)
  return call
}

function timeOut(id: string, action: keyof Calls): void {
  const call = settle(id)
  if (asksConnector(action)) {
    try {
      globalThis.Native?.cancelRequest?.(id)
    } catch {
      // The request is given up either way.
    }
  }
  call?.reject(tooLate(id))
}

const detailsMark = 'VANTLE_REQUEST_ERROR:'

/** The native part's answer to a call. */
export function nativeReply(id: string, result: unknown, error?: string | null): void {
  const call = settle(id)
  if (!call) return
  if (!error) {
    call.resolve(result)
    return
  }
  const diagnostics = errorDetails(error)
  const message = userErrorMessage(diagnostics.message || diagnostics.exception || error)
  call.reject(new RequestError(message, { diagnostics, requestId: id }))
}

function errorDetails(error: string): RequestErrorDetails {
  try {
    return error.startsWith(detailsMark) ? (JSON.parse(error.slice(detailsMark.length)) ?? {}) : {}
  } catch {
    return {}
  }
}

/** A large answer comes in pieces of its JSON text. */
export function nativeReplyChunk(id: string, chunk: string, last: boolean): void {
  const call = pendingNative.get(id)
  if (!call) return
  call.chunks.push(chunk)
  if (!last) return
  let result: unknown
  try {
    result = JSON.parse(call.chunks.join(''))
  } catch {
    nativeReply(id, null, '响应数据不完整，请重试')
    return
  }
  nativeReply(id, result)
}

export function initTransport(): void {
  publish({ nativeReply, nativeReplyChunk })
}
