/*
 * Feeds hand-made events through `clearNotes` and `foldEvent` and looks at the conversation that
 * results. Each test starts from an empty open conversation `s1` on thread `t1`, with a fresh
 * outbox and a counter for sequence numbers. The expected values show which event wins when
 * several tell of the same item, note or turn.
 */
import { assert, beforeEach, test } from 'vitest'
import type { OutboxEntry, SessionState, TimelineEvent } from '../types'
import { clearNotes, foldEvent, isForeign, type OpenConversation } from './fold'

let open: OpenConversation
let outbox: Map<string, OutboxEntry>
let seq: number

beforeEach(() => {
  seq = 0
  outbox = new Map()
  open = {
    current: { id: 's1', status: 'running', thread_id: 't1', turn_id: 'turn' } as SessionState,
    records: new Map(),
    withdrawnItemIds: new Set(),
    passingNotes: new Set(),
    finishedTurns: new Set(),
    turnTimes: new Map(),
    turnMetrics: new Map(),
    pendingTurnTimes: new Map(),
    timingSyncPending: new Set(),
    plan: null,
    usage: null,
    goal: null,
    messageQueue: [],
  }
})

/**
 * Folds one event with the next number, or with a `seq` from the third argument, from which the
 * count then goes on. Created is 100 seconds unless a test gives another time.
 */
function fold(
  method: string,
  payload: object = {},
  { stateOnly = false, ...fields }: Partial<TimelineEvent> & { stateOnly?: boolean } = {},
) {
  const event = { seq: ++seq, method, payload, created: 100, ...fields }
  seq = event.seq
  // Old notes go first, then the event is folded and may leave its own.
  clearNotes(open, event)
  return foldEvent(open, outbox, event, stateOnly)
}

const notes = () =>
  [...open.records.values()].filter(item => item.type === 'systemNote').map(item => item.noteKind)

test('text that arrives in pieces becomes one item, in the place where it began', () => {
  fold('item/agentMessage/delta', { itemId: 'a', delta: '你好', turnId: 'turn' })
  fold('item/agentMessage/delta', { itemId: 'a', delta: '，世界' })
  fold('item/completed', { item: { id: 'a', type: 'agentMessage', text: '你好，世界。' } })
  const item = open.records.get('a')
  // The whole text replaces the joined pieces, while place 1 and the turn come from the first
  // piece, as the later events name neither.
  assert.include(item, { text: '你好，世界。', _order: 1, turnId: 'turn', completed: true, sentAt: 100 })
})

test('notes on a retry or a lost connection go when the agent is back, and not before', () => {
  fold('error', { willRetry: true, message: 'busy', turnId: 'A' })
  fold('item/started', { item: { id: 'x', type: 'reasoning' }, turnId: 'B' })
  // The retry note belongs to turn A, so work in turn B leaves it.
  assert.deepEqual(notes(), ['retry'], 'progress of another turn')
  fold('turn/completed', { turn: { id: 'A', status: 'completed' } })
  assert.deepEqual(notes(), [])

  fold('connection/closed', { message: 'gone' })
  fold('turn/completed', { turn: { id: 'C', status: 'completed' } })
  // The end of a turn doesn't prove that the connection is back; an item that starts does.
  assert.deepEqual(notes(), ['connection'])
  fold('item/started', { item: { id: 'y', type: 'commandExecution' } })
  assert.deepEqual(notes(), [])
})

test('an interrupted turn that also failed leaves the one note that tells why', () => {
  // Both the status and the error would give a note; the error is looked at first and the status
  // is then skipped.
  fold('turn/completed', { turn: { id: 'A', status: 'interrupted', error: { message: '额度不足' } } })
  assert.deepEqual(notes(), ['error'])
})

test('a turn keeps its time when its events are repeated', () => {
  const turn = { id: 'T', startedAt: 100 }
  fold('turn/started', { turn }, { seq: 10 })
  fold('thread/tokenUsage/updated', { tokenUsage: { total: { totalTokens: 7 } } }, { seq: 15 })
  fold('turn/completed', { turn: { ...turn, status: 'completed', durationMs: 5_000 } }, { seq: 20 })
  // The start comes again with number 12, below the 20 of the completion, and must not reopen the
  // turn.
  fold('turn/started', { turn }, { seq: 12 })
  // Seconds become milliseconds: the start at 100 gives 100,000, and a duration of 5,000 puts the
  // end at 105,000.
  const timing = { turnId: 'T', start: 100_000, end: 105_000, seq: 20 }
  assert.deepEqual(open.turnTimes.get('s1'), timing)
  assert.deepEqual(open.turnMetrics.get('T'), { ...timing, status: 'completed', tokens: 7 })
  fold('thread/tokenUsage/updated', { tokenUsage: { total: { totalTokens: 9 } } }, { seq: 21 })
  // Token counts may follow the completion; they still reach the turn that was timed last.
  assert.equal(open.turnMetrics.get('T')?.tokens, 9)
})

test('a failure ends the running turn, one that the agent retries does not', () => {
  fold('turn/started', { turn: { id: 'T', startedAt: 200 } })
  fold('error', { willRetry: true, message: 'busy' })
  assert.equal(open.turnTimes.get('s1')?.end, null)
  fold('worker/error', { message: 'crashed' })
  // The failure is stamped 100 s and the turn began at 200 s, so the end is raised to the start.
  assert.equal(open.turnTimes.get('s1')?.end, 200_000, 'never before its start')
  assert.equal(open.turnMetrics.get('T')?.status, 'error')
})

test('events that come with history change the state and leave no notes', () => {
  fold('error', { message: 'old' }, { stateOnly: true })
  fold('turn/plan/updated', { plan: [{ step: '读代码', status: 'completed' }] }, { stateOnly: true })
  assert.deepEqual(notes(), [])
  assert.equal(open.plan?.plan.length, 1)
})

test('only a Codex conversation keeps the events of sub-agent threads out', () => {
  const event = { seq: 1, created: 1, method: 'item/completed', payload: { threadId: 'child', item: {} } }
  // The event names thread `child` while the conversation runs on `t1`.
  assert.isTrue(isForeign(open, event))
  assert.isFalse(isForeign(open, { ...event, payload: { threadId: 't1' } }))
  assert.isFalse(isForeign({ ...open, current: { ...open.current!, agent: 'claude' } }, event))
})

test('a message that the host sends leaves the queue and takes its place in the conversation', () => {
  outbox.set('m1', { messageId: 'm1', state: 'queued', queueOnly: true } as OutboxEntry)
  open.messageQueue = [{ id: 'm1', status: 'queued', body: { text: '', images: [] } }]
  assert.isTrue(fold('queue/sent', { id: 'm1' }).queue)
  // The entry's place is the number of the event that sent it, here 1, and not that of its
  // queueing.
  assert.include(outbox.get('m1'), { state: 'sent', queueOnly: false, _order: 1 })
  assert.isEmpty(open.messageQueue)
})
