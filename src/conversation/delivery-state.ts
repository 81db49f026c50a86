import type { TemplateResult } from 'lit-html'
import type { IconName } from '../shell/frame/icons'
import type { MessageBody, OutboxEntry, QueueEntry, TimelineItem } from '../shell/types'

/** A message of this device that the host's queue doesn't list. */
export interface LocalQueueRow {
  id: string
  body: MessageBody
  status: 'failed' | 'submitting'
  local: true
}

/** What a row of the queue says about its message. */
export function queueDeliveryState(_row: QueueEntry | LocalQueueRow): { label: string; title: string; icon: IconName } {
  throw new Error('not told yet')
}

/** How far a user message has come. */
export function deliveryStatus(_item: TimelineItem | OutboxEntry): TemplateResult | symbol {
  throw new Error('not drawn yet')
}
