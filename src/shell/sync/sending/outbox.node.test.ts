/*
 * Checks the functions that give an unsent message its next state after a failed request, a
 * receipt, a rewritten history or a check with the host. They take an entry and return a changed
 * one, or null where the message is to be dropped. Time and revision are passed in as plain
 * numbers, so the tests need neither clock nor host. The last test covers how such entries are
 * merged with the host's records.
 */
import { assert, test } from 'vitest'
import type { OutboxEntry, QueueReceipt } from '../../types'
import { orderRecords } from '../records'
import { afterFailure, afterReceipt, atRevision } from './outbox'
import { afterCheck } from './receipts'

const entry = (fields: Partial<OutboxEntry> = {}): OutboxEntry => ({
  id: 'local-m1',
  messageId: 'm1',
  optimistic: true,
  completed: true,
  type: 'userMessage',
  state: 'sending',
  historyRevision: 3,
  body: { text: '运行测试', images: [] },
  content: [],
  ...fields,
})

test('a refusal waits for the user, any other failure is tried again', () => {
  const cases: [status: number | undefined, state: OutboxEntry['state']][] = [
    [400, 'rejected'],
    [404, 'rejected'],
    [408, 'recovering'],
    [429, 'recovering'],
    [503, 'recovering'],
    [undefined, 'recovering'],
  ]
  for (const [status, state] of cases) {
    assert.equal(afterFailure(entry(), { status, message: '' }, 0).state, state, `HTTP ${status}`)
  }
  // orderRecords leaves out entries with `queueOnly`, so a refused message has to lose it to be
  // seen in the conversation.
  assert.isFalse(afterFailure(entry({ queueOnly: true }), { status: 400, message: 'no' }, 0).queueOnly)
})

test('the wait between attempts doubles up to half a minute', () => {
  // Each result is fed into the next call, so the entry itself has to carry what the next wait
  // depends on. The first retryAt is 3_000, which gives 2 seconds; the fifth wait would double to
  // 32 and is cut to 30.
  let failed = entry()
  const waits = [2, 4, 8, 16, 30, 30].map(() => {
    failed = afterFailure(failed, { message: 'offline' }, 1_000)
    return (failed.retryAt! - 1_000) / 1_000
  })
  assert.deepEqual(waits, [2, 4, 8, 16, 30, 30])
})

test('a receipt under an older history hides the message, or drops it when that history has it', () => {
  const receipt = (fields: Partial<QueueReceipt>) =>
    ({ id: 'm1', durable: true, status: 'queued', ...fields }) as QueueReceipt
  assert.include(afterReceipt(entry(), receipt({ historyRevision: 3 }), 3), {
    state: 'queued',
    serverSeen: true,
    queueOnly: true,
  })
  assert.include(afterReceipt(entry(), receipt({ historyRevision: 3, displayInChat: true }), 3), {
    queueOnly: false,
  })
  assert.include(afterReceipt(entry(), receipt({ historyRevision: 2 }), 3), {
    timelinePending: true,
    queueOnly: true,
  })
  assert.isNull(afterReceipt(entry(), receipt({ historyRevision: 2, status: 'sent' }), 3))
  // A `queued` receipt that comes after `sent` must not set the message back.
  assert.include(afterReceipt(entry({ state: 'sent' }), receipt({ historyRevision: 3 }), 3), {
    state: 'sent',
    queueOnly: false,
  })
})

test('a rewritten history keeps what it does not show', () => {
  assert.isNull(atRevision(entry({ acceptedRevision: 3, state: 'sent' }), 4), 'delivered before the rewrite')
  assert.isTrue(atRevision(entry(), 4)?.timelinePending, 'its fate is asked for')
  assert.isUndefined(atRevision(entry(), 3)?.timelinePending, 'written since')
  // Accepted under revision 4 itself, so there is nothing left to ask, although the entry was
  // written under 3.
  assert.isFalse(atRevision(entry({ acceptedRevision: 4, timelinePending: true }), 4)?.timelinePending)
})

test('the host decides what becomes of a message in doubt', () => {
  const doubtful = entry({
    state: 'recovering',
    serverSeen: true,
    timelinePending: true,
    timelineQueueOnly: false,
    queueOnly: true,
  })
  const check = (status: string, fields = {}, from = doubtful) =>
    afterCheck(from, { id: 'm1', status, ...fields }, 4, 0)
  assert.include(check('absent'), {
    serverSeen: false,
    retryAt: 0,
    queueOnly: false,
    historyRevision: 4,
    timelinePending: false,
  })
  // A missing answer stays in doubt, unlike the message above, and has its next check 30 seconds
  // after the given time of 0.
  assert.include(check('absent', {}, entry({ answer: true })), {
    state: 'recovering',
    timelineRetryAt: 30_000,
  })
  assert.include(check('unknown'), { timelinePending: true, timelineRetryAt: 30_000 })
  assert.include(check('queued', { display_in_chat: true }), { state: 'queued', queueOnly: false })
  assert.isNull(check('sent', { history_revision: 3 }))
  assert.isNull(check('cancelled'))
  assert.include(check('queued', {}, entry({ state: 'sent' })), { state: 'sent' }, 'what was sent stays sent')
})

test('a sent message shows once, and unsent ones stand last', () => {
  const host = (id: string, _order: number, clientId?: string, deliveryEcho?: boolean) =>
    ({ id, type: 'userMessage', _order, clientId, deliveryEcho }) as const
  // `b` and `echo` share the client id m1 with the first entry, and only `b` may remain of the
  // three. `a` goes first by its `_order` of 2, and m3 is left out as `queueOnly`.
  const records = [host('b', 5, 'm1'), host('a', 2), host('echo', 4, 'm1', true)]
  const entries = [
    entry(),
    entry({ id: 'local-m2', messageId: 'm2' }),
    entry({ messageId: 'm3', queueOnly: true }),
  ]
  assert.deepEqual(
    orderRecords(records, entries).map(item => item.id),
    ['a', 'b', 'local-m2'],
  )
})
