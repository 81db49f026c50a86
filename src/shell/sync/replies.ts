import { listOf } from '../border'
import type {
  ContentPart,
  EventBatch,
  HistoryPage,
  PendingRequest,
  QueueEntry,
  SessionState,
  TimelineEvent,
  TimelineItem,
} from '../types'

// What the host says of a conversation, brought into the shape that the types promise. A bad row costs that row; a
// reply that can't be used is refused like one that has failed.

const incomplete = () => new Error('响应数据不完整，请重试')

/** The events since the cursor. One that has no place among them can't be folded: the history has what it brought. */
export function usableBatch(batch: EventBatch): EventBatch {
  if (!isNamed(batch.session)) throw incomplete()
  const events = listOf(batch.events).filter(isEvent)
  return {
    ...batch,
    session: usableSession(batch.session),
    events,
    historyRequired: batch.historyRequired || events.length < listOf(batch.events).length,
    requests: requestsOf(batch.requests),
    queue: queueOf(batch.queue),
  }
}

export function usablePage(page: HistoryPage): HistoryPage {
  if (!isNamed(page.session) || !Number.isFinite(page.cursor)) throw incomplete()
  return {
    ...page,
    session: usableSession(page.session),
    items: listOf(page.items).filter(isNamed),
    stateEvents: listOf(page.stateEvents),
    withdrawnItemIds: listOf(page.withdrawnItemIds),
    requests: requestsOf(page.requests),
    queue: queueOf(page.queue),
    before: Number(page.before) || 0,
  }
}

/** Hosts write its time in seconds, older ones as a date. */
export function usableSession(session: SessionState): SessionState {
  const { title = '', updated } = session
  const seconds = typeof updated === 'string' ? Date.parse(updated) / 1_000 || 0 : updated
  return { ...session, title, updated: seconds }
}

/** An entry of any conversation. Fields that it doesn't have stay away: it may be laid over an older one. */
export function usableItem(item: TimelineItem): TimelineItem {
  const usable = withTexts(item, ['text', 'liveText', 'command', 'aggregatedOutput'])
  const { type, content, summary, changes } = item
  if (summary !== undefined) usable.summary = listOf(summary)
  if (changes !== undefined) usable.changes = listOf(changes)
  if (content !== undefined && type === 'userMessage') usable.content = partsOf(content)
  if (content !== undefined && type === 'reasoning') usable.content = listOf(content)
  return usable
}

function partsOf(content: ContentPart[] | string): ContentPart[] {
  if (typeof content === 'string') return [{ type: 'text', text: content }]
  return listOf(content)
    .filter(isRecord)
    .map(part => withTexts(part, ['text', 'path', 'name']))
}

export function queueOf(rows?: QueueEntry[]): QueueEntry[] {
  return listOf(rows)
    .filter(isNamed)
    .map(row => ({
      ...row,
      body: { ...row.body, text: textOf(row.body?.text), images: listOf(row.body?.images) },
    }))
}

/** Nothing that can be answered is left out: the agent would wait for ever. */
export function requestsOf(requests?: PendingRequest[]): PendingRequest[] {
  return listOf(requests)
    .filter(request => isRecord(request.payload))
    .map(request => {
      const { questions, elicitation, availableDecisions } = request.payload
      const payload = { ...request.payload }
      if (questions) payload.questions = listOf(questions).map(withOptions)
      if (elicitation)
        payload.elicitation = { ...elicitation, fields: listOf(elicitation.fields).map(withOptions) }
      if (!Array.isArray(availableDecisions)) payload.availableDecisions = undefined
      return { ...request, method: textOf(request.method), payload }
    })
}

function withOptions<T extends { options?: unknown[] }>(asked: T): T {
  return { ...asked, options: listOf(asked.options) }
}

/** A copy in which these fields are texts, or missing. */
function withTexts<T extends object>(record: T, names: (keyof T)[]): T {
  const copy = { ...record }
  for (const name of names)
    if (name in copy && typeof copy[name] !== 'string') copy[name] = undefined as never
  return copy
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
const isRecord = (value: unknown) => typeof value === 'object' && value !== null
const isEvent = (event: TimelineEvent) => Number.isFinite(event.seq)

/** A row without an id can be neither found nor drawn. */
export function isNamed(row?: { id: string }): boolean {
  return typeof row?.id === 'string'
}
