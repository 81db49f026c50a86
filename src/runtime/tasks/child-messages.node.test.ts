/*
 * These tests feed numbered pages into `withClaudePage` and `withCodexPage` and compare the ids
 * that are held afterwards. They cover the cut at each end, gaps between pages, replaced and
 * withdrawn messages, and the place at which older pages go in.
 */
import { assert, test } from 'vitest'
import {
  noClaudeMessages,
  noCodexMessages,
  type TaskMessagePage,
  type ThreadPage,
  withClaudePage,
  withCodexPage,
} from './child-messages'

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => from + index)
const numbers = (rows: { id: string }[]) => rows.map(({ id }) => Number(id))

/**
 * Newest first, so the ascending ids expected below also prove that messages are sorted by `seq`.
 */
function claudePage(from: number, to: number, fields: Partial<TaskMessagePage> = {}): TaskMessagePage {
  const items = range(from, to).map(seq => ({ id: String(seq), seq }))
  return { items: items.reverse(), withdrawnIds: [], before: from, hasMore: true, source: 'live', ...fields }
}

/**
 * Oldest first, with the first id as the cursor.
 */
function codexPage(from: number, to: number): ThreadPage {
  return { items: range(from, to).map(id => ({ id: String(id), type: 'agentMessage' })), cursor: `${from}` }
}

test('who reads upwards in Claude Code keeps the oldest hundred, and gets nothing new until they ask', () => {
  // Of 110 messages the newest 100 stay.
  let held = withClaudePage(noClaudeMessages, claudePage(101, 210), 'reset')
  assert.deepEqual(numbers(held.messages), range(111, 210))

  // 91 to 210 would be 120 messages; reading upwards keeps the first 100, up to 190.
  held = withClaudePage(held, claudePage(91, 110), 'older')
  // Messages 189 and 190 are held and get updated, 191 to 220 are left out, and 95 is withdrawn.
  held = withClaudePage(held, claudePage(189, 220, { withdrawnIds: ['95'] }), 'newest')
  assert.deepEqual(numbers(held.messages), [...range(91, 94), ...range(96, 190)])
  assert.equal(held.before, 91)
  assert.isFalse(withClaudePage(held, claudePage(91, 91), 'older').hasMore, 'a cursor that stands still')

  // Both a reset and a change of source start from nothing, which also ends the reading of older
  // messages.
  for (const fresh of [
    withClaudePage(held, claudePage(201, 220), 'reset'),
    withClaudePage(held, claudePage(201, 220, { source: 'transcript' }), 'newest'),
  ]) {
    assert.deepEqual(numbers(fresh.messages), range(201, 220))
    assert.deepInclude(fresh, { readingOlder: false, before: 201 })
  }
})

test('an earlier version of a message does not replace a later one', () => {
  const held = withClaudePage(noClaudeMessages, claudePage(5, 5), 'reset')
  // The page carries a message that is already held, so it leaves no gap.
  const again = (seq: number) =>
    withClaudePage(held, claudePage(0, 0, { items: [{ id: '5', seq, role: 'assistant' }] }), 'newest')
  assert.isUndefined(again(4).messages[0]!.role)
  assert.equal(again(5).messages[0]!.role, 'assistant')
})

test('a newest page that does not reach what is held takes its place, but not from a reader further up', () => {
  // The gap is judged by the newer page: it has older ones before it and shares no id with what is
  // held.
  const claude = withClaudePage(noClaudeMessages, claudePage(1, 18, { hasMore: false }), 'reset')
  assert.deepEqual(numbers(withClaudePage(claude, claudePage(49, 68), 'newest').messages), range(49, 68))
  const codex = withCodexPage(noCodexMessages, codexPage(1, 18), 'reset')
  assert.deepEqual(numbers(withCodexPage(codex, codexPage(49, 68), 'newest').items), range(49, 68))
  assert.deepEqual(withClaudePage(claude, claudePage(49, 68), 'newest', false), {
    ...claude,
    readingOlder: true,
  })
  assert.deepEqual(withCodexPage(codex, codexPage(49, 68), 'newest', false), { ...codex, readingOlder: true })
  // A page without items proves no gap, so the held thread stays.
  const empty = { items: [], cursor: '49' }
  assert.deepEqual(numbers(withCodexPage(codex, empty, 'newest').items), range(1, 18), 'nothing but a cursor')
})

test('the thread of Codex stays in order when it has grown before it is read upwards', () => {
  let held = withCodexPage(noCodexMessages, codexPage(131, 180), 'reset')
  // The cursor now stands at 171, although 131 to 170 are held before it.
  held = withCodexPage(held, codexPage(171, 200), 'newest')
  // The page goes in before item 171. Put at the very front, 141 to 170 would stand before 131.
  held = withCodexPage(held, codexPage(141, 170), 'older')
  assert.deepEqual(numbers(held.items), range(131, 200))

  held = withCodexPage(held, codexPage(111, 140), 'older')
  // An empty page has no first item, so the place for the next older page must stay at 111.
  held = withCodexPage(held, { items: [], cursor: '111' }, 'older')
  held = withCodexPage(held, codexPage(71, 110), 'older')
  // 71 to 200 would be 130 items, and the limit of 120 cuts off the newest ten.
  assert.deepEqual(numbers(held.items), range(71, 190))
  // The very same object comes back, not merely an equal one.
  assert.equal(withCodexPage(held, codexPage(181, 210), 'newest'), held)
})
