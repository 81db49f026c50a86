/*
 * Joins page and core within one process while keeping the habits of a real connection. Values are
 * copied through JSON in both directions, and messages are delivered in microtasks, after the
 * sender's current code has run. When the page goes, `gone` stops further messages to it and is
 * the signal given to uploads and downloads.
 */
import type { Core } from '../../desktop/core/core'
import { failureOf } from '../../desktop/core/failure'
import type { Channel } from '../../desktop/page/channel'
import { once } from './http'

/** A channel that needs no process. As on the wire, only JSON crosses, and never in the same moment. */
export function memoryChannel(core: Core, page: Window & typeof globalThis): Channel {
  const toCore = <T>(value: T): T => JSON.parse(JSON.stringify(value))
  // Parsed with the page's own JSON, so that objects and arrays have the prototypes of its window
  // and `instanceof` holds there.
  const toPage = <T>(value: T): T => page.JSON.parse(JSON.stringify(value))
  const gone = new AbortController()
  let line: ReturnType<Core['join']> | undefined
  page.addEventListener('pagehide', () => {
    gone.abort()
    queueMicrotask(() => line?.leave()) // behind what the page has sent last
  })

  return {
    begin: () => toPage(core.begin()),
    block: (command, args) => toPage(core.block(command, toCore(args))),

    open(receiver) {
      line = core.join({
        send(message) {
          // Copied now, not on delivery: what the sender changes afterwards must not show in the
          // message.
          const sent = toPage(message)
          queueMicrotask(() => gone.signal.aborted || receiver.message(sent))
        },
        behind: () => false,
      })
      queueMicrotask(receiver.opened)
    },
    send(message) {
      const sent = toCore(message)
      queueMicrotask(() => line?.receive(sent))
      return true
    },

    async upload(target, form, progress) {
      // Response encodes the form and picks the multipart boundary, which the content type must
      // carry along with the bytes.
      const request = new Response(form)
      const contentType = request.headers.get('Content-Type') ?? ''
      const bytes = new Uint8Array(await request.arrayBuffer())
      const { length } = bytes
      // Two steps, reported before the core gets anything: for 5 bytes, 2 and then 5.
      for (const sent of [length >> 1, length]) progress(sent, length)
      return toPage(await core.upload(target, { contentType, length, body: once(bytes) }, gone.signal))
    },
    async download(source) {
      const parts: Uint8Array[] = []
      const take = async (bytes: AsyncIterable<Uint8Array>) => {
        for await (const part of bytes) parts.push(part)
      }
      // The parts are gathered first, so a failed download throws and never hands the page half a
      // file.
      const { error } = await core.download(source, take, gone.signal)
      if (error) throw failureOf(error)
      return new page.Blob(parts as BlobPart[]).stream()
    },
  }
}
