import { errorText } from './errors'
import { closeForGood, leaveBy } from './frame/dialog'
import { toast } from './frame/notices'
import { hooks } from './hooks'
import { activeServerProfile } from './host'
import { store } from './store'
import { codexSideChat, refreshSessions, selectSession } from './sync/sessions'

const groupMark = 'group-'

/** A group chat goes by "group-<gid>" wherever a session's id may stand. */
export function isGroupId(id: string): boolean {
  return id.startsWith(groupMark)
}

let openings = 0
let waiting = 0

/** Somebody has asked for a conversation, which waits for the lists: a start that ends meanwhile opens no other. */
export const isOpening = () => waiting > 0

/**
 * Shows a conversation, also one that the lists don't have yet. The latest one wins, and so does whoever has gone
 * elsewhere meanwhile; a failure is a notice.
 */
export async function openSession(id: string, profile = activeServerProfile): Promise<void> {
  if (profile !== activeServerProfile) return hooks.activateServer?.(profile, 'chat', id)
  const opening = ++openings
  const { current, selecting, appView } = store
  const isListed = (sid: string) => store.sessions.some(session => session.id === sid)
  if (isGroupId(id)) return hooks.showAgentGroup?.(id.slice(groupMark.length))
  try {
    waiting++
    // One that is listed opens without a network as well.
    if (!isListed(id)) await refreshSessions()
    const ended = current && codexSideChat(current) && !isListed(current.id) // nobody has left it
    const stays = (ended || store.selecting === selecting) && store.appView === appView
    if (opening === openings && stays) await selectSession(id)
  } catch (error) {
    toast(errorText(error))
  } finally {
    waiting--
  }
}

/** A tap on a notification: the conversation must not open behind whatever was on screen. */
export function openNotifiedSession(id: string, profile?: string): Promise<void> | undefined {
  return leaveBy(async () => {
    closeForGood()
    const open = () => openSession(id, profile || undefined)
    if (hooks.leaveReaders?.(open) ?? true) await open()
  })
}
