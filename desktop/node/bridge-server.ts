import { randomBytes, timingSafeEqual } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Core } from '../core/core'
import type { Bytes } from '../core/platform'
import { answering, htmlType, refuse, serveFile } from './built-files'

/** Bytes that a socket may have left to send before it counts as behind. */
const backlog = 512 * 1024

/**
 * Serves the built app in `root` with the bridge object of `pageScript`, and the core behind `/bridge`. The key opens
 * shells on the user's servers. It is never a cookie: a browser sends those to every port of 127.0.0.1.
 */
export function bridgeServer(
  core: Core,
  root: string,
  pageScript = 'native.js',
): { server: Server; key: string } {
  const key = randomBytes(32).toString('base64url')

  /** Another name that leads here belongs to somebody else's site. */
  const ownHost = ({ socket, headers }: IncomingMessage) => headers.host === `127.0.0.1:${socket.localPort}`

  function admitted(request: IncomingMessage, offered = ''): boolean {
    const { origin, host } = request.headers
    const [one, other] = [Buffer.from(offered), Buffer.from(key)]
    const ownOrigin = origin === undefined || origin === `http://${host}`
    return ownHost(request) && ownOrigin && one.length === other.length && timingSafeEqual(one, other)
  }

  async function answer(
    request: IncomingMessage,
    response: ServerResponse,
    gone: AbortSignal,
  ): Promise<void> {
    if (!ownHost(request)) return refuse(response, 403, '请打开启动时显示的完整地址')
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost')
    // On every reply: the page's own file can be named in more ways than one.
    response
      .setHeader('Content-Security-Policy', "frame-ancestors 'none'")
      .setHeader('Referrer-Policy', 'no-referrer')
    if (pathname === '/' || pathname === '/index.html') return servePage(response)
    if (!pathname.startsWith('/bridge')) return serveFile(root, request, response)
    if (!admitted(request, request.headers.authorization?.replace(/^Bearer /, ''))) {
      return refuse(response, 403, '请打开启动时显示的完整地址')
    }
    const field = (name: string) => searchParams.get(name) ?? ''
    const profile = field('profile')
    response.setHeader('Cache-Control', 'no-store')

    switch (`${request.method} ${pathname}`) {
      case 'POST /bridge/begin':
        return sendJson(response, core.begin())
      case 'POST /bridge/block': {
        const { command, args } = (await json(request)) as { command: string; args: unknown[] }
        return sendJson(response, core.block(command, args))
      }
      case 'POST /bridge/upload': {
        const { 'content-type': contentType = '', 'content-length': length } = request.headers
        const form = {
          contentType,
          length: Number(length),
          body: request.iterator({ destroyOnReturn: false }),
        }
        const outcome = await core.upload({ profile, sid: field('sid'), kind: field('kind') }, form, gone)
        // A browser hears a refusal only once it has got rid of the file.
        request.on('data', () => {}).resume()
        return sendJson(response, outcome)
      }
      case 'GET /bridge/download': {
        const take = (bytes: Bytes) => {
          response.writeHead(200, { 'Content-Type': 'application/octet-stream' }).flushHeaders()
          return pipeline(bytes, response)
        }
        const outcome = await core.download(
          { profile, project: field('project'), path: field('path') },
          take,
          gone,
        )
        if (!response.headersSent) sendJson(response, outcome, 502)
        else if (outcome.error) response.destroy() // half a file must not end like a whole one
        return
      }
      default:
        return refuse(response, 404, '没有这个操作')
    }
  }

  async function servePage(response: ServerResponse): Promise<void> {
    const page = await readFile(join(root, 'index.html'), 'utf8')
    response.writeHead(200, { 'Content-Type': htmlType, 'Cache-Control': 'no-cache' })
    // All else waits for this script, so the browser may keep it until the next build.
    const built = Math.round((await stat(join(root, pageScript))).mtimeMs)
    response.end(page.replace('<script', `<script src="./${pageScript}?built=${built}"></script>\n  <script`))
  }

  const server = createServer(
    { requestTimeout: 0 }, // an upload takes as long as the connection to the host needs
    answering(answer, error => console.error(`请求未能处理：${(error as Error).name}`)),
  )
  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {})
    // A page of any origin may open a socket, and can set no header but this one.
    if (request.url === '/bridge' && admitted(request, request.headers['sec-websocket-protocol'])) {
      sockets.handleUpgrade(request, socket, head, page => joinCore(core, page))
    } else socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n')
  })
  return { server, key }
}

function joinCore(core: Core, socket: WebSocket): void {
  const line = core.join({
    send: message => socket.send(JSON.stringify(message)),
    behind: () => socket.bufferedAmount > backlog,
  })
  socket.on('close', line.leave).on('error', line.leave)
  socket.on('message', data => {
    try {
      line.receive(JSON.parse(String(data)))
    } catch {
      socket.close(1007) // no page of ours says this
    }
  })
}

function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}
