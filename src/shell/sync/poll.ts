import { errorText, isAbort } from '../errors'
import { $ } from '../frame/elements'
import { connection } from '../frame/notices'
import { hooks } from '../hooks'
import { isAppForeground } from '../host'
import { route } from '../route'
import { isRunning, store } from '../store'
import { api, failureStatus } from '../transport'
import type { EventBatch, TimelineEvent } from '../types'
import { deadAfter } from './dead-request'
import { fetchHistory, saveHistory } from './history'
import { beginRound, orphanPoll, roundTime } from './poll-round'
import { noteReach } from './reach'
import { acknowledgeConversation } from './read-marks'
import { applyEvent } from './reducer'
import { usableBatch } from './replies'
import { historyVersion } from './revision'
import { reconcileTimelineOutbox } from './sending/receipts'
import { flushOutboxes, retryOutboxes } from './sending/submit'
import { listOpenSession, missing, refreshSessions } from './sessions'

const batchSize = 500
const batchesInRound = 2
/** A round that takes longer is talked about, in ms. */
const slowRound = 6_000
/** These change what the lists say of a session. */
const configEvents = [
  'session/configured',
  'session/config-pending',
  'session/config-applied',
  'session/config-failed',
]

/** The last round got no answer. */
let unreachable = false
/** The value of `store.selecting` under which the host had no such session any more. */
let gone = -1

/**
 * Reads what has happened in the open session. A forced round runs beside another, which is then dropped, and
 * shows all text at once.
 */
export async function poll(generation = store.selecting, force = false): Promise<void> {
  const sid = store.current?.id
  if (!sid || !isAppForeground() || (store.polling && !force)) return
  if (!force && (globalThis.VantleShare?.retryAt ?? 0) > performance.now()) return
  const round = beginRound()
  const scope = { sessionId: sid }
  try {
    if (!(await readEvents(sid, generation, round, force))) return
    connection('', scope)
    gone = -1
    if (unreachable) {
      retryOutboxes()
      noteReach(true)
    }
    unreachable = false
  } catch (error) {
    unreachable ||= !failureStatus(error)
    if (store.pollRevision === round && store.selecting === generation && !isAbort(error)) {
      if (failureStatus(error) === 404) gone = generation
      connection(gone === generation ? missing : `连接中断，正在重试 · ${errorText(error)}`, scope)
      if (unreachable) noteReach(false)
    }
  } finally {
    if (store.pollRevision === round) store.polling = false
  }
}

/** Says whether the round still mattered when it ended. */
async function readEvents(sid: string, generation: number, round: number, force: boolean): Promise<boolean> {
  const { timelineEpoch } = store
  const readAgain = async () => {
    await fetchHistory(generation)
    return store.selecting === generation
  }
  if (!store.historyReady) return readAgain()

  let changed = false
  let redraw = false
  for (let batches = 1; ; batches++) {
    const wait = !force && isRunning(store.current?.status) ? 600 : 0
    const path = route`/sessions/${sid}/events?after=${store.cursor}&limit=${batchSize}&catch_up=true&wait_ms=${wait}`
    const batch = usableBatch(await api<EventBatch>(path))
    const valid =
      store.pollRevision === round &&
      store.selecting === generation &&
      store.timelineEpoch === timelineEpoch &&
      store.current?.id === sid
    if (!valid) return false

    const revision = Math.max(historyVersion(batch), ...batch.events.map(rewrittenRevision))
    // The host has rewritten the history. What the reader sees stays until the new one is here.
    if (revision !== store.timelineRevision) return readAgain()
    if (batch.historyRequired) {
      store.historyBefore = 0
      return readAgain()
    }

    store.current = batch.session
    if (batch.serverTime) store.serverClockOffset = batch.serverTime * 1_000 - Date.now()
    for (const event of batch.events) {
      applyEvent(event, !force)
      store.cursor = event.seq
      changed = true
      if (force || !paintedByStream(event)) redraw = true
    }
    if (batch.events.some(({ method }) => configEvents.includes(method))) refreshSessions().catch(() => {})
    if (takeRequests(batch)) hooks.renderApprovals?.()
    if (takeQueue(batch)) {
      hooks.renderQueue?.()
      changed = redraw = true
    }
    if (batch.events.length !== batchSize || batches === batchesInRound || !isAppForeground()) break
    if (redraw) hooks.renderMessages?.()
    redraw = false
  }

  store.timingSyncPending.delete(sid)
  if (redraw) hooks.renderMessages?.()
  if (changed) saveHistory()
  hooks.renderHeader?.()
  listOpenSession()
  acknowledgeConversation()
  reconcileTimelineOutbox(sid).catch(() => {})
  return true
}

/** These two say that the history has been rewritten, before any reply does. */
function rewrittenRevision({ method, payload }: TimelineEvent): number {
  return ['thread/conversation/rewound', 'thread/history/synced'].includes(method)
    ? historyVersion(payload)
    : 0
}

/** New text in a bubble that stands on the page needs no new list. */
function paintedByStream({ method, payload }: TimelineEvent): boolean {
  const isText = method === 'item/agentMessage/delta' || method === 'item/plan/delta'
  return isText && (hooks.replyBubbleShown?.(payload?.itemId) ?? false)
}

function takeRequests({ requests }: EventBatch): boolean {
  const changed = JSON.stringify(requests) !== JSON.stringify(store.requests)
  if (changed) store.requests = requests
  return changed
}

function takeQueue({ queue = [] }: EventBatch): boolean {
  const changed = JSON.stringify(queue) !== JSON.stringify(store.messageQueue)
  if (changed) store.messageQueue = queue
  return changed
}

/** Says that a round is slow, and gives up one that is dead. */
function watchRound(): void {
  const time = roundTime()
  if (time > slowRound) connection('网络较慢，正在等待服务器…', { sessionId: store.current?.id })
  if (time < deadAfter) return
  unreachable = true
  orphanPoll()
}

/** Starts the loops that keep the page current. Each works only while it has a reason to. */
export function startLoops(): void {
  let lastScheduledPoll = 0
  setInterval(() => {
    const pause = isRunning(store.current?.status) ? 250 : 900
    const open = store.current && gone !== store.selecting
    const wanted = store.paired && open && store.appView === 'chat' && isAppForeground()
    if (wanted && store.polling) watchRound()
    if (!wanted || store.polling || performance.now() - lastScheduledPoll < pause) return
    lastScheduledPoll = performance.now()
    void poll()
  }, 100)
  setInterval(() => {
    if (store.paired && isAppForeground()) flushOutboxes()
  }, 1_500)
  setInterval(() => {
    // A wide window shows the tree without opening the drawer.
    if (getComputedStyle($('sidebar')).visibility === 'visible') void hooks.refreshNativeRecent?.()
  }, 2_000)
  setInterval(() => {
    if (!isAppForeground() || store.appView !== 'chat') return
    hooks.renderActivity?.()
    hooks.renderGoalClock?.()
  }, 1_000)
  addEventListener('online', () => {
    orphanPoll()
    retryOutboxes()
  })
}
