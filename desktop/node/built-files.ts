import { createReadStream, statSync } from 'node:fs'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'

export const htmlType = 'text/html; charset=utf-8'

const types: Record<string, string> = {
  '.html': htmlType,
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

export const acceptsGzip = ({ headers }: IncomingMessage) =>
  /\bgzip\b/.test(String(headers['accept-encoding']))

/** Answers with a file of the built app in `root`, and of nothing else. */
export async function serveFile(
  root: string,
  request: IncomingMessage,
  response: ServerResponse,
  url = request.url ?? '/',
): Promise<void> {
  const file = fileOf(root, url)
  if (!file) return refuse(response, 404, '找不到这个文件')
  const extension = extname(file)
  const gzip = compressed.has(extension) && acceptsGzip(request)
  // Built files carry a hash of their content in their name, or the time of the build in their address.
  const lasting = /-[\w-]{8}\.\w+$/.test(file) || url.includes('?built=')
  response.writeHead(200, {
    'Content-Type': types[extension] ?? 'application/octet-stream',
    'Cache-Control': lasting ? 'public, max-age=31536000, immutable' : 'no-cache',
    ...(gzip && { 'Content-Encoding': 'gzip' }),
  })
  if (gzip) await pipeline(createReadStream(file), createGzip(), response)
  else await pipeline(createReadStream(file), response)
}

function fileOf(root: string, url: string): string | null {
  try {
    const path = decodeURIComponent(new URL(url, 'http://localhost').pathname)
    const file = normalize(join(root, path === '/' ? 'index.html' : path))
    return file.startsWith(root + sep) && statSync(file).isFile() ? file : null
  } catch {
    return null
  }
}

export function refuse(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text)
}

/** A request that goes wrong ends that request, and not the process. */
export function answering(
  answer: (request: IncomingMessage, response: ServerResponse, gone: AbortSignal) => Promise<void>,
  failed: (error: unknown) => void,
): RequestListener {
  return (request, response) => {
    const gone = new AbortController()
    response.on('close', () => response.writableFinished || gone.abort())
    answer(request, response, gone.signal).catch(error => {
      if (request.socket.destroyed) return // the browser has gone away, or was cut off
      failed(error)
      if (!response.headersSent) response.writeHead(500)
      response.end()
    })
  }
}
