import { activeServerProfile, readPreference, readText, writePreference } from '../shell/host'
import type { GroupSummary } from './types'

/** What the rest of the room may ask of the group on screen. */
interface ShownChat {
  gid: string
  end(): void
  /** Syncs at once. */
  refresh(): void
  renderComposer(): void
}

export const modeKey = 'chat-sidebar-mode'

/** All of it belongs to this page's server: another server means a reload. */
export const groups = {
  /** What the chat view shows. group-mode.ts */
  mode: (readText(modeKey) === 'groups' ? 'groups' : 'sessions') as 'groups' | 'sessions',
  /** group-list.ts */
  rows: [] as GroupSummary[],
  /** chat/chat-page.ts */
  chat: null as ShownChat | null,
}

/** Tells with "change" that an upload has begun, come further or ended. */
export const uploadNews = new EventTarget()

/** A group as a conversation: for uploads, notifications and the native part's read marks. */
export const conversationId = (gid: string) => `group-${gid}`

export const snapshotKey = (gid: string) => `conversation:group:${activeServerProfile}:${gid}`

const preferredKey = `preferred-group:${activeServerProfile}`
let preferred = readPreference<unknown>(preferredKey, '')

/** The group that was open last; else empty. */
export function preferredGroupChat(): string {
  return typeof preferred === 'string' ? preferred : ''
}

export function rememberPreferredGroupChat(gid: string): void {
  if (gid === preferred) return
  preferred = gid
  writePreference(preferredKey, gid ? JSON.stringify(gid) : null)
}
