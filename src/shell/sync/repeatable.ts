import { listOf } from '../border'
import { hadNoEffect, neverLeft } from '../transport'
import { unlessDead } from './dead-request'

/** The limit of a change that takes long on the host, or waits for a person: that of its request alone. */
export const patiently: typeof unlessDead = change => change

/** What the host has of the thing that is edited. */
export interface Held<Content, Base, Reply> {
  is(content: Content): boolean
  /** What a further save must name: a revision, or the id of what was new before. */
  base: Base
  /** The answer that a save of it has got, or would have got. Read only if it is needed. */
  readonly reply: Reply | Promise<Reply>
}

/**
 * Makes the saves of one editor safe to repeat, though the host refuses a revision that is no longer its own, and
 * makes a second thing of what is sent as new twice. Where a reply may have been lost, `read` tells what the host
 * has. If that was sent from here, it is saved, and what has been typed since builds on it.
 */
export function repeatableSave<Content, Base, Reply>(
  post: (content: Content, base: Base) => Promise<Reply>,
  read: () => Promise<Held<Content, Base, Reply>[]>,
  limit = unlessDead,
): (content: Content, base: Base) => Promise<Reply> {
  /** They may have arrived: no reply has told. */
  const sent: Content[] = []

  async function arrived(): Promise<Held<Content, Base, Reply> | undefined> {
    const rows = await read()
    return rows.find(row => sent.some(content => row.is(content)))
  }

  /** Two that differ in what the host does not show, such as a password, look alike there: it may have either. */
  function tells(held: Held<Content, Base, Reply>, content: Content): boolean {
    const text = JSON.stringify(content)
    return held.is(content) && sent.every(other => JSON.stringify(other) === text || !held.is(other))
  }

  return async (content, base) => {
    const earlier = sent.length ? await unlessDead(arrived()) : undefined
    const isThere = earlier && tells(earlier, content)
    sent.push(content)
    const look = async () => {
      const held = await arrived()
      return held && tells(held, content) ? { reply: await held.reply } : undefined
    }
    const send = async () => ({ reply: await post(content, earlier ? earlier.base : base) })
    try {
      const reply = isThere ? await earlier.reply : (await unlessMade(send(), look, limit)).reply
      sent.length = 0
      return reply
    } catch (error) {
      if (hadNoEffect(error)) sent.pop()
      throw error
    }
  }
}

/**
 * For a form that makes something new. After a lost reply another try would make a second one, or be refused for its
 * name: `list` tells whether it is there. `known` gives what there was before. `is` compares all that was wished for:
 * another device may be making something alike.
 */
export function makeOnce<Wanted, Made extends { id: string }>(
  known: () => Pick<Made, 'id'>[],
  post: (wanted: Wanted) => Promise<Made>,
  list: () => Promise<Made[]>,
  is: (made: Made, wanted: Wanted) => boolean,
): (wanted: Wanted) => Promise<Made> {
  let before = new Set<string>()
  let inDoubt = false

  async function made(wanted: Wanted): Promise<Made | undefined> {
    const rows = inDoubt ? await unlessDead(list()) : []
    return listOf(rows).find(row => !before.has(row.id) && is(row, wanted))
  }

  return async wanted => {
    if (!inDoubt) before = new Set(known().map(({ id }) => id))
    const send = () =>
      post(wanted).catch(async error => {
        inDoubt ||= !hadNoEffect(error)
        const arrived = await made(wanted).catch(() => undefined)
        if (!arrived) throw error
        return arrived
      })
    const row = (await made(wanted)) ?? (await send())
    inDoubt = false // the next one is wanted as well
    return row
  }
}

/**
 * For a change that the host refuses to make twice, such as a deletion. After a failure `look` gives its outcome if
 * the host has made it, by this try or by one whose reply was lost. What never left needs no look: whatever is there,
 * somebody else has made.
 */
export function unlessMade<T>(
  change: Promise<T>,
  look: () => Promise<T | undefined>,
  limit = unlessDead,
): Promise<T> {
  return limit(change).catch(async error => {
    if (neverLeft(error)) throw error
    const outcome = await unlessDead(look()).catch(() => undefined)
    if (outcome === undefined) throw error
    return outcome
  })
}
