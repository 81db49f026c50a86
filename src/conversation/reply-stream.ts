import type { TemplateResult } from 'lit-html'
import type { TimelineItem } from '../shell/types'

/** Reveals the agents' text as it arrives. `store.replyFollowing` says whether the view goes along. */
export const replyStream = {
  active: (): boolean => false,
  reset: (): void => {},
  finish: (): void => {},
  update: (_id: string, _text: string, _completed: boolean, _immediate = false): void => {},
  /** Paints at the next tick. */
  schedule: (): void => {},
}

/** The bubble of an agent's message or a plan. */
export function replyBubble(_item: TimelineItem, _options: { readOnly?: boolean } = {}): TemplateResult {
  throw new Error('not drawn yet')
}

/** Puts a message's text into its bubble. */
export function fillBubble(_bubble: HTMLElement, _item: TimelineItem): void {
  throw new Error('not drawn yet')
}

/** Renders the text of all bubbles again: something that it needs has arrived. The reader's place stays. */
export function refillBubbles(): void {
  throw new Error('not drawn yet')
}
