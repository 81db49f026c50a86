import type { TimelineItem } from '../shell/types'

/** Puts a message that the host has refused back into the composer. */
export function editRefusedMessage(_item: Pick<TimelineItem, 'modelNotice'>): void {
  throw new Error('not done yet')
}
