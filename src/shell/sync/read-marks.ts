import { $, fromEnd, update } from '../frame/elements'
import { hooks } from '../hooks'
import { activeServerProfile, bridgeRecord, isAppForeground, readText, writePreference } from '../host'
import { store } from '../store'
import type { SessionState } from '../types'

const markPrefix = 'conversation-read:'

/** Read marks of all servers lie side by side: the server is part of the key. */
export function conversationReadKey(server: string, conversationId: string): string {
  return markPrefix + JSON.stringify([server, conversationId])
}

/** By server and conversation, as read from the storage: each draw of the lists asks for those of all sessions. */
const marks = new Map<string, Map<string, number>>()

export function initReadMarks(): void {
  addEventListener('storage', () => marks.clear()) // another tab has written
}

const readMark = (key: string) => Number(readText(key)) || 0

function markOf(server: string, sid: string): number {
  const known = marks.get(server) ?? new Map<string, number>()
  if (!known.has(sid)) marks.set(server, known.set(sid, readMark(conversationReadKey(server, sid))))
  return known.get(sid)!
}

function writeMark(sid: string, seq: number | null): void {
  writePreference(conversationReadKey(activeServerProfile, sid), seq)
  marks.get(activeServerProfile)?.delete(sid)
}

export function forgetConversationMark(sid: string): void {
  writeMark(sid, null)
}

/** A completed turn that nobody has seen on this device. */
export function isUnread(session: SessionState, server = activeServerProfile): boolean {
  return (Number(session.completion_seq) || 0) > markOf(server, session.id)
}

/** How far a conversation of this server has been read. */
export function conversationMark(sid: string): number {
  return markOf(activeServerProfile, sid)
}

/** Counts a conversation as read up to `seq`, because its answer was read elsewhere. Nothing is drawn. */
export function raiseConversationMark(sid: string, seq: number): void {
  if (seq <= conversationMark(sid)) return
  writeMark(sid, seq)
  globalThis.Native?.conversationRead?.(activeServerProfile, sid, seq)
}

/** The user has read a conversation itself. */
export function markRead(sid: string, seq: number): void {
  const wasUnread = store.sessions.some(session => session.id === sid && isUnread(session))
  writeMark(sid, Math.max(seq, conversationMark(sid)))
  globalThis.Native?.conversationRead?.(activeServerProfile, sid, seq)
  hooks.synchronizeGroupSessionReads?.()
  if (wasUnread) renderCompletionBadges() // an open answer is read on and on while it grows
}

let lastRead = ''

/** Marks the open conversation as read while the user sees its end. */
export function acknowledgeConversation(): void {
  const sid = store.current?.id
  const { cursor } = store
  const position = `${activeServerProfile}:${sid}:${cursor}`
  if (!sid || !store.historyReady || cursor <= 0 || position === lastRead) return
  const { classList } = document.body
  const covered = classList.contains('group-chat-open') || classList.contains('child-conversation-open')
  if (covered || store.appView !== 'chat' || store.chatSelectionActive || !isAppForeground()) return
  const view = $('messages')
  if (fromEnd(view) > 80 || view.closest('[inert]')) return // a reader covers it
  lastRead = position
  markRead(sid, cursor)
}

/** Opening a completed conversation reads it, wherever it is scrolled to. */
export function acknowledgeOpenedCompletion(session: SessionState): void {
  const seq = Number(session.completion_seq) || 0
  if (seq > 0 && isUnread(session) && isAppForeground()) markRead(session.id, seq)
}

/** Takes over what the native part knows to be read. Marks only grow. */
export function restoreConversationReads(): void {
  for (const [key, seq] of Object.entries(bridgeRecord('conversationReads'))) {
    if (!key.startsWith(markPrefix) || !Number.isSafeInteger(seq) || Number(seq) <= readMark(key)) continue
    writePreference(key, Number(seq))
    marks.clear()
  }
}

/** Draws all marks of unread answers: those of the tree's rows, by `isUnread`, and the badges with them. */
export function renderCompletionBadges(): void {
  hooks.renderSidebar?.()
}

/** The marks on the bottom bar and the menu button: something has failed, or an answer has not been read. */
export function renderNavigationBadges(): void {
  hooks.renderGroupBadges?.()
  // Asking also marks the results as read while they are on screen.
  const serverTasks = hooks.serverTaskUnreadCount?.() ?? 0
  const lists = new Map(hooks.remoteUnreadSessionSources?.() ?? [])
  lists.set(activeServerProfile, store.sessions)
  let errors = 0
  let unread = 0
  for (const [server, sessions] of lists) {
    for (const session of sessions) {
      if (session.status === 'error' || session.status === 'failed') errors++
      if (!['archived', 'deleting'].includes(session.status) && isUnread(session, server)) unread++
    }
  }
  const shown = readText('navigation-badges') !== 'false'
  const chatLabel = errors ? '会话有异常' : unread ? '会话有未读回复' : ''
  showBadge('nav-chat-badge', shown ? chatLabel : '', errors > 0)
  const serverErrors = hooks.serverTaskUnreadErrorCount?.() ?? 0
  showBadge('nav-server-badge', shown && serverTasks ? '服务器任务有未读结果' : '', serverErrors > 0)

  update($('menu-badge'), { textContent: unread > 99 ? '99+' : String(unread) })
  showBadge('menu-badge', unread ? `${unread} 个会话有已完成的未读回复` : '')
}

function showBadge(id: string, label: string, error = false): void {
  const badge = $(id)
  update(badge, { hidden: !label, ariaLabel: label })
  badge.classList.toggle('error', error)
}
