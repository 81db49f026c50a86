/*
 * Generates the events of an agent's turns and times how long the reducer takes to fold them into
 * the store. `foldEvents` sets up a new session state and an empty timeline on each call, so
 * repeated runs do not build on each other. The entries that should exist already are folded in,
 * and the measured events are built, before the clock starts.
 */
import { store } from '../../src/shell/store'
import { emptyTimeline } from '../../src/shell/sync/history'
import { applyEvent } from '../../src/shell/sync/reducer'
import type { SessionState, TimelineEvent } from '../../src/shell/types'

/** Turns of ten events and three entries each, as an agent at work sends them. */
function turnEvents(turn: number): TimelineEvent[] {
  const turnId = `turn-${turn}`
  const [asks, works, says] = ['asks', 'works', 'says'].map(name => `${name}-${turn}`)
  const item = (method: string, id: string | undefined, type: string, fields = {}): [string, object] => [
    `item/${method}`,
    { turnId, item: { id, type, ...fields } },
  ]
  // The order matters: an item is started before its deltas arrive, and completed after them.
  const events: [string, object][] = [
    ['turn/started', { turn: { id: turnId } }],
    item('completed', asks, 'userMessage', { content: [{ type: 'text', text: '运行测试' }] }),
    item('started', works, 'commandExecution', { command: 'npm test' }),
    ['item/commandExecution/outputDelta', { turnId, itemId: works, delta: 'ok 1\n' }],
    item('completed', works, 'commandExecution', { command: 'npm test', exitCode: 0 }),
    item('started', says, 'agentMessage'),
    ['item/agentMessage/delta', { turnId, itemId: says, delta: '测试全部通过，' }],
    ['item/agentMessage/delta', { turnId, itemId: says, delta: '没有别的改动。' }],
    item('completed', says, 'agentMessage', { text: '测试全部通过，没有别的改动。' }),
    ['turn/completed', { turn: { id: turnId, status: 'completed' } }],
  ]
  // Turn 0 gets 1 to 10 and turn 1 gets 11 to 20. The numbers run on without gaps or repeats as
  // long as the list above holds exactly ten events.
  return events.map(([method, payload], index) => ({
    seq: turn * 10 + index + 1,
    method,
    payload,
    created: 1_700_000_000 + turn,
  }))
}

const eventsOf = (turns: number, from = 0) =>
  Array.from({ length: turns }, (_, index) => turnEvents(from + index)).flat()

/** Folds events into a conversation that has `entries` already. Gives the time that it took, in ms. */
export function foldEvents(count: number, entries = 0): number {
  store.current = { id: 's1', agent: 'codex', status: 'running' } as SessionState
  emptyTimeline('s1')
  // Rounded up to whole turns: 200 entries become 67 turns, which give 201.
  const turns = Math.ceil(entries / 3)
  for (const event of eventsOf(turns)) applyEvent(event)
  // Goes on with the turn after the prepared ones, so ids and sequence numbers stay new. `count`
  // should be a multiple of ten: 1,000 events are 100 turns, and they add 300 entries of their own
  // while timed.
  const events = eventsOf(count / 10, turns)
  const start = performance.now()
  for (const event of events) applyEvent(event)
  return performance.now() - start
}
