import { errorText, isAbort, userErrorMessage } from './errors'
import { applyChatFontSize } from './frame/chat-font'
import { closeLeftSessionPage, emptyDialog } from './frame/dialog'
import { fetchLatePages } from './frame/late'
import { connection, toast } from './frame/notices'
import { closeAttachMenu, setView, showSidebar } from './frame/views'
import { hooks, publish } from './hooks'
import {
  activeServerProfile,
  bridgeSettings,
  isAppForeground,
  readTabText,
  readText,
  writeTabText,
} from './host'
import { isGroupId, isOpening, openNotifiedSession, openSession } from './open-session'
import { openServerPage } from './server-page'
import { store } from './store'
import { cached, finishRemovals } from './sync/cache'
import { forgetSessions } from './sync/forget'
import { poll, startLoops } from './sync/poll'
import { orphanPoll } from './sync/poll-round'
import { noteReach, onReachChange } from './sync/reach'
import { restoreConversationReads } from './sync/read-marks'
import { recordsChanged } from './sync/records'
import { takeUpUnsent } from './sync/sending/outbox'
import {
  changeLists,
  closeSession,
  missing,
  readMissingGoal,
  refreshSessions,
  selectSession,
} from './sync/sessions'
import { failureStatus, waitsForUser } from './transport'
import type { NativeRecent, NavigationCache, ServerNavigationHandoff, View } from './types'

const handoffKey = 'server-navigation'
/** The first screen has the connection to itself for this long. */
const quietStart = 3_000
const firstRetry = 1_000
const lastRetry = 15_000

let running: Promise<void> | null = null
let retryTimer: ReturnType<typeof setTimeout> | undefined
let retryDelay = firstRetry

/** Loads the lists and opens the conversation to begin with. Callers at the same time share one run. */
export function initialize(): Promise<void> {
  clearTimeout(retryTimer)
  if (running) return running
  const run = loadNavigation()
    .catch(navigationFailed)
    .finally(() => {
      if (running === run) running = null
    })
  return (running = run)
}

async function loadNavigation(): Promise<void> {
  store.navigationReady = false
  // After a failure, or a new pairing with the same server, the user stays where they are.
  const recovers = store.navigationFailure !== null || store.current !== null
  const share = globalThis.VantleShare
  if (share) {
    await refreshSessions()
    await selectSession(share.sessionId)
    store.navigationReady = store.paired // unless the guest has been put out meanwhile
    return
  }
  void finishRemovals()
  const handoff = readHandoff()
  const generation = store.selecting
  const [navigation, recent] = await Promise.all([
    cached<NavigationCache>('navigation'),
    cached<NativeRecent>('native-recent'),
  ])
  void takeUpUnsent() // what a former page could not send; a conversation that opens looks for its own
  if (Array.isArray(recent?.data) && !store.nativeRecent.has(activeServerProfile)) {
    store.nativeRecent.set(activeServerProfile, { result: recent, checkedAt: Number.NEGATIVE_INFINITY })
  }
  const fromCache =
    navigation !== null && Array.isArray(navigation.projects) && Array.isArray(navigation.sessions)
  if (fromCache) {
    store.projects = navigation.projects
    store.sessions = navigation.sessions
    hooks.renderSidebar?.()
    hooks.renderHome?.()
  } else await refreshSessions()
  hooks.expectConversation?.()

  const open = recovers ? store.current?.id : undefined
  const wanted = handoff ? handoff.sessionId : globalThis.Native?.targetSession?.() || hooks.groupToResume?.()
  const target = open ?? String(wanted ?? '')
  const listed = () => store.sessions.some(session => session.id === target)
  if (target && fromCache && !isGroupId(target) && !listed()) await refreshSessions()
  // The user may have opened a conversation while the lists were on their way: that one stays.
  if (store.selecting === generation && !isOpening()) await openTarget(target, recovers, listed())
  if (fromCache) await refreshSessions()

  if (handoff?.sidebar && store.selecting === generation) showSidebar(true) // else something has been opened
  if (handoff) writeTabText(handoffKey, null)
  connection('')
  store.navigationFailure = null
  retryDelay = firstRetry
  store.navigationReady = true
  drawLists()
  void hooks.refreshNativeRecent?.()
  hooks.resumeSidebarAction?.()
  void hooks.resumeMcpOAuth?.()
  hooks.receiveSharedFiles?.()
}

/** An empty list says why it is empty. */
function drawLists(): void {
  hooks.renderHome?.()
  if (!store.current && store.appView === 'chat') hooks.renderMessages?.()
}

/** The group chat that the start has opened. A second attempt would close what the user has opened over it. */
let openedGroup = ''

async function openTarget(target: string, recovers: boolean, listed: boolean): Promise<void> {
  const away = recovers && store.appView !== 'chat'
  if (isGroupId(target)) {
    if (away || openedGroup === target) return
    openedGroup = target
    return openSession(target)
  }
  if (listed) {
    if (!away && store.current?.id !== target) await selectSession(target)
    return
  }
  store.current = null
  closeLeftSessionPage()
  recordsChanged()
  if (store.appView === 'chat') hooks.renderMessages?.()
  if (target) toast(missing)
}

