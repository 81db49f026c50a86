import { hooks } from '../hooks'
import { activeServerProfile, profileKey, readText, writePreference } from '../host'
import { store } from '../store'
import { removeSessionCaches } from './cache'
import { forgetConversationMark } from './read-marks'
import { dropOutbox } from './sending/outbox'

/**
 * Removes all that the device keeps of sessions that are gone, their unsent words too. An open one is closed
 * first: leaving a conversation saves it.
 */
export function forgetSessions(ids: string[]): void {
  if (!ids.length) return
  for (const sid of ids) {
    dropOutbox(sid)
    const { drafts, queueEdits, queueEditRevisions, turnTimes, pendingTurnTimes } = store
    for (const map of [drafts, queueEdits, queueEditRevisions, turnTimes, pendingTurnTimes]) map.delete(sid)
    store.timingSyncPending.delete(sid)
    store.questionPanels.delete(profileKey(sid))
    for (const key of store.imageCache.keys()) {
      if (key.startsWith(`${activeServerProfile}:${sid}:`)) store.imageCache.delete(key)
    }
    for (const kind of ['web-search', 'claude-side-draft'])
      writePreference(profileKey(`${kind}:${sid}`), null)
    forgetConversationMark(sid)
    if (readText(profileKey('session')) === sid) writePreference(profileKey('session'), null)
  }
  hooks.storeDrafts?.(key => ids.includes(key.split(':')[0]!)) // the answers to a session's requests, too
  void removeSessionCaches(ids)
}
