import { showMarkdown, shownMarkdown } from '../../conversation/markdown/markdown-text'

/** More rows than a screen shows, and as many as a phone parses within a frame. */
const atOnce = 14
const inOneStep = 4

/**
 * Fills the texts of new rows from below: those that the reader can see at once, the others step by step.
 * `keepPlace` runs each later step.
 */
export function rowTexts(signal: AbortSignal, keepPlace: (change: () => void) => void) {
  const waiting = new Map<Element, string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0

  function fill(count: number): void {
    for (const [element, text] of [...waiting].slice(-count)) {
      waiting.delete(element)
      showMarkdown(element, text)
    }
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    if (!waiting.size) return
    const step = () => signal.aborted || keepPlace(() => fill(inOneStep))
    frame = requestAnimationFrame(() => (timer = setTimeout(step))) // after the paint
  }

  return {
    /** For the `ref` of the empty element that is to hold a text. */
    slot: (text: string) => (element?: Element) => {
      if (element && shownMarkdown(element) !== text) waiting.set(element, text)
    },
    fillNewest: () => fill(atOnce),
  }
}
