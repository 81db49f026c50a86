import type { TemplateResult } from 'lit-html'
import type { TimelineItem } from '../shell/types'

/** The card of one step. */
export function toolHtml(_item: TimelineItem): TemplateResult | symbol {
  throw new Error('not drawn yet')
}
