import { writePreference } from '../shell/host'
import { store } from '../shell/store'
import { cached } from '../shell/sync/cache'
import { forgetSessions } from '../shell/sync/forget'
import { deleteDraft } from './drafts'
import { removeGroupRow } from './group-list'
import { syncGroupNavigation } from './group-mode'
import { groupReadKey } from './reads'
import { conversationId, groups, preferredGroupChat, rememberPreferredGroupChat, snapshotKey } from './state'

/** The host no longer shows the group: its page ends, and its messages leave the device. */
export function forgetGroup(gid: string): void {
  if (groups.chat?.gid === gid) groups.chat.end()
  if (preferredGroupChat() === gid) rememberPreferredGroupChat('')
  void cached(snapshotKey(gid), null)
  syncGroupNavigation()
}

/** The user has dissolved it: what they had written for it goes too. */
export function eraseGroup(gid: string): void {
  forgetGroup(gid)
  deleteDraft(gid)
  forgetSessions([conversationId(gid)]) // its pictures, its uploads, and the native part's read mark
  for (const answers of [store.questionDrafts, store.elicitationDrafts]) {
    for (const key of answers.keys()) if (key.startsWith(`group:${gid}:`)) answers.delete(key)
  }
  writePreference(groupReadKey(gid), null)
  removeGroupRow(gid)
}
