import { html, nothing } from 'lit-html'
import { errorText } from '../shell/errors'
import { type IconName, icon } from '../shell/frame/icons'
import { toast } from '../shell/frame/notices'

// What the categories of the settings page are made of.

/** One opening of the page. It ends with the next. */
export interface Visit {
  signal: AbortSignal
  draw(): void
}

/** A category during one visit, from when it is first shown. Its view reads every value anew. */
export type Section = (visit: Visit) => () => unknown

/** A heading that only repeats the page's title is not for the eye. */
export function heading(symbol: IconName, text: string, { repeats = false, end = nothing as unknown } = {}) {
  return html`<header class=${repeats ? 'repeats-title' : nothing}>${icon(symbol)}<h2>${text}</h2>${end}</header>`
}

/** Does something for the user, and tells them if it fails. */
export async function attempt(work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    toast(errorText(error))
  }
}

/** A plain answer of the native part. A getter that throws counts as absent. */
export function answerOf<T>(getter: () => T): T | undefined {
  try {
    return getter()
  } catch {
    return undefined
  }
}
