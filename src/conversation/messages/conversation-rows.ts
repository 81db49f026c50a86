import { isRunning, type Store } from '../../shell/store'
import type { OutboxEntry, TimelineItem, TurnMetric } from '../../shell/types'

/** One row of the list. Steps of an agent that follow each other share one. */
export type ConversationRow = { key: string; turn: string } & (
  | { kind: 'older' }
  | { kind: 'message'; item: TimelineItem | OutboxEntry }
  | { kind: 'note'; item: TimelineItem; repeats: number }
  | { kind: 'steps'; items: TimelineItem[]; done: boolean }
  | { kind: 'outcome'; metric: TurnMetric; planned: boolean }
)

/** The rows of one turn. They share an element, so that a change costs the layout of its turn alone. */
export interface ConversationTurn {
  key: string
  rows: ConversationRow[]
  /** Something in it doesn't depend on its entries alone: a plan's button, or a message on its way. */
  lively: boolean
}

export type OpenConversation = Pick<
  Store,
  'current' | 'finishedTurns' | 'turnMetrics' | 'hasOlder' | 'historyBefore' | 'detailPreferences'
> & {
  /** The turn whose outcome shows on the activity line. */
  latestTurn?: string
}

/** Turns the entries of a conversation into its rows. */
export function conversationRows(
  items: readonly (TimelineItem | OutboxEntry)[],
  open: OpenConversation,
): ConversationRow[] {
  const turnKeys = turnKeysOf(items)
  const isDone = doneTurns(items, turnKeys, open)
  const rows: ConversationRow[] = []
  let steps: TimelineItem[] = []
  let stepsTurn = ''
  const planned = new Set(
    items.filter(item => item.type === 'plan' && item.completed).map(item => item.turnId),
  )
  let olderPending = open.hasOlder

  const closeSteps = () => {
    if (!steps.length) return
    const done = isDone(stepsTurn) || steps.every(step => step.completed)
    rows.push({ kind: 'steps', key: nameOf(steps, done, open), turn: stepsTurn, items: steps, done })
    steps = []
  }

  for (const [index, item] of items.entries()) {
    const turn = turnKeys[index]!
    if (olderPending && !item.optimistic && (item._order ?? 0) >= open.historyBefore) {
      closeSteps()
      rows.push(olderRow)
      olderPending = false
    }
    if (isStep(item)) {
      if (item.type === 'reasoning' && !reasoningText(item)) continue
      if (turn !== stepsTurn) closeSteps()
      stepsTurn = turn
      steps.push(item)
      continue
    }
    closeSteps()
    if (item.type === 'systemNote') {
      const last = rows.at(-1)
      if (last?.kind === 'note' && repeats(last.item, item)) last.repeats++
      else rows.push({ kind: 'note', key: item.id, turn, item, repeats: 1 })
      continue
    }
    rows.push({ kind: 'message', key: item.id, turn, item })
    const { turnId } = item
    const metric = isAnswer(item) && turnId !== open.latestTurn && open.turnMetrics.get(turnId ?? '')
    if (metric)
      rows.push({ kind: 'outcome', key: `outcome-${item.id}`, turn, metric, planned: planned.has(turnId) })
  }
  closeSteps()
  if (olderPending) rows.push(olderRow)
  return rows
}

type Preferences = Pick<Store, 'detailPreferences'>

/** What was opened while it ran closes when it is done; what was opened afterwards stays open. */
export function isOpen({ detailPreferences }: Preferences, key: string, done: boolean): boolean {
  const { open = false, completed = false } = detailPreferences.get(key) ?? {}
  return open && (completed || !done)
}

/** A group of steps is opened and closed under these names of all its steps. */
export const groupKey = ({ id }: TimelineItem) => `process-${id}`

/**
 * A group goes by its first step, or by the first that the reader knows: older ones may have come in before that. Of
 * groups that have grown together, an open one counts.
 */
function nameOf(steps: TimelineItem[], done: boolean, open: Preferences): string {
  const known = open.detailPreferences.size
    ? steps.map(groupKey).filter(key => open.detailPreferences.has(key))
    : []
  return known.find(key => isOpen(open, key, done)) ?? known[0] ?? groupKey(steps[0]!)
}

const olderRow: ConversationRow = { kind: 'older', key: 'load-history', turn: 'load-history' }

/** Puts the rows of each turn together. A turn that another one interrupts goes on under a key of its own. */
export function conversationTurns(rows: readonly ConversationRow[]): ConversationTurn[] {
  const turns: ConversationTurn[] = []
  const counts = new Map<string, number>()
  let open = ''
  for (const row of rows) {
    if (row.turn !== open) {
      open = row.turn
      const count = counts.get(open) ?? 0
      counts.set(open, count + 1)
      turns.push({ key: count ? `${open} ${count}` : open, rows: [], lively: false })
    }
    const turn = turns.at(-1)!
    turn.rows.push(row)
    turn.lively ||= row.kind === 'message' && (row.item.type === 'plan' || 'messageId' in row.item)
  }
  return turns
}

const messageTypes = ['userMessage', 'agentMessage', 'plan', 'systemNote']

export function isStep(item: TimelineItem): boolean {
  return !messageTypes.includes(item.type)
}

/** A completed message that isn't just a word on the way. */
function isAnswer(item: TimelineItem): boolean {
  const speaks = item.type === 'agentMessage' || item.type === 'plan'
  return speaks && item.completed === true && item.phase !== 'commentary'
}

function repeats(note: TimelineItem, next: TimelineItem): boolean {
  return (
    Boolean(note.error && next.error) && !note.modelNotice && !next.modelNotice && note.text === next.text
  )
}

/** What the agent thought, or what it has told of it. */
export function reasoningText(item: TimelineItem): string {
  const content = (item.content ?? []) as unknown[]
  return item.liveText || item.summary?.join('\n') || content.join('\n')
}

/** The turn of each entry. Older agents don't name it: then a message of the user begins one. */
function turnKeysOf(items: readonly TimelineItem[]): string[] {
  let asked = 'history'
  return items.map(item => {
    if (item.type === 'userMessage') asked = item.id
    return item.turnId || asked
  })
}

/** Only the latest turn may still run. */
function doneTurns(items: readonly TimelineItem[], turnKeys: string[], open: OpenConversation) {
  const latest = turnKeys[items.findLastIndex(item => !item.optimistic)]
  const busy = isBusy(open.current?.status)
  const answered = busy && items.some((item, index) => turnKeys[index] === latest && isAnswer(item))
  return (turn: string) => turn !== latest || !busy || answered || open.finishedTurns.has(turn)
}

/** What has happened can't be changed: the agent is in a turn, or about to be. */
export function isBusy(status?: string): boolean {
  return isRunning(status) || status === 'starting'
}
