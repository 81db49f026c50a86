import { errorText } from '../errors'
import { closeLeftSessionPage } from '../frame/dialog'
import { $ } from '../frame/elements'
import { connection, toast } from '../frame/notices'
import { setView } from '../frame/views'
import { hooks } from '../hooks'
import { profileKey, readText, writePreference } from '../host'
import { route } from '../route'
import { isClaude, store } from '../store'
import { api, failureStatus } from '../transport'
import type { ComposerDraft, ConversationSnapshot, ProjectRecord, SessionGoal, SessionState } from '../types'
import { cached } from './cache'
import { unlessDead } from './dead-request'
import { forgetSessions } from './forget'
import { emptyTimeline, fetchHistory, leaveConversation, restoreSnapshot, saveHistory } from './history'
import { holdPoll } from './poll-round'
import { noteReach } from './reach'
import { acknowledgeOpenedCompletion } from './read-marks'
import { isNamed, usableSession } from './replies'
import { historyVersion, knownHistoryVersion, rememberHistoryVersion } from './revision'
import { markTimelineOutbox, reconcileOutbox, takeUpUnsent } from './sending/outbox'

export const missing = '此会话不存在或已不可用，请刷新会话列表'

/** A side chat of Codex ends by itself: the host then no longer lists it. */
export function codexSideChat(session: SessionState): boolean {
  return session.side_chat === true && !isClaude(session)
}

let refreshNumber = 0
let refreshApplied = 0
/** +1 for each change that this device makes to the lists. */
let listChanges = 0

/** Reads the lists of the active server. */
export async function refreshSessions(): Promise<void> {
  const { number, projects, sessions } = await readSinceLastChange(readLists)
  if (number < refreshApplied) return // a newer list has arrived before this one
  refreshApplied = number
  await takeLists(projects, sessions)
}

/** After a change that the host has confirmed. It has not failed if this does: the next refresh will show it. */
export function catchUpLists(): Promise<void> {
  return refreshSessions().catch(() => {})
}

/** A session as the host has it now. One that is archived may be known by its own page alone. */
export async function readSession(sid: string): Promise<SessionState> {
  await refreshSessions()
  const session = [...store.sessions, store.current].find(session => session?.id === sid)
  if (!session) throw new Error(missing)
  return session
}

/**
 * For what one request makes, and a second one would make again. Without an id the outcome is in doubt: the lists
 * tell.
 */
export function created<T extends { id: string }>(record: T): T {
  if (isNamed(record)) return record
  void catchUpLists()
  throw new Error('创建结果未确认，请在列表中核对后再试')
}

async function readLists() {
  const number = ++refreshNumber
  const query = readText('showArchived') === 'true' ? '?include_archived=true' : ''
  const [projects, sessions] = await unlessDead(
    Promise.all([api<ProjectRecord[]>(`/projects${query}`), api<SessionState[]>(`/sessions${query}`)]),
  )
  if (!Array.isArray(projects) || !Array.isArray(sessions)) throw new Error('会话列表响应不完整，请稍后重试')
  return {
    number,
    projects: projects.filter(isNamed).map(row => ({ ...row, name: row.name ?? '', path: row.path ?? '' })),
    sessions: sessions.filter(isNamed).map(usableSession),
  }
}

/** A list that was asked for before the user's last change would undo it: it is read again. */
export async function readSinceLastChange<T>(read: () => Promise<T>): Promise<T> {
  for (;;) {
    const asked = listChanges
    const reply = await read()
    if (asked === listChanges) return reply
  }
}

/** Takes the host's word on the lists. A side chat that it no longer names has ended. */
export async function takeLists(projects: ProjectRecord[], sessions: SessionState[]): Promise<void> {
  const changed = JSON.stringify([store.projects, store.sessions]) !== JSON.stringify([projects, sessions])
  const listed = new Map(sessions.map(session => [session.id, session]))
  const ended = (session: SessionState) => codexSideChat(session) && !listed.has(session.id)
  forgetSessions(store.sessions.filter(ended).map(session => session.id))
  store.projects = projects
  store.sessions = sessions
  const open = store.current
  if (open) store.current = listed.get(open.id) ?? open

  connection('', { view: 'home' })
  noteReach(true)
  if (changed) showLists()
  hooks.renderHeader?.()
  if (open && ended(open)) await hooks.leaveExpiredSideChat?.(open, listed.get(open.parent_id ?? ''))
}

interface ListChange {
  removedProjects?: string[]
  removedSessions?: string[]
  /** Each takes the place of the record with its id, or comes last. */
  projects?: ProjectRecord[]
  sessions?: SessionState[]
  /** Gives each session as it is now, the open one too. */
  revise?(session: SessionState): SessionState
}

/** Writes into the lists what the host has done at the user's word. */
export function changeLists(change: ListChange): void {
  const { removedProjects = [], removedSessions = [], projects = [], sessions = [] } = change
  const { revise = session => session } = change
  listChanges++
  store.projects = changedList(store.projects, removedProjects, projects)
  store.sessions = changedList(store.sessions, removedSessions, sessions).map(revise)
  store.current &&= revise(store.current)
  showLists()
  hooks.renderHeader?.()
}

function changedList<T extends { id: string }>(list: T[], removed: string[], added: T[]): T[] {
  const kept = list.filter(({ id }) => !removed.includes(id))
  return [...new Map([...kept, ...added].map(record => [record.id, record])).values()]
}

