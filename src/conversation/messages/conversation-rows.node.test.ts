/*
 * Checks how entries become rows and how rows become turns: the grouping of steps, the name and
 * open state of a group, counted failures, the marker of older pages and the keys of turns. Each
 * test gives only the fields that matter to it, and `rowsOf` fills in the rest before it calls
 * `conversationRows`. Expected keys follow from ids given by position, so the first entry is `i0`.
 */
import { assert, test } from 'vitest'
import type { SessionStatus, TimelineItem } from '../../shell/types'
import { conversationRows, conversationTurns, isOpen } from './conversation-rows'

type Item = Partial<TimelineItem>

function rowsOf(
  items: Item[],
  {
    status = 'running' as SessionStatus,
    hasOlder = false,
    historyBefore = 0,
    detailPreferences = new Map<string, { open: boolean; completed: boolean }>(),
  } = {},
) {
  // The item's own fields are spread last and win over the defaults. An empty item is thus a
  // completed agent message without a phase, which counts as an answer. `_order` starts at 1, one
  // above the number in the id.
  const entries = items.map((item, index) => ({
    id: `i${index}`,
    type: 'agentMessage',
    completed: true,
    _order: index + 1,
    ...item,
  })) as TimelineItem[]
  // With no finished turns and no metrics, a turn can end here only through its entries or the
  // status, and no outcome rows mix in.
  const open = {
    current: { id: 's1', title: '', project_id: 'p1', status },
    finishedTurns: new Set<string>(),
    turnMetrics: new Map(),
    hasOlder,
    historyBefore,
    detailPreferences,
  }
  return conversationRows(entries, open)
}

const user: Item = { type: 'userMessage' }
const ran: Item = { type: 'commandExecution' }
const runs: Item = { type: 'commandExecution', completed: false }
const word: Item = { phase: 'commentary' }
const failed: Item = { type: 'systemNote', error: true, text: '连接失败' }

test('steps between messages share a row, done as soon as the agent has gone on', () => {
  // Expected strings hold the key, the number of steps and whether the group is done. In the first
  // case `i1` and `i2` are completed, so their group is done while the turn still runs; `i4`
  // isn't.
  const cases: [what: string, items: Item[], expected: string[], status?: SessionStatus][] = [
    ['a word on the way parts them', [user, ran, ran, word, runs], ['process-i1 2 done', 'process-i4 1']],
    ['the next question ends a turn', [user, runs, user, runs], ['process-i1 1 done', 'process-i3 1']],
    ['an answer ends its turn', [user, runs, {}], ['process-i1 1 done']],
    ['nothing runs in an idle session', [user, runs], ['process-i1 1 done'], 'idle'],
    [
      'the host names the turn',
      [
        { ...user, turnId: 't' },
        { ...runs, turnId: 't' },
      ],
      ['process-i1 1'],
    ],
    ['thoughts without words are nothing', [user, { type: 'reasoning', summary: [] }], []],
  ]
  for (const [what, items, expected, status] of cases) {
    const steps = rowsOf(items, { status }).flatMap(row =>
      row.kind === 'steps' ? `${row.key} ${row.items.length}${row.done ? ' done' : ''}` : [],
    )
    assert.deepEqual(steps, expected, what)
  }
})

test('a group of steps stays open when it grows at its beginning, and when two become one', () => {
  const opened = { open: true, completed: true }
  const closed = { open: false, completed: true }
  // The group holds `i1` to `i3`, all completed. In the last case `i1` was opened while it ran,
  // which no longer counts, so the group goes by `process-i3`.
  const cases: [first: typeof opened | undefined, third: typeof opened, open: boolean][] = [
    [undefined, opened, true],
    [undefined, closed, false],
    [closed, opened, true],
    [{ open: true, completed: false }, opened, true],
  ]
  for (const [first, third, open] of cases) {
    const detailPreferences = new Map([['process-i3', third]])
    if (first) detailPreferences.set('process-i1', first)
    const group = rowsOf([user, ran, ran, ran], { detailPreferences }).at(-1)!
    assert.equal(isOpen({ detailPreferences }, group.key, true), open, JSON.stringify([first, third]))
  }
})

test('the same failure in a row is told once, with its count', () => {
  const counts = rowsOf([failed, failed, failed, word, failed]).flatMap(row =>
    row.kind === 'note' ? row.repeats : [],
  )
  assert.deepEqual(counts, [3, 1])
})

test('the marker of older pages stands where they are missing', () => {
  const kinds = (historyBefore: number) =>
    rowsOf([user, word, ran], { hasOlder: true, historyBefore }).map(row => row.kind)
  // The marker stands before the first entry whose `_order` reaches `historyBefore`: 1 is the
  // question `i0`, 3 is the step `i2`.
  assert.deepEqual(kinds(1), ['older', 'message', 'message', 'steps'])
  assert.deepEqual(kinds(3), ['message', 'message', 'older', 'steps'])
})

test('a turn that another one interrupts has no key twice', () => {
  const turns = conversationTurns(
    rowsOf([{ turnId: 'a' }, { turnId: 'b' }, { turnId: 'a' }, { turnId: 'a' }]),
  )
  assert.deepEqual(
    turns.map(({ key, rows }) => [key, rows.length]),
    [
      ['a', 1],
      ['b', 1],
      ['a 1', 2],
    ],
  )
})
