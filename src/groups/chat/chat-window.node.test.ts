/*
 * Checks the pure functions behind the chat window: merging syncs, loading older rows, saving a
 * snapshot, choosing a sync position and filling gaps in rows. Messages are made up from ranges of
 * sequence numbers, and sketch writes a window as a short string, so each case reads as ranges in
 * and ranges out.
 */
import { assert, test } from 'vitest'
import { usableGroup } from '../group-host'
import { groupRoleColor } from '../roles'
import type { GroupState } from '../types'
import {
  type ChatWindow,
  cachedBatch,
  groupWorkRows,
  mergeLatest,
  snapshotOf,
  syncPosition,
  windowOfSnapshot,
  withOlder,
} from './chat-window'

/**
 * Builds a host reply that covers the sequence numbers from and to, both included. The rows are
 * listed newest first, so the functions under test have to put them in order.
 */
function reply(from: number, to: number, fields: Partial<GroupState> = {}, text = ''): GroupState {
  const seqs = Array.from({ length: to - from + 1 }, (_, at) => from + at)
  const messages = seqs.map(seq => ({ id: `m${seq}`, seq, sender: 'a', text, attachments: [] })).reverse()
  const lists = { members: [], deliveries: [], alerts: [], work: [], read_links: [], rounds: [] }
  return { name: '', ...lists, messages, has_more: from > 1, sync_version: 1, cursor: to, ...fields }
}

/** "…" for more on the host, the rows in memory in brackets, then those on screen. Fails on a hole. */
function sketch({ state, cachedOlder }: ChatWindow): string {
  const all = [...cachedOlder, ...state.messages].map(({ seq }) => seq)
  // Without holes the span equals the number of rows: 11 to 130 is 130 - 11 + 1 = 120. A missing
  // or doubled number breaks the equation.
  assert.equal(all.at(-1)! - all[0]! + 1, all.length, 'a hole')
  const run = (rows: GroupState['messages']) => `${rows[0]?.seq}-${rows.at(-1)?.seq}`
  return `${state.has_more ? '…' : ''}${cachedOlder.length ? `(${run(cachedOlder)})` : ''}${run(state.messages)}`
}

test('whatever a sync brings, the rows stay one unbroken run', () => {
  const held = windowOfSnapshot(reply(11, 130))
  // The held rows are 11–130, of which 81–130 are on screen. An incremental reply may overlap
  // them, and its has_more does not replace the held one. 131–180 adjoins and is joined on, but
  // 132–180 would leave 131 missing, so the old rows go. The long run up to 300 is cut to its
  // newest 200 rows, and a reset keeps only what it brings.
  const cases: [GroupState, string][] = [
    [reply(130, 132, { incremental: true, has_more: false }), '…(11-80)81-132'],
    [reply(131, 300, { incremental: true }), '…101-300'],
    [reply(120, 140, { reset: true }), '…120-140'],
    [reply(131, 180), '…(11-80)81-180'],
    [reply(132, 180), '…132-180'],
    [reply(41, 140), '…(11-40)41-140'],
    [reply(1, 140), '1-140'],
  ]
  for (const [next, expected] of cases) assert.equal(sketch(mergeLatest(held, next)), expected)
})

test('older rows come from memory first, and a batch from before a reset is dropped', () => {
  // Each step moves up to 50 rows from memory to the screen: 81 becomes 31, and the next step
  // takes the 20 that are left. After that cachedBatch gives undefined, which sends the caller to
  // the host.
  const next = (held: ChatWindow) => withOlder(held, cachedBatch(held)!, held.state.messages[0]!.seq)
  const once = next(windowOfSnapshot(reply(11, 130)))
  assert.equal(sketch(once), '…(11-30)31-130')
  assert.equal(sketch(next(once)), '…11-130')
  assert.isUndefined(cachedBatch(next(once)))
  assert.equal(sketch(next(next(windowOfSnapshot(reply(1, 120))))), '1-120')

  const afterReset = mergeLatest(once, reply(400, 449, { reset: true }))
  // The batch was asked for before row 31, but the window now begins at 400. Joining it would
  // leave a hole, so it is ignored.
  assert.equal(sketch(withOlder(afterReset, reply(1, 30), 31)), '…400-449')
})

test('the snapshot keeps the newest rows that fit, and says that there are more', () => {
  const kept = (length: number) =>
    snapshotOf('g', mergeLatest(undefined, reply(1, 9, {}, 'x'.repeat(length))))
  assert.deepInclude(kept(10), { has_more: false, cursor: 9 })
  // Of nine messages with 200,000 characters each, two fit, and the older ones are given up first.
  assert.deepEqual(
    kept(200_000).messages.map(({ seq }) => seq),
    [8, 9],
  )
  assert.isTrue(kept(200_000).has_more)
  // A single message that is too large leaves no rows. The cursor goes with them, or the next sync
  // would continue after messages that the snapshot does not hold.
  assert.deepInclude(kept(500_000), { messages: [], cursor: undefined })
})

test('only a cursor that the host can continue is sent', () => {
  // Of 60 rows the newest 50 are on screen, so visibleFrom is 11, while after is the cursor of the
  // last reply.
  assert.deepEqual(syncPosition(windowOfSnapshot(reply(1, 60)).state), { after: 60, visibleFrom: 11 })
  // Another sync version, or a cursor that is negative, fractional or absent, gives no position,
  // so a full read is asked for.
  for (const fields of [{ sync_version: 2 }, { cursor: -1 }, { cursor: 1.5 }, { cursor: undefined }]) {
    assert.isUndefined(syncPosition(reply(1, 2, fields)))
  }
})

test('a member has one working row: its work, else the last that waits', () => {
  const rows = ['a queued', 'b queued', 'a working', 'a queued', 'b queued'].map((row, at) => {
    const [member_id, status] = row.split(' ') as [string, string]
    return { member_id, status, turn_id: `${at}` }
  })
  // For a, the working row wins even though a queued one follows it. For b, which has only queued
  // rows, the later one counts.
  assert.deepEqual(groupWorkRows(rows), [rows[2]!, rows[4]!])
})

test('a row that lacks its member still shows, and a request has somebody who asks', () => {
  const members = [{ id: 'a', name: '阿青' }]
  const rows = [{ member_id: 'a' }, { member_id: 'gone' }]
  // The round trip through JSON yields an untyped value, which lets rows with missing fields past
  // the type check, as a real reply could bring them.
  const { alerts, work } = usableGroup(
    JSON.parse(JSON.stringify({ members, alerts: rows, work: [{ name: '阿白' }] })),
  )
  assert.deepEqual(
    alerts.map(({ name }) => name),
    ['阿青', '成员'],
  )
  assert.equal(groupRoleColor({ id: work[0]!.member_id }), groupRoleColor({ id: '' }))
})
