import { route } from '../shell/route'
import { store } from '../shell/store'
import { unlessDead } from '../shell/sync/dead-request'
import { api } from '../shell/transport'

export type CollaborationMode = 'default' | 'plan'

/** Sets the mode of a session's next message. Says whether that session is still the open one. */
export async function requestMode(sid: string, mode: CollaborationMode): Promise<boolean> {
  await unlessDead(api(route`/sessions/${sid}/mode`, { mode }))
  if (store.current?.id !== sid) return false
  store.current = { ...store.current, collaboration_mode: mode }
  return true
}
