import { html, nothing, render } from 'lit-html'
import { errorText } from '../errors'
import { $ } from '../frame/elements'
import { icon } from '../frame/icons'
import { toast } from '../frame/notices'
import { hooks } from '../hooks'
import { profileKey } from '../host'
import { whenAtRest } from '../later'
import { route } from '../route'
import { store } from '../store'
import { api } from '../transport'
import type { ConversationSnapshot, HistoryPage, SessionState, TimelineItem } from '../types'
import { cached, discardTimelineCache } from './cache'
import { unlessDead } from './dead-request'
import { passes } from './fold'
import { acknowledgeConversation } from './read-marks'
import { belowMarker, holdElement } from './reading-place'
import { orderedRecords, recordsChanged } from './records'
import { applyEvent } from './reducer'
import { usableItem, usablePage } from './replies'
import { historyVersion, rememberHistoryVersion } from './revision'
import { markTimelineOutbox, reconcileOutbox } from './sending/outbox'
import { reconcileTimelineOutbox } from './sending/receipts'

/** Items in one page, and messages in a snapshot. */
export const HISTORY_PAGE_SIZE = 100
/** The next older page is read when its marker comes this close to the view's top. */
const loadMargin = 240
/** After a failure, a page that nobody has asked for waits so long for its next attempt. */
const retryPause = 5_000

/** Begins an empty timeline for a session whose history the host has rewritten. */
function resetTimeline(state: SessionState, revision: number): void {
  const sid = state.id
  store.webSearchStates.delete(profileKey(`web-search:${sid}`))
  hooks.clearChatSelection?.()
  hooks.resetReplyStream?.()
  store.timelineRevision = revision
  rememberHistoryVersion(sid, revision)
  void discardTimelineCache(sid)
  store.current = state
  emptyTimeline(sid)
  store.pendingTurnTimes.delete(sid)
  markTimelineOutbox(sid, revision)
  hooks.setComposerPanel?.(null, false)
}

/** What a conversation is before anything of it has been read. */
export function emptyTimeline(sid: string): void {
  savable = false
  store.timelineEpoch++
  store.cursor = 0
  store.historyBefore = 0
  store.hasOlder = false
  store.loadingOlder = false
  store.historyReady = false
  store.historyLoadArmed = false
  store.nativeHistoryMode = false
  store.records = new Map()
  store.withdrawnItemIds = new Set()
  store.passingNotes = new Set()
  store.finishedTurns = new Set()
  store.turnMetrics = new Map()
  store.requests = []
  store.messageQueue = []
  store.usage = null
  store.plan = null
  store.goal = null
  store.turnTimes.delete(sid)
  store.timingSyncPending.add(sid)
  observer?.disconnect()
  recordsChanged()
}

let recentRequest: { generation: number; epoch: number; result: Promise<void> } | null = null

/** Reads the newest page, or the next older one. Callers who want the newest at the same time share one request. */
export function fetchHistory(generation: number, older = false): Promise<void> {
  if (older) return readHistory(generation, true)
  if (recentRequest?.generation === generation && recentRequest.epoch === store.timelineEpoch) {
    return recentRequest.result
  }
  const result = readHistory(generation, false).finally(() => {
    if (recentRequest?.result === result) recentRequest = null
  })
  recentRequest = { generation, epoch: store.timelineEpoch, result }
  return result
}

async function readHistory(generation: number, older: boolean): Promise<void> {
  const sid = store.current?.id
  if (!sid) return
  const { timelineEpoch, timelineRevision } = store
  const before = older ? store.historyBefore : 0
  const key = `conversation-page:${sid}:${timelineRevision}:${before}`

  let page = older && !store.nativeHistoryMode ? await cached<HistoryPage>(key) : null
  const usable = page && historyVersion(page) === timelineRevision && page.items.every(item => item.completed)
  if (!usable) {
    const path = route`/sessions/${sid}/history?before=${before}&limit=${HISTORY_PAGE_SIZE}`
    page = usablePage(await unlessDead(api<HistoryPage>(path)))
  }
  const revision = historyVersion(page)
  const stale =
    store.selecting !== generation || store.current?.id !== sid || store.timelineEpoch !== timelineEpoch
  if (!page || stale) return
  if (revision < store.timelineRevision && (older || !isRestored(revision))) return

  if (revision !== store.timelineRevision) {
    if (older) return fetchHistory(generation) // what is shown stays until the newest page is here
    resetTimeline({ ...page.session, history_revision: revision }, revision)
  }
  if (older && !page.nativeHistory) void cached(key, page)

  if (older) applyOlderPage(page)
  else applyRecentPage(page)
  recordsChanged()
  reconcileOutbox()
  store.historyReady = true
  savable = true
  if (!older) {
    store.timingSyncPending.delete(sid)
    hooks.renderQueue?.()
  }
  hooks.renderMessages?.()
  hooks.renderHeader?.()
  if (!older) hooks.renderApprovals?.()
  saveHistory()
  reconcileTimelineOutbox(sid).catch(() => {})
  watchHistory()
  acknowledgeConversation()
}

