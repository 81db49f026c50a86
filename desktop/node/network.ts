import dns, { type LookupAddress } from 'node:dns'
import { once } from 'node:events'
import http, { type IncomingMessage, type RequestOptions } from 'node:http'
import https from 'node:https'
import {
  type AddressInfo,
  connect,
  createServer,
  type LookupFunction,
  type Socket,
  type TcpNetConnectOpts,
} from 'node:net'
import { pipeline } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { Failure, type LineCode, lineFailure } from '../core/failure'
import type { Bytes, HttpReply, HttpRequest, Listener } from '../core/platform'

const lineCodes: [RegExp, LineCode][] = [
  [/^(ENOTFOUND|EAI_)/, 'dns'],
  [/^ETIMEDOUT/, 'timeout'],
  [/^E(HOST|NET)(UNREACH|DOWN)|^EADDRNOTAVAIL/, 'route'],
  [/^ECONNREFUSED/, 'refused'],
  [/CERT|TLS|SSL|^EPROTO$|^UNABLE_TO_/, 'tls'],
]

/** An error of a socket, by its code: its words may name anything. */
export function networkFailure(error: unknown): Failure {
  if (error instanceof Failure) return error
  const { code = '', syscall = '' } = (error ?? {}) as NodeJS.ErrnoException
  if (code.startsWith('HPE_')) return new Failure('对方不是 HTTP 服务，请核对地址和端口', 'response')
  const found = lineCodes.find(([pattern]) => pattern.test(code))?.[1] ?? 'connection'
  // A way that was lost later may have taken the request along: nobody may believe that it never left.
  return lineFailure(found === 'route' && /^(read|write)$/.test(syscall) ? 'connection' : found)
}

/** The address that has answered last at each place, which is a "name:port" or an origin. */
const answered = new Map<string, string>()

/** That address goes first: a silent one before it would cost seconds, each time. The others are still tried after it. */
const lookupFor =
  (place: string): LookupFunction =>
  (name, options, done) =>
    dns.lookup(name, options, (error, found, family) => {
      const rank = ({ address }: LookupAddress) => Number(address !== answered.get(place))
      done(error, Array.isArray(found) ? found.sort((one, other) => rank(one) - rank(other)) : found, family)
    })

const noteAnswer = (place: string, socket: Socket) =>
  socket.once('connect', () => answered.set(place, socket.remoteAddress ?? ''))

/** For a connection that is no HTTP request. */
export function connectTo(options: TcpNetConnectOpts): Socket {
  const place = `${options.host}:${options.port}`
  return noteAnswer(place, connect({ ...options, lookup: lookupFor(place) }))
}

/** `localAddress` is the address of this computer that the connection must come from. */
export async function reach(host: string, port: number, localAddress?: string): Promise<void> {
  const socket = connectTo({ host, port, localAddress, timeout: 8_000 })
  socket.on('timeout', () => socket.destroy(lineFailure('timeout')))
  try {
    await once(socket, 'connect')
  } catch (error) {
    throw networkFailure(error)
  } finally {
    socket.destroy()
  }
}

/** `options` may bring a connection of their own. */
export function request(
  origin: string,
  asked: HttpRequest,
  options: RequestOptions = {},
): Promise<HttpReply> {
  const { method, path, body, signal } = asked
  const headers = { ...asked.headers, 'Accept-Encoding': 'gzip' }
  return new Promise((resolve, reject) => {
    const { request } = origin.startsWith('https:') ? https : http
    const sent = request(
      origin,
      { method, path, headers, signal, lookup: lookupFor(origin), ...options },
      reply => {
        resolve({
          status: reply.statusCode ?? 0,
          contentType: reply.headers['content-type'] ?? null,
          body: bytesOf(reply),
        })
      },
    )
    sent.on('error', error => reject(networkFailure(error)))
    sent.on('socket', socket => socket.connecting && noteAnswer(origin, socket))
    if (typeof body === 'object')
      pipeline(body, sent, () => {}) // its failure is the request's
    else {
      // Node gives the body of a DELETE no length by itself.
      if (body) sent.setHeader('Content-Length', Buffer.byteLength(body))
      sent.end(body)
    }
  })
}

async function* bytesOf(reply: IncomingMessage): Bytes {
  try {
    yield* reply.headers['content-encoding'] === 'gzip' ? pipeline(reply, createGunzip(), () => {}) : reply
  } catch (error) {
    throw networkFailure(error)
  }
}

/** On 127.0.0.1 alone. Closing it ends its connections too. */
export async function listen(port: number, take: (socket: Socket) => void): Promise<Listener> {
  const sockets = new Set<Socket>()
  const server = createServer({ allowHalfOpen: true, noDelay: true }, socket => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket)).on('error', () => {})
    take(socket)
  })
  await once(server.listen(port, '127.0.0.1'), 'listening').catch(({ code }) => {
    const reason = code === 'EADDRINUSE' ? '已被占用' : '不允许使用'
    throw new Failure(`本机端口 ${port} ${reason}，请换一个端口`, 'LocalPort')
  })
  server.on('error', () => {}) // a connection that could not be taken
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}
