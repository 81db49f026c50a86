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
    const rows = await read()
    return rows.find(row => sent.some(content => row.is(content)))
  }

  return async (content, base) => {
    const earlier = sent.length ? await unlessDead(arrived()) : undefined
    sent.push(content)
    const look = async () => {
      const held = await arrived()
      return held?.is(content) ? { reply: held.reply } : undefined
    }
    const send = async () => ({ reply: await post(content, earlier ? earlier.base : base) })
    const { reply } = earlier?.is(content) ? earlier : await unlessMade(send(), look)
    sent.length = 0
    return reply
  }
}

/**
 * For a change that the host refuses to make twice, such as a deletion. After a failure `look` gives its outcome if
 * the host has made it, by this try or by one whose reply was lost.
 */
export function unlessMade<T>(change: Promise<T>, look: () => Promise<T | undefined>): Promise<T> {
  return unlessDead(change).catch(async error => {
    const outcome = await unlessDead(look()).catch(() => undefined)
    if (outcome === undefined) throw error
    return outcome
  })
}