/** The lower revision that the host has named last, and for which timeline. */
let lowered = ''

/** One reply may be older than a rewind. A second one tells that the host has been restored from a backup. */
function isRestored(revision: number): boolean {
  const named = `${store.timelineEpoch}:${revision}`
  const again = lowered === named
  lowered = named
  return again
}

/** The newest page replaces what it covers; older records that were kept stay. */
function applyRecentPage(page: HistoryPage): void {
  const sid = page.session.id
  hooks.resetReplyStream?.()
  const first = page.items[0]?._order ?? 0
  // Something lies between what was read and this page: paging begins anew, and fills the hole on its way.
  if (page.before > store.cursor + 1) store.historyBefore = 0
  for (const [id, item] of store.records) {
    if (!first || (item._order ?? 0) >= first) store.records.delete(id)
  }
  store.turnTimes.delete(sid)
  store.usage = null
  store.plan = null
  store.goal = null
  store.current = page.session
  store.nativeHistoryMode = page.nativeHistory === true
  store.cursor = page.cursor
  store.requests = page.requests
  store.messageQueue = page.queue ?? []
  if (page.serverTime) store.serverClockOffset = page.serverTime * 1_000 - Date.now()
  for (const event of page.stateEvents) applyEvent(event, false, true)
  for (const item of page.items) putItem(item)
  withdraw(page.withdrawnItemIds)
  turnPage(page)
}

/** An older page adds what is missing. Its events tell of its own turns, and nothing of today. */
function applyOlderPage(page: HistoryPage): void {
  const sid = page.session.id
  const { goal, plan, usage, passingNotes } = store
  const suggestions = new Map(store.claudeSuggestions)
  const timing = store.turnTimes.get(sid)
  const metric = timing && store.turnMetrics.get(timing.turnId)
  store.passingNotes = new Set()
  for (const event of page.stateEvents) applyEvent(event, false, true)
  store.passingNotes = passingNotes
  store.claudeSuggestions = suggestions
  store.goal = goal
  store.plan = plan ?? store.plan
  store.usage = usage ?? store.usage
  if (timing) store.turnTimes.set(sid, timing)
  else store.turnTimes.delete(sid)
  if (metric) store.turnMetrics.set(metric.turnId, metric)

  for (const item of page.items) {
    const known = store.records.get(item.id)
    // The device may have kept the beginning of an answer whose end came while the app was closed.
    if (!known || (item.completed && !known.completed)) putItem(item)
  }
  withdraw(page.withdrawnItemIds)
  turnPage(page)
}

function putItem(item: TimelineItem): void {
  store.records.set(item.id, usableItem(item))
  if (passes(item)) store.passingNotes.add(item.id)
}

function withdraw(ids: string[]): void {
  for (const id of ids) store.withdrawnItemIds.add(id)
  for (const id of store.withdrawnItemIds) store.records.delete(id)
}

/** Paging never goes back over pages that were read already. */
function turnPage({ before, hasMore }: HistoryPage): void {
  if (store.historyBefore && before > store.historyBefore) return
  store.historyBefore = before
  store.hasOlder = hasMore
}

let observer: IntersectionObserver | undefined
let retryAt = 0

/**
 * Watches the marker of the next older page. Above all records it waits until the reader has scrolled up. It may
 * also stand between records: a conversation drawn from the device has its messages and lacks the steps between
 * them. Then the page is read as soon as the marker is near or below the view's top, so that nothing is missing
 * from what is read.
 */
export function watchHistory(): void {
  observer ??= new IntersectionObserver(
    entries => {
      const marker = entries.at(-1)
      if (!marker?.isIntersecting) return
      const missing = betweenRecords(marker.target) && performance.now() >= retryAt
      if (missing || store.historyLoadArmed) void loadOlder()
    },
    { root: $('messages'), rootMargin: `${loadMargin}px 0px 1000000px 0px` },
  )
  observer.disconnect()
  const marker = $('messages').querySelector('.load-history')
  if (marker && store.historyReady) observer.observe(marker)
}

function betweenRecords(marker: Element): boolean {
  return marker.previousElementSibling !== null
}

