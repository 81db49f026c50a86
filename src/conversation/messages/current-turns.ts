import type { OutboxEntry, TimelineItem } from '../../shell/types'
import {
  type ConversationTurn,
  conversationRows,
  conversationTurns,
  type OpenConversation,
} from './conversation-rows'

type Entry = TimelineItem | OutboxEntry

/** The turns before the latest question, and what they were made from. */
interface Settled {
  facts: unknown[]
  entries: Entry[]
  turnIds: Set<string | undefined>
  turns: ConversationTurn[]
}

const none: Settled = { facts: [], entries: [], turnIds: new Set(), turns: [] }
let settled = none

/**
 * The turns of the open conversation. Those before the latest question are taken over from the last draw, as the same
 * objects, until one of their entries changes, or a fact: `looks` are the facts that the rows themselves don't know.
 */
export function currentTurns(
  entries: readonly Entry[],
  open: OpenConversation,
  looks: unknown[] = [],
): ConversationTurn[] {
  const { latestTurn, hasOlder, historyBefore, turnMetrics } = open
  const next = entries[settled.entries.length]
  const facts = [latestTurn, hasOlder, historyBefore, ...looks, ...turnMetrics.values()]
  const holds =
    facts.length === settled.facts.length &&
    beginsWith(facts, settled.facts) &&
    beginsWith(entries, settled.entries) &&
    next !== undefined &&
    isQuestion(next) && // else the question has been taken back
    !goesBack(entries.slice(settled.entries.length), settled.turnIds)
  if (!holds) settled = none

  const { turns: taken } = settled
  const rows = conversationRows(entries.slice(settled.entries.length), {
    ...open,
    hasOlder: hasOlder && !taken.length,
  })
  const turns = [...taken, ...conversationTurns(rows)]
  const isMarked = !hasOlder || turns[0]?.rows[0]?.kind === 'older'
  if (isMarked) settle(entries, turns, facts)
  return turns
}

/** What follows a question changes nothing before it, unless it belongs to one of the turns there. */
function settle(entries: readonly Entry[], turns: ConversationTurn[], facts: unknown[]): void {
  const next = turns.findLastIndex(({ rows: [row] }) => row?.kind === 'message' && isQuestion(row.item))
  const row = turns[next]?.rows[0]
  if (row?.kind !== 'message' || next <= settled.turns.length) return
  const end = entries.indexOf(row.item)
  const turnIds = new Set(settled.turnIds)
  for (const { turnId } of entries.slice(settled.entries.length, end)) if (turnId) turnIds.add(turnId)
  if (goesBack(entries.slice(end), turnIds)) return
  settled = { facts, entries: entries.slice(0, end), turnIds, turns: turns.slice(0, next) }
}

function isQuestion({ type, optimistic }: Entry): boolean {
  return type === 'userMessage' && !optimistic
}

function goesBack(entries: readonly Entry[], turnIds: Settled['turnIds']): boolean {
  return entries.some(({ turnId }) => turnIds.has(turnId))
}

/** A plain loop: it goes over the whole conversation at each draw. */
function beginsWith(values: readonly unknown[], beginning: readonly unknown[]): boolean {
  let same = 0
  while (same < beginning.length && values[same] === beginning[same]) same++
  return same === beginning.length
}