/** Shows the view that the user has left last. */
function openStoredView(view: View): void {
  setView(view === 'chat' ? view : 'home') // also where the stored name is damaged, or its page asks to pair first
  if (view === 'settings') hooks.appSettings?.()
  else if (view === 'server') openServerPage()
  else if (view === 'terminal') hooks.openTerminal?.()
}

/** Tells the next page of this window where the user is heading. */
export function handOver(handoff: ServerNavigationHandoff): void {
  writeTabText(handoffKey, JSON.stringify(handoff))
}

function readHandoff(): ServerNavigationHandoff | null {
  try {
    const handoff = JSON.parse(readTabText(handoffKey) || 'null')
    return handoff?.profileId === activeServerProfile ? handoff : null
  } catch {
    return null
  }
}

function mayPass(error: unknown): boolean {
  const status = failureStatus(error)
  return !status || status >= 500 || status === 408 || status === 429
}

/** Says over a view that its lists are old. The next ones that arrive take it away. */
function showFailure(error: unknown, view: View): void {
  const passing = mayPass(error) && !waitsForUser(error)
  noteReach(false)
  connection(passing ? '连接暂时中断，正在自动重连…' : userErrorMessage(errorText(error)), { view })
}

function navigationFailed(error: unknown): void {
  if (globalThis.VantleShare && isAbort(error)) return // the share client begins again when it is time
  const retryable = mayPass(error)
  store.navigationFailure = { profile: activeServerProfile, retryable }
  showFailure(error, 'chat')
  showFailure(error, 'home')
  drawLists()
  if (!retryable || globalThis.VantleShare) return
  retryTimer = setTimeout(() => {
    if (store.paired && isAppForeground()) void initialize()
  }, retryDelay)
  retryDelay = Math.min(2 * retryDelay, lastRetry)
}

// A guest's page starts, rests and ends by the word of the share client.

/** Says whether the shared session is open, with its history. */
async function startSharedChat(): Promise<boolean> {
  store.paired = true
  connection('') // what went wrong in an earlier login
  await initialize()
  return store.historyReady && store.current?.id === globalThis.VantleShare?.sessionId
}

function resumeSharedChat(): Promise<void> | undefined {
  if (!globalThis.VantleShare || !store.paired || !store.current || !isAppForeground()) return undefined
  orphanPoll()
  return poll(store.selecting, true)
}

/** The guest has lost the right to the conversation: nothing of it stays, in the page or on the device. */
function stopSharedChat(): void {
  running = null // the next login doesn't wait for a start of this one
  Object.assign(store, { paired: false, navigationReady: false, navigationFailure: null })
  store.chatTouchActive = false // no finger keeps the messages on the screen
  hooks.closeReaders?.()
  hooks.dismissLinkCopyMenu?.()
  hooks.dismissImageSaveMenu?.()
  closeAttachMenu()
  closeSession()
  emptyDialog()
  const removedSessions = store.sessions.map(({ id }) => id)
  forgetSessions(removedSessions)
  const { responding, questionDrafts, elicitationDrafts, claudeSuggestions } = store
  for (const notes of [responding, questionDrafts, elicitationDrafts, claudeSuggestions]) notes.clear()
  changeLists({ removedSessions, removedProjects: store.projects.map(({ id }) => id) })
}

/** Starts the page, after all rooms have opened their doors. */
export function startPage(): void {
  publish({ openSession: openNotifiedSession })
  if (globalThis.VantleShare) publish({ startSharedChat, resumeSharedChat, stopSharedChat })
  restoreConversationReads()
  applyChatFontSize()
  document.documentElement.dataset.reduceMotion = readText('reduceMotion', 'false')
  store.activeProfileId = activeServerProfile
  store.selectedProject = readText('project')
  history.scrollRestoration = 'manual' // Firefox would scroll whatever the view begins with
  store.maxViewportHeight = innerHeight
  const stored = readText('view', 'home') as View

  if (globalThis.Native) store.paired = bridgeSettings().paired === true
  else if (!globalThis.VantleShare) store.paired = Boolean(readTabText('token'))
  if (globalThis.VantleShare) setView('chat')
  else openStoredView(store.paired || stored !== 'chat' ? stored : 'home') // an unpaired chat has nothing to show
  drawLists()
  if (store.paired) void initialize()

  startLoops()
  onReachChange(reached => reached && readMissingGoal())
  // A guest needs few of the late pages, and the development server is always in reach.
  if (import.meta.env.PROD && !globalThis.VantleShare) setTimeout(fetchLatePages, quietStart)
  addEventListener('online', () => {
    if (store.paired && !store.navigationReady && !globalThis.VantleShare) void initialize()
  })
  setInterval(() => {
    if (!store.paired || !isAppForeground()) return
    if (store.navigationReady) refreshSessions().catch(error => showFailure(error, 'home'))
    else if (store.navigationFailure?.retryable) void initialize()
  }, 8_000)
}
