import { unlessDead } from './dead-request'

/** What the host has of the thing that is edited. */
export interface Held<Content, Base, Reply> {
  is(content: Content): boolean
  /** What a further save must name: a revision, or the id of what was new before. */
  base: Base
  /** The answer that a save of it has got, or would have got. */
  reply: Reply
}

/**
 * Makes the saves of one editor safe to repeat, though the host refuses a revision that is no longer its own, and
 * makes a second thing of what is sent as new twice. Where a reply may have been lost, `read` tells what the host
 * has. If that was sent from here, it is saved, and what has been typed since builds on it.
 */
export function repeatableSave<Content, Base, Reply>(
  post: (content: Content, base: Base) => Promise<Reply>,
  read: () => Promise<Held<Content, Base, Reply>[]>,
): (content: Content, base: Base) => Promise<Reply> {
  /** They have left without a good reply. */
  const sent: Content[] = []

  async function arrived(): Promise<Held<Content, Base, Reply> | undefined> {
    const rows = await unlessDead(read())
    return rows.find(row => sent.some(content => row.is(content)))
  }

  return async (content, base) => {
    const earlier = sent.length ? await arrived() : undefined
    sent.push(content)
    const reply = earlier?.is(content)
      ? earlier.reply
      : await unlessDead(post(content, earlier ? earlier.base : base)).catch(async error => {
          const held = await arrived().catch(() => undefined)
          if (!held?.is(content)) throw error
          return held.reply
        })
    sent.length = 0
    return reply
  }
}

/** Deletes. What is not there after a failure has been deleted, by this try or by one whose reply was lost. */
export function repeatableDelete<T>(
  request: Promise<T>,
  isThere: () => Promise<boolean>,
): Promise<T | undefined> {
  return unlessDead(request).catch(async error => {
    if (await unlessDead(isThere()).catch(() => true)) throw error
    return undefined
  })
}
