import type { GroupDraft } from '../drafts'
import type { GroupMember } from '../types'

// Who gets a message.

export const everybody = '*'
export const nobody = ''

/** The recipient as it stands. One who has left the group gives way to nobody, never to all. */
export function shownTarget(chosen = everybody, members: GroupMember[] = []): string {
  const offered = chosen === everybody ? members.length > 0 : members.some(({ id }) => id === chosen)
  return offered ? chosen : nobody
}

/** A member named with "@" is addressed too, and turns a message to all into one to the named. */
export function recipientsOf(
  draft: Pick<GroupDraft, 'text' | 'target' | 'mentions'>,
  members: GroupMember[],
) {
  const target = shownTarget(draft.target, members)
  if (target === nobody) return { broadcast: false, targets: [] }
  const named = namedMembers(draft, members).map(({ id }) => id)
  if (target === everybody) return { broadcast: !named.length, targets: named }
  return { broadcast: false, targets: [...new Set([target, ...named])] }
}

function namedMembers({ text, mentions }: Pick<GroupDraft, 'text' | 'mentions'>, members: GroupMember[]) {
  const pieces = text.split('@').slice(1)
  const picked = Object.values(mentions)
  return members.filter(({ id, name }) => {
    // Of several with one name, those that were picked are meant.
    if (!name || (picked.includes(name) && mentions[id] !== name)) return false
    return pieces.some(piece => piece.startsWith(name) && !/^[\p{L}\p{N}_-]/u.test(piece.slice(name.length)))
  })
}
