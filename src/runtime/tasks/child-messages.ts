import type { TimelineItem } from '../../shell/types'
import type { PageKind } from '../paged-loads'

// What is held of a sub-agent's conversation, and what one more page of it makes of that.

/** More has come than one page carries, and what came between is not held. */
function leavesGap(held: { id: string }[], newest: { id: string }[], hasOlder: boolean): boolean {
  const ids = new Set(held.map(({ id }) => id))
  return hasOlder && newest.length > 0 && !newest.some(({ id }) => ids.has(id))
}

/** A message of one of Claude Code's sub-agents. */
export interface TaskMessage {
  id: string
  seq: number
  role?: string
  blocks?: TaskMessageBlock[]
  sentAt?: number
}

export interface TaskMessageBlock {
  type: 'text' | 'thinking' | 'tool_use' | (string & {})
  text?: string
  name?: string
  error?: boolean
}

export interface TaskMessagePage {
  items: TaskMessage[]
  withdrawnIds: string[]
  before?: number
  hasMore?: boolean
  /** Where the host has read the messages. Those of two sources don't belong in one list. */
  source?: string
  workflowRunId?: string
}

export interface ClaudeConversation {
  messages: TaskMessage[]
  before: number
  hasMore: boolean
  source: string
  /** The reader is in what came earlier: new messages are left out until they ask for them. */
  readingOlder: boolean
}

export const noClaudeMessages: ClaudeConversation = {
  messages: [],
  before: 0,
  hasMore: false,
  source: '',
  readingOlder: false,
}

const claudeLimit = 100

/** A reader who is not `atEnd` keeps what they read, rather than a newest page that doesn't reach it. */
export function withClaudePage(
  held: ClaudeConversation,
  page: TaskMessagePage,
  kind: PageKind,
  atEnd = true,
): ClaudeConversation {
  const otherSource = held.source && page.source && page.source !== held.source
  const gap =
    kind === 'newest' && !held.readingOlder && leavesGap(held.messages, page.items, page.hasMore === true)
  if (gap && !otherSource && !atEnd) return { ...held, readingOlder: true }
  const base = kind === 'reset' || otherSource || gap ? noClaudeMessages : held
  const readingOlder = base.readingOlder || kind === 'older'
  const takesNew = !readingOlder || kind === 'older'

  const byId = new Map(base.messages.map(message => [message.id, message]))
  for (const id of page.withdrawnIds) byId.delete(id)
  for (const message of page.items) {
    const old = byId.get(message.id)
    if (old ? message.seq >= old.seq : takesNew) byId.set(message.id, message)
  }
  const messages = [...byId.values()].sort((one, other) => one.seq - other.seq)
  const { before = 0, hasMore = false } = takesNew ? page : held
  const standsStill = kind === 'older' && !otherSource && before === held.before
  return {
    messages: readingOlder ? messages.slice(0, claudeLimit) : messages.slice(-claudeLimit),
    before,
    hasMore: hasMore && !standsStill,
    source: page.source || held.source,
    readingOlder,
  }
}

/** A page of the thread of one of Codex's sub-agents. */
export interface ThreadPage {
  /** Oldest first. */
  items: TimelineItem[]
  /** Names the next older page; empty at the oldest. */
  cursor: string
}

export interface CodexConversation extends ThreadPage {
  /** The item at which the page of `cursor` ends. Items that came with earlier loads may stand before it. */
  cursorAt: string
  readingOlder: boolean
}

export const noCodexMessages: CodexConversation = { items: [], cursor: '', cursorAt: '', readingOlder: false }

const codexLimit = 120

export function withCodexPage(
  held: CodexConversation,
  page: ThreadPage,
  kind: PageKind,
  atEnd = true,
): CodexConversation {
  if (kind === 'newest' && held.readingOlder) return held
  const gap = kind === 'newest' && leavesGap(held.items, page.items, page.cursor !== '')
  if (gap && !atEnd) return { ...held, readingOlder: true }
  const kept = kind === 'reset' || gap ? [] : held.items
  const ids = new Set(page.items.map(({ id }) => id))
  const others = kept.filter(({ id }) => !ids.has(id))
  const paging = { cursor: page.cursor, cursorAt: page.items[0]?.id ?? held.cursorAt }
  if (kind !== 'older') {
    return { ...paging, items: [...others, ...page.items].slice(-codexLimit), readingOlder: false }
  }
  const place = Math.max(
    0,
    others.findIndex(({ id }) => id === held.cursorAt),
  )
  const older = page.items.map(item => kept.find(({ id }) => id === item.id) ?? item)
  return { ...paging, items: others.toSpliced(place, 0, ...older).slice(0, codexLimit), readingOlder: true }
}
