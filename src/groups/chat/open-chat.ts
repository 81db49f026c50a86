import type { GroupMessage, GroupState } from '../types'

/** The user's message until the host lists it. */
export interface PendingMessage extends GroupMessage {
  pending: '正在提交' | '已托管' | '提交未确认，可重试'
  /** Why it is not confirmed. */
  failure?: string
}

/** One opening of a group's page, as its feed, its composer and their dialogs see it. */
export interface OpenChat {
  readonly gid: string
  /** Aborts when the page ends. */
  readonly signal: AbortSignal
  /** Absent until the snapshot or the host has given one. */
  readonly state: GroupState | undefined
  /** The host has answered since the page opened. */
  confirmed: boolean
  /** One send at a time. */
  sending?: boolean
  pendingMessage?: PendingMessage
  render(toEnd?: boolean): void
  /**
   * Reads the group with a request that begins after this call, also once the page has ended: what was sent from
   * it never counts as unread. A failure goes to the error line.
   */
  syncAfterChange(): Promise<void>
  /** Shows in the error line until a sync succeeds. */
  chatError(error: unknown): void
  /** Scrolls to a message and rings it. False when it is not in the feed. */
  goTo(id: string): boolean
  /** Adds the next older rows. A failure goes to the error line. */
  loadOlder(): Promise<void>
}
