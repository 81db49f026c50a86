import { store } from '../store'
import type { OutboxEntry, TimelineItem } from '../types'

let ordered: (TimelineItem | OutboxEntry)[] | null = null

/** Whoever changes a record or an outbox entry of the open conversation says so here. */
export function recordsChanged(): void {
  ordered = null
}

/** The open conversation in display order, unsent messages included: the same list until a record changes. */
export function orderedRecords(): (TimelineItem | OutboxEntry)[] {
  ordered ??= orderRecords(
    store.records.values(),
    store.outboxes.get(store.current?.id ?? '')?.values() ?? [],
  )
  return ordered
}

export function orderRecords(
  records: Iterable<TimelineItem>,
  entries: Iterable<OutboxEntry>,
): (TimelineItem | OutboxEntry)[] {
  const items = [...records]
  const sent = new Set<string>()
  const echoed = new Set<string>()
  for (const item of items) {
    if (item.type !== 'userMessage' || !item.clientId) continue
    echoed.add(item.clientId)
    if (!item.deliveryEcho) sent.add(item.clientId)
  }
  const shown: (TimelineItem | OutboxEntry)[] = items.filter(
    item => !(item.type === 'userMessage' && item.deliveryEcho && sent.has(item.clientId ?? '')),
  )
  for (const entry of entries) {
    const visible = (!entry.queueOnly || entry.state === 'failed') && !entry.timelinePending
    if (visible && !echoed.has(entry.messageId)) shown.push(entry)
  }
  return shown.sort((one, other) => place(one) - place(other) || 0)
}

/** What has no place yet comes last. */
function place(item: TimelineItem): number {
  return item._order || item.seq || Number.MAX_SAFE_INTEGER
}