/** Reads the next older page, once for each time that the reader scrolls up. */
export async function loadOlder(): Promise<void> {
  const ready = store.current && store.hasOlder && !store.loadingOlder && store.historyReady
  // While a finger rests on the list, the last page isn't drawn yet: the next one may not be wanted.
  if (!ready || store.chatSelectionActive || store.chatTouchPendingRender) return
  const generation = store.selecting
  const feedback = (loading: boolean) => {
    store.loadingOlder = loading
    const marker = $('messages').querySelector<HTMLElement>('.load-history')
    if (marker) updateHistoryFeedback(marker, loading)
  }
  const asked = store.historyLoadArmed
  store.historyLoadArmed = false
  feedback(true)
  try {
    await fetchHistory(generation, true)
    retryAt = 0
  } catch (error) {
    if (asked && store.selecting === generation) toast(errorText(error))
    retryAt = performance.now() + retryPause
    setTimeout(watchHistory, retryPause)
  }
  if (store.selecting !== generation) return
  feedback(false)
  if (!retryAt) watchHistory()
}

/** Shows on a marker in a scrolling view that older entries are on their way; what is read keeps its place. */
export function updateHistoryFeedback(marker: HTMLElement, loading: boolean): void {
  const view =
    marker.closest<HTMLElement>('#messages, .conversation-feed, #group-feed') ?? marker.parentElement!
  const edge = view.getBoundingClientRect().top
  const siblings = [...(marker.parentElement?.children ?? [])]
  const first = siblings.find(child => child.getBoundingClientRect().bottom > edge)
  const keepPlace = holdElement(view, belowMarker(view, first) ?? first)
  marker.classList.toggle('loading', loading)
  marker.ariaBusy = String(loading)
  render(loading ? html`${icon('loader-circle', 'spin')}正在加载更早消息…` : nothing, marker)
  const atTop = view.scrollTop < 80 && marker === marker.parentElement?.firstElementChild
  keepPlace()
  if (loading && atTop) view.scrollTop = 0
}

// Saving: at idle time, and never before the conversation on screen has been read from somewhere.

let savable = false
let savePending = false

/** Saves what waits to be saved, before another conversation takes the place of this one. */
export function leaveConversation(): void {
  if (savePending) saveHistoryNow()
  savePending = false
  savable = false
}

export function saveHistory(): void {
  if (savePending) return
  savePending = true
  whenAtRest(() => {
    if (savePending) saveHistoryNow()
    savePending = false
  })
}

export function saveHistoryNow(): void {
  const sid = store.current?.id
  if (sid && savable) void cached(`conversation:${sid}`, snapshot(store.current!))
}

const keptTypes = ['userMessage', 'agentMessage', 'plan', 'systemNote']

function snapshot(current: SessionState): ConversationSnapshot {
  const messages = orderedRecords().filter(item => !item.optimistic && keptTypes.includes(item.type))
  const kept = messages.slice(-HISTORY_PAGE_SIZE)
  const turns = new Set(kept.map(item => item.turnId))
  const native = store.nativeHistoryMode
  return {
    session: { ...current, history_revision: store.timelineRevision },
    historyRevision: store.timelineRevision,
    withdrawnItemIds: [...store.withdrawnItemIds],
    cursor: store.cursor,
    records: kept.map(item => [item.id, item]),
    usage: store.usage,
    plan: store.plan,
    goal: store.goal,
    finishedTurns: [...store.finishedTurns].filter(turn => turns.has(turn)),
    turnMetrics: [...store.turnMetrics].filter(([turn]) => turns.has(turn)),
    timing: store.turnTimes.get(current.id),
    before: native ? 0 : kept[0]?._order || store.historyBefore,
    nativeHistory: native,
    hasOlder: !native && (store.hasOlder || messages.length > HISTORY_PAGE_SIZE),
    oldestLoaded: store.historyBefore,
  }
}

/** Draws the conversation from the device. Paging begins anew with the host's first page. */
export function restoreSnapshot(saved: ConversationSnapshot): void {
  const sid = store.current!.id
  store.timelineRevision = historyVersion(saved)
  rememberHistoryVersion(sid, store.timelineRevision)
  store.cursor = saved.cursor
  store.withdrawnItemIds = new Set(saved.withdrawnItemIds)
  store.records = new Map()
  for (const [id, item] of saved.records) if (!store.withdrawnItemIds.has(id)) putItem(item)
  store.usage = saved.usage
  store.plan = saved.plan
  store.goal = saved.goal
  store.finishedTurns = new Set(saved.finishedTurns)
  store.turnMetrics = new Map(saved.turnMetrics)
  if (saved.timing) store.turnTimes.set(sid, saved.timing)
  store.nativeHistoryMode = saved.nativeHistory
  store.hasOlder = saved.hasOlder
  savable = true
  recordsChanged()
}
