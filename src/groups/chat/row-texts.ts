import { showMarkdown, shownMarkdown } from '../../conversation/markdown/markdown-text'
import { leastHeight } from '../../conversation/view-position'

/**
 * Fills the texts of new rows from below: a screenful at once, and another in each frame that follows.
 * `keepPlace` runs each later step.
 */
export function rowTexts(signal: AbortSignal, keepPlace: (change: () => void) => void) {
  const waiting = new Map<Element, string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0

  function fill(): void {
    let room = innerHeight
    for (const [element, text] of [...waiting].reverse()) {
      waiting.delete(element)
      showMarkdown(element, text)
      room -= leastHeight(text)
      if (room < 0) break
    }
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    if (!waiting.size) return
    const step = () => signal.aborted || keepPlace(fill)
    frame = requestAnimationFrame(() => (timer = setTimeout(step))) // after the paint
  }

  return {
    /** For the `ref` of the empty element that is to hold a text. */
    slot: (text: string) => (element?: Element) => {
      if (element && shownMarkdown(element) !== text) waiting.set(element, text)
    },
    fillNewest: fill,
  }
}
