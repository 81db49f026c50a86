import type { Method } from '../../src/shell/bridge'
import { invalid, isRecord } from './arguments'
import { Failure, lineFailure } from './failure'
import type { Logins } from './logins'
import type { Bytes, HttpReply, HttpRequest, Platform } from './platform'
import { isTunnel, type Server, type ServerStore, sameConnector } from './server-store'

/** No reply of a connector comes near it. */
const largestReply = 128 * 2 ** 20

/** The way to each server's connector: straight to its address, or through the SSH tunnel. */
export class Connectors {
  #platform: Platform
  #servers: ServerStore
  #logins: Logins
  #running = new Set<{ profile: string; stop: AbortController }>()

  constructor(platform: Platform, servers: ServerStore, logins: Logins) {
    this.#platform = platform
    this.#servers = servers
    this.#logins = logins
    servers.watch((before, after) => {
      if (after && sameConnector(before, after)) return
      for (const { profile, stop } of this.#running) {
        if (profile === before.id) stop.abort(new Failure('服务器设置已变化，请重试', 'ProfileChanged'))
      }
    })
  }

  /** Sends JSON text and reads JSON. Nothing is repeated here. */
  ask<T>(server: Server, method: Method, path: string, body = '{}', signal?: AbortSignal): Promise<T> {
    const sends = body !== '{}' || (method !== 'GET' && method !== 'DELETE')
    const headers: Record<string, string> = sends ? { 'Content-Type': 'application/json' } : {}
    return this.exchange(
      server,
      { method, path, headers, body: sends ? body : undefined, signal },
      readJson<T>,
    )
  }

  /** One request, until `read` is done with its reply. A reply that is no success fails. */
  async exchange<T>(
    server: Server,
    request: HttpRequest,
    read: (reply: HttpReply) => Promise<T>,
  ): Promise<T> {
    const running = { profile: server.id, stop: new AbortController() }
    const { signal } = running.stop
    const stop = () => running.stop.abort(request.signal?.reason)
    request.signal?.throwIfAborted()
    request.signal?.addEventListener('abort', stop)
    this.#running.add(running)
    const take = async (reply: HttpReply) => {
      if (reply.status < 200 || reply.status >= 300) throw await refusalOf(reply)
      return read(reply)
    }
    try {
      // A login that hangs is shared, and can't be given up: the wait for it can.
      return await Promise.race([this.#send(server, { ...request, signal }, take), aborted(signal)])
    } finally {
      request.signal?.removeEventListener('abort', stop)
      this.#running.delete(running)
    }
  }

  async #send<T>(server: Server, request: HttpRequest, take: (reply: HttpReply) => Promise<T>): Promise<T> {
    if (!server.apiUrl) throw new Failure('此服务器尚未配置连接服务，请先安装并连接', 'unconfigured')
    const address = isTunnel(server) ? `http://127.0.0.1:${server.agentPort}` : server.apiUrl
    const url = below(address, request.path)
    const token = this.#servers.unseal(server, server.secrets.token)
    const headers = { ...request.headers, ...(token && { Authorization: `Bearer ${token}` }) }
    const sent = { ...request, path: url.pathname + url.search, headers }
    if (!isTunnel(server)) return take(await this.#platform.request(url.origin, sent))
    return this.#logins.shared(server, async machine => {
      request.signal?.throwIfAborted()
      return take(await machine.request(server.agentPort, sent))
    })
  }
}

/** Ends a wait after so many milliseconds, as a connection that does not answer. */
export async function within<T>(ms: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(lineFailure('timeout')), ms)
  try {
    return await Promise.race([work(stop.signal), aborted(stop.signal)])
  } finally {
    clearTimeout(timer)
  }
}

function aborted(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
}

/** The token must not follow a path to anything else on that host. */
function below(address: string, path: string): URL {
  const url = path.startsWith('/') && URL.canParse(address + path) ? new URL(address + path) : null
  if (!url?.href.startsWith(new URL(`${address}/`).href)) throw invalid('请求路径')
  return url
}

export async function readJson<T>({ status, contentType, body }: HttpReply): Promise<T> {
  const json = await readText(body)
  try {
    return JSON.parse(json)
  } catch {
    const kind = status < 300 ? '无法解析的响应' : '错误'
    throw new Failure(`连接服务返回${kind}（HTTP ${status}）`, 'InvalidResponse', { status, contentType })
  }
}

async function readText(body: Bytes): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const bytes of body) {
    text += decoder.decode(bytes, { stream: true })
    if (text.length > largestReply) throw new Failure('连接服务的响应过大，请核对 Agent 地址', 'response')
  }
  return text + decoder.decode()
}

async function refusalOf(reply: HttpReply): Promise<Failure> {
  const body = await readJson(reply)
  const detail = (isRecord(body) && body.detail) || `连接服务返回错误（HTTP ${reply.status}）`
  return new Failure(typeof detail === 'string' ? detail : JSON.stringify(detail), 'HttpError', reply)
}
