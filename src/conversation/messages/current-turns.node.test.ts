/*
 * Compares turns drawn with reuse against turns built from scratch, through one growing
 * conversation. `currentTurns` keeps its settled turns in its module between calls, so each round
 * draws once, applies a change and draws again. The changes build on each other: their order
 * matters, and moving one can alter what later ones expect.
 */
import { assert, test } from 'vitest'
import type { TimelineItem, TurnMetric } from '../../shell/types'
import { conversationRows, conversationTurns, type OpenConversation } from './conversation-rows'
import { currentTurns } from './current-turns'

/**
 * Serves as both id and `_order`, so entries made later rank later unless a field overrides it.
 */
let made = 0
const entry = (turnId: string | undefined, fields: Partial<TimelineItem>) =>
  ({
    id: `i${++made}`,
    type: 'agentMessage',
    completed: true,
    turnId,
    _order: made,
    ...fields,
  }) as TimelineItem
const question = (turnId?: string) => entry(turnId, { type: 'userMessage' })
const step = (turnId?: string, completed = true) => entry(turnId, { type: 'commandExecution', completed })
const failure = (turnId?: string) => entry(turnId, { type: 'systemNote', error: true, text: '连接失败' })

test('the turns taken over from the last draw are those that would be made anew', () => {
  const open: OpenConversation = {
    current: { id: 's1', title: '', project_id: 'p1', status: 'running' },
    finishedTurns: new Set(),
    turnMetrics: new Map(),
    hasOlder: false,
    historyBefore: 0,
    detailPreferences: new Map(),
  }
  const ended = (turnId: string) =>
    open.turnMetrics.set(turnId, { turnId, status: 'completed', start: 0, end: 1 } as TurnMetric)
  // Places the gap right before the given entry, as the marker goes before the first `_order` that
  // reaches `historyBefore`.
  const missing = ({ _order: historyBefore }: TimelineItem) =>
    Object.assign(open, { hasOlder: true, historyBefore })
  let entries = [question('a'), step('a'), entry('a', {}), question('b'), step('b', false)]
  // `taken` tells whether the first turn must survive as the same object. A late step of `b`
  // forbids it, because `b` is already among the settled turns.
  const changes: [what: string, change: () => unknown, taken: boolean][] = [
    ['the latest turn goes on', () => entries.push(step('b')), true],
    ['the next question', () => entries.push(question('c'), step('c', false)), true],
    ['a turn is over', () => ended('b'), false],
    ['a step changes its look', () => (entries[1] = { ...entries[1]!, exitCode: 1 }), false],
    ['an older agent names no turns', () => entries.push(question(), step(), failure(), question()), true],
    ['a step comes late', () => entries.push(step('b', false)), false],
    ['and is taken back', () => entries.pop(), false],
    ['a failure is told twice', () => entries.push(question('d'), failure('d'), failure('e')), true],
    ['pages are missing between', () => missing(entries.at(-1)!), false],
    ['another question below them', () => entries.push(question('f')), false],
    ['pages are missing above', () => missing(entries[0]!), false],
    ['an answer below them', () => entries.push(entry('f', {})), true],
    ['a question between failures', () => entries.push(failure('f'), question('g'), failure('g')), true],
    ['is taken back', () => entries.splice(-2, 1), false],
    ['an older page', () => entries.unshift(entry('z', { _order: -1 })), false],
    ['a rewind', () => (entries = entries.slice(0, 4)), false],
  ]
  for (const [what, change, taken] of changes) {
    const [before] = currentTurns(entries, open)
    change()
    // A new array with the same entries shows that reuse depends on the entries themselves, not on
    // the array that holds them.
    entries = [...entries]
    const turns = currentTurns(entries, open)
    assert.deepEqual(turns, conversationTurns(conversationRows(entries, open)), what)
    // Equal content isn't enough here: identity tells a turn taken over from one that was rebuilt
    // alike.
    assert.equal(turns[0] === before, taken, what)
  }
})
