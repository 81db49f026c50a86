import type { HostReply, HostRequest } from './connector/connector'
import { isGuestCall, refuseUnpaired } from './connector/system'
import type { PracticeHost } from './host'

const base = '/vantle-api'

/** `fetch` and `XMLHttpRequest` for a page whose server is the practice host. */
export function browserRequests(window: Window & typeof globalThis, host: PracticeHost) {
  // Fetch needs its window as `this`, and holding it here keeps it reachable if the window's own
  // fetch is replaced.
  const realFetch = window.fetch.bind(window)

  /** The request has the path that the page has asked for. A host out of reach doesn't even ask for a pairing. */
  async function answer(asked: HostRequest, authorization: string | null): Promise<HostReply> {
    // A guest call keeps its full path and skips the pairing check, but hands its authorization to
    // the host.
    if (isGuestCall(asked.path)) return host.handle({ ...asked, authorization })
    // `/vantle-api/sessions` becomes `/sessions`.
    const request = { ...asked, path: asked.path.slice(base.length) }
    return (host.offline ? null : refuseUnpaired(request, authorization)) ?? host.handle(request)
  }

  async function fetch(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
    const url = String(input)
    if (!url.startsWith(base) && !isGuestCall(url)) return realFetch(input, init)
    const { method = 'GET', body, signal } = init
    const request = {
      method,
      path: url,
      body: body ? JSON.parse(String(body)) : undefined,
    }
    try {
      const authorization = new Headers(init.headers).get('Authorization')
      const reply = await answer({ ...request, signal: signal ?? undefined }, authorization)
      // An abort while the host was answering still reaches the page as an abort, even though a
      // reply exists.
      signal?.throwIfAborted()
      const { status, body } = reply
      if (body instanceof Uint8Array) return new window.Response(body as Uint8Array<ArrayBuffer>, { status })
      const headers = { 'Content-Type': 'application/json' }
      return new window.Response(JSON.stringify(body), { status, headers })
    } catch (error) {
      // The page knows errors of its own window only.
      throw signal?.aborted ? signal.reason : new window.TypeError((error as Error).message)
    }
  }

  /** As much of it as sends a file and reports the progress. */
  class UploadRequest extends window.EventTarget {
    upload = new window.EventTarget()
    status = 0
    responseText = ''
    response: unknown = ''
    responseType = ''
    timeout = 0
    readyState = 0
    path = ''
    authorization = ''
    stop = new AbortController()

    open(_method: string, url: string): void {
      this.path = url
    }
    setRequestHeader(name: string, value: string): void {
      if (name.toLowerCase() === 'authorization') this.authorization = value
    }
    abort(): void {
      this.stop.abort()
      this.tell(this, 'abort')
    }
    send(form: FormData): void {
      // Returns at once, as a real request does; the outcome comes through events.
      void this.deliver(form.get('file') as File)
    }

    async deliver(file: File): Promise<void> {
      const { name, type, size: total } = file
      const bytes = new Uint8Array(await file.arrayBuffer())
      // A file of 1,000 bytes reports 500 and then 1,000, both before the host is asked.
      for (const loaded of [total / 2, total])
        this.tell(this.upload, 'progress', { lengthComputable: true, loaded, total })
      const request = {
        method: 'POST',
        path: this.path,
        body: { file: { name, type, bytes } },
        signal: this.stop.signal,
      }
      try {
        const reply = await answer(request, this.authorization)
        this.status = reply.status
        this.responseText = JSON.stringify(reply.body)
        // Must be set before `load` is told, since handlers read the response then.
        this.response = this.responseType === 'json' ? reply.body : this.responseText
        this.readyState = 4
        this.tell(this, 'load')
      } catch {
        // After an abort the page has already been told `abort`, so `error` is left out; `loadend`
        // follows in either case.
        if (!this.stop.signal.aborted) this.tell(this, 'error')
      }
      this.tell(this, 'loadend')
    }

    tell(target: EventTarget, type: string, progress?: ProgressEventInit): void {
      const event = new window.ProgressEvent(type, progress)
      // The target is a plain EventTarget, which doesn't call `onload` and its like by itself.
      // Such a handler runs here first, then the listeners added with addEventListener.
      const handler = (target as unknown as Record<string, unknown>)[`on${type}`]
      if (typeof handler === 'function') handler.call(target, event)
      target.dispatchEvent(event)
    }
  }

  return { fetch, XMLHttpRequest: UploadRequest }
}
