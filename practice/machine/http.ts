/*
 * Translates between HTTP requests and a connector that works on plain objects. The request body
 * is read whole and parsed, the pairing check comes before the connector, and the reply goes back
 * as a stream of one chunk: bytes as they are, anything else as JSON.
 */
import { lineFailure } from '../../desktop/core/failure'
import type { Bytes, HttpReply, HttpRequest } from '../../desktop/core/platform'
import { type Connector, type HostRequest, unreachable } from '../connector/connector'
import { refuseUnpaired } from '../connector/system'

/** A practice connector as one that speaks HTTP. */
export async function answerHttp(connector: Connector, request: HttpRequest): Promise<HttpReply> {
  const { method, path, headers, signal } = request
  const call: HostRequest = {
    method,
    path,
    body: await bodyOf(request.body, headers['Content-Type']),
    signal,
  }
  // A refusal from the pairing check is the reply itself; the connector is asked only when there
  // is none.
  const { status, body } =
    refuseUnpaired(call, headers.Authorization) ??
    (await connector.handle(call).catch(error => {
      // An aborted request must end with its own abort reason, so this comes before the look at
      // the error. The connector's unreachable error is known by its message and becomes a lost
      // connection.
      signal?.throwIfAborted()
      throw error.message === unreachable().message ? lineFailure('connection') : error
    }))
  return body instanceof Uint8Array
    ? { status, contentType: 'application/octet-stream', body: once(body) }
    : { status, contentType: 'application/json', body: once(new TextEncoder().encode(JSON.stringify(body))) }
}

/** JSON, or a form with one file. */
export async function bodyOf(body: string | Bytes = '', contentType = ''): Promise<unknown> {
  const parts: (string | Uint8Array)[] = []
  for await (const part of typeof body === 'string' ? [body] : body) parts.push(part)
  const whole = new Response(new Blob(parts as BlobPart[]), { headers: { 'Content-Type': contentType } })
  if (!contentType.startsWith('multipart/')) {
    // Text parts are simply joined. Bytes are decoded as a whole, so a character split between two
    // chunks survives. An empty body gives undefined, as JSON.parse would throw on it.
    const json = parts.every(part => typeof part === 'string') ? parts.join('') : await whole.text()
    return json ? JSON.parse(json) : undefined
  }
  const file = (await whole.formData()).get('file') as File
  return { file: { name: file.name, type: file.type, bytes: new Uint8Array(await file.arrayBuffer()) } }
}

export async function* once(bytes: Uint8Array): Bytes {
  yield bytes
}
