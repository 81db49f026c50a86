import type { TemplateResult } from 'lit-html'
import type { TimelineItem } from '../shell/types'

export interface MessageOptions {
  /** Without buttons and states: another agent's conversation. */
  readOnly?: boolean
  /** The agent's name, where it isn't that of the open session. */
  name?: string
  /** What the message belongs to, if not the open session. */
  scope?: string
  /** Stands after the bubble. */
  extra?: unknown
}

/** A user message, an agent's message or a plan. */
export function conversationMessageHtml(_item: TimelineItem, _options: MessageOptions = {}): TemplateResult {
  throw new Error('not drawn yet')
}

/** The text parts of a message, without those that only repeat a mention. */
export function textContent(_item: Pick<TimelineItem, 'content'>): string {
  throw new Error('not read yet')
}

/** What the reader sees of a message, to copy, edit or quote it. */
export function visibleMessageText(_item: TimelineItem): string {
  throw new Error('not read yet')
}