/** The events tell of the open session's state and name long before the next list does. */
export function listOpenSession(): void {
  const { id, status, title } = store.current ?? {}
  const row = store.sessions.find(session => session.id === id)
  if (!row || !status || !title || (row.status === status && row.title === title)) return
  store.sessions = changedList(store.sessions, [], [{ ...row, ...store.current }])
  showLists()
}

function showLists(): void {
  hooks.renderSidebar?.()
  hooks.renderHome?.()
  if (!store.current && store.appView === 'chat') hooks.renderMessages?.()
  void cached('navigation', { projects: store.projects, sessions: store.sessions })
}

/** Lets the lists hold what is archived, or not. The choice stays even if they can't be read now. */
export async function showArchived(shown: boolean): Promise<void> {
  writePreference('showArchived', String(shown))
  await refreshSessions().catch(error => toast(errorText(error)))
}

/** Opens a session in the chat: first from the device, then from the host. */
export async function selectSession(id: string): Promise<void> {
  const row = store.sessions.find(session => session.id === id)
  if (!row) {
    toast(missing)
    return
  }
  hooks.setChatSidebarMode?.('sessions')
  saveDraft()
  clearChatView()

  const generation = ++store.selecting
  store.current = row
  closeLeftSessionPage()
  showDraft(store.drafts.get(id)) // at once: the next letter may be typed while the cache is read
  hooks.refreshTaskActivity?.()
  acknowledgeOpenedCompletion(row)
  store.timelineRevision = Math.max(historyVersion(row), knownHistoryVersion(id))
  rememberHistoryVersion(id, store.timelineRevision)
  emptyTimeline(id)
  holdPoll() // until the device has answered: the host's word comes last
  setView('chat')
  hooks.resizeInput?.() // a hidden field has no height to measure
  store.selectedProject = row.project_id
  if (!globalThis.VantleShare) writePreference('project', row.project_id)
  writePreference(profileKey('session'), id)

  const [saved, details] = await Promise.all([
    cached<ConversationSnapshot>(`conversation:${id}`),
    cached<[string, { open: boolean; completed: boolean }][]>(`details:${id}`),
    takeUpUnsent(id),
  ])
  if (store.selecting !== generation) return
  store.polling = false
  store.detailPreferences = new Map(Array.isArray(details) ? details : [])
  if (saved && Array.isArray(saved.records) && historyVersion(saved) >= store.timelineRevision) {
    const newer = historyVersion(saved) > historyVersion(row)
    if (saved.session && (newer || (saved.session.updated ?? 0) >= (row.updated ?? 0)))
      store.current = saved.session
    restoreSnapshot(saved)
  }
  markTimelineOutbox(id, store.timelineRevision)
  reconcileOutbox()
  hooks.renderAttachments?.()
  hooks.renderQueue?.()
  hooks.renderMessages?.()
  hooks.renderHeader?.()
  hooks.renderSidebar?.()
  hooks.renderApprovals?.()
  if (!store.chatSelectionActive) $('messages').scrollTop = $('messages').scrollHeight

  try {
    await fetchHistory(generation)
  } catch (error) {
    if (store.selecting === generation) connection(`历史同步失败 · ${errorText(error)}`, { sessionId: id })
  }
  void readGoal(id, generation)
  if (store.selecting === generation && store.appView === 'chat') hooks.restoreSessionWorkView?.()
}

/** Leaves the chat without a session: it is gone, or the page has lost its right to it. Its draft is not kept. */
export function closeSession(): void {
  const sid = store.current?.id ?? ''
  clearChatView()
  store.selecting++
  store.current = null
  closeLeftSessionPage()
  emptyTimeline(sid)
  showDraft()
  hooks.resizeInput?.()
  hooks.renderAttachments?.()
  hooks.renderQueue?.()
  hooks.renderMessages?.()
  hooks.renderApprovals?.()
  hooks.renderHeader?.()
}

/** Puts away what the chat shows of the conversation that is left. */
function clearChatView(): void {
  hooks.clearChatSelection?.()
  hooks.resetReplyStream?.()
  hooks.setComposerPanel?.(null, false)
  document.body.classList.remove('session-terminal-view')
  hooks.renderWorkViewButton?.()
  leaveConversation()
}

function saveDraft(): void {
  if (!store.current) return
  const { attachments, goalInput } = store
  store.drafts.set(store.current.id, { text: $<HTMLTextAreaElement>('input').value, attachments, goalInput })
}

function showDraft(draft?: ComposerDraft): void {
  $<HTMLTextAreaElement>('input').value = draft?.text ?? ''
  store.attachments = draft?.attachments ?? []
  store.goalInput = draft?.goalInput ?? false
}

async function readGoal(sid: string, generation: number): Promise<void> {
  const { goal, timelineEpoch } = store
  try {
    const reply = await unlessDead(
      api<{ supported?: boolean; goal?: SessionGoal | null }>(route`/sessions/${sid}/goal-get`, {}),
    )
    if (store.selecting !== generation) return
    if (isClaude()) store.claudeGoalSupport.set(sid, reply.supported === true)
    if (store.timelineEpoch === timelineEpoch && store.goal === goal) {
      store.goal = reply.goal ?? null
      saveHistory()
    }
    hooks.renderQuickTools?.()
  } catch (error) {
    // The goal comes with the events as well. Whether Claude Code has any is asked again.
    if (!failureStatus(error)) noteReach(false)
  }
}

/** The host is in reach again: only now can a session tell that was opened without it. */
export function readMissingGoal(): void {
  const { current, selecting, claudeGoalSupport } = store
  if (current && isClaude() && !claudeGoalSupport.has(current.id)) void readGoal(current.id, selecting)
}
