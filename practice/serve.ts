import { createReadStream, existsSync, statSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'
import { createInterface } from 'node:readline'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { createGzip, gzipSync } from 'node:zlib'
import { authorizationPage } from './connector/config/authorization-page'
import { createConnector, type HostReply, type HostRequest } from './connector/connector'
import { pairingCode, refuseUnpaired } from './connector/system'

// The built app and the practice host behind HTTP, for this machine alone.

const base = '/vantle-api'
const port = Number(process.env.PORT || 18_866)
const root = join(import.meta.dirname, '..', 'dist')
// A later start has a higher revision, so that no browser mixes its conversations with those of an earlier one.
const connector = createConnector({
  revision: Math.floor(Date.now() / 1_000),
  origin: `http://127.0.0.1:${port}`,
})
let connected = true

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
  '.png': 'image/png',
}
const compressed = new Set(['.html', '.js', '.mjs', '.css', '.json', '.svg', '.txt', '.wasm'])

const server = createServer((request, response) => {
  const answer = request.url?.startsWith(`${base}/`) ? answerCall : serveFile
  answer(request, response).catch(error => {
    if (response.destroyed) return // the browser has gone away
    console.error(error)
    if (!response.headersSent) response.writeHead(500)
    response.end()
  })
})

async function answerCall(request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (!connected) {
    request.socket.destroy()
    return
  }
  const gone = new AbortController()
  response.on('close', () => gone.abort())
  const { method = 'GET', headers } = request
  const path = request.url!.slice(base.length)
  const body = await readBody(request)
  const call: HostRequest = { method, path, body, signal: gone.signal }
  const reply = refuseUnpaired(call, headers.authorization) ?? (await connector.handle(call))
  if (connected) sendReply(response, reply, acceptsGzip(request))
  else request.socket.destroy()
}

async function readBody(request: IncomingMessage): Promise<unknown> {
  const bytes = await buffer(request)
  const type = request.headers['content-type'] ?? ''
  if (!type.startsWith('multipart/')) return bytes.length ? JSON.parse(bytes.toString()) : undefined
  const form = await new Response(bytes, { headers: { 'Content-Type': type } }).formData()
  const file = form.get('file') as File
  return { file: { name: file.name, type: file.type, bytes: new Uint8Array(await file.arrayBuffer()) } }
}

function sendReply(response: ServerResponse, { status, body }: HostReply, gzip: boolean): void {
  if (body instanceof Uint8Array) {
    response.writeHead(status, { 'Content-Type': 'application/octet-stream' }).end(body)
    return
  }
  const text = Buffer.from(JSON.stringify(body))
  const headers = { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' }
  if (!gzip || text.length < 2_000) response.writeHead(status, headers).end(text)
  else response.writeHead(status, { ...headers, 'Content-Encoding': 'gzip' }).end(gzipSync(text))
}

const acceptsGzip = ({ headers }: IncomingMessage) => /\bgzip\b/.test(String(headers['accept-encoding']))

async function serveFile(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const practicePage = authorizationPage(request.url ?? '/')
  if (practicePage) {
    response.writeHead(200, { 'Content-Type': types['.html'] }).end(practicePage)
    return
  }
  const file = fileOf(request.url ?? '/')
  if (!file) {
    response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('找不到这个文件')
    return
  }
  const extension = extname(file)
  const gzip = compressed.has(extension) && acceptsGzip(request)
  response.writeHead(200, {
    'Content-Type': types[extension] ?? 'application/octet-stream',
    // Built files carry a hash of their content in their name.
    'Cache-Control': /-[\w-]{8}\.\w+$/.test(file) ? 'public, max-age=31536000, immutable' : 'no-cache',
    ...(gzip && { 'Content-Encoding': 'gzip' }),
  })
  if (gzip) await pipeline(createReadStream(file), createGzip(), response)
  else await pipeline(createReadStream(file), response)
}

/** A file of the built app, and of nothing else. */
function fileOf(url: string): string | null {
  let path: string
  try {
    path = decodeURIComponent(new URL(url, 'http://localhost').pathname)
  } catch {
    return null
  }
  const file = normalize(join(root, path === '/' ? 'index.html' : path))
  const inside = file.startsWith(root + sep) && !path.includes('\0')
  return inside && existsSync(file) && statSync(file).isFile() ? file : null
}

server.on('error', (error: NodeJS.ErrnoException) => {
  if (error.code !== 'EADDRINUSE') throw error
  console.error(`端口 ${port} 已被占用。换一个端口：PORT=18867 npm start`)
  process.exit(1)
})

server.listen(port, '127.0.0.1', () => {
  console.log(`Vantle Agent: http://127.0.0.1:${port}/`)
  console.log(`配对码: ${pairingCode}`)
  console.log('按回车关闭或恢复连接服务（页面仍可打开），按 Ctrl+C 退出。')
  createInterface({ input: process.stdin }).on('line', () => {
    connected = !connected
    if (!connected) server.closeAllConnections()
    console.log(connected ? '连接服务已恢复。' : '连接服务已关闭，页面仍可打开。')
  })
})
