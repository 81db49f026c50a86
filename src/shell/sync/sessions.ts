import { errorText } from '../errors'
import { $ } from '../frame/elements'
import { connection, toast } from '../frame/notices'
import { setView, showSidebar } from '../frame/views'
import { hooks } from '../hooks'
import { profileKey, readText, writePreference } from '../host'
import { isClaude, store } from '../store'
import { api } from '../transport'
import type { ConversationSnapshot, ProjectRecord, SessionGoal, SessionState } from '../types'
import { cached, purgeSideChatCaches } from './cache'
import { emptyTimeline, fetchHistory, leaveConversation, restoreSnapshot, saveHistory } from './history'
import { markTimelineOutbox, outbox, readOutbox, reconcileOutbox } from './outbox'
import { holdPoll } from './poll-round'
import { acknowledgeOpenedCompletion } from './read-marks'
import { recordsChanged } from './records'
import { historyVersion, knownHistoryVersion, rememberHistoryVersion } from './revision'

const missing = '此会话不存在或已不可用，请刷新会话列表'

/** A side chat of Codex ends by itself: the host then no longer lists it. */
export function codexSideChat(session: SessionState): boolean {
  return session.side_chat === true && !isClaude(session)
}

let refreshNumber = 0
let refreshApplied = 0

/** Reads the lists of the active server. */
export async function refreshSessions(): Promise<void> {
  const number = ++refreshNumber
  const { projectNavigationRevision } = store
  const query = readText('showArchived') === 'true' ? '?include_archived=true' : ''
  const [projects, sessions] = await Promise.all([
    api<ProjectRecord[]>(`/projects${query}`),
    api<SessionState[]>(`/sessions${query}`),
  ])
  if (!Array.isArray(projects) || !Array.isArray(sessions)) throw new Error('会话列表响应不完整，请稍后重试')
  if (number < refreshApplied) return // a newer list has arrived before this one
  refreshApplied = number

  const before = JSON.stringify([store.projects, store.sessions])
  const added = store.projectNavigationRevision !== projectNavigationRevision
  store.projects = added ? mergeProjects(projects, store.projects) : projects
  const listed = new Map(sessions.map(session => [session.id, session]))
  purgeSideChatCaches(
    store.sessions
      .filter(session => codexSideChat(session) && !listed.has(session.id))
      .map(session => session.id),
  )
  store.sessions = sessions
  const open = store.current
  const expired = open && codexSideChat(open) && !listed.has(open.id)
  if (open) store.current = listed.get(open.id) ?? open

  if (JSON.stringify([store.projects, store.sessions]) !== before) {
    hooks.renderSidebar?.()
    hooks.renderHome?.()
    if (!open && store.appView === 'chat') hooks.renderMessages?.()
    void cached('navigation', { projects: store.projects, sessions: store.sessions })
  }
  hooks.renderHeader?.()
  if (expired) await hooks.leaveExpiredSideChat?.(open, listed.get(open.parent_id ?? ''))
}

/** A project was added on this device while the host's list was on its way. */
export function mergeProjects(host: ProjectRecord[], device: ProjectRecord[]): ProjectRecord[] {
  const own = new Map(device.map(project => [project.id, project]))
  const listed = new Set(host.map(project => project.id))
  return [
    ...host.map(project => own.get(project.id) ?? project),
    ...device.filter(({ id }) => !listed.has(id)),
  ]
}

/** Opens a session in the chat: first from the device, then from the host. */
export async function selectSession(id: string): Promise<void> {
  const row = store.sessions.find(session => session.id === id)
  if (!row) {
    toast(missing)
    return
  }
  hooks.setChatSidebarMode?.('sessions')
  hooks.clearChatSelection?.()
  hooks.resetReplyStream?.()
  hooks.setComposerPanel?.(null, false)
  document.body.classList.remove('session-terminal-view')
  hooks.renderWorkViewButton?.()
  saveDraft()
  leaveConversation()

  const generation = ++store.selecting
  store.current = row
  restoreDraft(id) // at once: the next letter may be typed while the cache is read
  hooks.refreshTaskActivity?.()
  acknowledgeOpenedCompletion(row)
  store.timelineRevision = Math.max(historyVersion(row), knownHistoryVersion(id))
  rememberHistoryVersion(id, store.timelineRevision)
  emptyTimeline(id)
  holdPoll() // until the device has answered: the host's word comes last
  setView('chat')
  hooks.resizeInput?.() // a hidden field has no height to measure
  store.selectedProject = row.project_id
  writePreference('project', row.project_id)
  writePreference(profileKey('session'), id)

  const [saved, details, unsent] = await Promise.all([
    cached<ConversationSnapshot>(`conversation:${id}`),
    cached<[string, { open: boolean; completed: boolean }][]>(`details:${id}`),
    readOutbox(id),
  ])
  if (store.selecting !== generation) return
  store.polling = false
  store.detailPreferences = new Map(Array.isArray(details) ? details : [])
  const entries = outbox(id)
  for (const [messageId, entry] of unsent) {
    if (entries.has(messageId)) continue
    entries.set(messageId, entry.state === 'sending' ? { ...entry, state: 'recovering' } : entry)
  }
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
  showSidebar(false)
  if (!store.chatSelectionActive) $('messages').scrollTop = $('messages').scrollHeight

  try {
    await fetchHistory(generation)
  } catch (error) {
    if (store.selecting === generation) connection(`历史同步失败 · ${errorText(error)}`, { sessionId: id })
  }
  void readGoal(id, generation)
  if (store.selecting === generation && store.appView === 'chat') await hooks.restoreSessionWorkView?.()
}

/** Leaves the chat without a session, when the page loses its right to it. */
export function closeSession(): void {
  store.selecting++
  store.current = null
  store.records = new Map()
  store.requests = []
  recordsChanged()
  hooks.renderMessages?.()
  hooks.renderHeader?.()
}

function saveDraft(): void {
  if (!store.current) return
  const { attachments, goalInput } = store
  store.drafts.set(store.current.id, { text: $<HTMLTextAreaElement>('input').value, attachments, goalInput })
}

function restoreDraft(id: string): void {
  const draft = store.drafts.get(id)
  $<HTMLTextAreaElement>('input').value = draft?.text ?? ''
  store.attachments = draft?.attachments ?? []
  store.goalInput = draft?.goalInput ?? false
}

async function readGoal(sid: string, generation: number): Promise<void> {
  const { goal, timelineEpoch } = store
  try {
    const reply = await api<{ supported?: boolean; goal?: SessionGoal | null }>(
      `/sessions/${encodeURIComponent(sid)}/goal-get`,
      {},
    )
    if (store.selecting !== generation || store.timelineEpoch !== timelineEpoch) return
    if (isClaude()) store.claudeGoalSupport.set(sid, reply.supported === true)
    if (store.goal === goal) {
      store.goal = reply.goal ?? null
      saveHistory()
    }
    hooks.renderQuickTools?.()
  } catch {
    // The goal comes with the events as well.
  }
}
