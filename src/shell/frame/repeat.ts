import type { ChildPart } from 'lit-html'
import { directive } from 'lit-html/directive.js'
import { getCommittedValue, getDirectiveClass } from 'lit-html/directive-helpers.js'
// biome-ignore lint/style/noRestrictedImports: this is the one that all others use
import { repeat as litRepeat, type RepeatDirectiveFn } from 'lit-html/directives/repeat.js'

const LitRepeat = getDirectiveClass(litRepeat([], () => {}))!

class TidyRepeat extends LitRepeat {
  override update(list: ChildPart, values: unknown[]): unknown {
    const shown = getCommittedValue(list)
    const rows: ChildPart[] = Array.isArray(shown) ? [...shown] : []
    const result = super.update(list, values)
    for (const { startNode, endNode } of rows) if (!startNode?.parentNode) (endNode as Comment).remove()
    return result
  }

  render(...values: unknown[]): unknown {
    return LitRepeat.prototype.render.apply(this, values)
  }
}

/**
 * A list whose rows keep their elements, by key. That of lit-html 3.3 leaves a comment in the page for each row
 * that it removes: thousands, after a day of going from session to session.
 */
export const repeat = directive(TidyRepeat) as RepeatDirectiveFn

/** Begins anew whenever the key changes. That of lit-html holds on to every former content that has a `ref`. */
export function keyed(key: unknown, content: unknown): unknown {
  return repeat(
    [key],
    () => key,
    () => content,
  )
}
